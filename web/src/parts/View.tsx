// One tab of a place. At the top are the tabs and the view's own buttons, below them its content.
import { createContext, type ComponentChildren } from "preact";
import { useContext } from "preact/hooks";
import { lookedAt } from "../latest";
import { Failed, Failures, OnlyLooks } from "./act";
import * as css from "./View.module.css";
import { Tabs, type Tab } from "./Tabs";
import { WhoMayChange } from "./WhoMayChange";
import { Unanswered } from "./Unanswered";

export const Here = createContext<{ title: string; tabs: Tab[] }>({ title: "", tabs: [] });

interface ViewProps {
    children: ComponentChildren;
    actions?: ComponentChildren;
    class?: string;
    /** True: the view contains a list that begins at the edge. */
    bare?: boolean;
    /** True: only a part of the view scrolls. */
    fixed?: boolean;
}

export function View({ children, actions, class: own = "", bare, fixed }: ViewProps) {
    const { title, tabs } = useContext(Here);
    const onlyLooks = useContext(OnlyLooks);
    const unanswered = lookedAt.value.find((one) => one.failure.value);
    return (
        <>
            <header class={css.head}>
                <h1>{title}</h1>
                <Tabs label={title} tabs={tabs} />
                {!onlyLooks && actions}
            </header>
            <div class={css.wrong}>
                {onlyLooks && <WhoMayChange />}
                <Failed told={unanswered?.failure.value} />
                {unanswered && <Unanswered question={unanswered} />}
            </div>
            {bare ? (
                children
            ) : (
                <div class={`${css.page} ${fixed ? css.fixed : ""} ${own}`}>
                    <Failures>{children}</Failures>
                </div>
            )}
        </>
    );
}
