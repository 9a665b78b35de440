// Prepares Codex in a folder of its own, connected to a gateway.

import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { clientKey, makeScratchFolder, model } from '../gateway.js';
import { runAgent } from './agent.js';

// `more` is added to Codex's configuration.
export async function openCodex(gateway, modelName = model, more = '') {
    const home = await makeScratchFolder();
    const folder = await makeScratchFolder();
    await writeFile(
        join(home, 'config.toml'),
        `
        model = "${modelName}"
        model_provider = "gateway"
        ${more}
        [model_providers.gateway]
        name = "gateway"
        base_url = "${gateway}/v1"
        wire_api = "responses"
        env_key = "GATEWAY_KEY"
    `,
    );
    const env = { CODEX_HOME: home, GATEWAY_KEY: clientKey };
    const run = (...options) =>
        runAgent(
            'codex',
            [
                'exec',
                '--skip-git-repo-check',
                '--dangerously-bypass-approvals-and-sandbox',
                ...options,
            ],
            { home, folder, env },
        );
    return { run, folder };
}
