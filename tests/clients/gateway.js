// Starts a gateway for one test: the newly built ravo-cli with a configuration of its own.

import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtemp, mkdir, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { fileURLToPath } from 'node:url';
import { freePort } from '../free_port.mjs';
import { upstreamKey } from './upstream.js';

// `run` removes all these folders at its end.
export const makeScratchFolder = () => mkdtemp(join(tmpdir(), 'scratch-'));

export const program = fileURLToPath(new URL('../../build/debug/ravo-cli', import.meta.url));

const toml = (record) =>
    Object.entries(record)
        .map(([key, value]) => `${key} = ${JSON.stringify(value)}\n`)
        .join('');

// The model's name for clients. Upstreams know the model as "upstream-model".
export const model = 'house-model';
export const clientKey = 'house-key';
// The user's rules for every model. A gateway adds them to requests when its test wants that.
export const workingRules = { enabled: true, rules_text: 'Whisper.', docs_enabled: true };

// `upstreams` are tried in order. Each one has its own protocol, or else the given one. The test
// fails when an upstream finds a fault in a request.
// Returns the gateway's address, without a slash at its end.
export async function startGateway(
    t,
    upstreams,
    { protocol = 'openai', settings = {}, rules = {}, home } = {},
) {
    const folder = home ?? (await makeScratchFolder());
    const providers = upstreams.map(({ url, protocol: own = protocol }, index) => ({
        id: `provider-${index}`,
        name: `Provider ${index}`,
        provider: 'custom',
        base_url: own === 'openai' ? `${url}/v1` : url,
        api_key: upstreamKey,
        model_name: 'upstream-model',
        model_alias: model,
        protocol: own,
        enabled: true,
        status: 'Unknown',
        tool_text_retry_enabled: false,
    }));
    const config = [
        toml({
            host: '127.0.0.1',
            port: await freePort(),
            failover_enabled: true,
            autostart: false,
            gateway_client_api_key: clientKey,
            experimental_zen_dismissed: true,
            upstream_retry_budget_ms: 0,
            ...settings,
        }),
        ...providers.map((provider) => `[[providers]]\n${toml(provider)}`),
        `[workspace_rules]\n${toml({ docs_enabled: false, ...rules })}`,
    ];
    await mkdir(join(folder, 'config'));
    await writeFile(join(folder, 'config', 'config.toml'), config.join('\n'));

    const gateway = spawn(program, ['serve'], {
        env: {
            HOME: folder,
            PATH: process.env.PATH,
            RAVO_CONFIG_DIR: join(folder, 'config'),
            RAVO_LOG_LEVEL: process.env.RAVO_LOG_LEVEL ?? 'off',
        },
        stdio: ['ignore', 'pipe', 'inherit'],
    });
    t.after(async () => {
        if (gateway.exitCode !== null)
            throw new Error(`the gateway ended by itself: ${gateway.exitCode}`);
        gateway.kill();
        await once(gateway, 'exit');
        const faults = upstreams.flatMap((upstream) => upstream.faults);
        if (faults.length) throw new Error(`an upstream refused: ${faults.join('; ')}`);
    });
    for await (const line of createInterface({ input: gateway.stdout })) {
        const address = line.match(/http:\S+/);
        if (address) return address[0];
    }
    throw new Error('the gateway did not start');
}
