// 小ra, drawn once in mascot.svg. His states are told there.
import drawing from "../mascot.svg";
import "./Mascot.css";

export const Mascot = ({ state = "idle", width }: { state?: string; width: number }) => (
    <span
        style={{ width: `${width}px`, display: "block" }}
        dangerouslySetInnerHTML={{ __html: drawing.replace("ra idle", `ra ${state}`) }}
    />
);
