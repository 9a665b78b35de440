// Writes numbers and times for people.

export const count = (figure: number) => figure.toLocaleString("en-US");

/** Returns a large number with its unit, such as 18.4 and "M". */
export function short(figure: number): [figure: string, unit: string] {
    for (const [unit, size] of [
        ["M", 1e6],
        ["K", 1e3],
    ] as const) {
        const part = figure / size;
        if (part >= 0.9995)
            return [count(part < 99.95 ? Math.round(part * 10) / 10 : Math.round(part)), unit];
    }
    return [String(figure), ""];
}

/** Returns a time with its unit, such as 842 and "ms", or 1.24 and "s". */
export const duration = (ms: number): [figure: string, unit: string] =>
    ms < 1000 ? [String(Math.round(ms)), "ms"] : [(ms / 1000).toFixed(ms < 9995 ? 2 : 1), "s"];

/** Returns how long an answer took and how fast it came: 842 ms · 45.7 token/s. */
export const pace = (ms?: number | null, tokensPerSecond?: number | null) =>
    [
        ms != null && duration(ms).join(" "),
        tokensPerSecond && `${tokensPerSecond.toFixed(1)} token/s`,
    ]
        .filter(Boolean)
        .join(" · ");

export function ago(time: string, now = Date.now()): string {
    const seconds = Math.max(0, (now - Date.parse(time)) / 1000);
    if (seconds < 10) return "刚刚";
    if (seconds < 60) return `${Math.floor(seconds)} 秒前`;
    if (seconds < 3600) return `${Math.floor(seconds / 60)} 分钟前`;
    if (seconds < 86400) return `${Math.floor(seconds / 3600)} 小时前`;
    return `${Math.floor(seconds / 86400)} 天前`;
}

/** Returns a text such as 10:42, 昨天 or 3月4日. */
export function when(time: string, now = new Date()): string {
    const then = new Date(time);
    const days = (new Date(now).setHours(0, 0, 0, 0) - new Date(then).setHours(0, 0, 0, 0)) / 864e5;
    if (days < 0.5) return then.toTimeString().slice(0, 5);
    return days < 1.5 ? "昨天" : `${then.getMonth() + 1}月${then.getDate()}日`;
}

/** Splits "claude-cli/2.0.14" into name and version. */
export const client = (label: string): [name: string, version: string] => {
    const [name = "", version = ""] = label.split("/", 2);
    return /^[\d.]+/.test(version) ? [name, version] : [label, ""];
};

/** Returns whether one of the texts contains the text in a filter. */
export const fits = (typed: string, ...texts: (string | null)[]) =>
    texts.some((text) => text?.toLowerCase().includes(typed.trim().toLowerCase()));

/** A few failures among thousands of requests are no problem. */
export const manyFail = (requests: number, failed: number) => failed >= 3 && failed * 10 > requests;

/** Returns a part of the key, which is enough to recognise it. */
export const masked = (key: string) =>
    key.length > 8 ? `${key.slice(0, 4)}****${key.slice(-4)}` : "********";

export const home = (path: string) =>
    path.replace(/^\/(home|Users)\/[^/]+(?=\/|$)|^\/root(?=\/|$)/, "~");

/** Matches one character of a JSON string, but not an escape that is cut off. */
const character = /(?:[^"\\\0-\x1f]|\\u[\dA-Fa-f]{4}|\\["\\/bfnrt])/;

const text = `"(${character.source}+)`;

/** Replaces the JSON or the web page in an error text by the message in it. Both may be cut off. */
export function plain(failure: string): string {
    const start = failure.search(/\[?\{\s*"|<(!doctype|html|head|body)\b/i);
    if (start < 0) {
        const [, words] = failure.match(new RegExp(`^${text}"?$`)) ?? [];
        return words ? JSON.parse(`"${words}"`) : failure;
    }
    const [before, answer] = [failure.slice(0, start), failure.slice(start)];
    if (answer.startsWith("<")) return before + titleOf(answer);
    for (const name of ["message", "msg", "status_msg", "detail", "error"]) {
        const [, words] = answer.match(new RegExp(`"${name}"\\s*:\\s*${text}`)) ?? [];
        // Vendors that pass on the answer of another one put its JSON into their message.
        if (words) return before + plain(JSON.parse(`"${words}"`));
    }
    return failure;
}

function titleOf(page: string): string {
    const [, title] = page.match(/<title>([^<]+)/i) ?? [];
    return (title ?? page.replace(/<[^>]*>?/g, " ")).trim() || "一个网页";
}
