// 技能 › 本地技能: which skill is mounted where.
import { useState } from "preact/hooks";
import type { LocalSkillView, SkillAgentView } from "../commands";
import { useEvent } from "../events";
import { invoke, offers } from "../invoke";
import { Latest, useFresh } from "../latest";
import { Badge } from "../parts/Badge";
import { Button } from "../parts/Button";
import { Delete } from "../parts/Confirm";
import { Empty } from "../parts/Empty";
import { Entry } from "../parts/Entry";
import { Fields, FieldSet } from "../parts/Fields";
import { Icon } from "../parts/Icon";
import { Dot, Matrix } from "../parts/Matrix";
import { Popover } from "../parts/Popover";
import { Row } from "../parts/Row";
import { Search } from "../parts/Search";
import { Sheet } from "../parts/Sheet";
import { toast } from "../parts/Toast";
import { View } from "../parts/View";
import { choose, path, route } from "../route";
import { fits, home } from "../words";
import * as css from "./skills.module.css";

export const skills = new Latest("store_list_local_skills");
const agents = new Latest("store_list_skill_agents");

/** Agents that share a folder share a column: mounting for one mounts for all. */
interface Column {
    folder: string;
    name: string;
    ids: string[];
}
const columnsOf = (all: SkillAgentView[]): Column[] =>
    [
        ...Map.groupBy(
            all.filter((one) => one.detected || ["claude-code", "codex"].includes(one.id)),
            (one) => one.skills_dir,
        ),
    ].map(([folder, here]) => ({
        folder,
        name: here.map((one) => one.name).join("、"),
        ids: here.map((one) => one.id),
    }));

const mount = async (
    skill: LocalSkillView,
    on: boolean,
    agentIds: string[],
    customPath?: string,
) => {
    const takes = { skillIds: [skill.id], agentIds, customPath };
    await (on ? invoke("store_mount_skills", takes) : invoke("store_unmount_skills", takes));
    await skills.ask();
};

/** Copies it anew to all who have it, or takes it from them. */
export const everywhere = async (id: string, on: boolean) => {
    await skills.ask();
    const skill = skills.value?.find((one) => one.id === id);
    if (!skill) return;
    const agents = skill.mounted_agents.map((agent) => agent.id);
    if (agents.length > 0) await mount(skill, on, agents);
    // A deleted project doesn't stop the others from getting the skill.
    const failures: unknown[] = [];
    for (const folder of skill.mounted_paths)
        await mount(skill, on, [], folder).catch((reason) => failures.push(reason));
    if (failures.length > 0) throw failures[0];
};

/** Fetches the newest version from the skill's repository, for all who have it. */
export const update = async (skill: { id: string; name: string; repo_id: string }) => {
    await invoke("store_refresh_repo", { repoId: skill.repo_id });
    await invoke("store_install_skill", { skillId: skill.id });
    await everywhere(skill.id, true);
    toast(`${skill.name} 是最新的了`);
};

/** Where a skill comes from when it is from no repository of the list. */
const origins: Record<string, string> = {
    local: "自己写的",
    "git-import": "从 Git 安装",
    import: "从 Agent 收进来的",
};

export function Skills() {
    useFresh(skills);
    useFresh(agents);
    useEvent("skills-catalog-changed", skills.ask);
    const [filter, setFilter] = useState("");
    const all = skills.value;
    const columns = columnsOf(agents.value ?? []);
    const shown = all?.filter((skill) =>
        fits(filter, skill.name, skill.description, ...skill.triggers),
    );
    const chosen = all?.find((skill) => skill.id === route.value.item);
    return (
        <View fixed class={css.page} actions={<Add />}>
            {all?.length === 0 && (
                <Empty title="还没有技能">
                    <p>技能是给 Agent 的说明书：什么时候用、怎么做。</p>
                    {offers("store_install_skill") && (
                        <a href={path("skills", "find")}>去发现技能</a>
                    )}
                </Empty>
            )}
            {shown && all!.length > 0 && (
                <>
                    <div class={css.bar}>
                        <Search
                            label="筛选技能"
                            placeholder="按名称或触发词筛选"
                            text={filter}
                            type={setFilter}
                        />
                        {offers("store_mount_skills") && (
                            <small>
                                {columns.length
                                    ? "点一下挂载，再点一下撤下"
                                    : "没找到 Agent，点开技能可以挂到项目目录"}
                            </small>
                        )}
                    </div>
                    <Matrix
                        rows={shown}
                        head={
                            <tr>
                                <th>{shown.length} 个技能</th>
                                {columns.map((column) => (
                                    <th
                                        key={column.folder}
                                        title={`${column.name}\n${home(column.folder)}`}
                                    >
                                        <span>{column.name}</span>
                                    </th>
                                ))}
                                <th>项目目录</th>
                            </tr>
                        }
                        row={(skill) => <Skill key={skill.id} skill={skill} columns={columns} />}
                    />
                </>
            )}
            {chosen && (
                <div class={css.over}>
                    <SkillSheet key={chosen.id} skill={chosen} />
                </div>
            )}
        </View>
    );
}

