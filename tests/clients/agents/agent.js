// Runs a coding agent with one command. It starts in an empty folder, with a home of its own and
// without access to the internet.

import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { fileURLToPath } from 'node:url';

// The picture is a red dot.
export const picture = Buffer.from(
    'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mP8z8BQDwAEhQGAhKmMIQAAAABJRU5ErkJggg==',
    'base64',
);

export const installed = new URL('../cache/agents/node_modules/.bin/', import.meta.url);
const nowhere = 'http://127.0.0.1:9';

export const environment = (home) => ({
    PATH: process.env.PATH,
    HOME: home,
    HTTP_PROXY: nowhere,
    HTTPS_PROXY: nowhere,
    NO_PROXY: '127.0.0.1',
});

// Returns what the agent prints. The agent must end without an error within two minutes.
export async function runAgent(program, options, { home, folder, env }) {
    const agent = spawn(fileURLToPath(new URL(program, installed)), options, {
        cwd: folder,
        env: { ...environment(home), ...env },
        stdio: ['ignore', 'pipe', 'pipe'],
        timeout: 120_000,
    });
    const printed = { stdout: '', stderr: '' };
    for (const stream of ['stdout', 'stderr'])
        agent[stream].setEncoding('utf8').on('data', (text) => (printed[stream] += text));
    const [status] = await once(agent, 'close');
    if (status !== 0)
        throw new Error(`${program} ended with ${status}: ${printed.stderr}\n${printed.stdout}`);
    return printed.stdout;
}
