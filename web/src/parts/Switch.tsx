// A switch takes effect at once, and goes back when its action fails. Use a tick box for changes
// that wait for a button.
import { useContext, useState } from "preact/hooks";
import { OnlyLooks, useAct } from "./act";

interface SwitchProps {
    label: string;
    on: boolean;
    turn: (on: boolean) => Promise<unknown>;
    disabled?: boolean;
    /** For controls that work like a switch but look different. */
    role?: "checkbox";
    class?: string;
}

export function Switch({ label, on, turn, role, disabled, ...rest }: SwitchProps) {
    const onlyLooks = useContext(OnlyLooks);
    const { act, busy } = useAct();
    const [wanted, want] = useState(on);
    return (
        <input
            type="checkbox"
            role={role ?? "switch"}
            aria-label={label}
            checked={busy ? wanted : on}
            disabled={onlyLooks || disabled}
            onChange={({ currentTarget: { checked } }) => {
                if (busy) return;
                want(checked);
                act(() => turn(checked));
            }}
            {...rest}
        />
    );
}
