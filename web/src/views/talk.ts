// The conversation with the assistant. It continues while the user looks at other views.
import { signal } from "@preact/signals";
import type { MeEvent, MeStep, MeView } from "../commands";
import { onEvent } from "../events";
import { turnGateway } from "../data";
import { invoke } from "../invoke";
import { Latest } from "../latest";
import type { Picture } from "../parts/pictures";
import { blank, sendLetter } from "../parts/Talk";

export const talk = new Latest("me_status");
/** Notes that the assistant follows in every conversation. */
export const notes = new Latest("me_notes");

/** What the assistant has said and done so far in this turn. */
export interface Turn {
    /** The id of the last message before this turn. */
    after?: string;
    said: string;
    pictures: Picture[];
    doing: string;
    steps: Array<Omit<MeStep, "truncated">>;
    answer: string;
}
export const turn = signal<Turn | undefined>(undefined);
export const failure = signal("");
export const letter = signal(blank);

export type Mode = "ask" | "auto" | "trusted";
const kept = "ravo-auth-mode";
export const mode = signal((localStorage.getItem(kept) ?? "ask") as Mode);
mode.subscribe((value) => localStorage.setItem(kept, value));

function heard(event: MeEvent) {
    const now = turn.value;
    if (!now) return;
    const { kind, text, ...ran } = event;
    if (kind === "thinking") turn.value = { ...now, doing: text };
    if (kind === "delta") turn.value = { ...now, doing: "", answer: text };
    if (kind === "running")
        turn.value = { ...now, doing: ran.command.trim().split("\n")[0]!, answer: text };
    if (kind === "ran")
        turn.value = {
            ...now,
            doing: "",
            answer: "",
            steps: [...now.steps, { note: text, ...ran }],
        };
}
onEvent("me-step", heard);

async function take(work: () => Promise<MeView>, said = "", pictures: Picture[] = []) {
    if (turn.value) return;
    failure.value = "";
    const after = talk.value?.messages.at(-1)?.id;
    turn.value = { after, said, pictures, doing: "在想", steps: [], answer: "" };
    try {
        talk.tell(await work());
    } catch (reason) {
        failure.value = String(reason);
        await talk.ask();
    }
    turn.value = undefined;
    notes.ask();
}

const lang = "zh";

/** The command that the user sees waiting. A nod is only for this one: another window or a terminal
 * may have left another command meanwhile. */
const shown = () => talk.value?.pending?.command ?? "";

/** Does again what the user did last. */
let again: () => Promise<void>;

/** Returns whether the text is in the conversation. This is also true when the answer failed. */
export async function send(message: string, images: Picture[]) {
    again = () => sendLetter(letter, send);
    const takes = { message, images, lang, authMode: mode.value, command: shown() };
    const ask = () => invoke("me_send", takes);
    await take(ask, message, images);
    const last = talk.value?.messages.findLast((one) => one.role === "user");
    return !failure.value || last?.content === message;
}
export const confirm = () => {
    again = confirm;
    const takes = { lang, authMode: mode.value, command: shown() };
    return take(() => invoke("me_confirm", takes));
};
/** Starts the gateway, and does again what failed without it. */
export const startGateway = () => turnGateway(true).then(() => again());
export const dismiss = () => take(() => invoke("me_dismiss", { lang }));
