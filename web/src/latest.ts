// One signal for each question that pages ask again and again. The last answer outlives the view,
// which opens with it and never flashes empty.
import { signal } from "@preact/signals";
import { useEffect } from "preact/hooks";
import { invoke, type Answer, type Name, type Takes } from "./invoke";

export class Latest<N extends Name> {
    readonly answer = signal<Answer<N> | undefined>(undefined);
    /** Why there was no answer the last time; empty when there was one. */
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

    readonly ask = async () => {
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
    /** For regular questions: skipped while an earlier one waits for its answer. */
    readonly askUnlessAsked = () => this.#waiting || this.ask();

    /** Takes the answer of another command. Answers to earlier questions are then ignored. */
    readonly tell = (answer: Answer<N>, turn = ++this.#asked) => {
        if (turn !== this.#asked) return;
        this.answer.value = answer;
        this.failure.value = "";
    };
}

/** One for each thing, by its id: const previewOf = each((id) => new Latest(…)); */
export function each<N extends Name>(make: (id: string) => Latest<N>) {
    const all = new Map<string, Latest<N>>();
    return (id: string) => {
        const one = all.get(id) ?? make(id);
        all.set(id, one);
        return one;
    };
}

export type Question = Pick<Latest<Name>, "ask" | "askUnlessAsked" | "failure">;

/** The questions of what is on the screen, once for each component. Views show their failures. */
export const lookedAt = signal<Question[]>([]);

// When the page becomes visible again, everything on it is asked anew.
document.addEventListener("visibilitychange", () => {
    if (!document.hidden) lookedAt.value.forEach((one) => one.askUnlessAsked());
});

/** Asks at once and then every `everyMs`, as long as the page is visible. */
export function useFresh(question: Question, everyMs?: number) {
    useEffect(() => {
        lookedAt.value = [...lookedAt.value, question];
        return () =>
            (lookedAt.value = lookedAt.value.toSpliced(lookedAt.value.indexOf(question), 1));
    }, [question]);
    useOwnFresh(question, everyMs);
}

/** For views that show the failure themselves. */
export function useOwnFresh(question?: Question, everyMs?: number) {
    useEffect(() => {
        if (!question) return;
        question.ask();
        if (!everyMs) return;
        const timer = setInterval(() => document.hidden || question.askUnlessAsked(), everyMs);
        return () => clearInterval(timer);
    }, [question, everyMs]);
}
