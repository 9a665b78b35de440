// Filters the list below. The key "/" moves the focus here.
interface SearchProps {
    label: string;
    placeholder: string;
    text: string;
    type: (text: string) => void;
}

export const Search = ({ label, placeholder, text, type }: SearchProps) => (
    <input
        type="search"
        aria-label={label}
        placeholder={placeholder}
        value={text}
        onInput={(event) => type(event.currentTarget.value)}
    />
);
