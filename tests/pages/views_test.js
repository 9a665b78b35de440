// Tests every view with content, in a window and in a browser, light and dark. Nothing may fail,
// axe must find no problem, and no script may complain. PICTURES names a folder, which gets a
// picture of each view.

import assert from 'node:assert/strict';
import { readFile } from 'node:fs/promises';
import { createRequire } from 'node:module';
import { join } from 'node:path';
import { test } from 'node:test';
import { startUpstream } from '../clients/upstream.js';
import { addHouse, logIn, makeHome, open, start, startConsole, tell } from './program.js';

const axe = await readFile(createRequire(import.meta.url).resolve('axe-core/axe.min.js'), 'utf8');

// Runs in the page. Returns the elements whose focus ring is missing or cut off, by the window or
// by an element around them.
function badRings() {
    const clips = ({ overflowX, contentVisibility }) =>
        overflowX !== 'visible' || contentVisibility === 'auto';
    const reached = 'a[href], button, input, select, textarea, summary, [tabindex="0"]';
    const before = document.activeElement;
    const bad = [...document.querySelectorAll(reached)].filter((one) => {
        if (one.disabled || !one.checkVisibility()) return false;
        one.focus();
        // The ring of some elements is on the label or the form around them.
        const shown = [one, one.closest('label, form')].find(
            (each) => each && getComputedStyle(each).outlineStyle !== 'none',
        );
        if (!shown) return true;
        const { outlineWidth, outlineOffset } = getComputedStyle(shown);
        const room = parseFloat(outlineWidth) + parseFloat(outlineOffset) - 0.5;
        const ring = shown.getBoundingClientRect();
        const cuts = ({ left, top, right, bottom }) =>
            ring.left - room < left ||
            ring.top - room < top ||
            ring.right + room > right ||
            ring.bottom + room > bottom;
        if (cuts({ left: 0, top: 0, right: innerWidth, bottom: innerHeight })) return true;
        for (let around = shown.parentElement; around; around = around.parentElement)
            if (clips(getComputedStyle(around)) && cuts(around.getBoundingClientRect()))
                return true;
        return false;
    });
    before.focus();
    return bad.map((one) => one.outerHTML.slice(0, 200));
}

async function look(page, name) {
    await page.waitForTimeout(150); // then the answers have arrived
    if (process.env.PICTURES)
        await page.screenshot({ path: join(process.env.PICTURES, `${name}.png`) });
    const { violations } = await page.evaluate(`${axe}; axe.run()`);
    const found = violations.flatMap(({ id, nodes }) =>
        nodes.map((node) => `${name}: ${id}: ${node.html.slice(0, 200)}`),
    );
    assert.deepEqual(found, []);
    // Everything that can be pressed must be visible. Only tables may be scrolled.
    const outside = await page.evaluate(() =>
        [...document.querySelectorAll('main :is(a, button, input, select)')]
            .filter((one) => !one.closest('table, nav') && one.checkVisibility())
            .filter((one) => one.getBoundingClientRect().right > innerWidth)
            .map((one) => one.outerHTML.slice(0, 200)),
    );
    assert.deepEqual(outside, [], name);
    await page.keyboard.press('Tab'); // browsers only show rings to users of a keyboard
    assert.deepEqual(await page.evaluate(badRings), [], name);
}

async function fill(page, vendor) {
    const id = await addHouse(page, vendor.url);
    await tell(page, 'save_strategy_box', {
        input: {
            spec: {
                name: 'Box',
                publicModelId: 'box',
                members: [{ providerId: id, modelName: 'upstream-model' }],
            },
        },
    });
    await tell(page, 'save_api_key_pool', {
        input: { spec: { name: 'Pool', providerId: id, keys: [{ key: 'another-key' }] } },
    });
    await tell(page, 'store_create_local_skill', { name: 'reports' });
    await tell(page, 'apply_takeover_profile', { profileId: 'codex' });
}

const surfaces = {
    async window(t, home, options) {
        const address = await start(t, home, 'ravo-window-surface', ['0'], /http:\S+/);
        const page = await open(t, address, options);
        await tell(page, 'update_gateway_settings', { input: { allowLanAccess: true } });
        return page;
    },
    async browser(t, home, options) {
        // The dark page is tested with the size of a phone.
        if (options.colorScheme === 'dark') options.viewport = { width: 390, height: 780 };
        const page = await open(t, await startConsole(t, home), options);
        await look(page, `login-${options.colorScheme}`);
        await logIn(page, home);
        return page;
    },
};

for (const [surface, enter] of Object.entries(surfaces))
    for (const colorScheme of ['light', 'dark'])
        test(`every view in a ${surface}, ${colorScheme}`, async (t) => {
            const vendor = await startUpstream(t, () => ({ text: 'hello' }));
            const home = await makeHome({ '.codex/config.toml': 'model = "gpt"\n' });
            const page = await enter(t, home, { colorScheme });
            const places = page.getByRole('navigation', { name: '去哪里' }).getByRole('link');
            await places.first().waitFor();
            await look(page, `${surface}-start-${colorScheme}`);
            await fill(page, vendor);
            await page.reload();
            await places.first().waitFor();

            for (const place of await places.all()) {
                await place.click();
                const title = await place.textContent();
                const tabs = page.getByRole('main').getByRole('navigation', { name: title });
                await tabs.first().getByRole('link').first().waitFor();
                for (const tab of await tabs.first().getByRole('link').all()) {
                    await place.click(); // a line may have opened another page
                    await tab.click();
                    const name = `${surface}-${title}-${await tab.innerText()}-${colorScheme}`;
                    await look(page, name);
                    assert.deepEqual(await page.getByRole('alert').allInnerTexts(), [], name);
                    const item = page.getByRole('main').getByRole('list').getByRole('link').first();
                    if (!(await item.isVisible())) continue;
                    await item.click();
                    await look(page, `${name}-open`);
                    const more = page.getByRole('region').getByRole('navigation');
                    for (const side of (await more.getByRole('button').all()).slice(1)) {
                        await side.click();
                        await look(page, `${name}-${await side.innerText()}`);
                    }
                }
            }
        });
