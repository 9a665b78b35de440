// A field that is saved when the user leaves it or presses Enter. When saving fails, the text stays
// in the field.
import { useState } from "preact/hooks";
import { useAct } from "./act";
import * as css from "./Settings.module.css";

interface SavedFieldProps {
    label: string;
    value: string;
    /** Returns an error message that says what to enter instead. */
    wrong: (text: string) => string | undefined;
    save: (text: string) => Promise<unknown>;
    wide?: boolean;
}

export function SavedField({ label, value, wrong, save, wide }: SavedFieldProps) {
    const { act, busy } = useAct();
    const [typed, type] = useState(value);
    const [touched, touch] = useState(false);
    const shown = touched ? typed : value;
    const complaint = wrong(shown);
    const leave = async () => {
        if (!touched || complaint || busy) return;
        if (shown === value || (await act(() => save(shown)))) touch(false);
    };
    return (
        <>
            {complaint && <small class={css.wrong}>{complaint}</small>}
            <input
                class={wide ? css.wide : css.short}
                aria-label={label}
                aria-invalid={!!complaint}
                value={shown}
                onInput={(event) => (touch(true), type(event.currentTarget.value))}
                onBlur={leave}
                onKeyDown={(event) => event.key === "Enter" && leave()}
            />
        </>
    );
}

interface SavedNumberProps {
    label: string;
    value: number;
    min: number;
    max: number;
    save: (value: number) => Promise<unknown>;
}

export const SavedNumber = ({ label, value, min, max, save }: SavedNumberProps) => (
    <SavedField
        label={label}
        value={String(value)}
        wrong={(text) =>
            /^\d+$/.test(text) && +text >= min && +text <= max ? undefined : `${min} 到 ${max}`
        }
        save={(text) => save(Number(text))}
    />
);
