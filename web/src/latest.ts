// Each question that pages ask regularly has one object here, which keeps the latest answer. A view
// that opens again shows this answer at once and is never empty.
import { signal } from "@preact/signals";
import { useEffect } from "preact/hooks";
import { comebacks, invoke, offers, type Answer, type Name, type Takes } from "./invoke";

export class Latest<N extends Name> {
    readonly answer = signal<Answer<N> | undefined>(undefined);
    /** The error of the last question, or an empty text when it was answered. */
    readonly failure = signal("");
    readonly #takes: Takes<N>;
    #asked = 0;
    #waiting = 0;

    constructor(
        readonly name: N,
        ...takes: Takes<N>
    ) {
        this.#takes = takes;
    }

    get value() {
        return this.answer.value;
    }

    /** Does nothing when this page can't use the command. */
    readonly ask = async () => {
        if (!offers(this.name)) return;
        const turn = ++this.#asked;
        this.#waiting++;
        try {
            this.tell(await invoke(this.name, ...this.#takes), turn);
        } catch (failure) {
            if (turn === this.#asked) this.failure.value = String(failure);
        } finally {
            this.#waiting--;
        }
    };
    /** Asks unless an earlier question is still waiting. For regular questions. */
    readonly askUnlessAsked = () => this.#waiting || this.ask();

    /** Stores the answer of another command. Answers to earlier questions are then ignored. */
    readonly tell = (answer: Answer<N>, turn = ++this.#asked) => {
        if (turn !== this.#asked) return;
        this.answer.value = answer;
        this.failure.value = "";
    };
}

/** Keeps one question for each id: const previewOf = each((id) => new Latest(…)); */
export function each<N extends Name>(make: (id: string) => Latest<N>) {
    const all = new Map<string, Latest<N>>();
    return (id: string) => {
        const one = all.get(id) ?? make(id);
        all.set(id, one);
        return one;
    };
}

export type Question = Pick<Latest<Name>, "ask" | "askUnlessAsked" | "failure">;

/** The questions of all visible components. The view shows their errors. */
export const lookedAt = signal<Question[]>([]);

// Asks all these questions again when the user comes back, for example from a terminal.
const lookAgain = () => document.hidden || lookedAt.value.forEach((one) => one.askUnlessAsked());
document.addEventListener("visibilitychange", lookAgain);
addEventListener("focus", lookAgain);

/** Asks at once and then every `everyMs` while the page is visible. The view shows errors. */
export function useFresh(question: Question, everyMs?: number) {
    useEffect(() => {
        lookedAt.value = [...lookedAt.value, question];
        return () =>
            (lookedAt.value = lookedAt.value.toSpliced(lookedAt.value.indexOf(question), 1));
    }, [question]);
    useOwnFresh(question, everyMs);
}

/** Asks in the same way as useFresh, but the calling component must show errors. Each question is asked
 * again when the program is back. */
export function useOwnFresh(question?: Question, everyMs?: number) {
    useEffect(() => {
        if (!question) return;
        // This asks at once, and again each time the program is back.
        const stop = comebacks.subscribe(() => void question.ask());
        const askAgain = () => document.hidden || question.askUnlessAsked();
        const timer = everyMs ? setInterval(askAgain, everyMs) : undefined;
        return () => (stop(), clearInterval(timer));
    }, [question, everyMs]);
}
