// What is in a strategy box: each model with how it is doing.
import { useState } from "preact/hooks";
import type { StrategyBox, StrategyMember, StrategyMemberStatus } from "../commands";
import { providers, usable } from "../data";
import type { State } from "../health";
import { invoke } from "../invoke";
import { each, Latest, useOwnFresh } from "../latest";
import { Button } from "../parts/Button";
import { Combo } from "../parts/Combo";
import { FieldSet, Names, NumberField } from "../parts/Fields";
import { LiveDot } from "../parts/LiveDot";
import { pace } from "../words";
import * as css from "./box-members.module.css";

const statusOf = each((box_id) => new Latest("get_strategy_box_status", { input: { box_id } }));

const name = (id: string) =>
    providers.value
        ? (providers.value.find((one) => one.id === id)?.name ?? "已删除的服务商")
        : "…";

function doing(id: string, status?: StrategyMemberStatus): [State, string, string] {
    const model = providers.value?.find((one) => one.id === id);
    if (model && !usable.value.includes(model))
        return ["off", "请求不会到它这里", model.enabled ? "没有地址" : "已停用"];
    if (!status) return ["off", "没用过", ""];
    const pause = status.cooldownUntil ? (Date.parse(status.cooldownUntil) - Date.now()) / 1000 : 0;
    if (pause > 0) return ["warn", status.reason, `冷却 ${Math.ceil(pause)} 秒`];
    if (status.consecutiveFailures > 0)
        return ["bad", status.reason, `连续失败 ${status.consecutiveFailures} 次`];
    if (status.lastLatencyMs === null) return ["off", "没用过", ""];
    return ["good", "可用", pace(status.lastLatencyMs)];
}

interface MembersProps {
    box: StrategyBox;
    mode: StrategyBox["mode"];
    members: StrategyMember[];
    change: (members: StrategyMember[]) => void;
}

export function Members({ box, mode, members, change }: MembersProps) {
    // A new box has none yet.
    const status = box.id ? statusOf(box.id) : undefined;
    useOwnFresh(status, 2000);
    const put = (place: number, member: Partial<StrategyMember>) =>
        change(members.map((one, i) => (i === place ? { ...one, ...member } : one)));
    const up = (place: number) =>
        change(members.toSpliced(place, 1).toSpliced(place - 1, 0, members[place]!));
    return (
        <FieldSet name="里面的模型">
            <ul>
                {members.map((member, place) => {
                    const [state, word, figure] = doing(
                        member.providerId,
                        status?.value?.find(
                            (one) =>
                                one.providerId === member.providerId &&
                                one.modelName === member.modelName,
                        ),
                    );
                    const called = `${name(member.providerId)} ${member.modelName}`;
                    return (
                        <li key={`${member.providerId} ${member.modelName}`} class={css.member}>
                            <span>
                                <LiveDot bare state={state} word={word} />
                                <span class={css.name} title={called}>
                                    {name(member.providerId)} <small>{member.modelName}</small>
                                </span>
                            </span>
                            <span>
                                <small>{figure}</small>
                                {mode === "weighted" && (
                                    <NumberField
                                        class={css.weight}
                                        label={`${called} 的份数`}
                                        value={member.weight}
                                        change={(weight) => put(place, { weight })}
                                    />
                                )}
                                {mode === "priority" && place > 0 && (
                                    <Button
                                        icon="up"
                                        label={`${called} 往前`}
                                        act={() => up(place)}
                                    />
                                )}
                                <Button
                                    icon="close"
                                    label={`拿掉 ${called}`}
                                    act={() => change(members.toSpliced(place, 1))}
                                />
                            </span>
                        </li>
                    );
                })}
            </ul>
            <Add members={members} add={(member) => change([...members, member])} />
        </FieldSet>
    );
}

function Add({
    members,
    add,
}: {
    members: StrategyMember[];
    add: (member: StrategyMember) => void;
}) {
    const [providerId, setProvider] = useState("");
    const [modelName, setModel] = useState("");
    const [offered, offer] = useState<string[]>([]);
    const choose = async (id: string) => {
        setProvider(id);
        setModel(usable.value.find((one) => one.id === id)?.model_name ?? "");
        offer([]);
        // A provider without a model list still offers its configured model.
        const known = await invoke("list_model_registry", { input: { provider_id: id } }).catch(
            () => [],
        );
        offer(known.filter((one) => one.enabled).map((one) => one.modelName));
    };
    const there = members.some(
        (one) => one.providerId === providerId && one.modelName === modelName.trim(),
    );
    return (
        <div class={css.add}>
            <select
                aria-label="从哪个服务商"
                value={providerId}
                onChange={(event) => choose(event.currentTarget.value)}
            >
                <option value="" disabled>
                    再加一个…
                </option>
                <Names of={usable.value} />
            </select>
            <Combo label="模型" value={modelName} options={offered} change={setModel} />
            <Button
                disabled={!providerId || !modelName.trim() || there}
                act={() => {
                    add({
                        providerId,
                        modelName: modelName.trim(),
                        weight: 1,
                        priority: members.length + 1,
                    });
                    setProvider("");
                    setModel("");
                }}
            >
                加上
            </Button>
        </div>
    );
}
