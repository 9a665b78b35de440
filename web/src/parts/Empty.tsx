// Fills an empty view. It says what will be shown here, and offers the one thing to do now.
import type { ComponentChildren } from "preact";
import * as css from "./Empty.module.css";

export const Empty = ({ title, children }: { title: string; children: ComponentChildren }) => (
    <div class={css.empty}>
        <h2>{title}</h2>
        {children}
    </div>
);
