// What is chosen in a list, open beside it. Its buttons never scroll away, and what fails stands with
// them. Esc closes it, Ctrl ↵ does what it is open for.
import type { ComponentChildren } from "preact";
import { useEffect, useRef } from "preact/hooks";
import { Failures, useAct } from "./act";
import { Icon } from "./Icon";
import * as css from "./Sheet.module.css";
import { Tabs, type Tab } from "./Tabs";

interface SheetProps {
    title: string;
    tabs?: Tab[];
    /** Where one is without it. */
    back: string;
    children: ComponentChildren;
    /** What stands at the left of the buttons. */
    beside?: ComponentChildren;
    /** What the last press has shown. */
    result?: ComponentChildren;
    /** The button that the sheet is there for. */
    main?: { text: string; busyText?: string; act: () => Promise<unknown>; disabled?: boolean };
    cancel?: () => void;
}

export function Sheet({ title, tabs, back, children, ...foot }: SheetProps) {
    const sheet = useRef<HTMLElement>(null);
    useEffect(() => {
        const before = document.activeElement as HTMLElement | null;
        sheet.current?.focus();
        return () => before?.isConnected && before.focus();
    }, []);
    const close = () => (location.hash = back);
    const keys = (event: KeyboardEvent) => {
        if (event.key === "Escape") close();
        if (event.key === "Enter" && (event.ctrlKey || event.metaKey))
            sheet.current?.querySelector<HTMLElement>("footer .primary")?.click();
    };
    return (
        <section class={css.sheet} ref={sheet} tabIndex={-1} aria-label={title} onKeyDown={keys}>
            <header>
                <h2 title={title}>{title}</h2>
                {tabs && <Tabs label={title} tabs={tabs} />}
                <button type="button" class="icon quiet" aria-label="关闭" onClick={close}>
                    <Icon name="close" />
                </button>
            </header>
            <div class={css.body} tabIndex={0}>
                {children}
            </div>
            {(foot.main || foot.beside) && (
                <footer>
                    <Failures>
                        {foot.result}
                        <Buttons {...foot} close={close} />
                    </Failures>
                </footer>
            )}
        </section>
    );
}

type ButtonsProps = Pick<SheetProps, "beside" | "main" | "cancel"> & { close: () => void };

function Buttons({ beside, main, cancel, close }: ButtonsProps) {
    const { act, busy } = useAct();
    return (
        <div class={css.buttons}>
            {beside}
            <span class={css.push} />
            {cancel && (
                <button type="button" onClick={() => (cancel(), close())}>
                    取消
                </button>
            )}
            {main && (
                <button
                    type="button"
                    class="primary"
                    aria-busy={busy || undefined}
                    disabled={main.disabled}
                    onClick={() => busy || act(main.act)}
                >
                    {busy && main.busyText ? main.busyText : main.text}
                </button>
            )}
        </div>
    );
}
