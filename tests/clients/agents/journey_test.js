// Tests a task that goes from vendor to vendor. The user presses Esc at each of them. Every vendor
// has rules of its own, and gets the calls and thoughts of the vendors before it.

import assert from 'node:assert/strict';
import { access, readFile, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { test } from 'node:test';
import { setTimeout } from 'node:timers/promises';
import { makeScratchFolder, startGateway } from '../gateway.js';
import { startUpstream, wishes } from '../upstream.js';
import { talks } from './talk.js';

const vendors = [
    'its thoughts back',
    'its calls signed, as Gemini 3 does',
    'ids and turns as Mistral does',
    'no thoughts, as Groq does',
];
const stepsAtEach = 3;

async function isThere(file) {
    while (
        !(await access(file).then(
            () => true,
            () => false,
        ))
    )
        await setTimeout(50);
}

for (const [agent, open] of Object.entries(talks))
    test(`${agent} does a long task at vendors with rules of their own`, async (t) => {
        const calls = [];
        const upstreams = [];
        for (const vendor of vendors)
            upstreams.push(
                await startUpstream(
                    t,
                    ({ tools }) =>
                        tools && calls.length
                            ? {
                                  thoughts: 'On and on.',
                                  calls: [calls.shift()],
                                  signs: vendor.includes('signed'),
                              }
                            : { thoughts: 'That was it.', text: `Done at ${vendor}.` },
                    wishes[vendor],
                ),
            );
        const home = await makeScratchFolder();
        const gateway = await startGateway(t, upstreams, {
            home,
            settings: { active_provider_id: 'provider-0', failover_enabled: false },
        });
        const { folder, call, ask } = await open(t, gateway);

        let step = 0;
        const next = () => call(`echo ${++step} >> steps.txt`);
        for (const [place, vendor] of vendors.entries()) {
            const file = join(home, 'config', 'config.toml');
            const config = await readFile(file, 'utf8');
            await writeFile(
                file,
                config.replace(/(active_provider_id = )"[^"]*"/, `$1"provider-${place}"`),
            );
            for (let i = 1; i < stepsAtEach; ++i) calls.push(next());
            assert.equal(await ask(`Go on, part ${place}.`), `Done at ${vendor}.`);

            calls.push(call('touch busy; tail -f /dev/null'));
            await ask(`Wait, part ${place}.`, () => isThere(join(folder, 'busy')));
            await rm(join(folder, 'busy'));

            calls.push(next());
            assert.equal(await ask(`And now, part ${place}?`), `Done at ${vendor}.`);
        }
        const steps = (await readFile(join(folder, 'steps.txt'), 'utf8')).trim().split('\n');
        assert.deepEqual(
            steps.map(Number),
            Array.from({ length: step }, (_, index) => index + 1),
        );
        for (const { refusals } of upstreams)
            assert.deepEqual(refusals, [...new Set(refusals)], 'a refusal is remembered');
    });
