// The chosen item of a list, open beside it. Its buttons and error messages are always visible. Esc
// closes the sheet, Ctrl ↵ presses its main button. A field with `autofocus` gets the focus at
// once. In a field with `enterkeyhint="go"`, plain ↵ also presses the main button.
import type { ComponentChildren } from "preact";
import { useLayoutEffect, useRef } from "preact/hooks";
import { choose, route } from "../route";
import { Failed, Failing } from "./act";
import { Button } from "./Button";
import { Icon } from "./Icon";
import * as css from "./Sheet.module.css";
import { Tabs, type Tab } from "./Tabs";

interface SheetProps {
    title: string;
    tabs?: Tab[];
    /** The page to go back to, if it isn't the list. */
    back?: string;
    children: ComponentChildren;
    /** An error that `children` show. The sheet doesn't repeat it. */
    told?: string;
    /** Stands to the left of the buttons. */
    beside?: ComponentChildren;
    /** The result of the last action. */
    result?: ComponentChildren;
    /** The main button of the sheet. */
    main?: { text: string; busyText?: string; act: () => Promise<unknown>; disabled?: boolean };
    cancel?: () => void;
}

export function Sheet({
    title,
    tabs,
    back,
    children,
    told,
    beside,
    result,
    main,
    cancel,
}: SheetProps) {
    const sheet = useRef<HTMLElement>(null);
    // The page has the focus after a button was pressed and then disabled or removed.
    const isIn = (place: EventTarget | null) =>
        place === document.body || !!sheet.current?.contains(place as Element);
    useLayoutEffect(() => {
        const before = document.activeElement as HTMLElement | null;
        (sheet.current?.querySelector<HTMLElement>("[autofocus]") ?? sheet.current)?.focus();
        const { hash } = location;
        return () => {
            // The user may have gone on to another element, which keeps the focus.
            if (!isIn(document.activeElement)) return;
            // Waits until the list is drawn anew: the line may be gone, or another sheet open.
            queueMicrotask(() => {
                const links = document.querySelectorAll<HTMLAnchorElement>("main li > a");
                const line = [...links].find((one) => one.hash === hash);
                for (const place of [line, before, document.querySelector("main")])
                    if (document.activeElement === document.body) place?.focus();
            });
        };
    }, []);
    const close = () => choose(route.value.item, back);
    const keys = (event: KeyboardEvent) => {
        if (!isIn(event.target)) return;
        if (event.key === "Escape") close();
        const goes = (event.target as Element).matches("[enterkeyhint=go]") && !event.isComposing;
        if (event.key !== "Enter" || !(event.ctrlKey || event.metaKey || goes)) return;
        event.preventDefault(); // otherwise, a button that has the focus would be pressed, too
        sheet.current?.querySelector<HTMLElement>("footer .primary")?.click();
    };
    useLayoutEffect(() => {
        addEventListener("keydown", keys);
        return () => removeEventListener("keydown", keys);
    });
    return (
        <Failing>
            <section class={css.sheet} ref={sheet} tabIndex={-1} aria-label={title}>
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
                <footer>
                    <Failed told={told} />
                    {/* Always there: screen readers only read what changes in it. */}
                    <output>{result}</output>
                    {(main || beside) && (
                        <div class={css.buttons}>
                            {beside}
                            <span class={css.push} />
                            {cancel && (
                                <button type="button" onClick={() => (cancel(), close())}>
                                    取消
                                </button>
                            )}
                            {main && (
                                <Button kind="primary" {...main}>
                                    {main.text}
                                </Button>
                            )}
                        </div>
                    )}
                </footer>
            </section>
        </Failing>
    );
}
