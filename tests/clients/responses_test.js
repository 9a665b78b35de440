// Tests the official `openai` client with Responses. The upstream only knows Chat Completions.

import assert from 'node:assert/strict';
import { test } from 'node:test';
import { OpenAI } from './clients.js';
import { clientKey, model, startGateway } from './gateway.js';
import { startUpstream } from './upstream.js';

const connect = (address) =>
    new OpenAI({ baseURL: `${address}/v1`, apiKey: clientKey, maxRetries: 0 }).responses;
const ask = (responses, request, stream) =>
    stream ? responses.stream(request).finalResponse() : responses.create(request);

const parameters = { type: 'object', properties: { command: { type: 'string' } } };
const tools = [
    { type: 'function', name: 'shell', strict: false, parameters },
    {
        type: 'namespace',
        name: 'goals',
        description: 'What is to be done',
        tools: [
            {
                type: 'function',
                name: 'create',
                strict: false,
                parameters: { type: 'object', properties: {} },
            },
        ],
    },
    { type: 'custom', name: 'note', description: 'Takes free text' },
];

// Finds a tool by the end of its name, because the gateway may put something before it.
const toolOf = (body, end) =>
    body.tools.find((tool) => tool.function.name.endsWith(end)).function.name;

// Returns the members of an item that a client uses.
const essence = ({ type, namespace, name, arguments: text, input, call_id, content, status }) => ({
    type,
    namespace,
    name,
    input: text ? JSON.parse(text) : input,
    call_id,
    text: content?.[0].text,
    status,
});
const resultOf = ({ type, call_id }) => ({ type: `${type}_output`, call_id, output: 'ok' });
const isCall = (item) => item.type !== 'message';

test('tools of every kind, streamed and whole alike', async (t) => {
    const upstream = await startUpstream(t, (body) =>
        body.messages.at(-1).role === 'tool'
            ? { text: 'Done.', usage: { input: 70, output: 2 } }
            : {
                  text: 'At once.',
                  calls: [
                      { id: 'a', name: toolOf(body, 'shell'), input: { command: 'date' } },
                      { id: 'b', name: toolOf(body, 'create'), input: { goal: 'dry feet' } },
                      { id: 'c', name: toolOf(body, 'note'), input: { input: 'buy\nboots' } },
                  ],
                  usage: { input: 50, output: 12 },
              },
    );
    const responses = connect(await startGateway(t, [upstream]));
    const seen = [];
    for (const stream of [false, true]) {
        const input = [{ role: 'user', content: 'Plan my day.' }];
        const first = await ask(responses, { model, tools, input }, stream);
        const calls = first.output.filter(isCall);
        assert.deepEqual(
            calls
                .map(essence)
                .map(({ type, namespace, name, input }) => [type, namespace, name, input]),
            [
                ['function_call', undefined, 'shell', { command: 'date' }],
                ['function_call', 'goals', 'create', { goal: 'dry feet' }],
                ['custom_tool_call', undefined, 'note', 'buy\nboots'],
            ],
        );
        const history = [...input, ...first.output, ...calls.map(resultOf)];
        const second = await ask(responses, { model, tools, input: history }, stream);
        assert.equal(second.output_text, 'Done.');
        assert.deepEqual(
            [first, second].map(({ usage }) => [usage.input_tokens, usage.output_tokens]),
            [
                [50, 12],
                [70, 2],
            ],
        );
        seen.push([first, second].map((answer) => answer.output.map(essence)));
    }
    assert.deepEqual(seen[1], seen[0]);
});

