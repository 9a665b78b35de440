// Plays a vendor of models. It answers from a script, in any of the three protocols, and refuses what
// a strict vendor refuses.
//
// The script is a list of replies, one for each request, or a function that makes the reply to a
// request. A reply may contain:
//
//     thoughts, text, calls: [{ name, input }]   what the model thinks and says
//     signs: true                      the calls have signatures, like those of Gemini 3
//     details: true                    the thoughts have details, like those of OpenRouter
//     usage: { input, output, cached, written }
//                                      the tokens; `cached` were in the cache, `written` were added
//     usageIn                          where a Chat stream contains the usage: in "every" chunk, or
//                                      in the chunk with the "finish" reason; otherwise in its own
//                                      chunk, if the client asks for it
//     reason                           why a Chat answer ends, if not for the usual reason
//     otherForm: true                  a stream when the client wants none, and the other way round
//     type                             the content type of the answer
//     page                             a web page instead of an answer
//     breaksAfter: n                   the connection breaks after n events
//     stallsAfter: n                   nothing more is sent after n events
//     status, error                    a refusal

import { randomUUID } from 'node:crypto';
import { createServer } from 'node:http';
import { once } from 'node:events';
import { chatFault, messagesFault } from './strict.js';

// Vendors that want unusual requests, and how they say so. Each function gets a request, and what
// the vendor has said before.
export const wishes = {
    'its thoughts back': ({ messages = [] }, said) => {
        const forgotten = messages.findIndex(({ tool_calls: calls, reasoning_content: thoughts }) =>
            calls?.some(({ id }) =>
                said.some((s) => s.thoughts !== thoughts && s.calls.some((call) => call.id === id)),
            ),
        );
        if (forgotten >= 0)
            return { status: 400, error: `reasoning_content is missing in message ${forgotten}` };
    },
    'its calls signed, as Gemini 3 does': ({ messages = [] }, said) => {
        const signatureOf = (id) =>
            said.some((s) => s.signs && s.calls.some((call) => call.id === id))
                ? signature(id)
                : 'skip_thought_signature_validator';
        const unsigned = messages.findIndex(
            ({ tool_calls: [first] = [] }) =>
                first && first.extra_content?.google.thought_signature !== signatureOf(first.id),
        );
        if (unsigned >= 0)
            return {
                status: 400,
                error: `Function call is missing a thought_signature in functionCall parts. This is required for tools to work correctly, and missing thought_signature may lead to degraded model performance. Additional data, function call \`default_api:run\`, position ${unsigned}.`,
            };
    },
    'ids and turns as Mistral does': (body) => {
        const { messages = [] } = body;
        const places = ['max_completion_tokens', 'store'].filter((name) => name in body);
        const place = messages.findIndex((message) => 'reasoning_content' in message);
        if (place >= 0) places.push(`messages.${place}.assistant.reasoning_content`);
        if (places.length)
            return {
                status: 422,
                error: {
                    detail: places.map((name) => ({
                        type: 'extra_forbidden',
                        loc: ['body', ...name.split('.')],
                        msg: 'Extra inputs are not permitted',
                    })),
                },
            };
        const ids = messages.flatMap(({ tool_calls: calls = [], tool_call_id: id }) => [
            ...calls.map((call) => call.id),
            ...(id ? [id] : []),
        ]);
        const wrong = ids.find((id) => !/^[a-zA-Z0-9]{9}$/.test(id));
        if (wrong)
            return {
                status: 400,
                error: `Tool call id was ${wrong} but must be a-z, A-Z, 0-9, with a length of 9.`,
            };
        const goesBefore = {
            system: ['system', 'user'],
            user: ['system', 'user', 'assistant'],
            assistant: ['system', 'user', 'assistant', 'tool'],
            tool: ['assistant', 'tool'],
        };
        for (const [index, { role }] of messages.entries()) {
            const before = messages[index - 1]?.role;
            if (before && !goesBefore[role].includes(before))
                return { status: 400, error: `Unexpected role '${role}' after role '${before}'` };
        }
    },
    'its details back, as OpenRouter does for Gemini': ({ messages = [] }, said) => {
        const forgotten = messages.find(
            ({ tool_calls: [call] = [], reasoning_details: details = [] }) =>
                call &&
                said.some((s) => s.details && s.calls[0]?.id === call.id) &&
                !details.some(({ data }) => data === signature(call.id)),
        );
        if (forgotten)
            return {
                status: 400,
                error: `Gemini models require OpenRouter reasoning details to be preserved in each request. Upstream error: Function call is missing a thought_signature in functionCall parts.`,
            };
    },
    'schemas without unusual words, as Gemini does': ({ tools = [] }) => {
        for (const [index, { function: tool }] of tools.entries()) {
            const word = unusualWord(tool.parameters);
            if (word)
                return {
                    status: 400,
                    error: `Invalid JSON payload received. Unknown name "${word}" at 'tools[0].function_declarations[${index}].parameters': Cannot find field.`,
                };
        }
    },
    'no thoughts, as Groq does': ({ messages = [], store }) => {
        if (store !== undefined) return { status: 400, error: "property 'store' is unsupported" };
        const place = messages.findIndex((message) => 'reasoning_content' in message);
        if (place >= 0)
            return {
                status: 400,
                error: `'messages.${place}' : for 'role:assistant' the following must be satisfied[('messages.${place}' : property 'reasoning_content' is unsupported)]`,
            };
    },
    'results with the name of their tool, as Gemini does': ({ messages = [] }) =>
        messages.some(({ role, name }) => role === 'tool' && !name) && {
            status: 400,
            error: 'function_response.name: Name cannot be empty',
        },
    'texts in one piece, as Ollama does': ({ messages = [] }) =>
        messages.some(({ content }) => Array.isArray(content)) && {
            status: 400,
            error: 'json: cannot unmarshal array into Go struct field ChatRequest.messages.content of type string',
        },
    max_completion_tokens: ({ max_tokens: limit }) =>
        limit && {
            status: 400,
            error: "Unsupported parameter: 'max_tokens'. Use 'max_completion_tokens' instead.",
        },
    'room for the longest answer': (body) => {
        const most = 40_000;
        const question = Math.round(JSON.stringify(body).length / 4);
        const answer = body.max_tokens ?? 0;
        if (question + answer > most)
            return {
                status: 400,
                error: `This model's maximum context length is ${most} tokens. However, you requested ${question + answer} tokens (${question} in the messages, ${answer} in the completion). Please reduce the length of the messages or completion.`,
            };
    },
    'short answers': ({ max_tokens: limit }) =>
        limit > 8192 && {
            status: 400,
            error: 'Invalid max_tokens value, the valid range of max_tokens is [1, 8192]',
        },
    'one system message and turns that alternate': ({ messages = [] }) =>
        messages.some(
            ({ role }, place) =>
                (place > 0 && role === 'system') ||
                (role !== 'tool' && role === messages[place - 1]?.role),
        ) && { status: 400, error: 'System message must be at the beginning.' },
    'no pictures': (body) =>
        /"type":"image(_url)?"/.test(JSON.stringify(body.messages)) && {
            status: 400,
            error: 'messages[1]: unknown variant `image_url`, expected `text`',
        },
    'Messages only': (body, said, path) =>
        path !== '/v1/messages' && { status: 404, error: `no such path: ${path}` },
    'Messages with thoughts that it signed itself, as Anthropic does': (body, said, path) => {
        if (path !== '/v1/messages') return { status: 404, error: `no such path: ${path}` };
        const { messages = [], thinking, context_management: { edits = [] } = {} } = body;
        for (const [place, { content }] of messages.entries())
            for (const [index, block] of [content].flat().entries())
                if (
                    block.type === 'thinking' &&
                    !said.some(({ signature }) => signature === block.signature)
                )
                    return {
                        status: 400,
                        error: `messages.${place}.content.${index}: Invalid \`signature\` in \`thinking\` block`,
                    };
        const last = messages.findLastIndex(({ role }) => role === 'assistant');
        const [first, ...others] = [messages[last]?.content ?? []].flat();
        if (
            thinking?.type === 'enabled' &&
            [first, ...others].some((block) => block?.type === 'tool_use') &&
            first.type !== 'thinking'
        )
            return {
                status: 400,
                error: `messages.${last}.content.0.type: Expected \`thinking\` or \`redacted_thinking\`, but found \`${first.type}\`. When \`thinking\` is enabled, a final \`assistant\` message must start with a thinking block (preceeding the lastmost set of \`tool_use\` and \`tool_result\` blocks). We recommend you include thinking blocks from previous turns. To avoid this requirement, disable \`thinking\`.`,
            };
        if (!thinking && edits.some(({ type }) => type.startsWith('clear_thinking')))
            return {
                status: 400,
                error: 'context_management.edits.0: `clear_thinking_20251015` strategy requires `thinking` to be enabled or adaptive',
            };
    },
    'Messages as they once were': ({ context_management: edits, messages = [] }, said, path) => {
        if (path !== '/v1/messages') return { status: 404, error: `no such path: ${path}` };
        if (edits)
            return { status: 400, error: 'context_management: Extra inputs are not permitted' };
        if (messages.some(({ role }) => role === 'system'))
            return { status: 400, error: "messages.1.role: Input should be 'user' or 'assistant'" };
    },
};

