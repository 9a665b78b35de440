// A button that says what it does, and that it is doing it.
import type { ComponentChildren } from "preact";
import { useAct } from "./act";

interface ButtonProps {
    children?: ComponentChildren;
    act: () => Promise<unknown> | void;
    /** While it is at work. */
    busyText?: string;
    kind?: "primary" | "quiet" | "danger" | "icon quiet";
    label?: string;
    disabled?: boolean;
}

export function Button({ children, act, busyText, kind, label, disabled }: ButtonProps) {
    const { act: run, busy } = useAct();
    return (
        <button
            type="button"
            class={kind}
            aria-label={label}
            title={label}
            aria-busy={busy || undefined}
            disabled={disabled}
            onClick={() => busy || run(async () => act())}
        >
            {busy && busyText ? busyText : children}
        </button>
    );
}
