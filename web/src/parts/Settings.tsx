// Settings in groups. Every change is saved at once.
import type { ComponentChildren } from "preact";
import * as css from "./Settings.module.css";
import { Switch } from "./Switch";

export const Group = ({ title, children }: { title: string; children: ComponentChildren }) => (
    <section class={css.group}>
        <h2>{title}</h2>
        {children}
    </section>
);

interface SettingProps {
    name: ComponentChildren;
    hint?: ComponentChildren;
    children?: ComponentChildren;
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

interface SwitchSettingProps {
    name: string;
    hint?: ComponentChildren;
    on: boolean;
    turn: (on: boolean) => Promise<unknown>;
}

export const SwitchSetting = ({ name, hint, on, turn }: SwitchSettingProps) => (
    <Setting name={name} hint={hint}>
        <Switch label={name} on={on} turn={turn} />
    </Setting>
);

export const settings = css.settings as string;
