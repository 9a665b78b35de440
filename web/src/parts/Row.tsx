// A line in a sheet: a name, a note below it, and buttons.
import type { ComponentChildren } from "preact";
import * as css from "./Row.module.css";

interface RowProps {
    name: string;
    note?: string;
    /** The tooltip, with more details or the full text. */
    title?: string;
    /** A field that must be filled in before the buttons can be used. */
    field?: ComponentChildren;
    children?: ComponentChildren;
}

export const Row = ({ name, note, title = note ?? name, field, children }: RowProps) => (
    <li class={css.row}>
        <span title={title}>
            {name}
            {note && <small>{note}</small>}
            {field}
        </span>
        {children}
    </li>
);
