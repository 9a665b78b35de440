// What the program tells its pages unasked. A browser hears nothing and asks instead.
import { useEffect } from "preact/hooks";
import type { Events } from "./commands";

type Heard<Name extends keyof Events> = (payload: Events[Name]) => void;

/** Answers how to stop it. */
export const onEvent = <Name extends keyof Events>(name: Name, heard: Heard<Name>) =>
    window.ravo?.listen(
        (event, payload) => event === `ravo://${name}` && heard(payload as Events[Name]),
    ) ?? (() => {});

export const useEvent = <Name extends keyof Events>(name: Name, heard: Heard<Name>) =>
    useEffect(() => onEvent(name, heard), []);
