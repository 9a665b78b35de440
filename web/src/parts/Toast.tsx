// Shows for three seconds what was just done. Errors are shown beside their cause instead.
import { signal } from "@preact/signals";
import { Icon } from "./Icon";
import * as css from "./Toast.module.css";

const shown = signal("");
let timer = 0;

export function toast(text: string) {
    shown.value = text;
    clearTimeout(timer);
    timer = setTimeout(() => (shown.value = ""), 3000);
}

export const Toast = () => (
    <output class={css.toast}>
        {shown.value && (
            <>
                <Icon name="check" size={14} />
                {shown.value}
            </>
        )}
    </output>
);
