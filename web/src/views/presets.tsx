// 预设: settings to change together, by name.
import type { ConfigPreset } from "../commands";
import { config, gatewayState, offersFree, providers } from "../data";
import { invoke } from "../invoke";
import { Latest, useFresh } from "../latest";
import { Button } from "../parts/Button";
import { Confirm } from "../parts/Confirm";
import { copyText } from "../parts/Copy";
import { Entry } from "../parts/Entry";
import { Offer, Popover } from "../parts/Popover";
import { toast } from "../parts/Toast";
import * as css from "./presets.module.css";

const presets = new Latest("list_config_presets");

const seconds = (ms: number | null, usual: number, what: string) =>
    ms !== null && ms !== usual * 1000 && `${what} ${ms / 1000} 秒`;

function told({ settings }: ConfigPreset): string {
    const model = providers.value?.find((one) => one.id === settings.activeProviderId);
    return [
        model && `用 ${model.name}`,
        settings.failoverEnabled ? "失败时换渠道" : "失败时不换渠道",
        seconds(settings.upstreamRetryBudgetMs, 480, "最多试"),
        seconds(settings.upstreamRetrySingleMs, 60, "最多歇"),
        offersFree.value && settings.experimentalFreeAutoRotate && "免费通道自动选最快的",
        offersFree.value && settings.experimentalFreeIdleProbeEnabled && "免费通道闲着时重测",
    ]
        .filter(Boolean)
        .join("，");
}

/** Without a free channel, the built-in preset for it would be the same as the first one. */
const differs = ({ builtin, settings }: ConfigPreset) =>
    offersFree.value || !builtin || !settings.experimentalFreeAutoRotate;

export const Presets = () => (
    <Popover quiet name="预设">
        {(close) => <List close={close} />}
    </Popover>
);

function List({ close }: { close: () => void }) {
    useFresh(presets);
    const apply = async (preset: ConfigPreset) => {
        await invoke("apply_config_preset", { id: preset.id });
        toast(`已换成「${preset.name}」`);
        gatewayState.ask();
        config.ask();
        close();
    };
    const save = async (name: string) => {
        // A preset that was copied from elsewhere is JSON.
        const saved = await (name.startsWith("{")
            ? invoke("import_config_preset", { json: name })
            : invoke("save_config_preset", { name }));
        presets.ask();
        toast(`已存为「${saved.name}」`);
    };
    return (
        <>
            <ul>
                {presets.value?.filter(differs).map((preset) => (
                    <Offer
                        key={preset.id}
                        name={preset.name}
                        note={told(preset)}
                        take={() => apply(preset)}
                    >
                        <Button
                            icon="copy"
                            label={`复制「${preset.name}」给同事`}
                            act={async () =>
                                copyText(await invoke("export_config_preset", { id: preset.id }))
                            }
                        />
                        {!preset.builtin && (
                            <Confirm
                                icon="bin"
                                label={`删除「${preset.name}」`}
                                ask={`删除「${preset.name}」？`}
                                yes="删除"
                                act={() =>
                                    invoke("delete_config_preset", { id: preset.id }).then(
                                        presets.ask,
                                    )
                                }
                            />
                        )}
                    </Offer>
                ))}
            </ul>
            <div class={css.save}>
                <Entry
                    label="新预设"
                    placeholder="起个名字，存下现在的设置"
                    button="存下"
                    take={save}
                />
            </div>
        </>
    );
}