// Unusual ways to answer. A client should not notice them.
export const manners = {
    'as asked for': {},
    'in the other form': { otherForm: true },
    'with the usage beside the finish reason': { usageIn: 'finish' },
    'with the usage in every chunk': { usageIn: 'every' },
    'with "stop" after the calls': { reason: 'stop' },
};

const signature = (id) => `signature of ${id}`;

// OpenRouter sends the signatures of Gemini beside the calls, as the last detail of the thoughts.
const detailsOf = ({ thoughts, calls: [call] }) => [
    { type: 'reasoning.text', text: thoughts, format: 'google-gemini-v1', index: 0 },
    ...(call
        ? [
              {
                  type: 'reasoning.encrypted',
                  data: signature(call.id),
                  id: call.id,
                  format: 'google-gemini-v1',
                  index: 0,
              },
          ]
        : []),
];

// Returns a word of a schema that vendors may not know.
function unusualWord(schema) {
    const usual = ['type', 'description', 'properties', 'required', 'items', 'enum'];
    if (!schema) return;
    if (!schema.type) return 'no type';
    const members = Object.values(schema.properties ?? {});
    return (
        Object.keys(schema).find((word) => !usual.includes(word)) ??
        [...members, schema.items].map(unusualWord).find(Boolean)
    );
}

