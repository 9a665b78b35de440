// Acts at once, and goes back when that fails. What waits for a button is a tick box.
import { useState } from "preact/hooks";
import { useAct } from "./act";

export interface SwitchProps {
    label: string;
    on: boolean;
    turn: (on: boolean) => Promise<unknown>;
    disabled?: boolean;
}

export function Switch({ label, on, turn, disabled }: SwitchProps) {
    const { act, busy } = useAct();
    const [wanted, want] = useState(on);
    return (
        <input
            type="checkbox"
            role="switch"
            aria-label={label}
            checked={busy ? wanted : on}
            disabled={disabled}
            onChange={({ currentTarget: { checked } }) => {
                if (busy) return;
                want(checked);
                act(() => turn(checked));
            }}
        />
    );
}
