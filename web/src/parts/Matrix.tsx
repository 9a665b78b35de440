// Skills against agents. A dot acts at once.
import type { ComponentChildren } from "preact";
import { useRef, useState } from "preact/hooks";
import { useAct } from "./act";
import * as css from "./Matrix.module.css";
import { useSeen } from "./rows";

interface DotProps {
    label: string;
    on: boolean;
    turn: (on: boolean) => Promise<unknown>;
}

export function Dot({ label, on, turn }: DotProps) {
    const { act, busy } = useAct();
    const [wanted, want] = useState(on);
    return (
        <input
            type="checkbox"
            class={css.dot}
            aria-label={label}
            checked={busy ? wanted : on}
            onChange={({ currentTarget: { checked } }) => {
                if (busy) return;
                want(checked);
                act(() => turn(checked));
            }}
        />
    );
}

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
