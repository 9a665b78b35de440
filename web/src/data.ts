// What several views look at.
import { computed, effect, signal } from "@preact/signals";
import type { Drift } from "./commands";
import { inWindow, invoke, keepLogin, offers, type Takes } from "./invoke";
import { onEvent } from "./events";
import { Latest, type Question } from "./latest";

export const status = new Latest("get_status");
export const access = new Latest("get_clients_env_status");
export const providers = new Latest("list_providers");
export const config = new Latest("get_config");
export const profiles = new Latest("list_takeover_profiles");

/** A browser has no status, but it knows whether the gateway answers. */
export const gatewayState: Question = inWindow ? status : access;

export const gateway = computed(() => {
    if (status.value) return { running: status.value.running, url: status.value.listen_url };
    if (access.value)
        return { running: access.value.gateway_reachable, url: access.value.listen_url };
    return undefined;
});

export const currentModel = computed(
    () => status.value?.active_provider_id ?? config.value?.active_provider_id ?? "",
);

export const turnGateway = (on: boolean) =>
    (on ? invoke("start_gateway") : invoke("stop_gateway")).finally(gatewayState.ask);

export async function changeSettings(input: Takes<"update_gateway_settings">[0]["input"]) {
    const before = config.value?.gateway_client_api_key;
    const now = await invoke("update_gateway_settings", { input });
    // Opened to the network, the gateway takes no key that everybody could guess.
    if (now.gateway_client_api_key !== before) await keepLogin(now.gateway_client_api_key);
    config.tell(now);
}

/** Models that are switched on and failed their last test. */
export const failing = computed(() =>
    (providers.value ?? []).filter((one) => one.enabled && one.status === "Unavailable"),
);

/** Agents whose files no longer hold what a takeover wrote. */
export const drifts = signal<Record<string, Drift>>({});

effect(() => {
    const taken = profiles.value?.filter((one) => one.configured);
    if (!taken || !offers("probe_takeover_drift")) return;
    const looks = taken.map(async ({ id: profileId }) => {
        const drift = await invoke("probe_takeover_drift", { profileId });
        return [profileId, drift] as const;
    });
    // An agent that can't be looked at has no mark.
    Promise.allSettled(looks).then((all) => {
        const found = all.flatMap((one) => (one.status === "fulfilled" ? [one.value] : []));
        drifts.value = Object.fromEntries(found.filter(([, drift]) => drift.drifted));
    });
});

onEvent("status-changed", () => {
    status.ask();
    config.ask();
});
