// Tests Codex with an upstream that only knows Chat Completions.

import assert from 'node:assert/strict';
import { readdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { test } from 'node:test';
import { startGateway, workingRules } from '../gateway.js';
import { startUpstream } from '../upstream.js';
import { picture } from './agent.js';
import { openCodex } from './codex.js';

const lastOf = (upstream) => upstream.requests.at(-1).body.messages;

test('Codex uses tools of every kind, goes on with what it remembers and hears the working rules', async (t) => {
    const patch = '*** Begin Patch\n*** Add File: made.txt\n+written\n*** End Patch';
    const upstream = await startUpstream(t, [
        { calls: [{ name: 'tool_search', input: { query: 'create a goal' } }] },
        { calls: [{ name: 'goals__create_goal', input: { objective: 'A file' } }] },
        { calls: [{ name: 'apply_patch', input: { input: patch } }] },
        { calls: [{ name: 'exec_command', input: { cmd: 'cat made.txt made.txt > more.txt' } }] },
        { calls: [{ name: 'goals__update_goal', input: { status: 'complete' } }] },
        { text: 'There they are.' },
        { text: 'Nothing more to do.' },
    ]);
    const gateway = await startGateway(t, [upstream], { rules: workingRules });
    // Codex only offers all its tools to models that it knows.
    const { run: codex, folder } = await openCodex(gateway, 'gpt-5.5');

    assert.match(await codex('Make two files.'), /There they are\./);
    assert.equal(await readFile(join(folder, 'more.txt'), 'utf8'), 'written\nwritten\n');
    assert.match(lastOf(upstream).at(-1).content, /"status":"complete"/);

    assert.match(await codex('resume', '--last', 'And now?'), /Nothing more to do\./);
    assert.equal(lastOf(upstream).filter((message) => message.role === 'tool').length, 5);
    assert.match(lastOf(upstream)[0].content, /Whisper\.[^]*AGENTS\.md/);
});

test('Codex patches files however a model wraps the patch', async (t) => {
    const patch = (name) => `*** Begin Patch\n*** Add File: ${name}\n+written\n*** End Patch\n`;
    const inputs = {
        usual: { input: patch('usual') },
        named: { patch: patch('named') },
        bare: patch('bare'),
        command: { command: ['apply_patch', patch('command')] },
    };
    const calls = Object.values(inputs).map((input) => ({ name: 'apply_patch', input }));
    const upstream = await startUpstream(t, [
        ...calls.map((call) => ({ calls: [call] })),
        { text: 'There they are.' },
    ]);
    const { run: codex, folder } = await openCodex(await startGateway(t, [upstream]), 'gpt-5.5');
    assert.match(await codex('Make the files.'), /There they are\./);
    assert.deepEqual((await readdir(folder)).sort(), Object.keys(inputs).sort());
});

test('Codex shows a picture to a vendor of Chat Completions', async (t) => {
    const upstream = await startUpstream(t, ({ messages }) =>
        JSON.stringify(messages).includes('"image_url"')
            ? { text: 'A red dot.' }
            : { calls: [{ name: 'view_image', input: { path: 'picture.png' } }] },
    );
    const { run: codex, folder } = await openCodex(await startGateway(t, [upstream]), 'gpt-5.5');
    await writeFile(join(folder, 'picture.png'), picture);
    assert.match(await codex('What is in picture.png?'), /A red dot\./);
    assert.equal(lastOf(upstream).at(-1).role, 'user');
});

test('Codex runs a command for a model without tools', async (t) => {
    const replies = [
        {
            text: '[[RAVO_CMD]]{"name":"exec_command","arguments":{"command":"echo written > made.txt"}}[[/RAVO_CMD]]',
        },
        { text: 'There it is.' },
    ];
    const upstream = await startUpstream(t, ({ tools }) =>
        tools ? { status: 400, error: 'tools is not supported' } : replies.shift(),
    );
    const { run: codex, folder } = await openCodex(await startGateway(t, [upstream]));

    assert.match(await codex('Make a file.'), /There it is\./);
    assert.equal(await readFile(join(folder, 'made.txt'), 'utf8'), 'written\n');
    assert.match(lastOf(upstream).at(-1).content, /exited with code 0/);
});

test('Codex leaves alone what a model without tools only thought of', async (t) => {
    const upstream = await startUpstream(t, ({ tools }) =>
        tools
            ? { status: 400, error: 'tools is not supported' }
            : {
                  thoughts: 'I could run\n```bash\ntouch thought.txt\n```\nbut no.',
                  text: 'Better not.',
              },
    );
    const { run: codex, folder } = await openCodex(await startGateway(t, [upstream]));

    assert.match(await codex('Tidy up.'), /Better not\./);
    assert.deepEqual(await readdir(folder), []);
});

test('Codex says why an answer ended early', async (t) => {
    for (const [reason, told] of [
        ['length', /reason: max_output_tokens/],
        ['content_filter', /reason: refusal/],
    ]) {
        const upstream = await startUpstream(t, [{ text: 'It is a', reason }]);
        const { run } = await openCodex(await startGateway(t, [upstream]));
        await assert.rejects(run('Which bird?'), told);
    }
});