const Skill = ({ skill, columns }: { skill: LocalSkillView; columns: Column[] }) => (
    <tr>
        <th scope="row">
            <a href={path("skills", "local", skill.id)}>{skill.name}</a>
            {skill.suggestions.length > 0 && <Badge word={`${skill.suggestions.length} 条建议`} />}
            <small title={skill.description ?? ""}>{skill.description ?? "没有说明"}</small>
        </th>
        {columns.map(({ folder, name, ids }) => (
            <td key={folder}>
                <Dot
                    label={`${skill.name} 挂载到 ${name}`}
                    on={skill.mounted_agents.some((agent) => ids.includes(agent.id))}
                    turn={(on) => mount(skill, on, ids)}
                />
            </td>
        ))}
        <td>
            <small>
                {skill.mounted_paths.length > 0 && `${skill.mounted_paths.length} 个目录`}
            </small>
        </td>
    </tr>
);

function SkillSheet({ skill }: { skill: LocalSkillView }) {
    const remove = async () => {
        await everywhere(skill.id, false);
        await invoke("store_uninstall_skill", { skillId: skill.id });
        await skills.ask();
        choose(skill.id);
    };
    return (
        <Sheet
            title={skill.name}
            beside={
                <>
                    {offers("store_open_skill") && (
                        <Button act={() => invoke("store_open_skill", { skillId: skill.id })}>
                            打开目录
                        </Button>
                    )}
                    {!(skill.repo_id in origins) && (
                        <Button busyText="正在更新…" act={() => update(skill)}>
                            更新
                        </Button>
                    )}
                    {skill.mounted_agents.length + skill.mounted_paths.length > 0 && (
                        <Button act={() => everywhere(skill.id, true)}>重新挂载</Button>
                    )}
                    <Delete
                        name={skill.name}
                        lost="所有 Agent 和项目目录里的也会撤下。"
                        act={remove}
                    />
                </>
            }
        >
            <p>{skill.description ?? "没有说明"}</p>
            <Fields>
                <FieldSet name="来自">{origins[skill.repo_id] ?? skill.repo_label}</FieldSet>
                {skill.triggers.length > 0 && (
                    <FieldSet name="触发词">{skill.triggers.join("、")}</FieldSet>
                )}
                {skill.suggestions.length > 0 && (
                    <FieldSet name="写得更好">
                        <ul>
                            {skill.suggestions.map((one) => (
                                <li key={one}>{one}</li>
                            ))}
                        </ul>
                    </FieldSet>
                )}
                <FieldSet name="项目目录">
                    <ul>
                        {skill.mounted_paths.map((one) => (
                            <Row key={one} name={home(one)} title={one}>
                                <Button act={() => mount(skill, false, [], one)}>撤下</Button>
                            </Row>
                        ))}
                    </ul>
                    <Entry
                        label="项目目录"
                        placeholder="~/projects/demo"
                        button="挂上"
                        take={(folder) => mount(skill, true, [], folder)}
                    />
                </FieldSet>
            </Fields>
        </Sheet>
    );
}

function Add() {
    const install = async (url: string, close: () => void) => {
        const { note, skill_ids } = await invoke("store_install_git_skills", { url });
        toast(note || `装好了 ${skill_ids.length} 个技能`);
        await skills.ask();
        close();
    };
    const create = async (name: string, close: () => void) => {
        const from = route.value.item;
        const made = await invoke("store_create_local_skill", { name });
        await skills.ask();
        close();
        choose(from, made.id);
    };
    return (
        <>
            {offers("store_open_staging_dir") && (
                <Button
                    icon="folder"
                    label="打开技能库目录"
                    act={() => invoke("store_open_staging_dir")}
                />
            )}
            <Popover name="从 Git 安装">
                {(close) => (
                    <Entry
                        label="Git 地址"
                        placeholder="https://github.com/anthropics/skills"
                        button="安装"
                        busyText="正在装…"
                        take={(url) => install(url, close)}
                    />
                )}
            </Popover>
            <Popover
                keys="N"
                name={
                    <>
                        <Icon name="plus" size={14} />
                        新建技能
                    </>
                }
            >
                {(close) => (
                    <Entry
                        label="技能名"
                        placeholder="weekly-report"
                        button="新建"
                        take={(name) => create(name, close)}
                    />
                )}
            </Popover>
        </>
    );
}
