// Tests the rules of strict.js. If they accepted everything, the other tests would prove nothing.

import assert from 'node:assert/strict';
import { test } from 'node:test';
import { chatFault, messagesFault } from './strict.js';

const user = { role: 'user', content: 'Hello' };

test('a strict Chat vendor refuses what is wrong', () => {
    const call = (id, text = '{}') => ({
        id,
        type: 'function',
        function: { name: 'run', arguments: text },
    });
    const calls = (...tool_calls) => ({ role: 'assistant', content: null, tool_calls });
    const result = (tool_call_id) => ({ role: 'tool', tool_call_id, content: '' });
    const tool = { type: 'function', function: { name: 'run', parameters: { type: 'object' } } };
    const fault = (messages, more) => chatFault({ model: 'm', messages, ...more });

    assert.equal(
        fault([user, calls(call('a'), call('b')), result('b'), result('a'), user], {
            tools: [tool],
        }),
        undefined,
    );
    const refused = [
        [[user, calls(call('a'))]],
        [[user, calls(call('a')), user, result('a')]],
        [[user, result('a')]],
        [[user, calls(call('a')), result('a'), result('a')]],
        [[user, calls(call('a')), result('a'), calls(call('a')), result('a')]],
        [[user, calls(call('a', '[]')), result('a')]],
        [[user, calls()]],
        [[{ role: 'developer', content: 'Hurry' }]],
        [[{ role: 'user', content: [] }]],
        [[]],
        [[user], { tools: [] }],
        [[user], { tools: [tool, tool] }],
        [[user], { tool_choice: 'auto' }],
        [[user], { parallel_tool_calls: true }],
        [[user], { stream_options: { include_usage: true } }],
        [[user], { thinking: {} }],
    ];
    for (const [messages, more] of refused)
        assert.ok(fault(messages, more), JSON.stringify([messages, more]));
});

test('a strict Messages vendor refuses what is wrong', () => {
    const calls = (...ids) => ({
        role: 'assistant',
        content: ids.map((id) => ({ type: 'tool_use', id, name: 'run', input: {} })),
    });
    const result = (id) => ({ type: 'tool_result', tool_use_id: id, content: '' });
    const text = { type: 'text', text: 'And?' };
    const results = (...content) => ({ role: 'user', content });
    const version = { 'anthropic-version': '2023-06-01' };
    const fault = (messages, more, headers = version) =>
        messagesFault({ model: 'm', max_tokens: 9, messages, ...more }, headers);

    assert.equal(
        fault([user, calls('a', 'b'), results(result('b'), result('a'), text)]),
        undefined,
    );
    const refused = [
        [[user, calls('a')]],
        [[user, calls('a'), user]],
        [[user, calls('a'), results(text, result('a'))]],
        [[user, calls('a'), results(result('a'), result('b'))]],
        [[user, results(result('a'))]],
        [[user, calls('a', 'a'), results(result('a'))]],
        [[calls('a'), results(result('a'))]],
        [[{ role: 'tool', content: 'x' }]],
        [[{ role: 'user', content: '' }]],
        [[user], { max_tokens: undefined }],
        [[user], { system: [{ type: 'text', text: '' }] }],
        [[user], { context_management: {} }],
        [[user], {}, {}],
    ];
    for (const [messages, more, headers] of refused)
        assert.ok(fault(messages, more, headers), JSON.stringify([messages, more]));
});
