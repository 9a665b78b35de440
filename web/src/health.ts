// The health of each model, and the one problem that stops most requests. 概览, the model's row and
// 小ra take their texts from here, so they always agree.
import type { ProviderView, TrafficStatsView, TroubleView } from "./commands";
import { plain, when } from "./words";

export type State = "good" | "off" | "warn" | "bad";

/** Returns a text such as 额度用完 (429). */
const why = ({ reason, status }: TroubleView) => (status ? `${reason} (${status})` : reason);

export function healthOf({ enabled, status, last_error }: ProviderView): [State, word: string] {
    if (!enabled) return ["off", "已停用"];
    if (status === "Available") return ["good", "可用"];
    return status === "Unavailable" ? ["bad", plain(last_error ?? "不可用")] : ["off", "没测过"];
}

/** A wait is shown from this number of seconds on. */
const longWait = 15;
export const waited = (since: string, now = Date.now()) => (now - Date.parse(since)) / 1000;
export const isLong = (since: string, now = Date.now()) => waited(since, now) >= longWait;

/** Returns a text such as 34 秒 or 5 分钟. */
export const span = (seconds: number) =>
    seconds < 120 ? `${Math.floor(seconds)} 秒` : `${Math.floor(seconds / 60)} 分钟`;

export interface Wrong {
    /** The text for 概览. */
    says: string;
    /** A shorter text for the mascot's bubble. */
    brief: string;
    /** "off" is for a wait without a failed attempt, because long answers are ordinary. */
    tone: "bad" | "warn" | "off";
    trouble?: TroubleView;
}

/** Returns the problem that stops most requests, or nothing. */
export function whatIsWrong(
    traffic: Pick<TrafficStatsView, "troubles" | "requests_fail" | "waiting_clients">,
    now = Date.now(),
): Wrong | undefined {
    const stopping = traffic.troubles.filter((one) => one.stops_requests);
    const trouble = stopping.find((one) => !one.stand_in) ?? stopping[0];
    if (trouble) {
        const { provider_name: name, stand_in, times, since } = trouble;
        const told =
            times > 1
                ? `${name} 从 ${when(since)} 起不答了：${why(trouble)}。`
                : `${name} 没答上来：${why(trouble)}。`;
        if (!stand_in)
            return { says: told, brief: `${name} ${trouble.reason}`, tone: "bad", trouble };
        const other = stand_in === name ? `另一个 ${name}` : stand_in;
        const brief = `${name} 没答上来，${other} 顶上了`;
        return times > 1
            ? { says: `${told}现在由${other} 顶上。`, brief, tone: "bad", trouble }
            : { says: `${brief}。`, brief, tone: "warn", trouble };
    }
    if (traffic.requests_fail) {
        const brief = "刚才的请求都失败了";
        return { says: `${brief}。`, brief, tone: "bad" };
    }
    const [longest] = traffic.waiting_clients;
    if (longest && isLong(longest.since, now)) {
        const brief = `有个请求等了 ${span(waited(longest.since, now))}，还没有回音`;
        const who = longest.provider_name && `，在等 ${longest.provider_name}`;
        return { says: `${brief}${who}。`, brief, tone: "off" };
    }
    return undefined;
}
