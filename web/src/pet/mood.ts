// Chooses the mood of 小ra from the state of the gateway.
import type { RuntimeStatus } from "../commands";
import { whatIsWrong } from "../health";

export type Mood = "idle" | "working" | "happy" | "worried" | "sleep";

export interface Seen {
    running: boolean;
    total: number;
    failed: number;
    /** The time of the latest request, in milliseconds. */
    activeAt: number;
    /** Identifies the last problem that 小ra has mentioned. A new value makes 小ra speak again. */
    told: string;
    worried: boolean;
}

interface Feeling {
    mood: Mood;
    /** The text for the bubble. */
    says?: string;
}

/** `before` is the result of the last call, and undefined in the first one. */
export function feel(status: RuntimeStatus, before: Seen | undefined, now: number) {
    const { total_requests: total, failed_count: failed, active_requests } = status.traffic;
    const asked = total - (before?.total ?? total);
    const wrong = status.running ? whatIsWrong(status.traffic) : undefined;
    const trouble = wrong?.trouble;
    const served = trouble !== undefined && trouble.stand_in !== "";
    // A gateway that was off from the start is no worry.
    const worried = status.running
        ? wrong?.tone === "bad" && !served
        : !!before && (before.running || before.worried);
    const seen: Seen = {
        running: status.running,
        total,
        failed,
        activeAt: !before || asked > 0 || active_requests > 0 ? now : before.activeAt,
        // 小ra mentions every failure. When another model takes over, one mention is enough.
        told: wrong ? `${served ? trouble.since + trouble.stand_in_id : trouble?.last_at ?? failed}` : "",
        worried,
    };
    const lost = failed - (before?.failed ?? failed);
    return { seen, feeling: feeling() };

    function feeling(): Feeling {
        if (before?.running && !status.running) return { mood: "worried", says: "网关停了" };
        if (before && !before.running && status.running) return { mood: "happy", says: "网关好了" };
        const mood = worried ? "worried" : active_requests > 0 ? "working" : "idle";
        if (wrong) {
            // Repeats the reason as long as a request is waiting.
            const says = seen.told !== before?.told || (!served && active_requests > 0);
            return { mood, says: says ? wrong.brief : undefined };
        }
        if (before?.worried && asked > lost) return { mood: "happy", says: "又有回音了" };
        if (lost > 0 && lost >= asked)
            return {
                mood: "worried",
                says: lost > 1 ? `刚才 ${lost} 次请求都失败了` : "刚才的请求失败了",
            };
        return { mood };
    }
}
