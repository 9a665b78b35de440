// What a press does, from the press to its end. A failure stands in the nearest <Failures> until
// something there is tried again; a press that is at work can't be pressed twice.
import { signal, useSignal } from "@preact/signals";
import { createContext, type ComponentChildren } from "preact";
import { useContext, useEffect, useMemo } from "preact/hooks";
import { providers, turnGateway } from "../data";
import { path } from "../route";
import { Notice } from "./Notice";

interface Failure {
    text: string;
    way?: ComponentChildren;
}

class Place {
    readonly failure = signal<Failure | undefined>(undefined);
    /** Nobody looks at it any more. */
    left = false;
}
/** The top of the view, which also tells what has failed elsewhere since one left. */
const view = new Place();
const Nearest = createContext(view);

export function useAct() {
    const place = useContext(Nearest);
    const busy = useSignal(false);
    const slow = useSignal(false);
    /** Answers whether it went well. */
    const act = async (work: () => Promise<unknown>): Promise<boolean> => {
        busy.value = true;
        const soon = setTimeout(() => (slow.value = true), 150);
        place.failure.value = undefined;
        try {
            await work();
            return true;
        } catch (reason) {
            (place.left ? view : place).failure.value = explained(String(reason), () =>
                act(() => turnGateway(true).then(work)),
            );
            return false;
        } finally {
            clearTimeout(soon);
            busy.value = slow.value = false;
        }
    };
    /** `slow` is when one begins to wonder. Until then nothing on the page need change. */
    return { act, busy: busy.value, slow: slow.value };
}

// Some texts begin with a code that tells the way out.
function explained(reason: string, startAndRetry: () => unknown): Failure {
    const [, code, text = ""] = reason.match(/^([a-z_]+):([^]*)$/) ?? [];
    const free = providers.value?.find((one) => one.experimental);
    if (code === "gateway_not_running")
        return {
            text,
            way: (
                <button type="button" onClick={startAndRetry}>
                    启动网关并接管
                </button>
            ),
        };
    if (code === "free_disclaimer_required")
        return { text, way: free && <a href={path("models", "list", free.id)}>打开设置</a> };
    // In files and for other programs the field is called so.
    return { text: reason.replace(/ ?Model Name ?/g, "模型") };
}

/** Keeps what fails below it for <Failed />. */
export function Failing({ children }: { children: ComponentChildren }) {
    const place = useMemo(() => new Place(), []);
    useEffect(() => () => void (place.left = true), []);
    return <Nearest.Provider value={place}>{children}</Nearest.Provider>;
}

export function Failed() {
    const { failure } = useContext(Nearest);
    if (!failure.value) return null;
    const { text, way } = failure.value;
    return (
        <Notice bad way={way} close={() => (failure.value = undefined)}>
            {text}
        </Notice>
    );
}

/** Shows here what fails below it. */
export const Failures = ({ children }: { children: ComponentChildren }) => (
    <Failing>
        <Failed />
        {children}
    </Failing>
);
