// The result of a test, shown beside its button.
import type { ProbeReport } from "../commands";
import { pace } from "../words";
import { Icon } from "./Icon";
import * as css from "./TestResult.module.css";

export function TestResult({ report }: { report: ProbeReport }) {
    const { ok, reply, latencyMs, tokensPerSec, error } = report;
    return (
        <output class={`${css.result} ${ok ? css.good : ""}`}>
            <Icon name={ok ? "check" : "warn"} />
            <span>
                {ok ? `连得上，${pace(latencyMs, tokensPerSec)}` : (error ?? "没有回应")}
                {reply && <small>「{reply}」</small>}
            </span>
        </output>
    );
}
