// Tests the official `openai` client with Chat Completions.

import assert from 'node:assert/strict';
import { test } from 'node:test';
import { OpenAI } from './clients.js';
import { clientKey, model, startGateway } from './gateway.js';
import { manners, startUpstream } from './upstream.js';

const connect = (address) =>
    new OpenAI({ baseURL: `${address}/v1`, apiKey: clientKey, maxRetries: 0 });

for (const stream of [false, true]) {
    const form = stream ? 'streamed' : 'whole';

    for (const [name, manner] of Object.entries(manners)) {
        test(`a conversation with a tool, ${form}, answered ${name}`, async (t) => {
            const upstream = await startUpstream(t, [
                {
                    text: 'Let me see.',
                    calls: [{ name: 'weather', input: { city: 'Oslo' } }],
                    usage: { input: 20, output: 9 },
                    ...manner,
                },
                { text: 'It rains in Oslo.', usage: { input: 35, output: 6 }, ...manner },
            ]);
            const gateway = await startGateway(t, [upstream]);
            const weather = t.mock.fn(({ city }) => `rain in ${city}`);
            const conversation = connect(gateway).chat.completions.runTools({
                model,
                stream,
                ...(stream && { stream_options: { include_usage: true } }),
                messages: [{ role: 'user', content: 'How is the weather in Oslo?' }],
                tools: [
                    {
                        type: 'function',
                        function: {
                            name: 'weather',
                            function: weather,
                            parse: JSON.parse,
                            parameters: {
                                type: 'object',
                                properties: { city: { type: 'string' } },
                            },
                        },
                    },
                ],
            });
            assert.equal(await conversation.finalContent(), 'It rains in Oslo.');
            assert.deepEqual(
                weather.mock.calls.map((call) => call.arguments[0]),
                [{ city: 'Oslo' }],
            );
            assert.deepEqual(await conversation.totalUsage(), {
                prompt_tokens: 55,
                completion_tokens: 15,
                total_tokens: 70,
            });
            const last = await conversation.finalChatCompletion();
            assert.equal(last.model, model);
            const [first] = conversation.allChatCompletions();
            assert.equal(first.choices[0].finish_reason, 'tool_calls');
            assert.equal(upstream.requests[1].body.model, 'upstream-model');
        });
    }

    test(`a notice is an ordinary answer, ${form}`, async (t) => {
        const down = await startUpstream(t, () => ({ status: 503 }));
        const gateway = await startGateway(t, [down, down]);
        const request = { model, messages: [{ role: 'user', content: 'Hello' }] };
        const { completions } = connect(gateway).chat;
        const answer = await (stream
            ? completions.stream(request).finalChatCompletion()
            : completions.create(request));
        assert.match(answer.choices[0].message.content, /^小ra提示/);
        assert.equal(answer.choices[0].finish_reason, 'stop');
        assert.equal(down.requests.length, 2);
    });
}