export const upstreamKey = 'upstream-key';

// `refusals` contains what was refused because of the wish, with "n" for each number. `faults`
// contains what was refused although neither the script nor the wish says so.
export async function startUpstream(t, script, wish = () => undefined) {
    const requests = [];
    const everSaid = [];
    const faults = [];
    const refusals = [];
    const callId = () => `call_${randomUUID()}`;

    function complain(fault) {
        faults.push(fault);
        t.diagnostic(`the upstream refused: ${fault}`);
    }

    async function answer(request, response) {
        let text = '';
        for await (const piece of request.setEncoding('utf8')) text += piece;
        const body = JSON.parse(text || '{}');
        const { pathname } = new URL(request.url, 'http://upstream');
        const isMessages = pathname.startsWith('/v1/messages');
        const { authorization, 'x-api-key': key } = request.headers;
        if (upstreamKey !== (isMessages ? key : authorization?.replace(/^Bearer /, '')))
            return refuse(response, 401, 'no such key');
        if (pathname === '/v1/models')
            return response.end(JSON.stringify({ data: [{ id: 'upstream-model' }] }));
        const protocol = {
            '/v1/chat/completions': chat,
            '/v1/messages': messages,
            '/v1/responses': responses,
        }[pathname];
        if (!protocol) return refuse(response, 404, `no such path: ${pathname}`);
        requests.push({ path: pathname, headers: request.headers, body });

        const fault = protocol.fault(body, request.headers);
        if (fault) {
            complain(fault);
            return refuse(response, 400, fault);
        }
        const wished = wish(body, everSaid, pathname);
        if (wished) {
            refusals.push(JSON.stringify(wished.error).replace(/\d+/g, 'n'));
            return refuse(response, wished.status, wished.error, wished.type);
        }
        const reply = typeof script === 'function' ? script(body) : script.shift();
        if (!reply) {
            complain('a request that the script does not expect');
            return refuse(response, 400, 'the script is over');
        }
        if (reply.status)
            return refuse(response, reply.status, reply.error ?? 'refused by the script');

        if (reply.page) {
            response.setHeader('content-type', 'text/html');
            return response.end(reply.page);
        }

        const tellsUsage = !body.stream || body.stream_options?.include_usage;
        const said = {
            id: `answer_${requests.length}`,
            thoughts: reply.thoughts,
            signature: randomUUID(), // of the thoughts
            signs: reply.signs,
            details: reply.details,
            text: reply.text ?? '',
            calls: (reply.calls ?? []).map((call) => ({ id: callId(), ...call })),
            reason: reply.reason,
            usage: reply.usage,
            usageIn: reply.usageIn ?? (tellsUsage ? 'last' : 'nowhere'),
            model: body.model,
        };
        everSaid.push(said);
        if (Boolean(body.stream) === Boolean(reply.otherForm)) {
            response.setHeader('content-type', reply.type ?? 'application/json');
            return response.end(JSON.stringify(protocol.whole(said)));
        }
        response.setHeader('content-type', 'text/event-stream');
        for (const event of protocol.events(said).slice(0, reply.breaksAfter ?? reply.stallsAfter))
            await writeInPieces(response, event);
        if (reply.stallsAfter !== undefined) return;
        if (reply.breaksAfter === undefined) response.end();
        else response.destroy();
    }

    const server = createServer((request, response) => {
        answer(request, response).catch((error) => {
            complain(String(error));
            response.destroy();
        });
    });
    server.listen(0, '127.0.0.1');
    await once(server, 'listening');
    t.after(() => {
        server.close();
        server.closeAllConnections();
    });
    return { url: `http://127.0.0.1:${server.address().port}`, requests, faults, refusals };
}

