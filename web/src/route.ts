// The place, its tab and the chosen item. They are part of the address, so that "back", a reload
// and a link lead to the same view.
import { computed, signal } from "@preact/signals";

const address = signal(location.hash);
addEventListener("hashchange", () => (address.value = location.hash));

function decoded(text: string) {
    try {
        return decodeURIComponent(text);
    } catch {
        return text; // the user typed an invalid address
    }
}

export const route = computed(() => {
    const [place = "", tab = "", ...item] = address.value.replace(/^#\/?/, "").split("/");
    return { place, tab, item: decoded(item.join("/")) };
});

/** Returns an address: path("models", "list", id) */
export const path = (place: string, tab = "", item = "") =>
    "#/" + [place, tab, encodeURIComponent(item)].join("/").replace(/\/+$/, "");

export function goTo(href: string) {
    location.hash = href;
    address.value = location.hash; // set it now, so that the next drawing already uses it
}
export const go = (...where: Parameters<typeof path>) => goTo(path(...where));

export const isHere = (href: string) => address.value === href;

/** Opens `to` if `from` is still open. The user may have opened another item in the meantime. */
export function choose(from: string, to = "") {
    const { place, tab, item } = route.value;
    if (item === from) go(place, tab, to);
}
