// A button that says what it does, and that it is doing it.
import type { ComponentChildren } from "preact";
import { useAct } from "./act";
import { Icon, type IconName } from "./Icon";

export interface ButtonProps {
    children?: ComponentChildren;
    act: () => unknown;
    /** While it is at work. */
    busyText?: string;
    kind?: "primary" | "quiet" | "danger";
    /** Before the words. One that stands alone needs a label. */
    icon?: IconName;
    class?: string;
    label?: string;
    disabled?: boolean;
    /** The key that presses it. */
    keys?: string;
    /** Has the keyboard as soon as it is there. */
    focus?: boolean;
}

const takeFocus = (button: HTMLButtonElement | null) => button?.focus();

export function Button({
    children,
    act,
    busyText,
    kind,
    icon,
    class: own = "",
    ...rest
}: ButtonProps) {
    const { act: run, busy, slow } = useAct();
    return (
        <button
            type="button"
            class={`${icon && !children ? "icon quiet" : (kind ?? "")} ${own}`}
            aria-label={rest.label}
            title={rest.label}
            aria-keyshortcuts={rest.keys}
            aria-busy={slow || undefined}
            disabled={rest.disabled}
            ref={rest.focus ? takeFocus : undefined}
            onClick={() => busy || run(async () => act())}
        >
            {icon && <Icon name={icon} size={14} />}
            {slow && busyText ? busyText : children}
        </button>
    );
}
