// What will be here, and the one thing to do now.
import type { ComponentChildren } from "preact";
import * as css from "./Empty.module.css";

export const Empty = ({ title, children }: { title: string; children: ComponentChildren }) => (
    <div class={css.empty}>
        <h2>{title}</h2>
        {children}
    </div>
);
