// What stops requests, in one sentence, and the one thing to do about it.
import { providers, wrong } from "../data";
import type { Wrong } from "../health";
import { Button } from "../parts/Button";
import { Notice } from "../parts/Notice";
import { go, path } from "../route";

export function Stopped() {
    if (!wrong.value) return null;
    const { tone, says } = wrong.value;
    return (
        <Notice
            bad={tone === "bad"}
            quiet={tone === "off"}
            way={tone !== "off" && <WayOut {...wrong.value} />}
        >
            {says}
        </Notice>
    );
}

function WayOut({ trouble }: Wrong) {
    if (!trouble) return <a href={path("overview", "logs")}>看日志</a>;
    const models = providers.value ?? [];
    const model = models.find((one) => one.name === trouble.provider_name);
    const sheet = path("models", "list", model?.id);
    if ([401, 403].includes(trouble.status)) return <a href={sheet}>换一个 Key</a>;
    if (trouble.status === 404) return <a href={sheet}>改一下</a>;
    if (!models.some((one) => one.enabled && one !== model && !one.experimental))
        return <a href={path("models", "list", "new")}>加一个模型</a>;
    return (
        <Button kind="quiet" act={openCurrentModel}>
            换一个模型
        </Button>
    );
}

/** The field in which one chooses another model. */
export const currentModelId = "current-model";

function openCurrentModel() {
    const choice = document.getElementById(currentModelId) as HTMLSelectElement | null;
    // The guide has no such field.
    if (!choice) return go("models", "list");
    choice.focus();
    choice.showPicker?.();
}
