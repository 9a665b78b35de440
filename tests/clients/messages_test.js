// Tests the official `@anthropic-ai/sdk` client with upstreams of both kinds.

import assert from 'node:assert/strict';
import { test } from 'node:test';
import { Anthropic } from './clients.js';
import { clientKey, model, startGateway, workingRules } from './gateway.js';
import { manners, startUpstream } from './upstream.js';

const connect = (address) => new Anthropic({ baseURL: address, apiKey: clientKey, maxRetries: 0 });

for (const protocol of ['openai', 'anthropic']) {
    test(`the working rules leave results of tools in their place, over ${protocol}`, async (t) => {
        const upstream = await startUpstream(t, [{ text: 'Fine.' }]);
        const { messages } = connect(
            await startGateway(t, [upstream], { protocol, rules: workingRules }),
        );
        const result = { type: 'tool_result', tool_use_id: 'a', content: 'rain' };
        const answer = await messages.create({
            model,
            max_tokens: 1000,
            messages: [
                { role: 'user', content: 'How is the weather?' },
                {
                    role: 'assistant',
                    content: [{ type: 'tool_use', id: 'a', name: 'weather', input: {} }],
                },
                { role: 'user', content: [result, { type: 'text', text: 'And tomorrow?' }] },
            ],
        });
        assert.equal(answer.content[0].text, 'Fine.');
        assert.match(JSON.stringify(upstream.requests[0].body), /Whisper\./);
        assert.match(JSON.stringify(upstream.requests[0].body.messages.at(-1)), /AGENTS\.md.*And/);
    });
}

test('a client that wants its tokens counted is told to do so itself', async (t) => {
    const upstream = await startUpstream(t, [{ text: 'Fine.' }]);
    const { messages } = connect(await startGateway(t, [upstream], { protocol: 'anthropic' }));
    const request = { model, messages: [{ role: 'user', content: 'Hello' }] };
    await assert.rejects(messages.countTokens(request), { status: 404 });
    // The provider is still in use, because it never got the request for a count.
    const answer = await messages.create({ ...request, max_tokens: 1000 });
    assert.equal(answer.content[0].text, 'Fine.');
});

for (const stream of [false, true]) {
    const form = stream ? 'streamed' : 'whole';

    for (const protocol of ['openai', 'anthropic']) {
        for (const [name, manner] of Object.entries(manners)) {
            if (protocol === 'anthropic' && manner.usageIn) continue;
            test(`a conversation with tools over ${protocol}, ${form}, answered ${name}`, async (t) => {
                const upstream = await startUpstream(t, [
                    {
                        text: 'Let me see.',
                        usage: { input: 20, output: 9 },
                        ...manner,
                        calls: [
                            { name: 'weather', input: { city: 'Oslo' } },
                            { name: 'weather', input: {} },
                        ],
                    },
                    { text: 'It rains in Oslo.', usage: { input: 35, output: 6 }, ...manner },
                ]);
                const gateway = await startGateway(t, [upstream], { protocol });
                const run = t.mock.fn(({ city }) => `rain in ${city}`);
                const turns = connect(gateway).beta.messages.toolRunner({
                    model,
                    stream,
                    max_tokens: 1000,
                    system: [{ type: 'text', text: 'Be brief.' }],
                    messages: [{ role: 'user', content: 'How is the weather in Oslo?' }],
                    tools: [
                        {
                            name: 'weather',
                            run,
                            parse: (input) => input,
                            input_schema: {
                                type: 'object',
                                properties: { city: { type: 'string' } },
                            },
                        },
                    ],
                });
                const answers = [];
                for await (const turn of turns)
                    answers.push(stream ? await turn.finalMessage() : turn);

                assert.deepEqual(
                    run.mock.calls.map((call) => call.arguments[0]),
                    [{ city: 'Oslo' }, {}],
                );
                assert.deepEqual(
                    answers.map((answer) => answer.stop_reason),
                    ['tool_use', 'end_turn'],
                );
                assert.equal(answers[1].content[0].text, 'It rains in Oslo.');
                assert.deepEqual(
                    answers.map(({ usage }) => [usage.input_tokens, usage.output_tokens]),
                    [
                        [20, 9],
                        [35, 6],
                    ],
                );
            });
        }
    }

    test(`a notice is an ordinary answer, ${form}`, async (t) => {
        const down = await startUpstream(t, () => ({ status: 503 }));
        const gateway = await startGateway(t, [down, down]);
        const { messages } = connect(gateway);
        const request = { model, max_tokens: 1000, messages: [{ role: 'user', content: 'Hello' }] };
        const answer = await (stream
            ? messages.stream(request).finalMessage()
            : messages.create(request));
        assert.match(answer.content[0].text, /^小ra提示/);
        assert.equal(answer.stop_reason, 'end_turn');
        assert.equal(down.requests.length, 2);
    });
}
