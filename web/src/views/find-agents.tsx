// 接管 › Agent › 查找: agents of this machine that aren't in the list, found or described.
import { useState } from "preact/hooks";
import type { DiscoveredAgent } from "../commands";
import { profiles } from "../data";
import { invoke } from "../invoke";
import { Button } from "../parts/Button";
import { Entry } from "../parts/Entry";
import { Field, Fields, FieldSet } from "../parts/Fields";
import { Row } from "../parts/Row";
import { Sheet } from "../parts/Sheet";
import { toast } from "../parts/Toast";
import { choose, go } from "../route";

export function FindAgents() {
    const [query, setQuery] = useState("");
    const [found, setFound] = useState<DiscoveredAgent[] | undefined>();
    const [folders, setFolders] = useState<Record<string, string>>({});

    const add = async (agent: DiscoveredAgent) => {
        const item = {
            id: agent.id,
            name: agent.name,
            vendor: agent.vendor,
            protocol: agent.protocol,
            extraPath: folders[agent.id],
            cliPath: agent.cli_path,
            settingsPath: agent.settings_path,
            skillDirs: agent.skill_dirs,
            launchCommand: agent.launch_command,
            hitReasons: agent.hit_reasons,
            envVars: agent.env_vars,
            clearVars: agent.clear_vars,
            requiresPath: agent.requires_path,
        };
        await invoke("add_discovered_agents", { items: [item] });
        await profiles.ask();
        choose("find", agent.id);
    };
    const read = async (path: string) => {
        const profile = await invoke("parse_takeover_config_path", { path, save: true });
        await profiles.ask();
        toast(`认出了 ${profile.name}`);
        choose("find", profile.id);
    };
    const fresh = found?.filter((agent) => !agent.already_added);
    return (
        <Sheet
            title="查找 Agent"
            main={{
                text: "查找",
                busyText: "正在找…",
                act: async () => setFound(await invoke("discover_agents", { query })),
            }}
        >
            <Fields>
                <Field name="名字或命令" hint="空着就把认识的都找一遍">
                    <input
                        autofocus
                        enterkeyhint="go"
                        placeholder="opencode"
                        spellcheck={false}
                        value={query}
                        onInput={(event) => setQuery(event.currentTarget.value)}
                    />
                </Field>
                {fresh?.length === 0 && <p>没有找到列表以外的。</p>}
                {fresh && fresh.length > 0 && (
                    <ul>
                        {fresh.map((agent) => (
                            <Row
                                key={agent.id}
                                name={agent.name}
                                note={
                                    agent.warning ??
                                    (agent.hit_reasons.join("，") || "没装在这台机器上")
                                }
                                title={agent.config_note}
                                field={
                                    agent.requires_path && (
                                        <input
                                            aria-label={`${agent.name} 的配置或技能目录`}
                                            placeholder="它的配置或技能目录，比如 ~/.mycode"
                                            spellcheck={false}
                                            value={folders[agent.id] ?? ""}
                                            onInput={(event) =>
                                                setFolders({
                                                    ...folders,
                                                    [agent.id]: event.currentTarget.value,
                                                })
                                            }
                                        />
                                    )
                                }
                            >
                                <Button
                                    disabled={agent.requires_path && !folders[agent.id]?.trim()}
                                    act={() => add(agent)}
                                >
                                    加到列表
                                </Button>
                            </Row>
                        ))}
                    </ul>
                )}
                <FieldSet name="或者从它的配置文件认">
                    <Entry
                        label="配置文件"
                        placeholder="/home/lin/.mycode/settings.json"
                        button="读一下"
                        take={read}
                    />
                </FieldSet>
                <span>
                    <Button act={() => go("takeover", "agents", "new")}>都不是，自己写一个</Button>
                </span>
            </Fields>
        </Sheet>
    );
}
