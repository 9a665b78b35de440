// A text field with a button. Enter presses the button. When the action fails, the text stays in
// the field.
import { useContext, useState } from "preact/hooks";
import { OnlyLooks, useAct } from "./act";
import * as css from "./Entry.module.css";

interface EntryProps {
    label: string;
    placeholder: string;
    button: string;
    busyText?: string;
    /** True: the field gets the focus when it appears. */
    focus?: boolean;
    take: (text: string) => Promise<unknown>;
}

const takeFocus = (field: HTMLInputElement | null) => field?.focus();

export function Entry({ label, placeholder, button, busyText, focus, take }: EntryProps) {
    const { act, busy, slow } = useAct();
    const [text, type] = useState("");
    const enter = async (event: Event) => {
        event.preventDefault();
        if (text.trim() && !busy && (await act(() => take(text.trim())))) type("");
    };
    if (useContext(OnlyLooks)) return null;
    return (
        <form class={css.entry} onSubmit={enter}>
            <input
                ref={focus ? takeFocus : undefined}
                aria-label={label}
                placeholder={placeholder}
                spellcheck={false}
                value={text}
                onInput={(event) => type(event.currentTarget.value)}
            />
            <button aria-busy={slow || undefined} disabled={!text.trim()}>
                {slow && busyText ? busyText : button}
            </button>
        </form>
    );
}
