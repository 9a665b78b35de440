// The text that the user has typed but not saved yet. A draft only holds changed fields, so the
// other fields show the newest record. It stays when its sheet closes.
import { signal, type Signal } from "@preact/signals";

const drafts = new Map<string, Signal<object>>();

export function useDraft<T extends object>(of: string, record: T) {
    if (!drafts.has(of)) drafts.set(of, signal({}));
    const changes = drafts.get(of) as Signal<Partial<T>>;
    const now: T = { ...record, ...changes.value };

    const set = <Name extends keyof T>(name: Name, value: T[Name]) => {
        const others = { ...changes.value };
        delete others[name];
        changes.value = value === record[name] ? others : { ...others, [name]: value };
    };
    return {
        now,
        set,
        changes: changes.value,
        changed: Object.keys(changes.value).length > 0,
        drop: () => (changes.value = {}),
        /** Use it in a text field: <input {...draft.text("name")} /> */
        text: (name: keyof T) => ({
            value: String(now[name] ?? ""),
            onInput: (event: { currentTarget: { value: string } }) =>
                set(name, event.currentTarget.value as T[keyof T]),
        }),
        /** Use it in a tick box: <input {...draft.tick("enabled")} /> */
        tick: (name: keyof T) => ({
            type: "checkbox" as const,
            checked: Boolean(now[name]),
            onChange: (event: { currentTarget: { checked: boolean } }) =>
                set(name, event.currentTarget.checked as T[keyof T]),
        }),
    };
}
