// Tests an active vendor that refuses the key, wants money, is stricter than others or says nothing.
// An agent must not notice this, because the next vendor can answer.

import assert from 'node:assert/strict';
import { test } from 'node:test';
import { OpenAI } from '../clients.js';
import { clientKey, model, startGateway } from '../gateway.js';
import { startUpstream } from '../upstream.js';
import { openClaude } from './claude.js';
import { openCodex } from './codex.js';

const refusals = [
    { status: 401, error: 'Incorrect API key provided' },
    { status: 402, error: 'Insufficient Balance' },
    { status: 403, error: 'The key may not use this model' },
    { status: 400, error: 'Your credit balance is too low to access the API' },
    { status: 400, error: 'API key not valid. Please pass a valid API key.' },
    { status: 400, error: 'Model Not Exist' },
    { status: 400, error: 'Output data may contain inappropriate content.' },
    { text: '' },
];

const clients = {
    'Claude Code': async (gateway) => (await openClaude(gateway)).run('Hello'),
    Codex: async (gateway) => (await openCodex(gateway)).run('Hello'),
    'A Chat client': async (gateway) => {
        const client = new OpenAI({ baseURL: `${gateway}/v1`, apiKey: clientKey, maxRetries: 0 });
        const messages = [{ role: 'user', content: 'Hello' }];
        return JSON.stringify(await client.chat.completions.create({ model, messages }));
    },
};

for (const [name, ask] of Object.entries(clients)) {
    test(`${name} gets its answer from the next vendor`, async (t) => {
        for (const refusal of refusals) {
            const first = await startUpstream(t, () => refusal);
            const second = await startUpstream(t, () => ({ text: 'It is heron.' }));
            const answer = await ask(await startGateway(t, [first, second]));
            assert.match(answer, /It is heron\./, refusal.error);
            assert.ok(first.requests.length > 0);
        }
    });
}
