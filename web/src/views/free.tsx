// 模型 › 模型配置 › the free channel: its routes, and what the user agrees to.
import type { ProviderView } from "../commands";
import { changeSettings, config, openFreeRoutes, providers } from "../data";
import { invoke } from "../invoke";
import type { Latest } from "../latest";
import { Button } from "../parts/Button";
import { Confirm } from "../parts/Confirm";
import { ModelRow } from "../parts/ModelRow";
import { SavedNumber } from "../parts/SavedField";
import { Group, Setting, SwitchSetting } from "../parts/Settings";
import { Sheet } from "../parts/Sheet";
import { Switch } from "../parts/Switch";
import { choose } from "../route";

export function FreeSheet({
    route,
    probes,
}: {
    route: ProviderView;
    probes: Latest<"list_experimental_free_probe_cache">;
}) {
    const now = config.value;
    const use = async (model_name: string) =>
        providers.tell(await invoke("save_provider", { input: { ...route, model_name } }));
    const test = async (model: string) => {
        const found = await invoke("probe_experimental_free_model", { model });
        const others = (probes.value ?? []).filter((one) => one.name !== found.name);
        probes.tell([...others, found]);
        providers.ask();
    };
    return (
        <Sheet title={route.name}>
            {now && (
                <Group title="约定">
                    <SwitchSetting
                        name="我知道它是公共的"
                        hint="请求会经过别人的服务器，随时可能变慢或停掉。别发密码、密钥和公司的代码。"
                        on={now.experimental_free_disclaimer_accepted}
                        turn={(on) => changeSettings({ experimentalFreeDisclaimerAccepted: on })}
                    />
                    <SwitchSetting
                        name="自动换到最快的线路"
                        on={now.experimental_free_auto_rotate}
                        turn={(on) => changeSettings({ experimentalFreeAutoRotate: on })}
                    />
                    <Setting name="闲着的时候重测" hint="隔几分钟一次">
                        <SavedNumber
                            label="隔几分钟重测"
                            value={Math.round(now.experimental_free_idle_probe_interval_secs / 60)}
                            min={5}
                            max={1440}
                            save={(minutes) =>
                                changeSettings({
                                    experimentalFreeIdleProbeIntervalSecs: minutes * 60,
                                })
                            }
                        />
                        <Switch
                            label="闲着的时候重测"
                            on={now.experimental_free_idle_probe_enabled}
                            turn={(on) => changeSettings({ experimentalFreeIdleProbeEnabled: on })}
                        />
                    </Setting>
                </Group>
            )}
            <Group title="线路">
                <ul>
                    {openFreeRoutes.value.map(({ model, host }) => {
                        const probe = probes.value?.find((one) => one.name === model);
                        const current = model.toLowerCase() === route.model_name.toLowerCase();
                        return (
                            <ModelRow
                                key={`${model} ${host}`}
                                name={model}
                                title={host}
                                probe={
                                    probe && {
                                        ok: probe.available,
                                        latencyMs: probe.latencyMs,
                                        chatOnly: probe.chatOnly,
                                    }
                                }
                            >
                                <Button
                                    kind="quiet"
                                    label={`测一下 ${model}`}
                                    busyText="在测…"
                                    act={() => test(model)}
                                >
                                    测
                                </Button>
                                <Button disabled={current} act={() => use(model)}>
                                    {current ? "在用" : "用它"}
                                </Button>
                            </ModelRow>
                        );
                    })}
                </ul>
            </Group>
            <Confirm
                kind="danger"
                ask="收起免费通道？"
                lost="以后在列表底下可以找回来。"
                yes="收起"
                act={async () => {
                    providers.tell(await invoke("delete_provider", { id: route.id }));
                    choose(route.id);
                }}
            >
                收起
            </Confirm>
        </Sheet>
    );
}
