// The health of each model, and the one problem that stops most requests. 概览, the model's row and
// 小ra take their texts from here, so they always agree.
import type { ProviderView, RuntimeStatus, TroubleView } from "./commands";
import type { State } from "./parts/LiveDot";
import { plain, when } from "./words";

/** Returns a text such as 额度用完 (429). */
const why = ({ reason, status }: TroubleView) => (status ? `${reason} (${status})` : reason);

interface Health {
    state: State;
    word: string;
    failedTest?: boolean;
    /** The time of the test, answer or failure on which the state is based. */
    at?: string | null;
}

const time = (text?: string | null) => Date.parse(text ?? "1970-01-01");

export function healthOf(model: ProviderView, traffic?: RuntimeStatus["traffic"]): Health {
    const { name, enabled, status, last_error, last_checked_at: testedAt } = model;
    const isIt = (one: { provider_name: string }) => one.provider_name === name;
    if (!enabled) return { state: "off", word: "已停用", at: testedAt };
    const trouble = traffic?.troubles.find(isIt);
    if (trouble) return { state: "bad", word: why(trouble), at: trouble.last_at };
    const answeredAt = traffic?.recent_channels.find(isIt)?.last_answer_at;
    if (time(answeredAt) > time(testedAt)) return { state: "good", word: "可用", at: answeredAt };
    if (status === "Available") return { state: "good", word: "可用", at: testedAt };
    return status === "Unavailable"
        ? { state: "bad", word: plain(last_error ?? "不可用"), at: testedAt, failedTest: true }
        : { state: "off", word: "没测过", at: testedAt };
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

const minute = 60_000;

/** Returns the problem that stops most requests, or nothing. */
export function whatIsWrong(status: RuntimeStatus, now = Date.now()): Wrong | undefined {
    if (!status.running) return undefined;
    const { traffic, active_provider: active } = status;
    const { troubles, hourly_buckets: minutes, waiting_clients: waiting } = traffic;
    const answeredAt = Math.max(...traffic.recent_channels.map((one) => time(one.last_answer_at)));
    // The trouble of another channel only counts while requests are still sent there.
    const trouble = troubles.find(({ provider_name: name, last_at, stand_in: other }) => {
        const at = Date.parse(last_at);
        const isAsked = other ? other !== active : at > answeredAt;
        return name === active || (isAsked && now - at < minute);
    });
    if (trouble) {
        const { provider_name: name, stand_in: other, times, since } = trouble;
        const told =
            times > 1
                ? `${name} 从 ${when(since)} 起不答了：${why(trouble)}。`
                : `${name} 没答上来：${why(trouble)}。`;
        if (!other) return { says: told, brief: `${name} ${trouble.reason}`, tone: "bad", trouble };
        const brief = `${name} 没答上来，${other} 顶上了`;
        return times > 1
            ? { says: `${told}现在由${other} 顶上。`, brief, tone: "bad", trouble }
            : { says: `${brief}。`, brief, tone: "warn", trouble };
    }
    const latest = minutes.slice(-2);
    if (latest.some((one) => one.failed) && !latest.some((one) => one.success)) {
        const brief = "刚才的请求都失败了";
        return { says: `${brief}。`, brief, tone: "bad" };
    }
    const [longest] = waiting;
    if (longest && isLong(longest.since, now)) {
        const brief = `有个请求等了 ${span(waited(longest.since, now))}，还没有回音`;
        const who = longest.provider_name && `，在等 ${longest.provider_name}`;
        return { says: `${brief}${who}。`, brief, tone: "off" };
    }
    return undefined;
}
