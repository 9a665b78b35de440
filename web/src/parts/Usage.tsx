// A number and its limit. Limits are only for information: reaching one stops no request.
import { count, short } from "../words";
import { Confirm } from "./Confirm";
import * as css from "./Usage.module.css";

interface UsageProps {
    name: string;
    used: number;
    limit: number | null;
    unit: "次" | "token";
}

export function Usage({ name, used, limit, unit }: UsageProps) {
    const figure = (value: number) => (unit === "次" ? count(value) : short(value).join(" "));
    return (
        <div class={`${css.usage} ${limit !== null && used >= limit ? css.full : ""}`}>
            <span>{name}</span>
            <span>
                <b>{figure(used)}</b>
                {limit !== null && ` / ${figure(limit)}`} {unit}
            </span>
            {limit !== null && (
                <progress aria-label={name} max={limit} value={Math.min(used, limit)} />
            )}
        </div>
    );
}

export const ResetUsage = ({ lost, act }: { lost: string; act: () => Promise<unknown> }) => (
    <Confirm ask="从零开始数？" lost={lost} yes="清零" act={act}>
        用量清零
    </Confirm>
);
