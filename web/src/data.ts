// Data that several views show.
import { computed, effect, signal } from "@preact/signals";
import type { Drift, ProviderView } from "./commands";
import { caller, inWindow, invoke, keepLogin, offers, type Takes } from "./invoke";
import { onEvent } from "./events";
import { whatIsWrong } from "./health";
import { Latest, type Question } from "./latest";

export const status = new Latest("get_status");
export const access = new Latest("get_clients_env_status");
export const providers = new Latest("list_providers");
export const config = new Latest("get_config");
export const settingsFile = new Latest("check_settings_file");
export const profiles = new Latest("list_takeover_profiles");
export const lanShare = new Latest("get_lan_share_info");
export const localAccess = new Latest("get_local_access_info");
/** With this name, the gateway chooses the model. */
export const anyModel = computed(() => localAccess.value?.entries[0]?.modelId);
/** Returns an address of the gateway as this browser reaches it: with the host of this page. */
const fromHere = (url: string) =>
    caller ? url.replace(/\/\/[^:/]+/, `//${location.hostname}`) : url;
/** The gateway's address for programs of this user. */
export const addressHere = computed(
    () =>
        localAccess.value &&
        fromHere(`http://${localAccess.value.lanHost}:${localAccess.value.port}`),
);
export const overlay = new Latest("get_overlay_config");

/** A browser can't ask for the status, but it knows whether the gateway answers. */
export const gatewayState: Question = inWindow ? status : access;

export const gateway = computed(() => {
    if (status.value) return { running: status.value.running, url: status.value.listen_url };
    if (access.value)
        return { running: access.value.gateway_reachable, url: fromHere(access.value.listen_url) };
    return undefined;
});

export const currentModel = computed(
    () => status.value?.active_provider_id ?? config.value?.active_provider_id ?? "",
);

/** The state to which the gateway is changing. This takes seconds when its port is in use. */
export const turning = signal<boolean | undefined>(undefined);

export async function turnGateway(on: boolean) {
    turning.value = on;
    try {
        await (on ? invoke("start_gateway") : invoke("stop_gateway"));
    } finally {
        await gatewayState.ask();
        turning.value = undefined;
    }
}

/** Returns whether the gateway has a new key. */
export async function changeSettings(input: Takes<"update_gateway_settings">[0]["input"]) {
    const before = config.value?.gateway_client_api_key;
    const now = await invoke("update_gateway_settings", { input });
    const changed = now.gateway_client_api_key !== before;
    if (changed) await keepLogin(now.gateway_client_api_key);
    config.tell(now);
    return changed;
}

/** The problem that stops requests now, if there is one. A browser gets no status, so it looks at the
 * troubles of the models. */
export const wrong = computed(() => {
    if (!gateway.value?.running) return undefined;
    const troubles = providers.value?.flatMap((one) => one.trouble ?? []) ?? [];
    return whatIsWrong(
        status.value?.traffic ?? { troubles, requests_fail: false, waiting_clients: [] },
    );
});

/** The first model that is switched on, has failed its last test and has not answered since. */
export const failedTest = computed(() => {
    const model = providers.value?.find(
        (one) =>
            one.enabled && one.status === "Unavailable" && !one.trouble && leadsSomewhere(one),
    );
    return model && { model, says: `${model.name} 上次测试没通过` };
});

export const freeRoutes = new Latest("list_experimental_free_candidates");
/** The routes of the free channel that have an address. */
export const openFreeRoutes = computed(
    () => freeRoutes.value?.filter(({ host }) => !/\.invalid(:|$)/.test(host)) ?? [],
);
export const offersFree = computed(() => openFreeRoutes.value.length > 0);
export const leadsSomewhere = (model: ProviderView) => !model.experimental || offersFree.value;

/** The models that requests can go to: switched on, with an address. */
export const usable = computed(() =>
    (providers.value ?? []).filter((one) => one.enabled && leadsSomewhere(one)),
);

export const pools = new Latest("list_api_key_pools");
/** The pool whose keys are used for requests to this model, instead of the model's own key. */
export function poolOf(modelId: string) {
    const pool = pools.value?.find((one) => one.providerId === modelId);
    return pool?.keys.some((key) => key.enabled) ? pool : undefined;
}

const probed = signal<Record<string, Drift>>({});

/** Problems in the files and variables of Claude Code or Codex. Other agents have none here. */
const issuesOf = (id: string) =>
    ({ "claude-code": access.value?.claude, codex: access.value?.codex })[id]?.issues ?? [];

/** Agents that are taken over, but whose files have changed since. */
export const drifts = computed(() => {
    const all = { ...probed.value };
    for (const { id, configured } of profiles.value ?? [])
        if (configured && issuesOf(id).length)
            all[id] = { drifted: true, detail: issuesOf(id).join("；") };
    return all;
});

/** Problems with agents that were given back. */
export const leftovers = computed(() =>
    (profiles.value ?? []).flatMap(({ id, configured }) => (configured ? [] : issuesOf(id))),
);

effect(() => {
    if (inWindow && profiles.value) access.ask();
});

effect(() => {
    const taken = profiles.value?.filter((one) => one.configured);
    if (!taken || !offers("probe_takeover_drift")) return;
    const looks = taken.map(async ({ id: profileId }) => {
        const drift = await invoke("probe_takeover_drift", { profileId });
        return [profileId, drift] as const;
    });
    // An agent whose check failed gets no mark.
    Promise.allSettled(looks).then((all) => {
        const found = all.flatMap((one) => (one.status === "fulfilled" ? [one.value] : []));
        probed.value = Object.fromEntries(found.filter(([, drift]) => drift.drifted));
    });
});

onEvent("status-changed", () => {
    status.ask();
    if (profiles.value) profiles.ask();
    if (config.value) config.ask();
});
onEvent("overlay-config-changed", overlay.tell);
