// 接管 › Agent: which agents ask through the gateway, and which could.
import type { TakeoverProfileView } from "../commands";
import { access, drifts, gateway, leftovers, profiles } from "../data";
import { caller, invoke } from "../invoke";
import { useFresh } from "../latest";
import { Button } from "../parts/Button";
import { Confirm } from "../parts/Confirm";
import { Empty } from "../parts/Empty";
import { Item, List, ListDetail, ListHead } from "../parts/List";
import { Notice } from "../parts/Notice";
import { toast } from "../parts/Toast";
import { View } from "../parts/View";
import { go, path, route } from "../route";
import { home } from "../words";
import { AgentSheet } from "./agent";
import { FindAgents } from "./find-agents";
import { OwnAgent } from "./own-agent";

export function Agents() {
    useFresh(profiles);
    const all = profiles.value ?? [];
    const taken = all.filter((one) => one.configured);
    const others = all.filter((one) => !one.configured && (one.discovered || !one.builtin));

    const chosen = route.value.item;
    const [, edited] = chosen.match(/^(.*)\/edit$/) ?? [];
    const profile =
        chosen === "next" ? others[0] : all.find((one) => one.id === (edited ?? chosen));
    const line = (one: TakeoverProfileView) => (
        <Agent
            key={one.id}
            profile={one}
            drifted={one.id in drifts.value}
            current={one === profile}
        />
    );
    return (
        <View
            bare
            actions={
                <Button icon="search" act={() => go("takeover", "agents", "find")}>
                    查找 Agent
                </Button>
            }
        >
            <ListDetail wide>
                <List>
                    {profiles.value && taken.length + others.length === 0 && (
                        <Empty title="这台机器上还没找到 Agent">
                            装好 Claude Code 或 Codex 再来看看。
                        </Empty>
                    )}
                    {leftovers.value.length > 0 && (
                        <Notice way={<Button act={repair}>修复</Button>}>
                            {leftovers.value.join("；")}
                        </Notice>
                    )}
                    {taken.length > 0 && (
                        <>
                            <ListHead title={`已接管 ${taken.length}`}>
                                <Confirm
                                    kind="quiet"
                                    ask="全部取消？"
                                    lost="它们的配置都会还原。"
                                    yes="取消接管"
                                    act={async () => {
                                        await invoke("uninstall_clients_env", { client: "all" });
                                        await profiles.ask();
                                        toast("已全部取消接管");
                                    }}
                                >
                                    全部取消
                                </Confirm>
                            </ListHead>
                            <ul>{taken.map(line)}</ul>
                        </>
                    )}
                    {others.length > 0 && (
                        <>
                            <ListHead
                                title={`${caller ? "那台电脑上" : "本机"}还有 ${others.length}`}
                            />
                            <ul>{others.map(line)}</ul>
                        </>
                    )}
                </List>
                {chosen === "find" ? (
                    <FindAgents />
                ) : chosen === "new" || (edited && profile) ? (
                    <OwnAgent key={chosen} profile={profile} />
                ) : (
                    profile && (
                        <AgentSheet
                            key={profile.id}
                            profile={profile}
                            drift={drifts.value[profile.id]}
                            changed={profiles.ask}
                        />
                    )
                )}
            </ListDetail>
        </View>
    );
}

async function repair() {
    access.tell(await invoke("repair_clients_env"));
    if (leftovers.value.length) throw "没能全清掉：别的 Agent 还在用，或者终端的启动文件改不了。";
}

interface AgentProps {
    profile: TakeoverProfileView;
    drifted: boolean;
    current: boolean;
}

const Agent = ({ profile, drifted, current }: AgentProps) => (
    <Item
        href={path("takeover", "agents", profile.id)}
        current={current}
        state={drifted ? "warn" : profile.configured && gateway.value?.running ? "good" : "off"}
        word={
            drifted
                ? "被改动"
                : !profile.configured
                  ? "没接管"
                  : gateway.value?.running
                    ? "已接管"
                    : "已接管，网关停着"
        }
        name={profile.name}
        badge={drifted ? { word: "被改动", kind: "warn" } : undefined}
        note={home(profile.settings_path ?? profile.cli_path ?? "")}
    />
);
