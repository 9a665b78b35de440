// 助手 › 快聊: a plain talk with one model.
import { signal } from "@preact/signals";
import type { ChatHistory, ChatTurn } from "../commands";
import { usable } from "../data";
import { invoke } from "../invoke";
import { Latest, useFresh } from "../latest";
import { useAct } from "../parts/act";
import { Confirm } from "../parts/Confirm";
import { Empty } from "../parts/Empty";
import { Names } from "../parts/Fields";
import { Markdown } from "../parts/Markdown";
import { blank, Busy, Composer, Said, Talk, You } from "../parts/Talk";
import { View } from "../parts/View";
import { pace } from "../words";

const history = new Latest("get_quick_chat_history");
/** What has been asked and not answered yet. */
const asked = signal("");
const failure = signal("");

const turnOf = (role: string, content: string, figures: Partial<ChatTurn> = {}): ChatTurn => ({
    id: crypto.getRandomValues(new Uint32Array(2)).join("-"),
    role,
    content,
    created_at: Date.now(),
    tokens_estimated: false,
    ...figures,
});

async function keep(changed: ChatHistory) {
    history.tell(changed);
    await invoke("save_quick_chat_history", { history: changed });
}

/** Returns the id of the chosen model, or "" for the current model if the chosen one is gone. */
const chosen = ({ provider_id }: ChatHistory) =>
    usable.value.some((one) => one.id === provider_id) ? provider_id : "";

const letter = signal(blank);

const stop = () => invoke("stop_quick_chat");

/** Answers whether there was an answer. */
async function ask(message: string) {
    const before = history.value!;
    let answered = false;
    asked.value = message;
    failure.value = "";
    try {
        const { content, ...figures } = await invoke("quick_gateway_chat", {
            message,
            providerId: chosen(before) || null,
            history: before.messages.map((one) => ({ role: one.role, content: one.content })),
        });
        const answer = turnOf("assistant", content, figures);
        const now = history.value!;
        answered = true;
        await keep({ ...now, messages: [...now.messages, turnOf("user", message), answer] });
    } catch (reason) {
        if (reason !== "me_stopped") failure.value = String(reason);
    }
    asked.value = "";
    return answered;
}

const told = ({ provider_name, model_name, latency_ms, tokens_per_sec }: ChatTurn) =>
    [provider_name, model_name, pace(latency_ms, tokens_per_sec)].filter(Boolean).join(" · ");

export function QuickChat() {
    useFresh(history);
    const { act } = useAct();
    const now = history.value;
    return (
        <View
            bare
            actions={
                now && (
                    <>
                        <select
                            class="quiet"
                            aria-label="和谁聊"
                            value={chosen(now)}
                            onChange={({ currentTarget: { value } }) =>
                                act(() => keep({ ...now, provider_id: value }))
                            }
                        >
                            <option value="">当前模型</option>
                            <Names of={usable.value} />
                        </select>
                        {now.messages.length > 0 && (
                            <Confirm
                                icon="bin"
                                label="清空对话"
                                ask="清空对话？"
                                yes="清空"
                                act={() => invoke("clear_quick_chat_history").then(history.ask)}
                            />
                        )}
                    </>
                )
            }
        >
            <Talk
                failure={failure.value}
                busy={asked.value !== ""}
                empty={
                    now?.messages.length === 0 &&
                    !asked.value && (
                        <Empty title="问一句，看看它多快">
                            没有工具，不动文件，只是说话。每个回答下面有用时和速度。
                        </Empty>
                    )
                }
                composer={
                    <Composer
                        letter={letter}
                        placeholder="问点什么"
                        busy={asked.value !== "" || !now}
                        send={ask}
                        stop={asked.value ? stop : undefined}
                    />
                }
            >
                {now?.messages.map((one) =>
                    one.role === "user" ? (
                        <You key={one.id} text={one.content} />
                    ) : (
                        <Said key={one.id}>
                            <Markdown text={one.content} />
                            <small>{told(one)}</small>
                        </Said>
                    ),
                )}
                {asked.value && (
                    <>
                        <You text={asked.value} />
                        <Said>
                            <Busy>等它回答</Busy>
                        </Said>
                    </>
                )}
            </Talk>
        </View>
    );
}
