// Tests that both agents can make a file with vendors that want unusual requests.

import assert from 'node:assert/strict';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { test } from 'node:test';
import { startGateway } from '../gateway.js';
import { startUpstream, wishes } from '../upstream.js';
import { openClaude } from './claude.js';
import { openCodex } from './codex.js';

const command = 'echo written > made.txt';
const agents = {
    'Claude Code': {
        open: openClaude,
        call: { name: 'Bash', input: { command, description: 'Make a file' } },
        options: ['--allowedTools=Bash'],
    },
    Codex: {
        open: openCodex,
        call: { name: 'exec_command', input: { cmd: command } },
        options: [],
    },
};

for (const [wish, refusal] of Object.entries(wishes)) {
    for (const [name, { open, call, options }] of Object.entries(agents)) {
        test(`${name} makes a file on a vendor that wants ${wish}`, async (t) => {
            const details = wish.includes('OpenRouter');
            const upstream = await startUpstream(
                t,
                [
                    { thoughts: 'A shell will do.', details, text: 'At once.', calls: [call] },
                    { thoughts: 'It is there.', text: 'There it is.' },
                ],
                refusal,
            );
            const protocol = wish.startsWith('Messages') ? 'anthropic' : 'openai';
            const { run, folder } = await open(await startGateway(t, [upstream], { protocol }));
            assert.match(await run(...options, 'Make a file.'), /There it is\./);
            assert.equal(await readFile(join(folder, 'made.txt'), 'utf8'), 'written\n');
            // When the words don't help, the first refusal may have been an accident.
            const again = upstream.refusals.filter((one, place, all) => all.indexOf(one) < place);
            assert.ok(again.length < 2, `a refusal is remembered: ${again}`);
        });
    }
}

for (const [name, { open, call, options }] of Object.entries(agents)) {
    test(`${name} gets past a login page and reads answers that are called something else`, async (t) => {
        const login = await startUpstream(t, () => ({ page: '<html>Please log in</html>' }));
        const type = 'text/event-stream';
        const upstream = await startUpstream(t, [
            { calls: [call], otherForm: true, type },
            { text: 'There it is.', otherForm: true, type },
        ]);
        const { run, folder } = await open(await startGateway(t, [login, upstream]));
        assert.match(await run(...options, 'Make a file.'), /There it is\./);
        assert.equal(await readFile(join(folder, 'made.txt'), 'utf8'), 'written\n');
    });
}
