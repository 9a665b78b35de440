// Light, dark, or as the system says. The page keeps it.
import { effect, signal } from "@preact/signals";

type Theme = "system" | "light" | "dark";

const kept = "ravo-theme";

const chosen = () => (localStorage.getItem(kept) ?? "system") as Theme;

export const theme = signal(chosen());
// The program's other windows follow.
addEventListener("storage", () => (theme.value = chosen()));

effect(() => {
    localStorage.setItem(kept, theme.value);
    if (theme.value === "system") delete document.documentElement.dataset.theme;
    else document.documentElement.dataset.theme = theme.value;
});
