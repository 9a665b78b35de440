// Tests that a window that was open for days shows the newest state when the user comes back to it.

import { test } from 'node:test';
import { addHouse, makeHome, open, start, tell } from './program.js';

test('what went wrong meanwhile is marked, wherever one has been before', async (t) => {
    const home = await makeHome();
    const page = await open(t, await start(t, home, 'ravo-window-surface', ['0'], /http:\S+/));
    for (const place of ['模型', '接管', '设置'])
        await page.getByRole('link', { name: place, exact: true }).click();

    const id = await addHouse(page, 'http://127.0.0.1:9');
    await tell(page, 'test_provider', { id });
    await page.evaluate(() => document.dispatchEvent(new Event('visibilitychange')));
    await page.getByRole('img', { name: 'House 上次测试没通过' }).waitFor();
});
