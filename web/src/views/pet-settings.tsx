// 设置 › 桌面精灵
import type { OverlayConfig } from "../commands";
import { overlay } from "../data";
import { invoke } from "../invoke";
import { useFresh } from "../latest";
import { useAct } from "../parts/act";
import { Mascot } from "../parts/Mascot";
import { SavedNumber } from "../parts/SavedField";
import { Group, Setting, settings, SwitchSetting } from "../parts/Settings";
import { View } from "../parts/View";
import * as css from "./pet-settings.module.css";

const change = (patch: Partial<OverlayConfig>) => invoke("patch_overlay_config", { patch });

type Truth = { [K in keyof OverlayConfig]: OverlayConfig[K] extends boolean ? K : never };
type SwitchName = Truth[keyof OverlayConfig];

const habits: [SwitchName, string, string?][] = [
    ["pet_quiet", "安静", "不说话，也不走动"],
    ["pet_roam", "偶尔走动"],
    ["pet_gaze", "看着鼠标"],
    ["pet_blink", "眨眼"],
    ["pet_snap", "拖到边上就贴住"],
    ["pet_click_through", "点不到他", "点击落到他下面的窗口"],
];

// The default size of 小ra's window.
const usual = { width: 198, height: 168 };

interface SliderProps {
    name: string;
    range: [number, number];
    value: number;
    save: (value: number) => Promise<unknown>;
}

function Slider({ name, range: [min, max], value, save }: SliderProps) {
    const { act } = useAct();
    return (
        <Setting name={name}>
            <input
                type="range"
                aria-label={name}
                min={min}
                max={max}
                step={0.05}
                value={value}
                onChange={({ currentTarget }) => act(() => save(currentTarget.valueAsNumber))}
            />
        </Setting>
    );
}

export function PetSettings() {
    useFresh(overlay);
    const now = overlay.value;
    if (!now) return <View class={settings}>{null}</View>;
    const turn = (name: SwitchName) => (on: boolean) => change({ [name]: on });
    return (
        <View class={`${settings} ${css.pet}`}>
            <div>
                <Group title="小ra">
                    <SwitchSetting
                        name="在桌面上"
                        hint="他守着网关：在忙、出错、停了，看他就知道"
                        on={now.enabled}
                        turn={turn("enabled")}
                    />
                    <Slider
                        name="大小"
                        range={[0.8, 2.5]}
                        value={now.width / usual.width}
                        save={(times) =>
                            change({ width: usual.width * times, height: usual.height * times })
                        }
                    />
                    <Slider
                        name="不透明度"
                        range={[0.1, 1]}
                        value={now.opacity}
                        save={(opacity) => change({ opacity })}
                    />
                </Group>
                <Group title="习惯">
                    {habits.map(([name, title, hint]) => (
                        <SwitchSetting
                            key={name}
                            name={title}
                            hint={hint}
                            on={now[name]}
                            turn={turn(name)}
                        />
                    ))}
                    <Setting name="一句话留多久" hint="秒">
                        <SavedNumber
                            label="一句话留多久"
                            value={Math.round(now.pet_bubble_ms / 1000)}
                            min={1}
                            max={60}
                            save={(seconds) => change({ pet_bubble_ms: seconds * 1000 })}
                        />
                    </Setting>
                    <Setting name="没事多久睡着" hint="秒">
                        <SavedNumber
                            label="没事多久睡着"
                            value={now.pet_sleep_after_secs}
                            min={10}
                            max={86400}
                            save={(pet_sleep_after_secs) => change({ pet_sleep_after_secs })}
                        />
                    </Setting>
                </Group>
            </div>
            <div style={{ opacity: now.enabled ? now.opacity : 0.25 }}>
                <Mascot state={now.pet_quiet ? "sleep" : "idle"} width={176} />
            </div>
        </View>
    );
}
