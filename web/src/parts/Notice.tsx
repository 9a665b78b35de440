// One sentence about a problem, with one way to solve it.
import type { ComponentChildren } from "preact";
import { Icon } from "./Icon";
import * as css from "./Notice.module.css";

interface NoticeProps {
    children: ComponentChildren;
    way?: ComponentChildren;
    bad?: boolean;
    /** True for a hint, which may be no problem. */
    quiet?: boolean;
    close?: () => void;
}

export const Notice = ({ children, way, bad, quiet, close }: NoticeProps) => (
    <div
        class={`${css.notice} ${bad ? css.bad : quiet ? css.quiet : ""}`}
        role={bad ? "alert" : undefined}
    >
        <Icon name="warn" />
        <p>{children}</p>
        {way}
        {close && (
            <button type="button" class="icon quiet" aria-label="知道了" onClick={close}>
                <Icon name="close" size={14} />
            </button>
        )}
    </div>
);
