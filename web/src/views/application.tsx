// 设置 › 应用
import { config } from "../data";
import { invoke, inWindow, logout, offers } from "../invoke";
import { Latest, useFresh } from "../latest";
import { Button } from "../parts/Button";
import { Segment } from "../parts/Fields";
import { SavedNumber } from "../parts/SavedField";
import { Group, Setting, settings, SwitchSetting } from "../parts/Settings";
import { toast } from "../parts/Toast";
import { View } from "../parts/View";
import { theme } from "../theme";
import { short } from "../words";

const maintenance = new Latest("get_maintenance_settings");

export function ApplicationSettings() {
    useFresh(config);
    useFresh(maintenance);
    const now = config.value;
    const then = <T,>(done: Promise<T>) => done.then(config.ask);
    const keepLogs = (log_retention_days: number) =>
        invoke("set_maintenance_settings", { input: { log_retention_days } }).then(maintenance.ask);
    const clear = async () => {
        const { items, bytes } = await invoke("clear_cache");
        toast(items ? `清掉了 ${items} 项，${short(bytes).join(" ")}B` : "缓存本来就是空的");
    };
    return (
        <View class={settings}>
            <Group title="外观">
                <Setting name="颜色">
                    <Segment
                        label="颜色"
                        value={theme.value}
                        choices={{ system: "跟随系统", light: "浅色", dark: "深色" }}
                        choose={(chosen) => (theme.value = chosen)}
                    />
                </Setting>
            </Group>
            {now && offers("set_auto_takeover") && (
                <Group title="启动和关闭">
                    {offers("set_autostart") && (
                        <SwitchSetting
                            name="开机时打开 RAVO"
                            on={now.autostart}
                            turn={(enabled) => then(invoke("set_autostart", { enabled }))}
                        />
                    )}
                    {offers("set_close_to_tray") && (
                        <SwitchSetting
                            name="关掉窗口后留在托盘里"
                            hint="网关照常运行"
                            on={now.close_to_tray}
                            turn={(enabled) => then(invoke("set_close_to_tray", { enabled }))}
                        />
                    )}
                    <SwitchSetting
                        name="自动接管 Claude Code"
                        hint="接管过 Codex 的话，也一起；关掉会还原所有 Agent"
                        on={now.auto_takeover_enabled}
                        turn={(enabled) => then(invoke("set_auto_takeover", { enabled }))}
                    />
                </Group>
            )}
            <Group title="日志和缓存">
                {maintenance.value && (
                    <Setting name="日志留几天" hint="最多 90 天，0 是一直留着">
                        <SavedNumber
                            label="日志留几天"
                            value={maintenance.value.logRetentionDays}
                            min={0}
                            max={90}
                            save={keepLogs}
                        />
                    </Setting>
                )}
                <Setting name="缓存" hint="测试结果和技能仓库的副本，清掉会重新取">
                    <Button busyText="正在清…" act={clear}>
                        清掉
                    </Button>
                </Setting>
            </Group>
            {!inWindow && (
                <Group title="登录">
                    <Setting name="这个浏览器记着登录" hint="12 小时后要重新登录">
                        <Button act={logout}>退出登录</Button>
                    </Setting>
                </Group>
            )}
        </View>
    );
}
