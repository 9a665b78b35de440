// One tab of a place: the head with the tabs beside it and the view's own buttons, and below it what
// one sees and does.
import { createContext, type ComponentChildren } from "preact";
import { useContext } from "preact/hooks";
import { Failures } from "./act";
import * as css from "./View.module.css";
import { Tabs, type Tab } from "./Tabs";

export const Here = createContext<{ title: string; tabs: Tab[] }>({ title: "", tabs: [] });

interface ViewProps {
    children: ComponentChildren;
    actions?: ComponentChildren;
    class?: string;
}

export function View({ children, actions, class: own = "" }: ViewProps) {
    const { title, tabs } = useContext(Here);
    return (
        <>
            <header class={css.head}>
                <h1>{title}</h1>
                <Tabs label={title} tabs={tabs} />
                {actions}
            </header>
            <div class={`${css.page} ${own}`}>
                <Failures>{children}</Failures>
            </div>
        </>
    );
}
