// The view 技能 › 插件 shows the plug-ins of Claude Code and Codex, and how to install more.
import { signal } from "@preact/signals";
import { each, Latest, useFresh } from "../latest";
import { CopyButton } from "../parts/Copy";
import { Segment } from "../parts/Fields";
import { Group, Setting, settings } from "../parts/Settings";
import { View } from "../parts/View";
import { home } from "../words";

const clients = { claude: "Claude Code", codex: "Codex" };
type Client = keyof typeof clients;

const panelOf = each((client) => new Latest("store_get_plugin_panel", { client }));
const client = signal<Client>("claude");

export function Plugins() {
    const panel = panelOf(client.value);
    useFresh(panel);
    const now = panel.value;
    return (
        <View
            class={settings}
            actions={
                <Segment
                    label="哪个 Agent"
                    value={client.value}
                    choices={clients}
                    choose={(one) => (client.value = one)}
                />
            }
        >
            {now && (
                <>
                    <Group title={`已装 ${now.items.length}`}>
                        {now.items.map((item) => (
                            <Setting key={item.path} name={item.name} hint={home(item.path)}>
                                <small>{item.source}</small>
                            </Setting>
                        ))}
                    </Group>
                    <Group title={now.guide.title}>
                        <p>{now.guide.summary}</p>
                        {now.guide.commands.map((line) => {
                            // "在终端执行：claude plugin install …"
                            const [, where = "", command = line] =
                                line.match(/^(.*?)：(.*)$/) ?? [];
                            return (
                                <Setting key={line} name={<code>{command}</code>} hint={where}>
                                    <CopyButton value={command} what={command} />
                                </Setting>
                            );
                        })}
                        {now.guide.docs_url && (
                            <a href={now.guide.docs_url} target="_blank" rel="noreferrer">
                                说明文档
                            </a>
                        )}
                    </Group>
                </>
            )}
        </View>
    );
}
