// The button that adds something to a view. N presses it.
import type { ComponentChildren } from "preact";
import { Button } from "./Button";
import { Icon } from "./Icon";

export const New = ({ act, children }: { act: () => unknown; children: ComponentChildren }) => (
    <Button keys="N" act={act}>
        <Icon name="plus" size={14} />
        {children}
    </Button>
);
