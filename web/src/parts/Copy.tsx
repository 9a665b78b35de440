// Values that the user can copy. Copying takes the whole value, even if it is shown masked.
import type { ComponentChildren } from "preact";
import { Button } from "./Button";
import * as css from "./Copy.module.css";
import { toast } from "./Toast";

// Pages from another machine have no access to the clipboard, unless they use HTTPS.
async function copy(text: string) {
    if (navigator.clipboard) return navigator.clipboard.writeText(text);
    const before = document.activeElement as HTMLElement | null;
    // The field must be near the button. Otherwise an open popover would lose the focus and close.
    const place = before?.parentElement ?? document.body;
    const field = place.appendChild(document.createElement("textarea"));
    field.value = text;
    field.select();
    const copied = document.execCommand("copy");
    field.remove();
    before?.focus();
    if (!copied) throw "浏览器不让复制，选中文字后按 Ctrl C。";
}

export const copyText = (text: string, said = "已复制") => copy(text).then(() => toast(said));

export const CopyButton = ({ value, what }: { value: string; what: string }) => (
    <Button
        harmless
        icon="copy"
        class={css.copy}
        label={`复制${what}`}
        act={() => copyText(value)}
    />
);

export const Lines = ({ children }: { children: ComponentChildren }) => (
    <dl class={css.lines}>{children}</dl>
);

export const Line = ({ name, children }: { name: string; children: ComponentChildren }) => (
    <div>
        <dt>{name}</dt>
        <dd>{children}</dd>
    </div>
);

export const CopyLine = ({
    name,
    value,
    shown = value,
}: {
    name: string;
    value: string;
    shown?: string;
}) => (
    <Line name={name}>
        <output title={shown}>{shown}</output>
        <CopyButton value={value} what={name} />
    </Line>
);
