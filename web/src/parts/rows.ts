// Draws only the visible lines of a long list. All lines must have the same height.
import type { RefObject } from "preact";
import { useEffect, useState } from "preact/hooks";

const spare = 20;

/** Returns which lines to draw. `above` and `below` are the heights of the other lines. */
export function useSeen(scroller: RefObject<HTMLElement | null>, lines: number, height: number) {
    const [first, setFirst] = useState(0);
    const [many, setMany] = useState(60);
    useEffect(() => {
        const box = scroller.current;
        if (!box) return;
        const look = () => {
            setFirst(Math.max(0, Math.floor(box.scrollTop / height / spare - 1) * spare));
            setMany(Math.ceil(box.clientHeight / height) + 3 * spare);
        };
        look();
        box.addEventListener("scroll", look, { passive: true });
        const resized = new ResizeObserver(look);
        resized.observe(box);
        return () => {
            box.removeEventListener("scroll", look);
            resized.disconnect();
        };
    }, [height]);
    const from = Math.min(first, Math.max(0, lines - many));
    const to = Math.min(lines, from + many);
    return { from, to, above: from * height, below: (lines - to) * height };
}
