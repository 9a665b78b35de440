// Tests pi, which speaks Responses. When any call ends, pi runs the call that began last.

import assert from 'node:assert/strict';
import { mkdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { test } from 'node:test';
import { clientKey, makeScratchFolder, model, startGateway } from '../gateway.js';
import { startUpstream } from '../upstream.js';
import { runAgent } from './agent.js';

test('pi runs every command of an answer once', async (t) => {
    const command = (text) => ({ name: 'bash', input: { command: `echo ${text} >> made.txt` } });
    const upstream = await startUpstream(t, [
        { thoughts: 'Two at once.', text: 'At once.', calls: [command('one'), command('two')] },
        { text: 'There it is.' },
    ]);
    const gateway = await startGateway(t, [upstream]);
    const home = await makeScratchFolder();
    const folder = await makeScratchFolder();
    const provider = {
        baseUrl: `${gateway}/v1`,
        apiKey: clientKey,
        api: 'openai-responses',
        models: [{ id: model }],
    };
    await mkdir(join(home, '.pi/agent'), { recursive: true });
    await writeFile(
        join(home, '.pi/agent/models.json'),
        JSON.stringify({ providers: { gateway: provider } }),
    );
    const options = ['--offline', '--provider', 'gateway', '--model', model, '-p', 'Make a file.'];

    assert.match(await runAgent('pi', options, { home, folder, env: {} }), /There it is\./);
    assert.deepEqual((await readFile(join(folder, 'made.txt'), 'utf8')).split('\n').sort(), [
        '',
        'one',
        'two',
    ]);
});
