// 小ra, the mascot. The drawing and its states are in mascot.svg.
import { useLayoutEffect, useRef } from "preact/hooks";
import drawing from "../mascot.svg";
import "./Mascot.css";

export function Mascot({ state = "idle", width }: { state?: string; width: number }) {
    const box = useRef<HTMLSpanElement>(null);
    // Only the class of the drawing changes. So 小ra moves smoothly from one state to the next, and
    // a blink only repaints the eyes.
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
