// 接管 › 全局规则: the text that every agent gets.
import { useState } from "preact/hooks";
import type { DocHabit, WorkspaceRules } from "../commands";
import { config } from "../data";
import { useDraft } from "../draft";
import { invoke } from "../invoke";
import { Latest, useFresh } from "../latest";
import { Button } from "../parts/Button";
import { Group, settings, SwitchSetting } from "../parts/Settings";
import { toast } from "../parts/Toast";
import { View } from "../parts/View";
import * as css from "./rules.module.css";

const builtin = new Latest("default_workspace_inject_template");

const save = async (rules: WorkspaceRules) =>
    config.tell(await invoke("set_workspace_rules", { rules }));

export function Rules() {
    useFresh(config);
    const rules = config.value?.workspace_rules;
    return <View class={`${settings} ${css.rules}`}>{rules && <Editor rules={rules} />}</View>;
}

function Editor({ rules }: { rules: WorkspaceRules }) {
    const draft = useDraft("workspace rules", rules);
    const { now, set } = draft;
    const [testing, setTesting] = useState(false);
    const turn = (name: "enabled" | "docs_enabled" | "notify_enabled") => (on: boolean) =>
        save({ ...rules, [name]: on });
    const store = async () => {
        await save(now);
        draft.drop();
        toast("已保存，下一个请求就带上");
    };
    return (
        <>
            <Group title="规则">
                <SwitchSetting
                    name="把规则交给每个 Agent"
                    hint="写在请求最前面，不用改它们自己的配置"
                    on={rules.enabled}
                    turn={turn("enabled")}
                />
                <textarea
                    rows={8}
                    aria-label="规则"
                    placeholder="比如：回答用中文。改动前先说清楚要动哪些文件。"
                    {...draft.text("rules_text")}
                />
                <small>{now.rules_text.trim().length} / 8000 字</small>
            </Group>
            <Group title="先读的文档">
                <SwitchSetting
                    name="让它先读项目里的文档"
                    hint="只在项目里真有这个文件时才读"
                    on={rules.docs_enabled}
                    turn={turn("docs_enabled")}
                />
                <Docs docs={now.doc_habits} change={(docs) => set("doc_habits", docs)} />
            </Group>
            <Group title="完成时通知">
                <SwitchSetting
                    name="发到群里"
                    hint="钉钉那样的群机器人 Webhook"
                    on={rules.notify_enabled}
                    turn={turn("notify_enabled")}
                />
                <input
                    type="url"
                    aria-label="Webhook"
                    placeholder="https://"
                    spellcheck={false}
                    {...draft.text("notify_webhook")}
                />
                <div class={css.buttons}>
                    <Button
                        busyText="正在发…"
                        disabled={
                            !rules.notify_enabled ||
                            !rules.notify_webhook ||
                            "notify_webhook" in draft.changes
                        }
                        act={async () => toast(await invoke("test_workspace_notify"))}
                    >
                        发一条试试
                    </Button>
                </div>
            </Group>
            <details open={testing} onToggle={(event) => setTesting(event.currentTarget.open)}>
                <summary>怎么写进请求</summary>
                {testing && <Template draft={draft} />}
            </details>
            {draft.changed && (
                <footer class={css.unsaved}>
                    <Button kind="primary" act={store}>
                        保存
                    </Button>
                    <Button act={draft.drop}>放弃改动</Button>
                    <small>改过的文字还没保存</small>
                </footer>
            )}
        </>
    );
}

function Template({ draft }: { draft: ReturnType<typeof useDraft<WorkspaceRules>> }) {
    useFresh(builtin);
    // Empty stands for the built-in text.
    const text = draft.now.inject_template || (builtin.value ?? "");
    return (
        <textarea
            rows={10}
            aria-label="注入文案"
            value={text}
            onInput={({ currentTarget: { value } }) =>
                draft.set("inject_template", value === builtin.value ? "" : value)
            }
        />
    );
}

function Docs({ docs, change }: { docs: DocHabit[]; change: (docs: DocHabit[]) => void }) {
    const put = (place: number, doc: Partial<DocHabit>) =>
        change(docs.map((one, i) => (i === place ? { ...one, ...doc } : one)));
    return (
        <>
            <ul>
                {docs.map((doc, place) => (
                    <li key={place} class={css.doc}>
                        <input
                            type="checkbox"
                            aria-label={`读 ${doc.path}`}
                            checked={doc.enabled}
                            onChange={(event) =>
                                put(place, { enabled: event.currentTarget.checked })
                            }
                        />
                        <input
                            aria-label="文件"
                            placeholder="docs/MAP.md"
                            spellcheck={false}
                            value={doc.path}
                            onInput={(event) => put(place, { path: event.currentTarget.value })}
                        />
                        <input
                            aria-label="说明"
                            placeholder="它讲什么"
                            value={doc.note}
                            onInput={(event) => put(place, { note: event.currentTarget.value })}
                        />
                        <Button
                            icon="close"
                            label={`拿掉 ${doc.path}`}
                            act={() => change(docs.toSpliced(place, 1))}
                        />
                    </li>
                ))}
            </ul>
            <Button
                icon="plus"
                kind="quiet"
                disabled={docs.length >= 20}
                act={() => change([...docs, { enabled: true, path: "", note: "" }])}
            >
                再加一个
            </Button>
        </>
    );
}
