// A text field that offers known values. The user may also type any other value.
import type { Ref } from "preact";
import { useId, useRef, useState } from "preact/hooks";
import { fits } from "../words";
import * as css from "./Combo.module.css";

interface ComboProps {
    label: string;
    value: string;
    options: string[];
    change: (value: string) => void;
    placeholder?: string;
    field?: Ref<HTMLInputElement>;
}

const most = 100;

export function Combo({ label, value, options, change, placeholder, field }: ComboProps) {
    const [open, setOpen] = useState(false);
    const [typed, setTyped] = useState(false);
    const [chosen, choose] = useState(0);
    const list = useId();
    const box = useRef<HTMLUListElement>(null);
    // Shows all options until the user types, because the field may already contain a whole name.
    const fitting = options.filter((one) => !typed || fits(value, one)).slice(0, most);
    const shown = open && fitting.length > 0;

    const take = (option: string) => {
        change(option);
        setOpen(false);
    };
    const keys = (event: KeyboardEvent) => {
        const by = { ArrowDown: 1, ArrowUp: -1 }[event.key];
        if (by) {
            event.preventDefault();
            setOpen(true);
            const next = Math.min(Math.max(shown ? chosen + by : 0, 0), fitting.length - 1);
            choose(next);
            box.current?.children[next]?.scrollIntoView({ block: "nearest" });
        } else if (shown && event.key === "Enter" && fitting[chosen]) {
            event.preventDefault();
            take(fitting[chosen]);
        } else if (shown && event.key === "Escape") {
            event.stopPropagation();
            setOpen(false);
        }
    };
    return (
        <span class={css.combo} onKeyDown={keys}>
            <input
                ref={field}
                role="combobox"
                aria-label={label}
                aria-expanded={shown}
                aria-controls={list}
                aria-activedescendant={shown ? `${list}-${chosen}` : undefined}
                autocomplete="off"
                spellcheck={false}
                placeholder={placeholder}
                value={value}
                onFocus={() => (setOpen(true), setTyped(false))}
                onBlur={() => setOpen(false)}
                onInput={(event) => {
                    change(event.currentTarget.value);
                    setTyped(true);
                    setOpen(true);
                    choose(0);
                }}
            />
            <ul
                id={list}
                class={css.options}
                role="listbox"
                aria-label={label}
                hidden={!shown}
                ref={box}
            >
                {fitting.map((option, i) => (
                    <li
                        key={option}
                        id={`${list}-${i}`}
                        role="option"
                        aria-selected={i === chosen}
                        onPointerDown={(event) => (event.preventDefault(), take(option))}
                    >
                        {option}
                    </li>
                ))}
            </ul>
        </span>
    );
}
