import * as css from "./Tabs.module.css";

export interface Tab {
    title: string;
    href: string;
    current: boolean;
}

export const Tabs = ({ tabs, label }: { tabs: Tab[]; label: string }) => (
    <nav class={css.tabs} aria-label={label}>
        {tabs.map(({ title, href, current }) => (
            <a key={href} href={href} aria-current={current ? "page" : undefined}>
                {title}
            </a>
        ))}
    </nav>
);
