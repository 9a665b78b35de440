// Tests a vendor that stops answering while an agent works. The overview, the model's row and 小ra
// say within seconds what is wrong, and stop when it is over.

import assert from 'node:assert/strict';
import { test } from 'node:test';
import { startUpstream } from '../clients/upstream.js';
import { addHouse, ask as askGateway, makeHome, open, start, tell } from './program.js';

test('who fails, why, and who stands in', async (t) => {
    let reply = { text: '在的' };
    const house = await startUpstream(t, () => reply);
    const other = await startUpstream(t, () => ({ text: '在的' }));
    const home = await makeHome();
    const address = await start(t, home, 'ravo-window-surface', ['0'], /http:\S+/);
    const page = await open(t, address);
    const pet = await page.context().newPage();
    await pet.goto(`${address}/overlay.html`);
    await addHouse(page, house.url);
    const gateway = await tell(page, 'start_gateway', {});
    const ask = (signal) => askGateway(gateway, signal);
    const notice = (text) => page.getByRole('main').getByText(text).waitFor();
    const says = (text) => pet.getByRole('status').getByText(text).waitFor();

    // A model that has answered needs no test: it is known to work.
    assert.match(await ask(), /在的/);
    await page.getByRole('link', { name: '模型', exact: true }).click();
    await page.getByRole('link', { name: /^可用 House/ }).waitFor();
    await page.getByRole('link', { name: '概览' }).click();

    // The quota is used up, and there is no other model. The client gives up.
    reply = { status: 429, error: 'You exceeded your current quota' };
    const patience = new AbortController();
    const asked = ask(patience.signal).catch(() => {});
    await page.getByRole('alert').getByText('House 没答上来：额度用完 (429)。').waitFor();
    await says('House 额度用完');
    patience.abort();
    await asked;
    await page.getByRole('link', { name: '加一个模型' }).waitFor();
    await page.getByRole('img', { name: 'House 额度用完' }).waitFor();
    const { traffic } = await tell(page, 'get_status', {});
    assert.equal(traffic.failed_count, 1);

    // Another model takes over.
    await tell(page, 'save_provider', {
        input: {
            name: 'Garden',
            provider: 'custom',
            base_url: `${other.url}/v1`,
            api_key: 'upstream-key',
            model_name: 'upstream-model',
            enabled: true,
        },
    });
    assert.match(await ask(), /在的/);
    await notice(/House 从 .* 起不答了：额度用完 \(429\)。现在由Garden 顶上。/);
    await says('House 没答上来，Garden 顶上了');
    await page.getByText('额度用完 · 刚刚').waitFor();

    // The first model answers again.
    reply = { text: '在的' };
    assert.match(await ask(), /在的/);
    await page.getByText('额度用完').first().waitFor({ state: 'detached' });
});

test('a refusal is shown in the words of the vendor, not as JSON', async (t) => {
    let error;
    const house = await startUpstream(t, () => ({ status: 400, error }));
    const home = await makeHome();
    const address = await start(t, home, 'ravo-window-surface', ['0'], /http:\S+/);
    const page = await open(t, `${address}/#/models/list`);
    const id = await addHouse(page, house.url);
    for (const [message, shown] of [
        ['this region is closed', 'this region is closed'],
        // Some vendors pass on the answer of another one.
        [JSON.stringify({ error: { message: 'no "beta"' } }), 'no "beta"'],
        ['[{ "error": { "message": "no key" } }]', 'no key'],
        ['<html><head><title>400 Bad Request</title></head></html>', '400 Bad Request'],
    ]) {
        error = message;
        await tell(page, 'test_provider', { id });
        await page.getByText(`请求参数错误 (400)：${shown}`, { exact: true }).waitFor();
    }
});

test('a new user whose models all fail gets to choose another', async (t) => {
    const house = await startUpstream(t, () => ({ status: 500, error: 'out of order' }));
    const home = await makeHome();
    const address = await start(t, home, 'ravo-window-surface', ['0'], /http:\S+/);
    const page = await open(t, address);
    await addHouse(page, house.url);
    await addHouse(page, house.url, 'Garden');
    const gateway = await tell(page, 'start_gateway', {});
    await page.reload();
    const patience = new AbortController();
    const asked = askGateway(gateway, patience.signal).catch(() => {});
    await page.getByRole('button', { name: '换一个模型' }).press('Enter');
    await page.locator(':focus', { hasText: 'Garden' }).press('Enter');
    await page.getByText('当前模型换成了 Garden').waitFor();
    patience.abort();
    await asked;
});
