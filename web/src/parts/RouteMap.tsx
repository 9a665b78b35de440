// Shows which clients ask and which channels answer. A line leads from each client to the channel
// of its latest request. The line is blue within the last minute, and red and broken when the
// channel doesn't answer.
import type { TrafficStatsView, TroubleView, WaitingClientView } from "../commands";
import { isLong, span, waited } from "../health";
import { path } from "../route";
import { ago, client, count } from "../words";
import * as css from "./RouteMap.module.css";

const row = 36;

/** Returns the id of a channel. Requests that reach no provider have a channel with a name alone. */
const idOf = (one: { provider_id: string; provider_name: string }) =>
    one.provider_id || one.provider_name;

interface Asker {
    label: string;
    /** The channel of the latest request, and its time. */
    to: string;
    at: string;
    requests: number;
    wait?: WaitingClientView;
}

interface Channel {
    id: string;
    name: string;
    model: string;
    requests: number;
    failed: number;
    trouble?: TroubleView;
}

function askers({ recent_clients, waiting_clients }: TrafficStatsView): Asker[] {
    const all: Asker[] = recent_clients.map((one) => ({
        label: one.label,
        to: idOf(one),
        at: one.last_at,
        requests: one.request_count,
        wait: waiting_clients.find((wait) => wait.label === one.label),
    }));
    // Adds clients that have not got their first answer yet.
    for (const wait of waiting_clients)
        if (!all.some((one) => one.label === wait.label))
            all.push({
                label: wait.label,
                to: idOf(wait),
                at: wait.since,
                requests: 0,
                wait,
            });
    // Sorts by requests. By time, the clients would change places with every request.
    return all.sort((a, b) => b.requests - a.requests);
}

function channels({ recent_channels, troubles }: TrafficStatsView, asked: Asker[]): Channel[] {
    const all: Channel[] = recent_channels.map((one) => ({
        id: idOf(one),
        name: one.provider_name,
        model: one.last_model,
        requests: one.request_count,
        failed: one.failed_count,
        trouble: troubles.find((trouble) => idOf(trouble) === idOf(one)),
    }));
    const add = (one: TroubleView | WaitingClientView, trouble?: TroubleView) => {
        const id = idOf(one);
        if (id && !all.some((other) => other.id === id))
            all.push({ id, name: one.provider_name, model: "", requests: 0, failed: 0, trouble });
    };
    for (const trouble of troubles) add(trouble, trouble);
    for (const { wait } of asked) if (wait) add(wait);
    return all;
}

type Line = "" | "live" | "broken";

function lineOf({ to, at, wait }: Asker, { id, trouble }: Channel): Line | undefined {
    const since = trouble && Date.parse(trouble.since);
    const failed = since !== undefined && Date.parse(at) >= since;
    if (trouble && (wait?.failed || (failed && [id, trouble.stand_in_id].includes(to))))
        return "broken";
    if (wait && idOf(wait) === id) return "live";
    if (to !== id) return undefined;
    return Math.abs(waited(at)) < 60 ? "live" : "";
}

/** Says that a list shows only some of all. */
const some = (all: number, shown: number, which: string) =>
    all > shown && ` · ${all} 个里${which}的 ${shown} 个`;

export function RouteMap({ traffic }: { traffic: TrafficStatsView }) {
    const left = askers(traffic);
    const right = channels(traffic, left);
    const lines = left.flatMap((one, from) =>
        right.flatMap((channel, to) => {
            const line = lineOf(one, channel);
            if (line === undefined) return [];
            const [a, b] = [(from + 0.5) * row, (to + 0.5) * row];
            return [{ curve: `M8 ${a}C62 ${a} 50 ${b} 104 ${b}`, line }];
        }),
    );
    const drawn = (kind: Line) =>
        lines
            .filter(({ line }) => line === kind)
            .map(({ curve }) => <path key={curve} d={curve} class={kind && css[kind]} />);
    if (!left.length) return null;
    return (
        <section class={css.routes}>
            <div>
                <h2>
                    谁在问
                    {some(traffic.active_clients, traffic.recent_clients.length, "最近")}
                </h2>
                <ul>
                    {left.map((one) => (
                        <AskerRow key={one.label} {...one} />
                    ))}
                </ul>
            </div>
            <svg width={112} height={Math.max(left.length, right.length) * row} aria-hidden="true">
                {drawn("")}
                {drawn("broken")}
                {drawn("live")}
            </svg>
            <div>
                <h2>
                    谁在答
                    {some(traffic.active_channels, traffic.recent_channels.length, "最忙")}
                </h2>
                <ul>
                    {right.map((one) => (
                        <ChannelRow key={one.id} {...one} />
                    ))}
                </ul>
            </div>
        </section>
    );
}

function AskerRow({ label, at, requests, wait }: Asker) {
    const [name, version] = client(label);
    const waits = wait && isLong(wait.since);
    return (
        <li>
            <span class={css.cut} title={label}>
                {name} <small>{version}</small>
            </span>
            <small class={`${css.push} ${waits && wait.failed ? css.bad : ""}`}>
                {waits ? `等了 ${span(waited(wait.since))}` : ago(at)}
            </small>
            <b>{count(requests)}</b>
        </li>
    );
}

function ChannelRow({ name, model, requests, failed, trouble }: Channel) {
    const told = trouble
        ? `${trouble.reason} · ${ago(trouble.last_at)}`
        : failed > 0 && `${count(failed)} 失败`;
    return (
        <li>
            <span class={css.cut} title={name}>
                {name}
            </span>
            <small class={css.cut}>{model}</small>
            {told && (
                <small class={trouble ? css.bad : undefined}>
                    <a href={path("overview", "logs", name)}>{told}</a>
                </small>
            )}
            <b>{count(requests)}</b>
        </li>
    );
}
