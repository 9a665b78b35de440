// A list, with the chosen item open beside it. ↑ and ↓ move through the list.
import type { ComponentChildren } from "preact";
import type { State } from "../health";
import { isHere } from "../route";
import { Failures } from "./act";
import { Badge } from "./Badge";
import * as css from "./List.module.css";
import { LiveDot } from "./LiveDot";

export const ListDetail = ({ wide, children }: { wide?: boolean; children: ComponentChildren }) => (
    <div class={`${css.split} ${wide ? css.wide : ""}`}>{children}</div>
);

/** Lets ↑ and ↓ move the focus between the lines of a list. For the element around the list. */
export function step(event: KeyboardEvent) {
    const by = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    const list = event.currentTarget as HTMLElement;
    const lines = [...list.querySelectorAll<HTMLElement>("li > :is(a, button):first-child")];
    const place = lines.indexOf(event.target as HTMLElement);
    if (!by || place < 0) return;
    event.preventDefault();
    lines[place + by]?.focus();
}

export const List = ({ children }: { children: ComponentChildren }) => (
    <div class={css.list} onKeyDown={step}>
        <Failures>{children}</Failures>
    </div>
);

export const ListHead = ({ title, children }: { title: string; children?: ComponentChildren }) => (
    <header>
        <h2>{title}</h2>
        {children}
    </header>
);

interface ItemProps {
    href: string;
    current?: boolean;
    state: State;
    word: string;
    name: string;
    badge?: Parameters<typeof Badge>[0];
    time?: string;
    note?: string;
    /** True: the note describes a problem. */
    bad?: boolean;
    children?: ComponentChildren;
}

export const Item = ({
    href,
    current = isHere(href),
    state,
    word,
    name,
    badge,
    time,
    note,
    bad,
    children,
}: ItemProps) => (
    <li class={css.item} aria-current={current || undefined}>
        <a href={href}>
            <LiveDot bare state={state} word={word} />
            <b title={name}>{name}</b>
            {badge && (
                <span class={css.badge}>
                    <Badge {...badge} />
                </span>
            )}
            {time && <time>{time}</time>}
            {note && (
                <small class={bad ? css.bad : ""} title={note}>
                    {note}
                </small>
            )}
        </a>
        {children}
    </li>
);
