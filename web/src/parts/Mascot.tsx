// 小ra, drawn once in mascot.svg. His states are told there.
import { useLayoutEffect, useRef } from "preact/hooks";
import drawing from "../mascot.svg";
import "./Mascot.css";

export function Mascot({ state = "idle", width }: { state?: string; width: number }) {
    const box = useRef<HTMLSpanElement>(null);
    // The drawing stays and only changes its state: he moves from one to the next, and a blink
    // paints his eyes alone.
    useLayoutEffect(
        () => box.current?.firstElementChild?.setAttribute("class", `ra ${state}`),
        [state],
    );
    return (
        <span
            ref={box}
            style={{ width: `${width}px`, display: "block" }}
            dangerouslySetInnerHTML={{ __html: drawing }}
        />
    );
}
