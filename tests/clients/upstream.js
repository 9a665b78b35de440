// A model vendor of one's own: answers from a script, as Chat Completions and as Messages, and
// refuses what a strict vendor refuses.
//
// The script is a list of replies, one for each request, or a function that makes the reply to a
// request. A reply may hold:
//
//     text, calls: [{ name, input }]   what the model says
//     usage: { input, output }         what it costs
//     usageIn                          where a Chat stream tells it: "last" (a chunk of its own),
//                                      "finish" (beside finish_reason) or "every" chunk
//     otherForm: true                  a stream for who wants none, and the other way round
//     breaksAfter: n                   the connection is cut after n events
//     status, error                    a refusal

import { createServer } from 'node:http';
import { once } from 'node:events';
import { chatFault, messagesFault } from './strict.js';

// Manners of answering that a client should not notice.
export const manners = {
    'as asked for': {},
    'in the other form': { otherForm: true },
    'with the usage beside the finish reason': { usageIn: 'finish' },
    'with the usage in every chunk': { usageIn: 'every' },
};

export const upstreamKey = 'upstream-key';

// `faults` tells what was refused without the script's saying so.
export async function startUpstream(t, script) {
    const requests = [];
    const faults = [];
    let calls = 0;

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
        const protocol = { '/v1/chat/completions': chat, '/v1/messages': messages }[pathname];
        if (!protocol) return refuse(response, 404, `no such path: ${pathname}`);
        requests.push({ path: pathname, headers: request.headers, body });

        const fault = protocol.fault(body, request.headers);
        if (fault) {
            complain(fault);
            return refuse(response, 400, fault);
        }
        const reply = typeof script === 'function' ? script(body) : script.shift();
        if (!reply) {
            complain('a request that the script does not expect');
            return refuse(response, 400, 'the script is over');
        }
        if (reply.status)
            return refuse(response, reply.status, reply.error ?? 'refused by the script');

        const said = {
            id: `answer_${requests.length}`,
            text: reply.text ?? '',
            calls: (reply.calls ?? []).map((call) => ({ id: `call_${++calls}`, ...call })),
            usage: reply.usage,
            usageIn: reply.usageIn ?? 'last',
            model: body.model,
        };
        if (Boolean(body.stream) === Boolean(reply.otherForm)) {
            response.setHeader('content-type', 'application/json');
            return response.end(JSON.stringify(protocol.whole(said)));
        }
        response.setHeader('content-type', 'text/event-stream');
        for (const event of protocol.events(said).slice(0, reply.breaksAfter))
            await writeInPieces(response, event);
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
    return { url: `http://127.0.0.1:${server.address().port}`, requests, faults };
}

function refuse(response, status, message) {
    response.writeHead(status, { 'content-type': 'application/json' });
    response.end(
        JSON.stringify({ type: 'error', error: { type: 'invalid_request_error', message } }),
    );
}

// Networks cut where they like.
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

// ---- How the two protocols say it

const chat = {
    fault: chatFault,

    usage: ({ usage }) =>
        usage && {
            prompt_tokens: usage.input,
            completion_tokens: usage.output,
            total_tokens: usage.input + usage.output,
        },
    finish: ({ calls }) => (calls.length ? 'tool_calls' : 'stop'),
    call: ({ id, name, input }) => ({
        id,
        type: 'function',
        function: { name, arguments: JSON.stringify(input) },
    }),

    whole(said) {
        const message = { role: 'assistant', content: said.text || null };
        if (said.calls.length) message.tool_calls = said.calls.map(chat.call);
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
            ...halves(said.text).map((content) => ({ content })),
        ];
        for (const [index, call] of said.calls.entries()) {
            const {
                function: { name, arguments: text },
                ...head
            } = chat.call(call);
            deltas.push({ tool_calls: [{ index, ...head, function: { name, arguments: '' } }] });
            for (const half of halves(text))
                deltas.push({ tool_calls: [{ index, function: { arguments: half } }] });
        }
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
                said.usageIn === 'every' ? { usage } : {},
            ),
        );
        chunks.push(
            chunk(
                [{ index: 0, delta: {}, finish_reason: chat.finish(said) }],
                said.usageIn === 'last' ? {} : { usage },
            ),
        );
        if (said.usageIn === 'last') chunks.push(chunk([], { usage }));
        return [...chunks.map((data) => `data: ${JSON.stringify(data)}\n\n`), 'data: [DONE]\n\n'];
    },
};

const messages = {
    fault: messagesFault,

    whole(said) {
        const content = said.calls.map((call) => ({ type: 'tool_use', ...call }));
        if (said.text) content.unshift({ type: 'text', text: said.text });
        return {
            id: said.id,
            type: 'message',
            role: 'assistant',
            model: said.model,
            content,
            stop_reason: said.calls.length ? 'tool_use' : 'end_turn',
            stop_sequence: null,
            usage: { input_tokens: said.usage?.input ?? 0, output_tokens: said.usage?.output ?? 0 },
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
            const text = block.type === 'text';
            const deltas = halves(text ? block.text : JSON.stringify(block.input)).map((half) =>
                text
                    ? { type: 'text_delta', text: half }
                    : { type: 'input_json_delta', partial_json: half },
            );
            events.push(
                {
                    type: 'content_block_start',
                    index,
                    content_block: text ? { ...block, text: '' } : { ...block, input: {} },
                },
                ...deltas.map((delta) => ({ type: 'content_block_delta', index, delta })),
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
