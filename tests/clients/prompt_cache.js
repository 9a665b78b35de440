// Plays the cache of a vendor of Messages. Input that is in the cache costs a tenth of the price.
//
// The vendor keeps the beginning of a request up to each marked block. In the next request, it
// looks for a known beginning at each mark, and at up to 20 blocks before it. Every byte must be
// the same.

const blocksOf = (content) =>
    typeof content === 'string' ? [{ type: 'text', text: content }] : (content ?? []);

// Returns a function that measures the input of a request: all of it, the part that was in the
// cache, and the part that was added to the cache.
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
