// The map: six places at most, and their tabs. What a surface has no commands for isn't on it.
import type { ComponentType } from "preact";
import { offers, type Name } from "./invoke";
import type { IconName } from "./parts/Icon";
import { GatewaySettings } from "./views/gateway";

interface Tab {
    path: string;
    title: string;
    view: ComponentType;
    needs: Name[];
}
interface Place {
    path: string;
    title: string;
    icon: IconName;
    tabs: Tab[];
}

const all: Place[] = [
    {
        path: "settings",
        title: "设置",
        icon: "sliders",
        tabs: [{ path: "gateway", title: "网关", view: GatewaySettings, needs: ["get_config"] }],
    },
];

export const places = all
    .map((place) => ({ ...place, tabs: place.tabs.filter((tab) => offers(...tab.needs)) }))
    .filter((place) => place.tabs.length > 0);
