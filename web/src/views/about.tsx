// 设置 › 关于
import { useSignal } from "@preact/signals";
import { version, type UpdateInfo, type UpdateProgress } from "../commands";
import { useEvent } from "../events";
import { invoke } from "../invoke";
import { Button } from "../parts/Button";
import { Markdown } from "../parts/Markdown";
import { Mascot } from "../parts/Mascot";
import { View } from "../parts/View";
import * as css from "./about.module.css";

export function About() {
    const found = useSignal<UpdateInfo | undefined>(undefined);
    const progress = useSignal<UpdateProgress | undefined>(undefined);
    const done = useSignal("");
    useEvent("update-progress", (now) => (progress.value = now));
    const check = async () => (found.value = await invoke("check_app_update"));
    const install = async (info: UpdateInfo) => {
        try {
            done.value = (await invoke("apply_app_update", { info })).message;
        } finally {
            progress.value = undefined;
        }
    };
    const info = found.value;
    const openPage = () => invoke("open_app_release_page", { url: info?.release_url });
    return (
        <View class={css.about}>
            <Mascot width={120} />
            <h2>RAVO {version}</h2>
            {!info && (
                <Button busyText="正在看…" act={check}>
                    看看有没有新版本
                </Button>
            )}
            {info && !info.update_available && <p>已经是最新的了。</p>}
            {info?.update_available && (
                <section>
                    <h3>新版本 {info.latest_version}</h3>
                    <div class={css.notes} tabIndex={0}>
                        <Markdown text={info.release_notes} />
                    </div>
                    {progress.value && (
                        <p role="status">
                            {progress.value.total && (
                                <progress
                                    aria-label="更新"
                                    max={progress.value.total}
                                    value={progress.value.downloaded}
                                />
                            )}
                            {progress.value.message}
                        </p>
                    )}
                    {done.value ? (
                        <p role="status">{done}</p>
                    ) : (
                        <div>
                            {info.asset_url && (
                                <Button
                                    kind="primary"
                                    busyText="正在更新…"
                                    act={() => install(info)}
                                >
                                    更新并重新打开
                                </Button>
                            )}
                            <Button act={openPage}>打开发布页</Button>
                        </div>
                    )}
                </section>
            )}
        </View>
    );
}
