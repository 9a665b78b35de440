// The colours: light, dark, or as in the system. The page remembers the choice.
import { effect, signal } from "@preact/signals";

type Theme = "system" | "light" | "dark";

const kept = "ravo-theme";

const chosen = () => (localStorage.getItem(kept) ?? "system") as Theme;

export const theme = signal(chosen());
// When the user chooses a theme in one window, the other windows use it, too.
addEventListener("storage", () => (theme.value = chosen()));

effect(() => {
    localStorage.setItem(kept, theme.value);
    if (theme.value === "system") delete document.documentElement.dataset.theme;
    else document.documentElement.dataset.theme = theme.value;
});
