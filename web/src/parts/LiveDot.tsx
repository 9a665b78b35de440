// How something is doing, as colour, shape and word. In a list the word is the tooltip.
import * as css from "./LiveDot.module.css";

export type State = "good" | "off" | "warn" | "bad";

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
