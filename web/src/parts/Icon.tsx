// Line icons of 16 × 16, in the colour of the text. If there is only an icon, the element around it
// needs a label.
const lines = {
    back: "M6.5 4 3 7.5 6.5 11M3.5 7.5H10a3 3 0 0 1 0 6H7",
    bin: "M2.5 4.5h11M6 4.5v-2h4v2M4 4.5l.5 9h7l.5-9",
    book: "M8 4C6.5 3 4.5 2.5 2 2.5V12c2.5 0 4.5.5 6 1.5 1.5-1 3.5-1.5 6-1.5V2.5C11.5 2.5 9.5 3 8 4zm0 0v9.5",
    chat: "M2.5 3h11v8H7.5l-3 2.5V11h-2z",
    check: "m3 8.5 3.5 3.5L13 4.5",
    close: "m4 4 8 8M12 4l-8 8",
    copy: "M6 6h7.5v7.5H6zM3.5 10h-1V2.5H10v1",
    down: "m3.5 6 4.5 4.5L12.5 6",
    enter: "M9.5 2.5h4v11h-4M2 8h7.5M6.5 5l3 3-3 3",
    eye: "M1.5 8c1.5-3 4-4.5 6.5-4.5S13 5 14.5 8c-1.5 3-4 4.5-6.5 4.5S3 11 1.5 8zM8 6a2 2 0 1 1 0 4 2 2 0 0 1 0-4z",
    folder: "M2 3.5h4l1.5 2H14v7.5H2z",
    image: "M2 3h12v10H2zM2 11l3.5-3.5L9 11l2-2 3 3M10.5 5.5v.1",
    key: "M5.5 7a3 3 0 1 1 0 6 3 3 0 0 1 0-6zM7.8 7.7 13 2.5M10.5 5l2 2",
    layers: "m8 2 6 3-6 3-6-3zM2 8l6 3 6-3M2 11l6 3 6-3",
    plus: "M8 3v10M3 8h10",
    pulse: "M1.5 8h3l2-5 3 10 2-5h3",
    refresh: "M13 8a5 5 0 1 1-1.5-3.5M13 2v3h-3",
    right: "m6 3.5 4.5 4.5L6 12.5",
    search: "M7 2.5a4.5 4.5 0 1 1 0 9 4.5 4.5 0 0 1 0-9zM10.5 10.5l3 3",
    sliders: "M2 5h6M12 5h2M10 3v4M2 11h2M8 11h6M6 9v4",
    stop: "M4 4h8v8H4z",
    up: "M8 13V3.5M4 7.5 8 3.5l4 4",
    warn: "M8 2.5 14.5 13.5h-13zM8 6.5v3.5M8 11.8v.2",
};

export type IconName = keyof typeof lines;

export const Icon = ({ name, size = 16 }: { name: IconName; size?: number }) => (
    <svg
        width={size}
        height={size}
        viewBox="0 0 16 16"
        fill="none"
        stroke="currentColor"
        stroke-width={1.4}
        stroke-linecap="round"
        stroke-linejoin="round"
        aria-hidden="true"
    >
        <path d={lines[name]} />
    </svg>
);
