// The main window opens in the place where it was closed. It shows the last answers until the
// program has sent new ones. Answers that are kept for this contain no keys.
import { version } from "./commands";
import { profiles, providers, status } from "./data";
import type { Answer, Name } from "./invoke";
import type { Latest } from "./latest";
import { goTo } from "./route";

const everyMs = 30_000;

function remember<N extends Name>(
    question: Latest<N>,
    withoutKeys: (answer: Answer<N>) => Answer<N>,
) {
    const kept = `ravo-last-${question.name}`;
    try {
        const last = JSON.parse(localStorage.getItem(kept) ?? "{}");
        // Another version of the program may have used another form for its answers.
        if (last.version === version) question.tell(last.answer);
    } catch {
        localStorage.removeItem(kept);
    }
    let written = 0;
    question.answer.subscribe((answer) => {
        if (!answer || Date.now() - written < everyMs) return;
        written = Date.now();
        localStorage.setItem(kept, JSON.stringify({ version, answer: withoutKeys(answer) }));
    });
}

export function openAsItWas() {
    if (!location.hash) goTo(localStorage.getItem("ravo-place") ?? "");
    addEventListener("hashchange", () => localStorage.setItem("ravo-place", location.hash));

    remember(status, (now) => ({ ...now, gateway_client_api_key: "" }));
    remember(providers, (all) =>
        all.map((one) => ({ ...one, api_key: "", base_url: "", last_error: null })),
    );
    remember(profiles, (all) => all.map((one) => ({ ...one, env_preview: {}, env_vars: {} })));
}
