// The menu of 小ra. The arrow keys, Enter and Esc work in it.
import { useEffect, useRef } from "preact/hooks";
import { gateway, overlay, status, turnGateway } from "../data";
import { invoke } from "../invoke";
import { useOwnFresh } from "../latest";
import { LiveDot } from "../parts/LiveDot";
import { Switch } from "../parts/Switch";
import * as css from "./PetMenu.module.css";

const close = () => invoke("pet_close_menu");
const open = async (tab?: string) => {
    if (tab) await invoke("open_settings_tab", { tab });
    await invoke("focus_main_window");
    await close();
};

const entries = { 接管: "clients", 模型: "models", 日志: "logs" };

export function PetMenu() {
    useOwnFresh(status, 2000);
    useOwnFresh(overlay);
    const menu = useRef<HTMLDivElement>(null);
    const items = () => [...(menu.current?.querySelectorAll<HTMLElement>("button, input") ?? [])];
    useEffect(() => items()[1]?.focus(), [gateway.value === undefined]);

    const onKeyDown = (event: KeyboardEvent) => {
        const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
        if (event.key === "Escape") close();
        if (!step) return;
        event.preventDefault();
        const all = items();
        const now = all.indexOf(document.activeElement as HTMLElement);
        all[(now + step + all.length) % all.length]?.focus();
    };
    const now = gateway.value;
    const onTheWay = status.value?.traffic.active_requests ?? 0;
    return (
        <div ref={menu} class={css.menu} role="menu" aria-label="小ra" onKeyDown={onKeyDown}>
            <div class={css.state}>
                {now && (
                    <>
                        <LiveDot
                            state={now.running ? "good" : "off"}
                            word={now.running ? "运行中" : "已停止"}
                        />
                        <small>{onTheWay > 0 && `${onTheWay} 个在途`}</small>
                        <Switch label="网关" on={now.running} turn={turnGateway} />
                    </>
                )}
            </div>
            <hr />
            <button type="button" onClick={() => open()}>
                打开主窗口
            </button>
            {Object.entries(entries).map(([name, tab]) => (
                <button key={tab} type="button" onClick={() => open(tab)}>
                    {name}
                </button>
            ))}
            <hr />
            <label>
                安静一会儿
                <Switch
                    label="安静一会儿"
                    on={!!overlay.value?.pet_quiet}
                    turn={(pet_quiet) => invoke("patch_overlay_config", { patch: { pet_quiet } })}
                />
            </label>
            <button type="button" onClick={() => open("pet")}>
                小ra 的设置
            </button>
            <button
                type="button"
                onClick={() =>
                    invoke("patch_overlay_config", { patch: { enabled: false } }).then(close)
                }
            >
                收起小ra
            </button>
        </div>
    );
}
