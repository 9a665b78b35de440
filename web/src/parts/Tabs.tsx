// The tabs of a place or of a sheet.
import * as css from "./Tabs.module.css";

/** A tab opens another address or changes the content below it. */
export type Tab = { title: string; current: boolean } & ({ href: string } | { turn: () => void });

export const Tabs = ({ tabs, label }: { tabs: Tab[]; label: string }) => (
    <nav class={css.tabs} aria-label={label}>
        {tabs.map((tab) => {
            const current = tab.current ? "page" : undefined;
            return "href" in tab ? (
                <a key={tab.title} href={tab.href} aria-current={current}>
                    {tab.title}
                </a>
            ) : (
                <button key={tab.title} type="button" aria-current={current} onClick={tab.turn}>
                    {tab.title}
                </button>
            );
        })}
    </nav>
);
