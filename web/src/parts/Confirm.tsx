// A button for actions that can't be undone. It asks for confirmation in its own place and names
// what will be lost.
import type { ComponentChildren } from "preact";
import { useState } from "preact/hooks";
import { Button, type ButtonProps } from "./Button";
import * as css from "./Confirm.module.css";

interface QuestionProps {
    ask: string;
    lost?: ComponentChildren;
    yes: string;
    no?: string;
    act: () => unknown;
    /** Called when the user has confirmed or declined. */
    close: () => void;
}

export const Question = ({ ask, lost, yes, no = "留着", act, close }: QuestionProps) => (
    <div
        class={css.ask}
        role="group"
        aria-label={ask}
        onKeyDown={(event) => {
            if (event.key !== "Escape") return;
            event.stopPropagation();
            close();
        }}
    >
        <p>
            {ask}
            {lost && <small>{lost}</small>}
        </p>
        <span>
            <Button kind="danger" act={async () => (await act(), close())}>
                {yes}
            </Button>
            <Button focus act={close}>
                {no}
            </Button>
        </span>
    </div>
);

type ConfirmProps = Omit<QuestionProps, "close"> & Omit<ButtonProps, "busyText">;

export function Confirm({ ask, lost, yes, no, act, ...button }: ConfirmProps) {
    const [asking, setAsking] = useState<boolean | undefined>();
    // The button gets the focus back after the question.
    if (!asking) return <Button {...button} focus={asking === false} act={() => setAsking(true)} />;
    return <Question {...{ ask, lost, yes, no, act }} close={() => setAsking(false)} />;
}

interface DeleteProps {
    name: string;
    lost?: string;
    act: () => Promise<unknown>;
}

export const Delete = ({ name, ...rest }: DeleteProps) => (
    <Confirm kind="danger" ask={`删除「${name}」？`} yes="删除" {...rest}>
        删除
    </Confirm>
);
