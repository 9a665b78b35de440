// A table of skills and agents. A click on a dot takes effect at once.
import type { ComponentChildren } from "preact";
import { useRef } from "preact/hooks";
import * as css from "./Matrix.module.css";
import { useSeen } from "./rows";
import { Switch } from "./Switch";

export const Dot = (props: Parameters<typeof Switch>[0]) => (
    <Switch role="checkbox" class={css.dot} {...props} />
);

interface MatrixProps<Row> {
    head: ComponentChildren;
    rows: Row[];
    row: (row: Row) => ComponentChildren;
}

const height = 53;

export function Matrix<Row>({ head, rows, row }: MatrixProps<Row>) {
    const scroller = useRef<HTMLDivElement>(null);
    const { from, to, above, below } = useSeen(scroller, rows.length, height);
    return (
        <div class={css.scroller} ref={scroller}>
            <table class={css.matrix}>
                <thead>{head}</thead>
                <tbody>
                    {above > 0 && <Room height={above} />}
                    {rows.slice(from, to).map(row)}
                    {below > 0 && <Room height={below} />}
                </tbody>
            </table>
        </div>
    );
}

const Room = ({ height }: { height: number }) => (
    <tr aria-hidden="true">
        <td style={{ height: `${height}px` }} />
    </tr>
);