function refuse(response, status, message, type = 'invalid_request_error') {
    response.writeHead(status, { 'content-type': 'application/json' });
    response.end(JSON.stringify({ type: 'error', error: { type, message } }));
}

// Networks may cut a text anywhere.
async function writeInPieces(response, text) {
    for (const piece of halves(text)) {
        response.write(piece);
        await new Promise(setImmediate);
    }
}

function halves(text) {
    const middle = text.length >> 1;
    return [text.slice(0, middle), text.slice(middle)].filter((half) => half);
}

// ---- The answers of the three protocols

const chat = {
    fault: chatFault,

    usage: ({ usage }) =>
        usage && {
            prompt_tokens: usage.input,
            completion_tokens: usage.output,
            total_tokens: usage.input + usage.output,
            ...(usage.cached && { prompt_tokens_details: { cached_tokens: usage.cached } }),
        },
    finish: ({ calls, reason }) => reason ?? (calls.length ? 'tool_calls' : 'stop'),
    calls: ({ calls, signs }) =>
        calls.map(({ id, name, input }, index) => ({
            id,
            type: 'function',
            function: { name, arguments: JSON.stringify(input) },
            ...(signs && index === 0
                ? { extra_content: { google: { thought_signature: signature(id) } } }
                : {}),
        })),

    whole(said) {
        const message = { role: 'assistant', content: said.text || null };
        if (said.thoughts) message.reasoning_content = said.thoughts;
        if (said.details) message.reasoning_details = detailsOf(said);
        if (said.calls.length) message.tool_calls = chat.calls(said);
        const choice = { index: 0, message, finish_reason: chat.finish(said) };
        return {
            id: said.id,
            object: 'chat.completion',
            created: 1,
            model: said.model,
            choices: [choice],
            usage: chat.usage(said),
        };
    },

    events(said) {
        const deltas = [
            { role: 'assistant', content: '' },
            ...halves(said.thoughts ?? '').map((thought) =>
                said.details
                    ? {
                          reasoning: thought,
                          reasoning_details: [{ ...detailsOf(said)[0], text: thought }],
                      }
                    : { reasoning_content: thought },
            ),
            ...halves(said.text).map((content) => ({ content })),
        ];
        for (const [index, call] of chat.calls(said).entries()) {
            const {
                function: { name, arguments: text },
                ...head
            } = call;
            deltas.push({ tool_calls: [{ index, ...head, function: { name, arguments: '' } }] });
            for (const half of halves(text))
                deltas.push({ tool_calls: [{ index, function: { arguments: half } }] });
        }
        if (said.details && said.calls.length)
            deltas.push({ reasoning_details: detailsOf(said).slice(1) });
        const usage = chat.usage(said);
        const chunk = (choices, more) => ({
            id: said.id,
            object: 'chat.completion.chunk',
            created: 1,
            model: said.model,
            choices,
            ...more,
        });
        const chunks = deltas.map((delta) =>
            chunk(
                [{ index: 0, delta, finish_reason: null }],
                said.usageIn === 'every' ? { usage } : said.usageIn === 'last' ? { usage: null } : {},
            ),
        );
        chunks.push(
            chunk(
                [{ index: 0, delta: {}, finish_reason: chat.finish(said) }],
                ['finish', 'every'].includes(said.usageIn) ? { usage } : {},
            ),
        );
        if (said.usageIn === 'last') chunks.push(chunk([], { usage }));
        return [...chunks.map((data) => `data: ${JSON.stringify(data)}\n\n`), 'data: [DONE]\n\n'];
    },
};

