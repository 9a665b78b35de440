// Settings in groups. Every change is saved at once.
import type { ComponentChildren } from "preact";
import * as css from "./Settings.module.css";

export const Group = ({ title, children }: { title: string; children: ComponentChildren }) => (
    <section class={css.group}>
        <h2>{title}</h2>
        {children}
    </section>
);

interface SettingProps {
    name: ComponentChildren;
    hint?: ComponentChildren;
    children: ComponentChildren;
}

export const Setting = ({ name, hint, children }: SettingProps) => (
    <div class={css.row}>
        <span>
            {name}
            {hint && <small>{hint}</small>}
        </span>
        {children}
    </div>
);

export const settings = css.settings as string;
