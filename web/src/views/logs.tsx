// 概览 › 日志: the newest at the bottom.
import { useEffect, useMemo, useRef, useState } from "preact/hooks";
import { invoke, offers } from "../invoke";
import { Latest, useFresh } from "../latest";
import { Button } from "../parts/Button";
import { Segment } from "../parts/Fields";
import { Search } from "../parts/Search";
import { View } from "../parts/View";
import { route } from "../route";
import { fits } from "../words";
import * as css from "./logs.module.css";

const logs = new Latest("read_logs", { lines: 500 });

interface Line {
    text: string;
    time: string;
    level: string;
    message: string;
    fields: string;
}

// What other programs wrote between ours is shown as it is.
function read(text: string): Line {
    try {
        const { timestamp, level, fields } = JSON.parse(text);
        const { message, ...others } = fields;
        return {
            text,
            time: new Date(timestamp).toTimeString().slice(0, 8),
            level,
            message,
            fields: Object.entries(others)
                .map(
                    ([name, value]) =>
                        `${name}=${typeof value === "string" ? value : JSON.stringify(value)}`,
                )
                .join("  "),
        };
    } catch {
        return { text, time: "", level: "", message: text, fields: "" };
    }
}

const levels = { all: "全部", warning: "警告和错误", error: "错误" };
type Level = keyof typeof levels;
const wanted: Record<Level, (level: string) => boolean> = {
    all: () => true,
    warning: (level) => level === "warning" || level === "error",
    error: (level) => level === "error",
};

export function Logs() {
    useFresh(logs, 2000);
    // A link from a failure opens the warnings and errors about it.
    const about = route.value.item;
    const [level, setLevel] = useState<Level>(about ? "warning" : "all");
    const [filter, setFilter] = useState(about);
    const newest = useMemo(() => logs.value?.map(read) ?? [], [logs.value]);
    // While the user has scrolled up, the lines stay: new ones would push the old ones out.
    const [held, hold] = useState<Line[] | undefined>();
    const lines = held ?? newest;
    const shown = lines.filter((line) => wanted[level](line.level) && fits(filter, line.text));

    const list = useRef<HTMLUListElement>(null);
    useEffect(() => {
        if (!held) list.current!.scrollTop = list.current!.scrollHeight;
    });
    const scrolled = ({ currentTarget: at }: { currentTarget: HTMLElement }) =>
        hold(at.scrollHeight - at.scrollTop - at.clientHeight < 20 ? undefined : lines);

    return (
        <View
            fixed
            class={css.logs}
            actions={
                offers("open_config_dir") && (
                    <Button icon="folder" act={() => invoke("open_config_dir")}>
                        打开目录
                    </Button>
                )
            }
        >
            <div class={css.bar}>
                <Search
                    label="筛选日志"
                    placeholder="按文字筛选，比如 Kimi 或 401"
                    text={filter}
                    type={setFilter}
                />
                <Segment label="级别" value={level} choices={levels} choose={setLevel} />
                <small>{held && held !== newest ? "滚到底看新的" : `${shown.length} 行`}</small>
            </div>
            {level === "error" && !shown.length && (
                <p class={css.none}>
                    没有错误，
                    <Button kind="quiet" act={() => setLevel("warning")}>
                        看看警告
                    </Button>
                </p>
            )}
            <ul class={css.lines} ref={list} onScroll={scrolled} tabIndex={0} aria-label="日志">
                {shown.map((line, i) => (
                    <li key={i} class={css[line.level]}>
                        <time>{line.time}</time>
                        <span>
                            <b>{line.message}</b> <i>{line.fields}</i>
                        </span>
                    </li>
                ))}
            </ul>
        </View>
    );
}
