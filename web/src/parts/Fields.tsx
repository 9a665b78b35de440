// The fields of forms.
import type { ComponentChildren } from "preact";
import { useId, useState } from "preact/hooks";
import { CopyButton } from "./Copy";
import * as css from "./Fields.module.css";
import { Icon } from "./Icon";

export const Fields = ({ children }: { children: ComponentChildren }) => (
    <div class={css.fields}>{children}</div>
);

interface FieldProps {
    name: string;
    children: ComponentChildren;
    size?: "half" | "wide";
    hint?: string;
    /** An error message that says what to enter instead. */
    error?: string;
}

export const Field = ({ name, children, size, hint, error }: FieldProps) => (
    <label class={`${css.field} ${size ? css[size] : ""}`}>
        {name}
        {children}
        {error ? <span class={css.error}>{error}</span> : hint && <small>{hint}</small>}
    </label>
);

/** A field with several controls. A plain Field may only contain one. */
export const FieldSet = ({ name, children, size }: FieldProps) => (
    <fieldset class={`${css.field} ${size ? css[size] : ""}`}>
        <legend>{name}</legend>
        {children}
    </fieldset>
);

export const Tick = ({ children, hint }: { children: ComponentChildren; hint?: string }) => (
    <label class={css.tick}>
        {children}
        {hint && <small>{hint}</small>}
    </label>
);

/** The class of a button beside the control of a "wide" field. */
export const beside = css.beside as string;
export const tickCount = css.count as string;

interface SecretProps {
    value: string;
    masked: string;
    label: string;
    /** Without this function, the secret can be shown but not changed. */
    change?: (value: string) => void;
}

export function Secret({ value, masked, label, change }: SecretProps) {
    const [looking, look] = useState(false);
    const open = looking || value === "";
    return (
        <span class={css.secret}>
            <input
                aria-label={label}
                value={open ? value : masked}
                readOnly={!open || !change}
                spellcheck={false}
                autocomplete="off"
                onClick={() => change && look(true)}
                onInput={(event) => (look(true), change?.(event.currentTarget.value))}
            />
            <span>
                <button
                    type="button"
                    class="icon quiet"
                    aria-label={open ? `隐藏${label}` : `显示${label}`}
                    aria-pressed={open}
                    onClick={() => look(!open)}
                >
                    <Icon name="eye" />
                </button>
                {value && <CopyButton value={value} what={label} />}
            </span>
        </span>
    );
}

interface ChoiceProps<T extends string> {
    label: string;
    value: T;
    choices: Record<T, string>;
    choose: (value: T) => void;
}
const valuesOf = <T extends string>(choices: Record<T, string>) => Object.keys(choices) as T[];

/** Two to four short choices, side by side. */
export function Segment<T extends string>({ label, value, choices, choose }: ChoiceProps<T>) {
    const group = useId();
    return (
        <div class={css.segment} role="radiogroup" aria-label={label}>
            {valuesOf(choices).map((choice) => (
                <label key={choice}>
                    <input
                        type="radio"
                        name={group}
                        checked={choice === value}
                        onChange={() => choose(choice)}
                    />
                    {choices[choice]}
                </label>
            ))}
        </div>
    );
}

/** Choices in a drop-down list, for more or longer ones than Segment can show. */
export const Choice = <T extends string>({
    label,
    value,
    choices,
    choose,
    class: own,
}: ChoiceProps<T> & { class?: string }) => (
    <select
        class={own}
        aria-label={label}
        value={value}
        onChange={(event) => choose(event.currentTarget.value as T)}
    >
        {valuesOf(choices).map((choice) => (
            <option key={choice} value={choice}>
                {choices[choice]}
            </option>
        ))}
    </select>
);

interface NamesProps {
    of: Array<{ id: string; name: string; model_name?: string }>;
}

/** The options of a <select>, shown by their names. Equal names are followed by the models. */
export const Names = ({ of }: NamesProps) => (
    <>
        {of.map(({ id, name, model_name }) => (
            <option key={id} value={id}>
                {name}
                {model_name && of.filter((one) => one.name === name).length > 1 && `（${model_name}）`}
            </option>
        ))}
    </>
);

interface NumberFieldProps {
    label?: string;
    value: number | null;
    min?: number;
    max?: number;
    class?: string;
    change: (value: number) => void;
}

/** A field that always contains an allowed number. */
export const NumberField = ({
    label,
    value,
    min = 1,
    max,
    class: own,
    change,
}: NumberFieldProps) => (
    <input
        type="number"
        class={own}
        aria-label={label}
        min={min}
        max={max}
        value={value ?? ""}
        onChange={({ currentTarget: field }) => {
            const typed = field.valueAsNumber || 0;
            field.valueAsNumber = Math.min(Math.max(typed, min), max ?? typed);
            change(field.valueAsNumber);
        }}
    />
);

interface LimitProps {
    label: string;
    /** The text for "no number", such as 不限 or 默认 60 秒. */
    none: string;
    value: number | null;
    unit: string;
    /** The first number when the user wants one. */
    start: number;
    own?: string;
    change: (value: number | null) => void;
}

/** A number or no number. The user chooses, so an empty field or 0 has no special meaning. */
export const Limit = ({ label, none, value, unit, start, own = "最多", change }: LimitProps) => (
    <span class={css.limit}>
        <select
            aria-label={label}
            value={value === null ? "none" : "most"}
            onChange={(event) => change(event.currentTarget.value === "none" ? null : start)}
        >
            <option value="none">{none}</option>
            <option value="most">{own}</option>
        </select>
        {value !== null && (
            <>
                <NumberField label={`${label}，${unit}`} value={value} change={change} />
                {unit}
            </>
        )}
    </span>
);
