// Tests that agents shorten their conversation when a vendor says that it is too long, and keep it
// when they get no summary.

import assert from 'node:assert/strict';
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { test } from 'node:test';
import { startGateway } from '../gateway.js';
import { startUpstream } from '../upstream.js';
import { openClaude } from './claude.js';
import { openCodex } from './codex.js';

// How vendors say that a conversation is too long.
const words = {
    OpenAI: (most, size) =>
        `This model's maximum context length is ${most} tokens. However, your messages resulted in ${size} tokens.`,
    Moonshot: (most, size) =>
        `Your request exceeded model token limit: ${most} (requested: ${size})`,
    Google: (most, size) =>
        `The input token count (${size}) exceeds the maximum number of tokens allowed (${most})`,
    xAI: (most, size) =>
        `This model's maximum prompt length is ${most} but the request contains ${size} tokens`,
    Groq: () => 'Please reduce the length of the messages or completion',
    'llama.cpp': () => 'the request exceeds the available context size, try increasing it',
    Copilot: (most, size) => `prompt token count of ${size} exceeds the limit of ${most}`,
    Bedrock: () => 'input is too long for requested model',
    Anthropic: () => 'Request exceeds the maximum size',
    Zhipu: () => 'Prompt 超长',
    DashScope: (most) => `Range of input length should be [1, ${most}]`,
};

// Plays a vendor whose models read at most `tokens`. Four characters are a token.
const windowOf =
    (tokens, vendor = 'OpenAI') =>
    (body) => {
        const size = Math.round(JSON.stringify(body).length / 4);
        const error = words[vendor](tokens, size);
        if (size > tokens)
            return vendor === 'Anthropic'
                ? { status: 413, error, type: 'request_too_large' }
                : { status: 400, error };
    };

const summaryPrompt = /summary of the conversation so far|CONTEXT CHECKPOINT COMPACTION/;
const wantsSummary = ({ messages }) => summaryPrompt.test(JSON.stringify(messages.at(-1)));

for (const [protocol, vendor] of [
    ['anthropic', 'OpenAI'],
    ['anthropic', 'Anthropic'],
    ...Object.keys(words).map((vendor) => ['openai', vendor]),
]) {
    test(`Claude Code goes on when its conversation grows too long for ${vendor}, over ${protocol}`, async (t) => {
        const calls = [];
        const upstream = await startUpstream(
            t,
            (body) => {
                if (wantsSummary(body))
                    return { text: '<summary>We read two files about herons.</summary>' };
                return calls.length
                    ? { calls: [calls.shift()] }
                    : { text: 'They are about herons.' };
            },
            windowOf(30_000, vendor),
        );
        const { run, folder } = await openClaude(await startGateway(t, [upstream], { protocol }));
        for (const name of ['one', 'two']) {
            const file = join(folder, `${name}.txt`);
            await writeFile(file, 'A heron stands in the water.\n'.repeat(1200));
            calls.push({ name: 'Read', input: { file_path: file } });
        }
        const { result } = JSON.parse(await run('What are these files about?'));
        assert.equal(result, 'They are about herons.');
        assert.ok(upstream.requests.some(({ body }) => wantsSummary(body)));
    });
}

const failures = [
    { status: 402, error: 'Insufficient balance', told: /Insufficient balance/ },
    { status: 429, error: 'Rate limit reached, please wait', told: /Rate limit|429/ },
];

for (const failure of failures) {
    test(`Claude Code keeps its conversation when /compact meets ${failure.status}`, async (t) => {
        let fails = false;
        const upstream = await startUpstream(t, () => (fails ? failure : { text: 'Heron.' }));
        const { run } = await openClaude(await startGateway(t, [upstream]), {
            CLAUDE_CODE_MAX_RETRIES: '1',
        });
        await run('Remember the word heron.');
        fails = true;
        const compacted = await run('--continue', '/compact').catch(String);
        assert.match(compacted, failure.told);
        fails = false;
        await run('--continue', 'Which word?');
        const sent = JSON.stringify(upstream.requests.at(-1).body.messages);
        assert.match(sent, /Remember the word heron/);
    });

    test(`Codex keeps its conversation when a summary meets ${failure.status}`, async (t) => {
        let fails = false;
        const upstream = await startUpstream(t, (body) =>
            fails && wantsSummary(body)
                ? failure
                : { text: 'Heron.', usage: { input: 50_000, output: 5 } },
        );
        const { run } = await openCodex(
            await startGateway(t, [upstream]),
            undefined,
            'model_auto_compact_token_limit = 20000',
        );
        await run('Remember the word heron.');
        fails = true;
        const printed = await run('resume', '--last', 'Which word?').catch(String);
        assert.match(printed, failure.told);
        fails = false;
        await run('resume', '--last', 'Which word?');
        const sent = JSON.stringify(upstream.requests.map(({ body }) => body.messages.at(-2)));
        assert.match(
            JSON.stringify(upstream.requests.at(-1).body.messages),
            /Remember the word heron/,
        );
        assert.doesNotMatch(sent, /小ra提示/);
    });
}

test('Codex asks again when an answer breaks off', async (t) => {
    const replies = [{ text: 'It is a', breaksAfter: 2 }, { text: 'It is a heron.' }];
    const upstream = await startUpstream(t, replies);
    const { run } = await openCodex(await startGateway(t, [upstream]));
    assert.match(await run('Which bird?'), /It is a heron\./);
});
