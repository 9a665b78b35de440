// What stands around every view: the side with the gateway's state and the places.
import { places } from "../places";
import { path, route } from "../route";
import lion from "../tray.svg";
import * as css from "./Frame.module.css";
import { GatewayState } from "./GatewayState";
import { Icon } from "./Icon";
import { Here } from "./View";

export function Frame() {
    const place = places.find((one) => one.path === route.value.place) ?? places[0]!;
    const tab = place.tabs.find((one) => one.path === route.value.tab) ?? place.tabs[0]!;
    const tabs = place.tabs.map((one) => ({
        title: one.title,
        href: path(place.path, one.path),
        current: one === tab,
    }));
    return (
        <div class={css.app}>
            <aside class={css.side}>
                <div class={css.mark}>
                    <span dangerouslySetInnerHTML={{ __html: lion }} />
                    <b>RAVO</b>
                </div>
                <GatewayState />
                <nav class={css.places} aria-label="去哪里">
                    {places.map((one) => (
                        <a
                            key={one.path}
                            href={path(one.path)}
                            aria-current={one === place ? "page" : undefined}
                        >
                            <Icon name={one.icon} />
                            {one.title}
                        </a>
                    ))}
                </nav>
            </aside>
            <main class={css.main}>
                <Here.Provider value={{ title: place.title, tabs }}>
                    <tab.view />
                </Here.Provider>
            </main>
        </div>
    );
}
