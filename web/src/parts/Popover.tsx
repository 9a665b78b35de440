// A small window below its button. It closes when the focus or a click goes to another place.
import type { ComponentChildren } from "preact";
import { useLayoutEffect, useRef, useState } from "preact/hooks";
import { Failures } from "./act";
import { Button } from "./Button";
import { Icon } from "./Icon";
import { step } from "./List";
import * as css from "./Popover.module.css";

interface PopoverProps {
    name: ComponentChildren;
    quiet?: boolean;
    /** The key that opens the window. */
    keys?: string;
    children: (close: () => void) => ComponentChildren;
}

export function Popover({ name, quiet, keys, children }: PopoverProps) {
    const [open, setOpen] = useState(false);
    const anchor = useRef<HTMLDivElement>(null);
    const close = () => {
        setOpen(false);
        anchor.current?.querySelector("button")?.focus();
    };
    useLayoutEffect(() => {
        if (!open) return;
        anchor.current?.querySelector<HTMLElement>(":scope > div :is(input, button)")?.focus();
        const elsewhere = (event: Event) =>
            anchor.current?.contains(event.target as Node) || setOpen(false);
        addEventListener("pointerdown", elsewhere);
        addEventListener("focusin", elsewhere);
        return () => {
            removeEventListener("pointerdown", elsewhere);
            removeEventListener("focusin", elsewhere);
        };
    }, [open]);
    return (
        <div
            ref={anchor}
            class={css.anchor}
            onKeyDown={(event) => {
                if (!open || event.key !== "Escape") return;
                event.stopPropagation();
                close();
            }}
        >
            <button
                type="button"
                class={quiet ? "quiet" : undefined}
                aria-expanded={open}
                aria-keyshortcuts={keys}
                onClick={() => setOpen(!open)}
            >
                {name}
                {quiet && <Icon name="down" size={14} />}
            </button>
            {open && (
                <div class={css.panel} onKeyDown={step}>
                    <Failures>{children(close)}</Failures>
                </div>
            )}
        </div>
    );
}

interface OfferProps {
    name: string;
    note: string;
    take: () => unknown;
    children?: ComponentChildren;
}

/** A line to choose in a popover. */
export const Offer = ({ name, note, take, children }: OfferProps) => (
    <li class={css.offer}>
        <Button act={take}>
            <span>
                {name}
                <small>{note}</small>
            </span>
        </Button>
        {children}
    </li>
);
