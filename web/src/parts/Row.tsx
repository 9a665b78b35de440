// A line in a sheet: what it is, a word about it below, and what can be done with it.
import type { ComponentChildren } from "preact";
import * as css from "./Row.module.css";

interface RowProps {
    name: string;
    note?: string;
    /** Tells more, and the whole of what is cut. */
    title?: string;
    /** What has to be filled in first. */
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
