// What a test has shown, where its button is.
import type { ProbeReport } from "../commands";
import { duration } from "../words";
import { Icon } from "./Icon";
import * as css from "./Result.module.css";

export function TestResult({ report }: { report: ProbeReport }) {
    const { ok, reply, latencyMs, tokensPerSec, error } = report;
    const figures = [
        latencyMs !== null && duration(latencyMs).join(" "),
        tokensPerSec !== null && `每秒 ${tokensPerSec.toFixed(1)} token`,
    ].filter(Boolean);
    return (
        <output class={`${css.result} ${ok ? css.good : ""}`}>
            <Icon name={ok ? "check" : "warn"} />
            <span>
                {[ok ? "连得上" : (error ?? "没有回应"), ...(ok ? figures : [])].join("，")}
                {ok && reply && <small>「{reply}」</small>}
            </span>
        </output>
    );
}
