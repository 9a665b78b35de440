// Tests Claude Code with upstreams of both kinds.

import assert from 'node:assert/strict';
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { test } from 'node:test';
import { startGateway, workingRules } from '../gateway.js';
import { startUpstream, wishes } from '../upstream.js';
import { picture } from './agent.js';
import { openClaude } from './claude.js';

async function open(gateway) {
    const { run, folder } = await openClaude(gateway);
    const claude = async (...options) => JSON.parse(await run(...options));
    await writeFile(join(folder, 'note.txt'), 'The secret word is heron.\n');
    const look = { name: 'Read', input: { file_path: join(folder, 'note.txt') } };
    return { claude, look, folder };
}

for (const protocol of ['openai', 'anthropic']) {
    test(`Claude Code reads a file and hears the working rules, over ${protocol}`, async (t) => {
        const replies = [];
        const upstream = await startUpstream(t, replies);
        const { claude, look } = await open(
            await startGateway(t, [upstream], { protocol, rules: workingRules }),
        );

        replies.push(
            { text: 'Let me look.', calls: [look], usage: { input: 1000, output: 20 } },
            { text: 'It is heron.', usage: { input: 1534, output: 7, cached: 1000 } },
        );
        const { result, usage } = await claude('What is the secret word in note.txt?');
        assert.equal(result, 'It is heron.');
        assert.equal(usage.input_tokens, 1534);
        assert.equal(usage.cache_read_input_tokens, 1000);
        assert.equal(usage.output_tokens, 27);
        assert.match(
            JSON.stringify(upstream.requests[1].body.messages),
            /The secret word is heron/,
        );

        replies.push({ text: 'Heron, as I said.' });
        assert.equal((await claude('--continue', 'Say it again.')).result, 'Heron, as I said.');
        const { system, messages } = upstream.requests.at(-1).body;
        assert.match(JSON.stringify(system ?? messages[0]), /Whisper\..*AGENTS\.md/);
    });

    test(`Claude Code goes on after an answer that broke off, over ${protocol}`, async (t) => {
        const replies = [];
        const upstream = await startUpstream(t, replies);
        const { claude, look } = await open(await startGateway(t, [upstream], { protocol }));
        replies.push(
            { text: 'Let me look.', calls: [look], breaksAfter: 5 },
            { calls: [look] },
            { text: 'It is heron.' },
        );
        assert.equal((await claude('What is the secret word?')).result, 'It is heron.');
    });
}

for (const protocol of ['openai', 'anthropic'])
    test(`Claude Code goes on with Anthropic after a vendor of ${protocol} thought`, async (t) => {
        const replies = [];
        const first = await startUpstream(t, () => replies.shift() ?? { status: 500 });
        const second = await startUpstream(
            t,
            [{ thoughts: 'Easy.', text: 'Heron, as I said.' }, { text: 'Yes.' }],
            wishes['Messages with thoughts that it signed itself, as Anthropic does'],
        );
        const { claude, look } = await open(
            await startGateway(t, [
                { ...first, protocol },
                { ...second, protocol: 'anthropic' },
            ]),
        );
        replies.push(
            { thoughts: 'The file will tell.', text: 'Let me look.', calls: [look] },
            { thoughts: 'There it is.', text: 'It is heron.' },
        );
        assert.equal((await claude('What is the secret word in note.txt?')).result, 'It is heron.');
        assert.equal((await claude('--continue', 'Say it again.')).result, 'Heron, as I said.');
        assert.equal((await claude('--continue', 'Sure?')).result, 'Yes.');
        assert.ok(second.refusals.length < 2, 'a refusal is remembered');
    });

test('Claude Code hears that a vendor of Chat Completions searches nothing', async (t) => {
    const search = { name: 'WebSearch', input: { query: 'herons in Norway' } };
    // To search the web, Claude Code sends a separate request with a tool that only its vendor can
    // run.
    const upstream = await startUpstream(t, ({ tools, messages }) => {
        if (JSON.stringify(messages).includes('Perform a web search'))
            return { text: tools ? 'I call what I am given.' : 'I have no way to search.' };
        return messages.at(-1).role === 'tool' ? { text: 'No luck.' } : { calls: [search] };
    });
    const { claude } = await open(await startGateway(t, [upstream]));
    await claude('--allowedTools=WebSearch', 'Are there herons in Norway?');
    const { messages } = upstream.requests.at(-1).body;
    assert.match(messages.at(-1).content, /I have no way to search\./);
});

for (const protocol of ['openai', 'anthropic'])
    for (const wish of [undefined, 'no pictures'])
        test(`Claude Code opens a picture on a vendor that wants ${wish ?? 'all'}, over ${protocol}`, async (t) => {
            // The model describes the picture that it gets.
            const upstream = await startUpstream(
                t,
                ({ messages }) => {
                    const conversation = JSON.stringify(messages);
                    if (/"type":"image(_url)?"/.test(conversation)) return { text: 'A red dot.' };
                    if (conversation.includes('[image not shown to this model]'))
                        return { text: 'I was not shown it.' };
                    return { calls: [look] };
                },
                wishes[wish],
            );
            const { claude, folder } = await open(await startGateway(t, [upstream], { protocol }));
            const look = { name: 'Read', input: { file_path: join(folder, 'picture.png') } };
            await writeFile(join(folder, 'picture.png'), picture);
            const expected = wish ? 'I was not shown it.' : 'A red dot.';
            assert.equal((await claude('What is in picture.png?')).result, expected);
            assert.equal((await claude('--continue', 'Really?')).result, expected);
            assert.equal(upstream.refusals.length, wish ? 1 : 0, 'a refusal is remembered');
        });
