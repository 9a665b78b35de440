// Who asks and who answers. A line leads from each client to where its latest request went; it is
// blue within the last minute.
import type { TrafficStatsView } from "../commands";
import { path } from "../route";
import { ago, client, count } from "../words";
import * as css from "./RouteMap.module.css";

const row = 36;

// A few failures among thousands are no matter.
const manyFail = (requests: number, failed: number) => failed >= 3 && failed * 10 > requests;

export function RouteMap({ traffic }: { traffic: TrafficStatsView }) {
    const channels = traffic.recent_channels;
    // They come with the latest first, which would change places with every request.
    const clients = traffic.recent_clients.toSorted((a, b) => b.request_count - a.request_count);
    const lines = clients.flatMap((one, from) => {
        const to = channels.findIndex((channel) => channel.provider_name === one.provider_name);
        if (to < 0) return [];
        const [a, b] = [(from + 0.5) * row, (to + 0.5) * row];
        const live = Date.now() - Date.parse(one.last_at) < 60_000;
        return [{ curve: `M8 ${a}C62 ${a} 50 ${b} 104 ${b}`, live }];
    });
    return (
        <section class={css.routes}>
            <div>
                <h2>谁在问</h2>
                <ul>
                    {clients.map((one) => {
                        const [name, version] = client(one.label);
                        return (
                            <li key={one.label}>
                                <span class={css.cut} title={one.label}>
                                    {name} <small>{version}</small>
                                </span>
                                <small class={css.push}>{ago(one.last_at)}</small>
                                <b>{count(one.request_count)}</b>
                            </li>
                        );
                    })}
                </ul>
            </div>
            <svg
                width={112}
                height={Math.max(clients.length, channels.length) * row}
                aria-hidden="true"
            >
                {lines
                    .sort((a, b) => Number(a.live) - Number(b.live))
                    .map(({ curve, live }) => (
                        <path key={curve} d={curve} class={live ? css.live : undefined} />
                    ))}
            </svg>
            <div>
                <h2>谁在答</h2>
                <ul>
                    {channels.map((one) => (
                        <li key={one.provider_name}>
                            <span class={css.cut} title={one.provider_name}>
                                {one.provider_name}
                            </span>
                            <small class={css.cut}>{one.last_model}</small>
                            {one.failed_count > 0 && (
                                <small
                                    class={`${css.push} ${manyFail(one.request_count, one.failed_count) ? css.bad : ""}`}
                                >
                                    <a href={path("overview", "logs", one.provider_name)}>
                                        {count(one.failed_count)} 失败
                                    </a>
                                </small>
                            )}
                            <b class={one.failed_count ? undefined : css.push}>
                                {count(one.request_count)}
                            </b>
                        </li>
                    ))}
                </ul>
            </div>
        </section>
    );
}
