// One tab of a place: the head with the tabs beside it and the view's own buttons, and below it what
// one sees and does.
import { createContext, type ComponentChildren } from "preact";
import { useContext } from "preact/hooks";
import { lookedAt } from "../latest";
import { Failed, Failures } from "./act";
import * as css from "./View.module.css";
import { Tabs, type Tab } from "./Tabs";
import { Unanswered } from "./Unanswered";

export const Here = createContext<{ title: string; tabs: Tab[] }>({ title: "", tabs: [] });

interface ViewProps {
    children: ComponentChildren;
    actions?: ComponentChildren;
    class?: string;
    /** It brings a list of its own, which begins at the edge. */
    bare?: boolean;
    /** Only a part of it scrolls. */
    fixed?: boolean;
}

export function View({ children, actions, class: own = "", bare, fixed }: ViewProps) {
    const { title, tabs } = useContext(Here);
    const unanswered = lookedAt.value.find((one) => one.failure.value);
    return (
        <>
            <header class={css.head}>
                <h1>{title}</h1>
                <Tabs label={title} tabs={tabs} />
                {actions}
            </header>
            <div class={css.wrong}>
                <Failed />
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
