// 接管 › Agent: one that the program doesn't know, described by the variables that it reads.
import type { TakeoverProfileView } from "../commands";
import { profiles } from "../data";
import { useDraft } from "../draft";
import { invoke } from "../invoke";
import { Field, Fields } from "../parts/Fields";
import { Sheet } from "../parts/Sheet";
import { toast } from "../parts/Toast";
import { choose } from "../route";

const lines = (variables: Record<string, string>) =>
    Object.entries(variables)
        .map(([name, value]) => `${name}=${value}`)
        .join("\n");

const variables = (text: string) =>
    Object.fromEntries(
        [...text.matchAll(/^\s*(\w+)\s*=(.*)$/gm)].map(([, name, value]) => [name, value!.trim()]),
    );

const blank = {
    id: "",
    name: "",
    env_vars: { OPENAI_BASE_URL: "{openai_base}", OPENAI_API_KEY: "{client_key}" },
    launch_command: "",
};

export function OwnAgent({ profile }: { profile?: TakeoverProfileView }) {
    const { id, name, env_vars, launch_command } = profile ?? blank;
    const draft = useDraft(`agent ${id}`, {
        id,
        name,
        variables: lines(env_vars),
        command: launch_command ?? "",
    });
    const { now } = draft;
    const save = async () => {
        const saved = await invoke("save_takeover_profile", {
            input: {
                id: now.id,
                name: now.name,
                vendor: profile?.vendor ?? "",
                description: profile?.description ?? "",
                protocol: profile?.protocol ?? "openai",
                envVars: variables(now.variables),
                clearVars: profile?.clear_vars,
                settingsDirs: profile?.settings_dirs,
                settingsPath: profile?.settings_path,
                skillDirs: profile?.skill_dirs,
                launchCommand: now.command || null,
            },
        });
        draft.drop();
        await profiles.ask();
        toast(profile?.configured ? "已保存，重新接管后生效" : "已保存");
        choose(id ? `${id}/edit` : "new", saved.id);
    };
    return (
        <Sheet
            title={name || "自己写一个"}
            back={id || "find"}
            cancel={draft.drop}
            main={{ text: "保存", act: save, disabled: !draft.changed }}
        >
            <Fields>
                <Field name="名称" size="half">
                    <input autofocus={!id} placeholder="MyCode" {...draft.text("name")} />
                </Field>
                <Field name="短名" size="half" hint={id ? undefined : "英文、数字、- 和 _"}>
                    <input
                        placeholder="mycode"
                        spellcheck={false}
                        disabled={id !== ""}
                        {...draft.text("id")}
                    />
                </Field>
                <Field
                    name="它认的环境变量"
                    hint="{openai_base}、{anthropic_base} 和 {client_key} 会换成网关的地址和密钥"
                >
                    <textarea rows={5} spellcheck={false} {...draft.text("variables")} />
                </Field>
                <Field name="启动命令">
                    <input placeholder="mycode" spellcheck={false} {...draft.text("command")} />
                </Field>
            </Fields>
        </Sheet>
    );
}
