// What 小ra feels, worked out from how the gateway is doing.
import type { RuntimeStatus } from "../commands";

export type Mood = "idle" | "working" | "happy" | "worried" | "sleep";

export interface Seen {
    running: boolean;
    total: number;
    failed: number;
    /** When somebody last asked something, in ms. */
    activeAt: number;
}

interface Feeling {
    mood: Mood;
    /** What a bubble says of it. */
    says?: string;
}

/** `before` is what he saw the last time; nothing when he has just woken up. */
export function feel(status: RuntimeStatus, before: Seen | undefined, now: number) {
    const { total_requests: total, failed_count: failed, active_requests } = status.traffic;
    const asked = total - (before?.total ?? total);
    const seen: Seen = {
        running: status.running,
        total,
        failed,
        activeAt: !before || asked > 0 || active_requests > 0 ? now : before.activeAt,
    };
    const lost = failed - (before?.failed ?? failed);
    return { seen, feeling: feeling() };

    function feeling(): Feeling {
        if (before && before.running && !status.running)
            return { mood: "worried", says: "网关停了" };
        if (before && !before.running && status.running) return { mood: "happy", says: "网关好了" };
        if (lost > 0 && lost >= asked)
            return {
                mood: "worried",
                says: lost > 1 ? `刚才 ${lost} 次请求都失败了` : "刚才的请求失败了",
            };
        return { mood: active_requests > 0 ? "working" : "idle" };
    }
}
