// 接管 › Agent: one agent. What a takeover writes, or has written; its folders and skills.
import { useState } from "preact/hooks";
import type { Drift, TakeoverProfileView } from "../commands";
import { gateway, gatewayState } from "../data";
import { invoke, offers } from "../invoke";
import { each, Latest, useOwnFresh } from "../latest";
import { Button } from "../parts/Button";
import { Confirm } from "../parts/Confirm";
import { Notice } from "../parts/Notice";
import { Sheet } from "../parts/Sheet";
import { toast } from "../parts/Toast";
import { Unanswered } from "../parts/Unanswered";
import { Writes } from "../parts/Writes";
import { choose, go } from "../route";
import { AgentFolders } from "./agent-folders";

interface AgentSheetProps {
    profile: TakeoverProfileView;
    drift?: Drift;
    changed: () => void;
}

const previewOf = each((profileId) => new Latest("preview_takeover", { profileId }));

/** Those that can be opened in a terminal from here. */
const clients: Record<string, string> = { "claude-code": "claude", codex: "codex" };

export function AgentSheet({ profile, drift, changed }: AgentSheetProps) {
    const { id, name, configured } = profile;
    const client = clients[id];
    const preview = previewOf(id);
    useOwnFresh(preview);
    const [tab, turnTo] = useState<"writes" | "folders">("writes");

    const take = async () => {
        await invoke("apply_takeover_profile", { profileId: id, autoStart: true });
        toast(`${name} 已接管，新开一个终端就能用`);
        gatewayState.ask();
        choose("next", id);
        changed();
        preview.ask();
    };
    const release = async () => {
        await invoke("release_takeover_profile", { profileId: id });
        toast(`${name} 已还原`);
        changed();
        preview.ask();
    };
    return (
        <Sheet
            title={name}
            tabs={[
                {
                    title: configured ? "写了什么" : "接管预览",
                    current: tab === "writes",
                    turn: () => turnTo("writes"),
                },
                ...(offers("get_agent_advanced")
                    ? [
                          {
                              title: "目录与技能",
                              current: tab === "folders",
                              turn: () => turnTo("folders"),
                          },
                      ]
                    : []),
            ]}
            beside={
                <>
                    {configured && <Button act={release}>取消接管</Button>}
                    {configured && client && offers("store_launch_client") && (
                        <Button act={() => invoke("store_launch_client", { client })}>
                            打开 {name}
                        </Button>
                    )}
                    {!profile.builtin && (
                        <Button act={() => go("takeover", "agents", `${id}/edit`)}>改变量</Button>
                    )}
                    {!configured && !profile.builtin && (
                        <Confirm
                            kind="danger"
                            ask={`把「${name}」从列表里拿掉？`}
                            yes="拿掉"
                            act={async () => {
                                await invoke("delete_takeover_profile", { profileId: id });
                                changed();
                                choose(id);
                            }}
                        >
                            拿掉
                        </Confirm>
                    )}
                    {!configured && preview.value && (
                        <small>
                            新开的终端里生效
                            {preview.value.revertable && "，取消接管时全部撤回"}
                        </small>
                    )}
                </>
            }
            main={
                !configured
                    ? {
                          text:
                              gateway.value?.running === false
                                  ? `启动网关并接管 ${name}`
                                  : `接管 ${name}`,
                          busyText: "正在接管",
                          act: take,
                      }
                    : drift && { text: "修复接管", busyText: "正在修复", act: take }
            }
        >
            {drift && <Notice>{drift.detail || "它的配置不再是接管时写的那样。"}</Notice>}
            {tab === "folders" ? (
                <AgentFolders profile={profile} />
            ) : preview.failure.value ? (
                <Unanswered question={preview} />
            ) : (
                preview.value && <Writes preview={preview.value} values={profile.env_preview} />
            )}
        </Sheet>
    );
}
