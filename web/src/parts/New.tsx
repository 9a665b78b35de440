// The button that adds an item to the list of a view. The key N presses it.
import type { ComponentChildren } from "preact";
import { choose, route } from "../route";
import { Button } from "./Button";

export const New = ({ children }: { children: ComponentChildren }) => (
    <Button icon="plus" keys="N" act={() => choose(route.value.item, "new")}>
        {children}
    </Button>
);
