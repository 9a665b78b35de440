// A button with a text. While its action runs, it shows that.
import type { ComponentChildren } from "preact";
import { useContext, useLayoutEffect, useRef } from "preact/hooks";
import { OnlyLooks, useAct } from "./act";
import { Icon, type IconName } from "./Icon";

export interface ButtonProps {
    children?: ComponentChildren;
    act: () => unknown;
    /** The text while the action runs. */
    busyText?: string;
    kind?: "primary" | "quiet" | "danger";
    /** Stands before the text. A button with only an icon needs a label. */
    icon?: IconName;
    class?: string;
    label?: string;
    disabled?: boolean;
    /** True: the button changes nothing. It is also there for users who may only look. */
    harmless?: boolean;
    /** The key that presses the button. */
    keys?: string;
    /** True: the button gets the focus when it appears. */
    focus?: boolean;
}

export function Button({
    children,
    act,
    busyText,
    kind,
    icon,
    harmless,
    class: own = "",
    ...rest
}: ButtonProps) {
    const { act: run, busy, slow } = useAct();
    const button = useRef<HTMLButtonElement>(null);
    useLayoutEffect(() => {
        if (rest.focus) button.current?.focus();
    }, [rest.focus]);
    // A disabled button loses the focus. The sheet or view around it takes it, so that users of a
    // keyboard go on from there.
    useLayoutEffect(() => {
        if (rest.disabled && document.activeElement === button.current)
            button.current?.closest<HTMLElement>("[tabindex='-1']")?.focus();
    }, [rest.disabled]);
    if (useContext(OnlyLooks) && !harmless) return null;
    return (
        <button
            type="button"
            class={`${icon && !children ? "icon quiet" : (kind ?? "")} ${own}`}
            aria-label={rest.label}
            title={rest.label}
            aria-keyshortcuts={rest.keys}
            aria-busy={slow || undefined}
            disabled={rest.disabled}
            ref={button}
            onClick={() => busy || run(async () => act())}
        >
            {icon && <Icon name={icon} size={14} />}
            {slow && busyText ? busyText : children}
        </button>
    );
}
