// Light, dark, or as the system says. The page keeps it.
import { effect, signal } from "@preact/signals";

export type Theme = "system" | "light" | "dark";

const kept = "ravo-theme";

export const theme = signal((localStorage.getItem(kept) ?? "system") as Theme);

effect(() => {
    localStorage.setItem(kept, theme.value);
    if (theme.value === "system") delete document.documentElement.dataset.theme;
    else document.documentElement.dataset.theme = theme.value;
});
