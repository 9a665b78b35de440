// Events that the program sends to its pages. Browsers get none and ask regularly instead.
import { useEffect } from "preact/hooks";
import type { Events } from "./commands";

type Heard<Name extends keyof Events> = (payload: Events[Name]) => void;

/** Returns a function that stops listening. */
export const onEvent = <Name extends keyof Events>(name: Name, heard: Heard<Name>) =>
    window.ravo?.listen(
        (event, payload) => event === `ravo://${name}` && heard(payload as Events[Name]),
    ) ?? (() => {});

export const useEvent = <Name extends keyof Events>(name: Name, heard: Heard<Name>) =>
    useEffect(() => onEvent(name, heard), []);
