// Tests that clients get an answer that follows their schema, for every pair of client and vendor
// protocols.

import assert from 'node:assert/strict';
import { test } from 'node:test';
import { Anthropic, OpenAI, ai } from './clients.js';
import { clientKey, model, startGateway } from './gateway.js';
import { startUpstream, wishes } from './upstream.js';

const schema = {
    type: 'object',
    properties: { city: { type: 'string' } },
    required: ['city'],
    additionalProperties: false,
};
const question = 'Which city is the capital of Norway?';

// Each function returns the text of the answer.
const clients = {
    async 'ai, over Responses'(gateway) {
        const vendor = ai.createOpenAI({ baseURL: `${gateway}/v1`, apiKey: clientKey });
        const output = ai.Output.object({ schema: ai.jsonSchema(schema) });
        const answer = await ai.generateText({ model: vendor(model), output, prompt: question });
        return JSON.stringify(answer.output);
    },
    async 'openai, over Chat Completions'(gateway) {
        const client = new OpenAI({ baseURL: `${gateway}/v1`, apiKey: clientKey, maxRetries: 0 });
        const answer = await client.chat.completions.create({
            model,
            messages: [{ role: 'user', content: question }],
            response_format: { type: 'json_schema', json_schema: { name: 'capital', schema } },
        });
        return answer.choices[0].message.content;
    },
    async 'anthropic, over Messages'(gateway) {
        const client = new Anthropic({ baseURL: gateway, apiKey: clientKey, maxRetries: 0 });
        const answer = await client.messages.create({
            model,
            max_tokens: 1000,
            messages: [{ role: 'user', content: question }],
            output_config: { format: { type: 'json_schema', schema } },
        });
        return answer.content[0].text;
    },
};

for (const [name, ask] of Object.entries(clients))
    for (const wish of [undefined, 'Messages only'])
        test(`${name}, at a vendor of ${wish ?? 'Chat Completions'}`, async (t) => {
            const answer = { city: 'Oslo' };
            const upstream = await startUpstream(
                t,
                ({ response_format: chat, output_config: messages }) => {
                    const demanded = chat?.json_schema.schema ?? messages?.format.schema;
                    // Models write their answers in the order of the schema.
                    const obeys = JSON.stringify(demanded) === JSON.stringify(schema);
                    return { text: obeys ? JSON.stringify(answer) : 'It is Oslo.' };
                },
                wishes[wish],
            );
            const protocol = wish ? 'anthropic' : 'openai';
            const gateway = await startGateway(t, [upstream], { protocol });
            assert.deepEqual(JSON.parse(await ask(gateway)), answer);
        });
