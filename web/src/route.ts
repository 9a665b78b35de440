// The place, its tab and the chosen item. They stand in the address, so that "back", a reload and a
// link all lead to the same view.
import { computed, signal } from "@preact/signals";

const address = signal(location.hash);
addEventListener("hashchange", () => (address.value = location.hash));

function decoded(text: string) {
    try {
        return decodeURIComponent(text);
    } catch {
        return text; // typed by hand
    }
}

export const route = computed(() => {
    const [place = "", tab = "", ...item] = address.value.replace(/^#\/?/, "").split("/");
    return { place, tab, item: decoded(item.join("/")) };
});

/** path("models", "list", id) */
export const path = (place: string, tab = "", item = "") =>
    "#/" + [place, tab, encodeURIComponent(item)].join("/").replace(/\/+$/, "");

export function goTo(href: string) {
    location.hash = href;
    address.value = location.hash; // what is drawn next is there already
}
export const go = (...where: Parameters<typeof path>) => goTo(path(...where));

export const isHere = (href: string) => address.value === href;

/** Opens `to` in place of `from`, unless the user opened something else in the meantime. */
export function choose(from: string, to = "") {
    const { place, tab, item } = route.value;
    if (item === from) go(place, tab, to);
}
