// The models that a provider offers, each with its switch and its last test.
import { useEffect, useRef, useState } from "preact/hooks";
import type { ProviderView } from "../commands";
import { invoke } from "../invoke";
import { each, Latest, useOwnFresh } from "../latest";
import { Button } from "../parts/Button";
import { ModelRow } from "../parts/ModelRow";
import { Search } from "../parts/Search";
import { Switch } from "../parts/Switch";
import { Unanswered } from "../parts/Unanswered";
import { fits } from "../words";
import * as css from "./registry.module.css";

const registryOf = each(
    (provider_id) => new Latest("list_model_registry", { input: { provider_id } }),
);

/** The number of models in one question. */
const atOnce = 6;

export function ModelRegistry({ model }: { model: ProviderView }) {
    const registry = registryOf(model.id);
    useOwnFresh(registry);
    const [filter, setFilter] = useState("");
    const all = registry.value;
    const shown = all?.filter((one) => fits(filter, one.modelName));

    const left = useRef(false);
    useEffect(() => () => void (left.current = true), []);
    // A vendor may have hundreds of models. The first results appear soon, and the user pays for no
    // more tests after leaving.
    const test = async (names: string[]) => {
        for (let tested = 0; tested < names.length && !left.current; tested += atOnce) {
            const model_names = names.slice(tested, tested + atOnce);
            const found = await invoke("probe_models", {
                input: { provider_id: model.id, model_names },
            });
            const fresh = new Map(found.map((one) => [one.modelName, one]));
            registry.tell((registry.value ?? []).map((one) => fresh.get(one.modelName) ?? one));
        }
    };
    const turn = (model_name: string) => (enabled: boolean) =>
        invoke("set_model_enabled", { input: { provider_id: model.id, model_name, enabled } }).then(
            () =>
                registry.tell(
                    registry.value!.map((one) =>
                        one.modelName === model_name ? { ...one, enabled } : one,
                    ),
                ),
        );

    if (registry.failure.value) return <Unanswered question={registry} />;
    if (!shown) return <p>正在取列表…</p>;
    return (
        <>
            <div class={css.head}>
                <Search label="筛选模型" placeholder="筛选" text={filter} type={setFilter} />
                <Button
                    busyText="正在测…"
                    disabled={!shown.some((one) => one.enabled)}
                    act={() => test(shown.filter((one) => one.enabled).map((one) => one.modelName))}
                >
                    测开着的
                </Button>
            </div>
            <small>
                开关只管策略盒子用不用这个模型，不影响当前模型回答；「测开着的」只测打开的。
            </small>
            {filter.trim() && !shown.length && <p>没有找到「{filter.trim()}」</p>}
            <ul>
                {shown.map((one) => (
                    <ModelRow key={one.modelName} name={one.modelName} probe={one.lastProbe}>
                        <Switch
                            label={`启用 ${one.modelName}`}
                            on={one.enabled}
                            turn={turn(one.modelName)}
                        />
                    </ModelRow>
                ))}
            </ul>
        </>
    );
}