// For each kind of block: the member that is sent in pieces, the type of these pieces, and their
// own member.
const deltaOf = {
    text: ['text', 'text_delta', 'text'],
    thinking: ['thinking', 'thinking_delta', 'thinking'],
    tool_use: ['input', 'input_json_delta', 'partial_json'],
};

const messages = {
    fault: messagesFault,

    usage: ({ usage: { input = 0, output = 0, cached = 0, written = 0 } = {} }) => ({
        input_tokens: input - cached - written,
        output_tokens: output,
        ...((cached || written) && {
            cache_read_input_tokens: cached,
            cache_creation_input_tokens: written,
        }),
    }),

    whole(said) {
        const content = said.calls.map((call) => ({ type: 'tool_use', ...call }));
        if (said.text) content.unshift({ type: 'text', text: said.text });
        if (said.thoughts)
            content.unshift({
                type: 'thinking',
                thinking: said.thoughts,
                signature: said.signature,
            });
        return {
            id: said.id,
            type: 'message',
            role: 'assistant',
            model: said.model,
            content,
            stop_reason: said.calls.length ? 'tool_use' : 'end_turn',
            stop_sequence: null,
            usage: messages.usage(said),
        };
    },

    events(said) {
        const { content, stop_reason, usage, ...message } = messages.whole(said);
        const events = [
            {
                type: 'message_start',
                message: {
                    ...message,
                    content: [],
                    stop_reason: null,
                    usage: { ...usage, output_tokens: Math.min(usage.output_tokens, 1) },
                },
            },
        ];
        for (const [index, block] of content.entries()) {
            const [member, type, piece] = deltaOf[block.type];
            const isInput = member === 'input';
            const told = isInput ? JSON.stringify(block.input) : block[member];
            events.push(
                {
                    type: 'content_block_start',
                    index,
                    content_block: {
                        ...block,
                        [member]: isInput ? {} : '',
                        ...(block.signature && { signature: '' }),
                    },
                },
                ...[
                    ...halves(told).map((half) => ({ type, [piece]: half })),
                    ...(block.signature
                        ? [{ type: 'signature_delta', signature: block.signature }]
                        : []),
                ].map((delta) => ({ type: 'content_block_delta', index, delta })),
                { type: 'content_block_stop', index },
            );
        }
        events.push(
            {
                type: 'message_delta',
                delta: { stop_reason, stop_sequence: null },
                usage: { output_tokens: usage.output_tokens },
            },
            { type: 'message_stop' },
        );
        return events.map((event) => `event: ${event.type}\ndata: ${JSON.stringify(event)}\n\n`);
    },
};

const responses = {
    fault: () => undefined,

    whole({ id, model, text, calls, usage: { input = 0, output = 0 } = {} }) {
        const said = calls.map((call, index) => ({
            id: `fc_${id}_${index}`,
            type: 'function_call',
            status: 'completed',
            call_id: call.id,
            name: call.name,
            arguments: JSON.stringify(call.input),
        }));
        if (text)
            said.unshift({
                id: `msg_${id}`,
                type: 'message',
                status: 'completed',
                role: 'assistant',
                content: [{ type: 'output_text', text, annotations: [] }],
            });
        return {
            id,
            object: 'response',
            created_at: 1,
            model,
            status: 'completed',
            output: said,
            usage: { input_tokens: input, output_tokens: output, total_tokens: input + output },
        };
    },

    events(said) {
        const response = responses.whole(said);
        const events = [
            { type: 'response.created', response: { ...response, status: 'in_progress', output: [] } },
        ];
        for (const [output_index, item] of response.output.entries()) {
            const begun = item.arguments ? { ...item, arguments: '' } : { ...item, content: [] };
            const about = { item_id: item.id, output_index };
            events.push({ type: 'response.output_item.added', output_index, item: begun });
            if (item.arguments)
                events.push(
                    ...halves(item.arguments).map((delta) => ({
                        type: 'response.function_call_arguments.delta',
                        ...about,
                        delta,
                    })),
                    {
                        type: 'response.function_call_arguments.done',
                        ...about,
                        arguments: item.arguments,
                    },
                );
            else
                events.push({
                    type: 'response.output_text.delta',
                    ...about,
                    content_index: 0,
                    delta: item.content[0].text,
                });
            events.push({ type: 'response.output_item.done', output_index, item });
        }
        events.push({ type: 'response.completed', response });
        return events.map(
            (event, sequence_number) =>
                `event: ${event.type}\ndata: ${JSON.stringify({ ...event, sequence_number })}\n\n`,
        );
    },
};
