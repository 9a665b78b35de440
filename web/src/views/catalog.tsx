// 技能 › 发现技能: a search over all repositories.
import { useEffect, useRef, useState } from "preact/hooks";
import type { SkillCatalogItem } from "../commands";
import { useEvent } from "../events";
import { invoke } from "../invoke";
import { Latest, useFresh } from "../latest";
import { Badge } from "../parts/Badge";
import { Button } from "../parts/Button";
import { Empty } from "../parts/Empty";
import { Notice } from "../parts/Notice";
import { useSeen } from "../parts/rows";
import { Search } from "../parts/Search";
import { toast } from "../parts/Toast";
import { View } from "../parts/View";
import { path } from "../route";
import { fits } from "../words";
import * as css from "./catalog.module.css";
import { everywhere, update } from "./skills";

const catalog = new Latest("store_list_catalog", { query: null });

export function Catalog() {
    useFresh(catalog);
    useEvent("skills-catalog-changed", catalog.ask);
    const [filter, setFilter] = useState("");
    const [fetching, setFetching] = useState(true);
    const [failure, fail] = useState("");
    // The recommended repository is fetched at the first visit.
    useEffect(() => {
        invoke("store_ensure_preferred_repo")
            .then(async ({ warmed, skipped, message }) => {
                if (warmed) await catalog.ask();
                else if (!skipped) fail(message);
            })
            .catch((reason) => fail(String(reason)))
            .finally(() => setFetching(false));
    }, []);
    const found = (catalog.value ?? []).filter((skill) =>
        fits(filter, skill.name, skill.description, skill.repo_label),
    );
    // Without the network, no one knows what the repositories have.
    const unknown = failure !== "" && catalog.value?.length === 0;
    const list = useRef<HTMLDivElement>(null);
    const { from, to, above, below } = useSeen(list, found.length, 53);
    return (
        <View fixed class={css.page}>
            <div class={css.bar}>
                <Search
                    label="搜技能"
                    placeholder="想让 Agent 会什么？比如 pdf、测试、周报"
                    text={filter}
                    type={setFilter}
                />
                <small>
                    {fetching ? "正在取推荐的仓库…" : !unknown && `${found.length} 个`}
                </small>
            </div>
            {failure && (
                <div class={css.wrong}>
                    <Notice way={<a href={path("skills", "repos")}>看看仓库</a>}>{failure}</Notice>
                </div>
            )}
            {catalog.value && !fetching && !unknown && found.length === 0 && (
                <Empty title={filter.trim() ? `没有找到「${filter.trim()}」` : "仓库里还没有技能"}>
                    <a href={path("skills", "repos", "new")}>添加一个仓库</a>
                </Empty>
            )}
            <div class={css.list} ref={list}>
                <ul style={{ paddingTop: `${above}px`, paddingBottom: `${below}px` }}>
                    {found.slice(from, to).map((skill) => (
                        <Skill key={skill.id} skill={skill} />
                    ))}
                </ul>
            </div>
        </View>
    );
}

function Skill({ skill }: { skill: SkillCatalogItem }) {
    const install = async () => {
        if (skill.staged) {
            await update(skill);
        } else {
            await invoke("store_install_skill", { skillId: skill.id });
            await everywhere(skill.id, true);
            toast(`${skill.name} 装好了，去「本地技能」里挂给 Agent`);
        }
        await catalog.ask();
    };
    return (
        <li>
            <span>
                {skill.name}
                <small title={skill.description ?? ""}>{skill.description}</small>
            </span>
            <small>{skill.repo_label}</small>
            {skill.staged && !skill.mounted && <a href={path("skills", "local")}>去挂载</a>}
            {skill.mounted && <Badge word="已装" kind="good" />}
            <Button busyText={skill.staged ? "正在更新…" : "正在装…"} act={install}>
                {skill.staged ? "更新" : "装上"}
            </Button>
        </li>
    );
}