test('histories that strict upstreams refuse arrive in order', async (t) => {
    const upstream = await startUpstream(t, () => ({ text: 'Fine.' }));
    const responses = connect(await startGateway(t, [upstream]));
    const user = (content) => ({ role: 'user', content });
    const call = (call_id, text = '{}') => ({
        type: 'function_call',
        call_id,
        name: 'shell',
        arguments: text,
    });
    const result = (call_id) => ({
        type: 'function_call_output',
        call_id,
        output: `result of ${call_id}`,
    });
    const histories = [
        [user('one'), call('a'), user('two'), result('a'), user('three')],
        [user('one'), call('a'), call('b'), result('b'), result('a')],
        [user('one'), call('a'), call('b'), result('b')],
        [result('a'), user('one')],
        [user('one'), call('a'), result('a'), result('a')],
        [user('one'), call('a'), result('a'), call('a'), result('a')],
        [user('one'), call('a', '{"cut": '), result('a')],
        [user('one'), call('a'), result('a'), call('b')],
        [user('one'), { type: 'function_call_output', output: 'of no call' }],
        [user('one'), { ...call('a'), name: 'gone', namespace: 'lost' }, result('a')],
        [
            user('one'),
            { type: 'reasoning', summary: [] },
            { type: 'message', role: 'developer', content: 'Hurry.' },
            user('two'),
        ],
    ];
    for (const input of histories) {
        const answer = await responses.create({ model, tools, input });
        assert.equal(answer.output_text, 'Fine.', JSON.stringify(input));
    }
});

test('an upstream without tools gets commands as text', async (t) => {
    const upstream = await startUpstream(t, ({ tools, messages }) => {
        if (tools) return { status: 400, error: 'tools is not supported' };
        if (messages.some((message) => message.role === 'tool' || message.tool_calls))
            return { status: 400, error: 'what is a tool?' };
        if (messages.at(-1).content.includes('31 December')) return { text: 'New year is near.' };
        return {
            text: 'Let me look.\n[[RAVO_CMD]]{"name":"shell","arguments":{"command":"date"}}[[/RAVO_CMD]]',
        };
    });
    const responses = connect(await startGateway(t, [upstream]));
    for (const stream of [false, true]) {
        const input = [{ role: 'user', content: 'What is the date?' }];
        const first = await ask(responses, { model, tools, input }, stream);
        const calls = first.output.filter(isCall);
        assert.deepEqual(
            calls.map(essence).map(({ name, input }) => [name, input]),
            [['shell', { command: 'date' }]],
        );
        const history = [
            ...input,
            ...first.output,
            { ...resultOf(calls[0]), output: '31 December' },
        ];
        const second = await ask(responses, { model, tools, input: history }, stream);
        assert.match(second.output_text, /New year is near\.$/);
    }
});

test('an answer that breaks off fails, and calls no half tool', async (t) => {
    const call = { name: 'shell', input: { command: 'rm -r build' } };
    let reply;
    const upstream = await startUpstream(t, () => reply);
    const responses = connect(await startGateway(t, [upstream]));
    // The upstream sends these events: a role, two halves of the text, the call, and two halves of
    // the call's input.
    for (let breaksAfter = 2; breaksAfter < 7; ++breaksAfter) {
        reply = { text: 'At once.', calls: [call], breaksAfter };
        const events = [];
        await assert.rejects(async () => {
            const request = { model, input: 'Tidy up.', stream: true, tools };
            for await (const event of await responses.create(request)) events.push(event);
        });
        const done = events.filter(
            ({ type, item }) => type === 'response.output_item.done' && isCall(item),
        );
        assert.deepEqual(
            done.map(({ item }) => JSON.parse(item.arguments)),
            done.length ? [call.input] : [],
        );
        assert.ok(!events.some(({ type }) => type === 'response.completed'));
    }
});

for (const stream of [false, true]) {
    test(`a notice is an ordinary answer, ${stream ? 'streamed' : 'whole'}`, async (t) => {
        const down = await startUpstream(t, () => ({ status: 503 }));
        const gateway = await startGateway(t, [down, down]);
        const answer = await ask(connect(gateway), { model, tools, input: 'Hello' }, stream);
        assert.match(answer.output_text, /^小ra提示/);
        assert.equal(answer.status, 'completed');
        assert.equal(down.requests.length, 2);
    });
}
