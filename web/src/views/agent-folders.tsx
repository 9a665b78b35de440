// 接管 › Agent › 目录与技能
import type { TakeoverProfileView } from "../commands";
import { useDraft } from "../draft";
import { invoke } from "../invoke";
import { each, Latest, useOwnFresh } from "../latest";
import { Badge } from "../parts/Badge";
import { Button } from "../parts/Button";
import { Field, Fields, FieldSet } from "../parts/Fields";
import { Row } from "../parts/Row";
import { toast } from "../parts/Toast";
import { Unanswered } from "../parts/Unanswered";
import { home } from "../words";
import * as css from "./agent-folders.module.css";

const foldersOf = each((profileId) => new Latest("get_agent_advanced", { profileId }));

export function AgentFolders({ profile }: { profile: TakeoverProfileView }) {
    const folders = foldersOf(profile.id);
    useOwnFresh(folders);
    const now = folders.value;
    const draft = useDraft(`folders ${profile.id}`, {
        path: now?.settings_root ?? "",
        skillDirs: now?.skill_dirs_text ?? "",
    });
    if (!now || folders.failure.value) return <Unanswered question={folders} />;
    const save = async () => {
        folders.tell(
            await invoke("save_agent_advanced_path", { profileId: profile.id, ...draft.changes }),
        );
        draft.drop();
    };
    const keep = async (sourcePath: string) => {
        await invoke("import_agent_skill", { sourcePath });
        toast("已收进技能库");
        folders.ask();
    };
    return (
        <Fields>
            <Field
                name="配置目录"
                error={
                    now.settings_root && !now.settings_root_exists ? "这个目录不在了" : undefined
                }
            >
                <input spellcheck={false} {...draft.text("path")} />
            </Field>
            <Field name="技能目录" hint="几个目录用 ; 隔开">
                <input spellcheck={false} {...draft.text("skillDirs")} />
            </Field>
            {draft.changed && <Button act={save}>保存目录</Button>}
            {now.skills.length > 0 && (
                <FieldSet name={`技能 ${now.skills.length}`}>
                    <ul>
                        {now.skills.map((skill) => (
                            <Row
                                key={skill.path}
                                name={skill.name}
                                note={skill.description ?? home(skill.path)}
                            >
                                {skill.in_library ? (
                                    <Badge word="在技能库里" />
                                ) : (
                                    <Button act={() => keep(skill.path)}>收进技能库</Button>
                                )}
                            </Row>
                        ))}
                    </ul>
                </FieldSet>
            )}
            {now.plugins.length > 0 && (
                <FieldSet name={`插件 ${now.plugins.length}`}>
                    <ul>
                        {now.plugins.map((plugin) => (
                            <Row key={plugin.path} name={plugin.name} note={home(plugin.path)} />
                        ))}
                    </ul>
                </FieldSet>
            )}
            {now.config.path && (
                <FieldSet name={home(now.config.path)}>
                    <pre class={css.config} tabIndex={0}>
                        {now.config.error ?? now.config.content ?? "还没有这个文件"}
                        {now.config.truncated && "\n…"}
                    </pre>
                </FieldSet>
            )}
        </Fields>
    );
}
