// Shows the text of a model. The text may contain formats and links, but no other HTML.
import DOMPurify from "dompurify";
import { marked } from "marked";
import { useMemo } from "preact/hooks";
import * as css from "./Markdown.module.css";

// Shows HTML tags as text, because the model may be writing about them.
marked.use({ tokenizer: { html: () => undefined, tag: () => undefined } });

const allowed = {
    ALLOWED_TAGS:
        "a b blockquote br code del em h1 h2 h3 h4 h5 h6 hr i li ol p pre s strong table tbody td th thead tr ul".split(
            " ",
        ),
    ALLOWED_ATTR: ["href", "title", "start", "align"],
    ALLOWED_URI_REGEXP: /^(https?|mailto):/i,
};

DOMPurify.addHook("afterSanitizeAttributes", (node) => {
    if (node.tagName !== "A") return;
    node.setAttribute("target", "_blank");
    node.setAttribute("rel", "noreferrer");
});

/** Splits a text into parts that are formatted alone. A growing answer only changes the last. */
function blocks(text: string): string[] {
    const found: string[] = [];
    let fenced = false;
    for (const line of text.split("\n")) {
        const last = found.at(-1);
        const fence = /^\s*(```|~~~)/.test(line);
        // Indented text belongs to the list above it.
        if (last === undefined || (!fenced && last.endsWith("\n\n") && line && !/^\s/.test(line)))
            found.push(line + "\n");
        else found[found.length - 1] = last + line + "\n";
        if (fence) fenced = !fenced;
    }
    return found;
}

function Block({ text }: { text: string }) {
    const html = useMemo(
        () => DOMPurify.sanitize(marked.parse(text, { async: false, breaks: true }), allowed),
        [text],
    );
    return <div dangerouslySetInnerHTML={{ __html: html }} />;
}

export const Markdown = ({ text }: { text: string }) => (
    <div class={css.text}>
        {blocks(text).map((block, i) => (
            <Block key={i} text={block} />
        ))}
    </div>
);
