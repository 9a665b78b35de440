// Keys that work in all views. On a Mac, ⌘ is used instead of Ctrl.
import { useLayoutEffect } from "preact/hooks";
import { inWindow } from "../invoke";
import { goTo } from "../route";
import { palette } from "./Palette";
import { places } from "./places";

const isField = (target: EventTarget | null) =>
    target instanceof Element &&
    target.matches("input:not([type=checkbox], [type=radio]), textarea, select");

export const useKeyboard = () =>
    useLayoutEffect(() => {
        addEventListener("keydown", pressed);
        return () => removeEventListener("keydown", pressed);
    }, []);

function pressed(event: KeyboardEvent) {
    const control = event.ctrlKey || event.metaKey;
    const place = places[Number(event.key) - 1];
    if (control && event.key.toLowerCase() === "k") palette.value = !palette.value;
    // Only in windows, because browsers use these keys for their own tabs.
    else if (control && inWindow && place) goTo(place.tabs[0]!.href);
    else if (control || event.altKey || isField(event.target)) return;
    else if (event.key === "/")
        document.querySelector<HTMLElement>("main input[type=search]")?.focus();
    else if (event.key.toLowerCase() === "n")
        document.querySelector<HTMLElement>("main header [aria-keyshortcuts=N]")?.click();
    else return;
    event.preventDefault();
}
