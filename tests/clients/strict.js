// Judges requests like the strictest vendors. Each function returns what is wrong with a request,
// or nothing.

const isObject = (value) => typeof value === 'object' && value !== null && !Array.isArray(value);
const isFullText = (value) => typeof value === 'string' && value !== '';
const isFullList = (value) => Array.isArray(value) && value.length > 0;
const hasDoubles = (values) => new Set(values).size !== values.length;
const kToolName = /^[a-zA-Z0-9_-]{1,64}$/;

function isObjectText(text) {
    try {
        return isObject(JSON.parse(text));
    } catch {
        return false;
    }
}

// ---- Chat Completions

const kChatMembers = new Set(
    `frequency_penalty logit_bias logprobs max_completion_tokens max_tokens messages metadata model n
    parallel_tool_calls presence_penalty prompt_cache_key reasoning_effort response_format
    safety_identifier seed service_tier stop store stream stream_options temperature tool_choice tools
    top_logprobs top_p user verbosity`.split(/\s+/),
);

export function chatFault(body) {
    const unknown = Object.keys(body).find((name) => !kChatMembers.has(name));
    if (unknown) return `unknown member ${unknown}`;
    if (!isFullText(body.model)) return 'no model';
    if (!isFullList(body.messages)) return 'no messages';
    if (body.stream_options && !body.stream) return 'stream_options without stream';
    return chatToolsFault(body) ?? chatMessagesFault(body.messages);
}

function chatToolsFault({ tools, tool_choice: choice, parallel_tool_calls: parallel }) {
    if (tools === undefined) {
        if (choice !== undefined) return 'tool_choice without tools';
        if (parallel !== undefined) return 'parallel_tool_calls without tools';
        return;
    }
    if (!isFullList(tools)) return 'tools are no list or an empty one';
    for (const { type, function: tool } of tools) {
        if (type !== 'function') return `a tool of type ${type}`;
        if (!kToolName.test(tool?.name)) return `a tool called ${tool?.name}`;
        if (tool.parameters !== undefined && tool.parameters?.type !== 'object')
            return `parameters of ${tool.name} are no object`;
    }
    const names = tools.map((tool) => tool.function.name);
    if (hasDoubles(names)) return 'two tools of one name';
    if (isObject(choice) && !names.includes(choice.function?.name))
        return 'tool_choice names no tool';
}

function chatMessagesFault(messages) {
    const ids = new Set();
    let open = new Set(); // calls of the last assistant message without their results
    for (const [place, message] of messages.entries()) {
        const fault = (text) => `message ${place}: ${text}`;
        const { role, content, tool_calls: calls, tool_call_id: id } = message;
        if (role === 'tool') {
            if (!open.delete(id)) return fault(`a result without its call: ${id}`);
            if (!isChatContent(content)) return fault('a result without content');
            continue;
        }
        if (open.size) return fault(`calls without results: ${[...open]}`);
        if (!['system', 'user', 'assistant'].includes(role)) return fault(`unknown role ${role}`);
        if (calls === undefined || role !== 'assistant') {
            if (!isChatContent(content)) return fault(`${role} says nothing`);
            continue;
        }
        if (!isFullList(calls)) return fault('tool_calls are no list or an empty one');
        if (content != null && !isChatContent(content))
            return fault('content is neither text nor null');
        for (const call of calls) {
            if (call.type !== 'function' || !isFullText(call.id))
                return fault('a call without type or id');
            if (ids.has(call.id)) return fault(`two calls with the id ${call.id}`);
            if (!kToolName.test(call.function?.name))
                return fault(`a call of ${call.function?.name}`);
            if (!isObjectText(call.function.arguments))
                return fault(`arguments are no JSON object: ${call.function.arguments}`);
            ids.add(call.id);
        }
        open = new Set(calls.map((call) => call.id));
    }
    if (open.size) return `calls without results at the end: ${[...open]}`;
}

function isChatContent(content) {
    if (typeof content === 'string') return true;
    return (
        isFullList(content) &&
        content.every(
            (part) => part.type === 'image_url' || (part.type === 'text' && isFullText(part.text)),
        )
    );
}

// ---- Messages

// Members that an endpoint only knows when the request has an `anthropic-beta` header.
const kBetaMembers = ['context_management', 'mcp_servers', 'container', 'speed'];

export function messagesFault(body, headers) {
    if (!headers['anthropic-version']) return 'no anthropic-version';
    const beta = kBetaMembers.find((name) => name in body);
    if (beta && !headers['anthropic-beta']) return `${beta}: Extra inputs are not permitted`;
    if (!isFullText(body.model)) return 'no model';
    if (!(body.max_tokens > 0)) return 'no max_tokens';
    if (!isFullList(body.messages)) return 'no messages';
    if (body.tool_choice && !body.tools) return 'tool_choice without tools';
    if (body.system !== undefined && blocksFault(body.system))
        return `system: ${blocksFault(body.system)}`;
    if (hasDoubles((body.tools ?? []).map((tool) => tool.name))) return 'two tools of one name';
    if (JSON.stringify(body).split('"cache_control":').length > 5)
        return 'A maximum of 4 blocks with cache_control may be provided.';
    return turnsFault(body.messages);
}

function turnsFault(messages) {
    if (messages[0].role !== 'user') return 'the user does not begin';
    const ids = new Set();
    let open = [];
    for (const [place, { role, content }] of messages.entries()) {
        const fault = (text) => `message ${place}: ${text}`;
        if (!['user', 'assistant', 'system'].includes(role)) return fault(`unknown role ${role}`);
        if (blocksFault(content)) return fault(blocksFault(content));
        const blocks = typeof content === 'string' ? [{ type: 'text', text: content }] : content;

        const results = blocks.filter((block) => block.type === 'tool_result');
        if (results.some((result, index) => blocks[index] !== result))
            return fault('tool_result is not first');
        const answered = results.map((result) => result.tool_use_id);
        const missing = open.find((id) => !answered.includes(id));
        if (missing) return fault(`a call without its result: ${missing}`);
        if (hasDoubles(answered) || answered.length > open.length)
            return fault('a result without its call');

        const calls = blocks.filter((block) => block.type === 'tool_use');
        if (calls.length && role !== 'assistant') return fault('the user calls a tool');
        for (const { id, name, input } of calls) {
            if (!/^[a-zA-Z0-9_-]+$/.test(id) || ids.has(id))
                return fault(`a call with the id ${id}`);
            if (!isFullText(name) || !isObject(input)) return fault('a call without name or input');
            ids.add(id);
        }
        open = calls.map((call) => call.id);
    }
    if (open.length) return `calls without results at the end: ${open}`;
}

function blocksFault(content) {
    if (typeof content === 'string') return content === '' ? 'empty text' : undefined;
    if (!isFullList(content)) return 'no content';
    if (content.some((block) => block.type === 'text' && !isFullText(block.text)))
        return 'an empty text block';
}
