// Prepares Claude Code in a folder of its own, connected to a gateway.

import { clientKey, makeScratchFolder, model } from '../gateway.js';
import { runAgent } from './agent.js';

export async function openClaude(gateway, more = {}) {
    const home = await makeScratchFolder();
    const folder = await makeScratchFolder();
    const env = {
        ANTHROPIC_BASE_URL: gateway,
        ANTHROPIC_AUTH_TOKEN: clientKey,
        CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: '1',
        ...more,
    };
    const options = ['-p', '--model', model, '--output-format', 'json'];
    const run = (...more) => runAgent('claude', [...options, ...more], { home, folder, env });
    return { run, folder };
}
