// What a vendor of Messages has read before, and so reads for a tenth of the price.
//
// It keeps the beginning of a request up to each block that is marked. In the next request it looks
// for that at the marks, and up to 20 blocks in front of each. Every byte must be the same.

const blocksOf = (content) =>
    typeof content === 'string' ? [{ type: 'text', text: content }] : (content ?? []);

// Returns a function that counts the input of a request: all of it, what was in the cache, and what
// was written to it.
export function startPromptCache() {
    const kept = new Set();
    return ({ tools = [], system, messages }) => {
        const blocks = [
            ...tools,
            ...blocksOf(system),
            ...messages.flatMap(({ role, content }) =>
                blocksOf(content).map((block) => ({ role, ...block })),
            ),
        ];
        const starts = [];
        const marks = [];
        let read = '';
        for (const [place, { cache_control: mark, ...block }] of blocks.entries()) {
            read += JSON.stringify(block);
            starts.push(read);
            if (mark) marks.push(place);
        }
        const known = marks
            .flatMap((mark) => starts.slice(Math.max(0, mark - 20), mark + 1))
            .filter((start) => kept.has(start));
        const cached = Math.max(0, ...known.map((start) => start.length));
        const written = Math.max(cached, ...marks.map((mark) => starts[mark].length)) - cached;
        for (const mark of marks) kept.add(starts[mark]);
        return { input: read.length, cached, written };
    };
}
