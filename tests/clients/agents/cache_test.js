// Tests that long conversations stay cheap. Vendors charge little for the beginning of a request if
// they have read it before, so the gateway must not change it.

import assert from 'node:assert/strict';
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { test } from 'node:test';
import { startGateway, workingRules } from '../gateway.js';
import { startPromptCache } from '../prompt_cache.js';
import { startUpstream, wishes } from '../upstream.js';
import { openClaude } from './claude.js';
import { openCodex } from './codex.js';

// Vendors don't distinguish a text from a part with this text. So both are written in the same way.
const asRead = ({ tools, messages }) =>
    JSON.stringify([tools, messages], (key, value) =>
        key === 'content' && typeof value === 'string' ? [{ text: value, type: 'text' }] : value,
    );

function sharedStart(one, other) {
    let end = 0;
    while (end < one.length && one[end] === other[end]) ++end;
    return end;
}

// Each function returns how much of each request the vendor had read before, as a share. Vendors of
// Chat Completions find that part by themselves, vendors of Messages only at marks.
const knownShares = {
    openai(requests) {
        const texts = requests.map(({ body }) => asRead(body));
        return texts.map((text, place) => {
            const starts = texts.slice(0, place).map((before) => sharedStart(before, text));
            return Math.max(0, ...starts) / text.length;
        });
    },
    anthropic(requests) {
        const read = startPromptCache();
        return requests
            .filter(({ path }) => path === '/v1/messages')
            .map(({ body }) => read(body))
            .map(({ input, cached }) => cached / input);
    },
};

const agents = {
    'Claude Code': {
        open: openClaude,
        call: (path) => ({ name: 'Read', input: { file_path: path } }),
        again: ['--continue'],
    },
    Codex: {
        open: openCodex,
        call: (path) => ({ name: 'exec_command', input: { cmd: `cat ${path}` } }),
        again: ['resume', '--last'],
    },
};

for (const [name, { open, call, again }] of Object.entries(agents)) {
    for (const protocol of ['openai', 'anthropic']) {
        test(`${name} pays once for what the vendor has read, over ${protocol}`, async (t) => {
            const replies = [];
            const wish = protocol === 'anthropic' ? wishes['Messages only'] : undefined;
            const upstream = await startUpstream(t, replies, wish);
            const gateway = await startGateway(t, [upstream], { protocol, rules: workingRules });
            const { run, folder } = await open(gateway);
            const note = join(folder, 'note.txt');
            await writeFile(note, 'The secret word is heron.\n'.repeat(50));
            for (let turn = 0; turn < 5; ++turn) {
                replies.push({ text: 'Let me look.', calls: [call(note)] }, { text: 'Heron.' });
                await run(...(turn ? again : []), `What is the secret word? (${turn})`);
            }
            const shares = knownShares[protocol](upstream.requests).map((share) =>
                Math.round(share * 100),
            );
            t.diagnostic(`known before, in percent: ${shares.join(' ')}`);
            assert.ok(Math.min(...shares.slice(2)) > 90);
        });
    }
}
