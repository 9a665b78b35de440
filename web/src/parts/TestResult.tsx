// The result of a test, shown beside its button.
import type { ProbeReport } from "../commands";
import { pace, plain } from "../words";
import { Icon } from "./Icon";
import * as css from "./TestResult.module.css";

export function TestResult({ report }: { report: ProbeReport }) {
    const { ok, reply, latencyMs, tokensPerSec, error } = report;
    const words = reply && !ok ? plain(reply) : reply;
    const whole = plain(error ?? "没有回应");
    // The error text may be cut off. The reply then holds the vendor's whole message.
    const refusal = words ? whole.replace(/：.*…$/, "") : whole;
    return (
        <div class={`${css.result} ${ok ? css.good : ""}`}>
            <Icon name={ok ? "check" : "warn"} />
            <span>
                {ok ? `连得上，${pace(latencyMs, tokensPerSec)}` : refusal}
                {words && !refusal.includes(words) && <small>「{words}」</small>}
            </span>
        </div>
    );
}
