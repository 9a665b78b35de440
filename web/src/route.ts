// Where one is: a place, one of its tabs, and what is chosen there. It stands in the address, so
// that "back", a reload and a link all lead to the same.
import { computed, signal } from "@preact/signals";

const address = signal(location.hash);
addEventListener("hashchange", () => (address.value = location.hash));

export const route = computed(() => {
    const [place = "", tab = "", ...item] = address.value.replace(/^#\/?/, "").split("/");
    return { place, tab, item: item.map(decodeURIComponent).join("/") };
});

/** path(“models”, "list", id) */
export const path = (place: string, tab = "", item = "") =>
    "#/" + [place, tab, encodeURIComponent(item)].join("/").replace(/\/+$/, "");

export const go = (...where: Parameters<typeof path>) => (location.hash = path(...where));
