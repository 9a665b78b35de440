// Holds a conversation with a coding agent that stays open, as in its window. The user can press
// Esc while the agent works, and go on afterwards.

import { spawn } from 'node:child_process';
import { writeFile, mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { clientKey, makeScratchFolder, model } from '../gateway.js';
import { environment, installed } from './agent.js';

// Starts a program that speaks JSON, with one value in each line.
async function start(t, program, options, more) {
    const home = await makeScratchFolder();
    const folder = await makeScratchFolder();
    const { env = {}, files = {} } = more({ home, folder });
    for (const [name, text] of Object.entries(files)) {
        await mkdir(join(home, name, '..'), { recursive: true });
        await writeFile(join(home, name), text);
    }
    const agent = spawn(fileURLToPath(new URL(program, installed)), options, {
        cwd: folder,
        env: { ...environment(home), ...env },
        stdio: ['pipe', 'pipe', 'pipe'],
    });
    t.after(() => agent.kill());
    const heard = [];
    let rest = '';
    let errors = '';
    let wake = () => {};
    agent.stderr.setEncoding('utf8').on('data', (text) => (errors += text));
    agent.stdout.setEncoding('utf8').on('data', (text) => {
        const lines = (rest + text).split('\n');
        rest = lines.pop();
        heard.push(...lines.filter((line) => line.startsWith('{')).map((line) => JSON.parse(line)));
        wake();
    });
    return {
        folder,
        say: (message) => agent.stdin.write(`${JSON.stringify(message)}\n`),
        // Returns the next message for which `is` returns true. Earlier messages are dropped.
        async hear(is) {
            const late = AbortSignal.timeout(60_000);
            for (;;) {
                while (heard.length) {
                    const message = heard.shift();
                    if (is(message)) return message;
                }
                await new Promise((resolve, reject) => {
                    wake = resolve;
                    late.onabort = () => reject(new Error(`${program} says nothing: ${errors}`));
                });
            }
        },
    };
}

// Each function opens a conversation. `ask` returns the agent's last words. `ask(prompt, busy)`
// presses Esc as soon as `busy` has ended.
export const talks = {
    async 'Claude Code'(t, gateway) {
        const stream = ['--input-format', 'stream-json', '--output-format', 'stream-json'];
        const options = ['-p', '--verbose', ...stream, '--model', model, '--allowedTools=Bash'];
        const { folder, say, hear } = await start(t, 'claude', options, () => ({
            env: {
                ANTHROPIC_BASE_URL: gateway,
                ANTHROPIC_AUTH_TOKEN: clientKey,
                CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: '1',
            },
        }));
        return {
            folder,
            call: (command) => ({ name: 'Bash', input: { command, description: 'Go on' } }),
            async ask(prompt, busy) {
                say({ type: 'user', message: { role: 'user', content: prompt } });
                if (busy) {
                    await busy();
                    say({
                        type: 'control_request',
                        request_id: prompt,
                        request: { subtype: 'interrupt' },
                    });
                }
                return (await hear(({ type }) => type === 'result')).result;
            },
        };
    },

    async Codex(t, gateway) {
        const config = `
            model = "${model}"
            model_provider = "gateway"
            approval_policy = "never"
            sandbox_mode = "danger-full-access"
            [model_providers.gateway]
            name = "gateway"
            base_url = "${gateway}/v1"
            wire_api = "responses"
            env_key = "GATEWAY_KEY"
        `;
        const { folder, say, hear } = await start(t, 'codex', ['app-server'], ({ home }) => ({
            env: { CODEX_HOME: home, GATEWAY_KEY: clientKey },
            files: { 'config.toml': config },
        }));
        let id = 0;
        const request = async (method, params) => {
            const own = ++id;
            say({ id: own, method, params });
            return (await hear((message) => message.id === own)).result;
        };
        await request('initialize', { clientInfo: { name: 'test', version: '1' } });
        say({ method: 'initialized' });
        const { thread } = await request('thread/start', { cwd: folder });
        return {
            folder,
            call: (command) => ({ name: 'exec_command', input: { cmd: command } }),
            async ask(prompt, busy) {
                const threadId = thread.id;
                const input = [{ type: 'text', text: prompt, text_elements: [] }];
                const { turn } = await request('turn/start', { threadId, input });
                if (busy) {
                    await busy();
                    say({
                        id: ++id,
                        method: 'turn/interrupt',
                        params: { threadId, turnId: turn.id },
                    });
                }
                let said = '';
                await hear(({ method, params }) => {
                    if (params?.item?.type === 'agentMessage') said = params.item.text;
                    return method === 'turn/completed';
                });
                return said;
            },
        };
    },

    async pi(t, gateway) {
        const provider = {
            baseUrl: `${gateway}/v1`,
            apiKey: clientKey,
            api: 'openai-completions',
            models: [{ id: model, reasoning: true, compat: { supportsDeveloperRole: false } }],
        };
        const options = ['--offline', '--mode', 'rpc', '--provider', 'gateway', '--model', model];
        const { folder, say, hear } = await start(t, 'pi', options, () => ({
            files: {
                '.pi/agent/models.json': JSON.stringify({ providers: { gateway: provider } }),
            },
        }));
        return {
            folder,
            call: (command) => ({ name: 'bash', input: { command } }),
            async ask(prompt, busy) {
                say({ type: 'prompt', message: prompt });
                if (busy) {
                    await busy();
                    say({ type: 'abort' });
                }
                const { messages } = await hear(({ type }) => type === 'agent_end');
                const texts = messages.at(-1).content.filter?.(({ type }) => type === 'text');
                return texts?.map(({ text }) => text).join('') ?? messages.at(-1).content;
            },
        };
    },
};
