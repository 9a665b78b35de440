// The frame around every view: the gateway's state and the list of places.
import type { ComponentChildren } from "preact";
import { useEffect, useErrorBoundary, useRef } from "preact/hooks";
import { drifts, failedTest, freeRoutes, profiles, providers, settingsFile, wrong } from "../data";
import { useEvent } from "../events";
import type { State } from "../health";
import { isColleague, offers } from "../invoke";
import { useFresh } from "../latest";
import { OnlyLooks } from "../parts/act";
import { Button } from "../parts/Button";
import { destination } from "../parts/destinations";
import { Icon } from "../parts/Icon";
import { LiveDot } from "../parts/LiveDot";
import { Notice } from "../parts/Notice";
import { Toast } from "../parts/Toast";
import { Here } from "../parts/View";
import { goTo, route } from "../route";
import lion from "../tray.svg";
import * as css from "./Frame.module.css";
import { GatewayState } from "./GatewayState";
import { useKeyboard } from "./keyboard";
import { Palette, palette } from "./Palette";
import { places } from "./places";

/** Returns the mark for a place where the user has to do something. */
function mark(place: string): [State, string] | undefined {
    if (place === "models") {
        if (wrong.value?.trouble) return [wrong.value.tone, wrong.value.brief];
        return failedTest.value && ["bad", failedTest.value.says];
    }
    const changed = Object.keys(drifts.value).length;
    if (place === "takeover" && changed) return ["warn", `${changed} 个 Agent 的配置被改动`];
    return undefined;
}

function Place({ to, current }: { to: (typeof places)[number]; current: boolean }) {
    const needs = mark(to.path);
    return (
        <a href={to.tabs[0]!.href} aria-current={current ? "page" : undefined}>
            <Icon name={to.icon} />
            {to.title}
            {needs && <LiveDot bare state={needs[0]} word={needs[1]} />}
        </a>
    );
}

/** Shows an error instead of a view that has crashed. The rest of the page goes on working. */
function Guarded({ children }: { children: ComponentChildren }) {
    const [error, again] = useErrorBoundary((error) => console.error(error));
    if (!error) return <>{children}</>;
    return (
        <Notice
            bad
            way={
                <Button harmless act={again}>
                    再试一次
                </Button>
            }
        >
            这一页出了岔子：{String(error)}
        </Notice>
    );
}

export function Frame() {
    useKeyboard();
    useEvent("navigate-settings", (name) => {
        const to = destination(name);
        if (to) goTo(to.href);
    });
    // Requests change how the models are doing, and other programs add some.
    useFresh(providers, 2000);
    useFresh(settingsFile, 2000);
    useFresh(freeRoutes);
    useFresh(profiles);
    const place = places.find((one) => one.path === route.value.place) ?? places[0]!;
    const tab = place.tabs.find((one) => one.path === route.value.tab) ?? place.tabs[0]!;
    // When a view opens and no element has the focus, the view takes it.
    const main = useRef<HTMLElement>(null);
    const view = place.path + tab.path;
    const before = useRef(view);
    useEffect(() => {
        if (before.current !== view && document.activeElement === document.body)
            main.current?.focus();
        before.current = view;
    }, [view]);
    const tabs = place.tabs.map(({ title, href }) => ({ title, href, current: href === tab.href }));
    return (
        <div class={css.app}>
            <aside class={css.side}>
                <div class={css.mark}>
                    <span dangerouslySetInnerHTML={{ __html: lion }} />
                    <b>RAVO</b>
                </div>
                {!isColleague && <GatewayState />}
                <nav class={css.places} aria-label="去哪里">
                    {places.map((one) => (
                        <Place key={one.path} to={one} current={one === place} />
                    ))}
                </nav>
                <button type="button" class={css.jump} onClick={() => (palette.value = true)}>
                    跳转到…<kbd>Ctrl K</kbd>
                </button>
            </aside>
            <main class={css.main} ref={main} tabIndex={-1}>
                <Here.Provider value={{ title: place.title, tabs }}>
                    <OnlyLooks.Provider value={!offers(...(tab.changes ?? []))}>
                        <Guarded key={view}>
                            <tab.view />
                        </Guarded>
                    </OnlyLooks.Provider>
                </Here.Provider>
            </main>
            <Toast />
            <Palette />
        </div>
    );
}
