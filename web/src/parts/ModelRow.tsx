// One model of a provider, with the result of its last test.
import type { ComponentChildren } from "preact";
import { pace, plain } from "../words";
import * as css from "./ModelRow.module.css";

interface Probe {
    ok: boolean;
    error?: string | null;
    latencyMs: number | null;
    tokensPerSec?: number;
    chatOnly: boolean;
}

interface ModelRowProps {
    name: string;
    title?: string;
    probe?: Probe | null;
    children: ComponentChildren;
}

function told(probe?: Probe | null) {
    if (!probe) return "没测过";
    if (!probe.ok) return plain(probe.error ?? "不可用");
    // An answer to a request has no figures.
    const figures = probe.latencyMs ? pace(probe.latencyMs, probe.tokensPerSec) : "可用";
    return probe.chatOnly ? `${figures} · 不会用工具` : figures;
}

export const ModelRow = ({ name, title = name, probe, children }: ModelRowProps) => (
    <li class={css.model}>
        <span title={title}>{name}</span>
        <small class={probe?.ok === false ? css.bad : undefined} title={told(probe)}>
            {told(probe)}
        </small>
        {children}
    </li>
);
