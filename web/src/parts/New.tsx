// The button that adds something to a view. N presses it.
import type { ComponentChildren } from "preact";
import { Button } from "./Button";

export const New = ({ act, children }: { act: () => unknown; children: ComponentChildren }) => (
    <Button icon="plus" keys="N" act={act}>
        {children}
    </Button>
);
