// A chart of the requests in the last sixty minutes. Failures are red and on top.
import { count } from "../words";
import * as css from "./Bars.module.css";

const height = 60;

interface BarsProps {
    minutes: Array<{ success: number; failed: number }>;
    /** The number of requests that have no answer yet. */
    waiting: number;
}

export function Bars({ minutes, waiting }: BarsProps) {
    const most = Math.max(...minutes.map((minute) => minute.success + minute.failed), 0);
    // A single request must still be visible.
    const high = (requests: number) =>
        requests && Math.max(2, Math.round((requests / most) * height));
    const column = (place: number, from: number, size: number) =>
        size ? `M${place * 10 + 3.5} ${from}v-${size}` : "";
    const all = minutes.map((minute) => high(minute.success + minute.failed));
    const failed = minutes.map((minute, i) => Math.min(high(minute.failed), all[i]!));
    return (
        <figure class={css.figure}>
            <svg
                class={css.bars}
                viewBox={`0 0 ${minutes.length * 10 - 3} ${height}`}
                preserveAspectRatio="none"
                role="img"
                aria-label={`过去一小时每分钟的请求，最多 ${count(most)} 次`}
            >
                <path d={all.map((size, i) => column(i, height, size - failed[i]!)).join("")} />
                <path
                    class={css.failed}
                    d={all
                        .map((size, i) => column(i, height - size + failed[i]!, failed[i]!))
                        .join("")}
                />
            </svg>
            <figcaption>
                <span>60 分钟前</span>
                <span>
                    {most ? `每分钟最多 ${count(most)} 次` : waiting ? "在等回答" : "这一小时没有请求"}
                </span>
                <span>现在</span>
            </figcaption>
        </figure>
    );
}
