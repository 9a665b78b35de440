// Tests the library `ai`, which checks every member of an answer. By default it speaks Responses.

import assert from 'node:assert/strict';
import { test } from 'node:test';
import { ai } from './clients.js';
import { clientKey, model, startGateway } from './gateway.js';
import { startUpstream, wishes } from './upstream.js';

const weather = ai.tool({
    description: 'Tells the weather.',
    inputSchema: ai.jsonSchema({ type: 'object', properties: { city: { type: 'string' } } }),
    execute: ({ city }) => `rain in ${city}`,
});

for (const stream of [false, true])
    test(`a chatbot remembers what it said, ${stream ? 'streamed' : 'whole'}`, async (t) => {
        const upstream = await startUpstream(t, [
            { thoughts: 'Rain?', calls: [{ name: 'weather', input: { city: 'Bern' } }] },
            { text: 'It rains.' },
            { text: 'Take an umbrella.' },
            { text: 'The blue one.' },
        ]);
        const gateway = await startGateway(t, [upstream]);
        const vendor = ai.createOpenAI({ baseURL: `${gateway}/v1`, apiKey: clientKey });
        const messages = [];
        for (const question of ['How is the weather?', 'What do I do?', 'Which?']) {
            messages.push({ role: 'user', content: question });
            const answer = await (stream ? ai.streamText : ai.generateText)({
                model: vendor(model),
                tools: { weather },
                stopWhen: ai.stepCountIs(3),
                messages,
                maxRetries: 0,
            });
            messages.push(...(await answer.response).messages);
        }
        assert.deepEqual(
            upstream.requests.at(-1).body.messages.map(({ role, content }) => [role, content]),
            [
                ['user', 'How is the weather?'],
                ['assistant', null],
                ['tool', 'rain in Bern'],
                ['assistant', 'It rains.'],
                ['user', 'What do I do?'],
                ['assistant', 'Take an umbrella.'],
                ['user', 'Which?'],
            ],
        );
    });

for (const wish of [undefined, 'Messages only']) {
    test(`a loop with a tool and a notice, over ${wish ?? 'Chat'}`, async (t) => {
        const replies = [];
        const upstream = await startUpstream(t, replies, wishes[wish]);
        const protocol = wish ? 'anthropic' : 'openai';
        const gateway = await startGateway(t, [upstream], { protocol });
        const vendor = ai.createOpenAI({ baseURL: `${gateway}/v1`, apiKey: clientKey });
        for (const speaker of [vendor(model), vendor.chat(model)]) {
            const request = {
                model: speaker,
                tools: { weather },
                stopWhen: ai.stepCountIs(3),
                prompt: 'How is the weather?',
                maxRetries: 0,
            };
            for (const ask of [ai.generateText, ai.streamText]) {
                replies.push(
                    { text: 'Let me look.', calls: [{ name: 'weather', input: { city: 'Bern' } }] },
                    { text: 'It rains.', usage: { input: 7, output: 3 } },
                );
                const { text, steps, usage } = await ask(request);
                assert.equal(await text, 'It rains.');
                assert.equal((await steps)[0].toolResults[0].output, 'rain in Bern');
                assert.equal((await usage).outputTokens, 3);

                replies.push({ status: 503 });
                assert.match(await (await ask(request)).text, /^小ra提示/);
            }
        }
        const embedding = vendor.embedding('m');
        await assert.rejects(ai.embed({ model: embedding, value: 'a', maxRetries: 0 }), {
            statusCode: 404,
        });
    });
}
