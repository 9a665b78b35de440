// A state, shown by colour, shape and word. In lists, the word is only in the tooltip.
import type { State } from "../health";
import * as css from "./LiveDot.module.css";

export const LiveDot = ({ state, word, bare }: { state: State; word: string; bare?: boolean }) => (
    <span
        class={`${css.dot} ${state === "good" ? "" : css[state]}`}
        role={bare ? "img" : undefined}
        aria-label={bare ? word : undefined}
        title={bare ? word : undefined}
    >
        {bare ? null : word}
    </span>
);
