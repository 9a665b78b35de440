// Names of views, as the assistant, the mascot's menu and the program use them.
import { path } from "../route";
import type { IconName } from "./Icon";

interface Destination {
    title: string;
    icon: IconName;
    href: string;
}

const all: Record<string, Destination> = {
    clients: { title: "接管 Agent", icon: "enter", href: path("takeover", "agents") },
    preview: { title: "接管预览", icon: "enter", href: path("takeover", "agents", "next") },
    models: { title: "模型配置", icon: "layers", href: path("models", "list") },
    skills: { title: "技能", icon: "book", href: path("skills", "local") },
    logs: { title: "日志", icon: "pulse", href: path("overview", "logs") },
    settings: { title: "设置", icon: "sliders", href: path("settings", "gateway") },
    pet: { title: "桌面精灵", icon: "sliders", href: path("settings", "pet") },
};

/** Returns nothing for an unknown name, because a model can write any name. */
export const destination = (name: string) => (Object.hasOwn(all, name) ? all[name] : undefined);
