// One word that describes a line.
import * as css from "./Badge.module.css";

export const Badge = ({ word, kind }: { word: string; kind?: "blue" | "good" | "warn" }) => (
    <span class={`${css.badge} ${kind ? css[kind] : ""}`}>{word}</span>
);
