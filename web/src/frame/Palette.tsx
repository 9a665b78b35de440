// The search field behind Ctrl K. It finds places, models, agents and the buttons of the current
// view.
import { signal } from "@preact/signals";
import { useLayoutEffect, useId, useRef, useState } from "preact/hooks";
import { leadsSomewhere, profiles, providers, usable } from "../data";
import { offers } from "../invoke";
import { Failures, useAct } from "../parts/act";
import { Icon, type IconName } from "../parts/Icon";
import { goTo, path } from "../route";
import { makeCurrent } from "../views/changes";
import * as css from "./Palette.module.css";
import { places } from "./places";

interface Entry {
    icon: IconName;
    name: string;
    where: string;
    act: () => unknown;
}

export const palette = signal(false);

const to = (href: string) => () => goTo(href);

function entries(): Entry[] {
    const all: Entry[] = places.flatMap((place) =>
        place.tabs.map((tab) => ({
            icon: place.icon,
            name: tab.title,
            where: place.title,
            act: to(tab.href),
        })),
    );
    const models = offers("set_active_provider") ? providers.value : [];
    for (const model of models?.filter(leadsSomewhere) ?? []) {
        const { id, name } = model;
        all.push({ icon: "layers", name, where: "模型配置", act: to(path("models", "list", id)) });
        if (usable.value.includes(model))
            all.push({
                icon: "check",
                name: `把 ${name} 设为当前模型`,
                where: "",
                act: () => makeCurrent(id),
            });
    }
    for (const { id, name, configured, discovered } of profiles.value ?? [])
        if (configured || discovered)
            all.push({
                icon: "enter",
                name,
                where: "Agent",
                act: to(path("takeover", "agents", id)),
            });
    for (const button of document.querySelectorAll<HTMLButtonElement>("main header button:enabled"))
        if (button.innerText.trim())
            all.push({
                icon: "right",
                name: button.innerText.trim(),
                where: "这一页",
                act: () => button.click(),
            });
    return all;
}

export const Palette = () =>
    palette.value ? (
        <Failures>
            <Open />
        </Failures>
    ) : null;

function Open() {
    const { act } = useAct();
    const [all] = useState(entries);
    const [text, type] = useState("");
    const [chosen, choose] = useState(0);
    const list = useId();
    const box = useRef<HTMLUListElement>(null);
    const field = useRef<HTMLInputElement>(null);
    useLayoutEffect(() => {
        const before = document.activeElement as HTMLElement | null;
        field.current?.focus();
        // The chosen entry may have opened something that has the focus now.
        return () => document.activeElement === field.current && before?.focus();
    }, []);

    const words = text.toLowerCase().split(/\s+/).filter(Boolean);
    const found = all.filter(({ name, where }) =>
        words.every((word) => `${name} ${where}`.toLowerCase().includes(word)),
    );
    const close = () => (palette.value = false);
    const take = async (entry?: Entry) => {
        if (entry && (await act(async () => entry.act()))) close();
    };
    const keys = (event: KeyboardEvent) => {
        const by = { ArrowDown: 1, ArrowUp: -1 }[event.key];
        if (by) {
            event.preventDefault();
            const next = Math.min(Math.max(chosen + by, 0), found.length - 1);
            choose(next);
            box.current?.children[next]?.scrollIntoView({ block: "nearest" });
        }
        if (event.key === "Enter" && !event.isComposing) {
            // The entry may move the focus to a button, which this press of ↵ must not press.
            event.preventDefault();
            take(found[chosen]);
        }
        if (event.key !== "Escape") return;
        event.stopPropagation();
        close();
    };
    return (
        <div class={css.veil} onPointerDown={close}>
            <div
                class={css.palette}
                role="dialog"
                aria-label="跳转"
                onPointerDown={(event) => event.stopPropagation()}
                onKeyDown={keys}
            >
                <input
                    ref={field}
                    role="combobox"
                    aria-label="跳转到"
                    aria-expanded="true"
                    aria-controls={list}
                    aria-activedescendant={found.length ? `${list}-${chosen}` : undefined}
                    placeholder="去哪里，或者做什么"
                    value={text}
                    onInput={(event) => (type(event.currentTarget.value), choose(0))}
                />
                <ul id={list} role="listbox" aria-label="去处" ref={box}>
                    {found.map((entry, i) => (
                        <li
                            key={entry.name + entry.where}
                            id={`${list}-${i}`}
                            role="option"
                            aria-selected={i === chosen}
                            onPointerMove={() => choose(i)}
                            onClick={() => take(entry)}
                        >
                            <Icon name={entry.icon} />
                            <span>{entry.name}</span>
                            <small>{entry.where}</small>
                        </li>
                    ))}
                </ul>
                {!found.length && <p role="status">没有找到「{text.trim()}」</p>}
            </div>
        </div>
    );
}
