// Tests the life of a skill: the user finds it, gives it to agents, updates it and removes it.

import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { mkdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { test } from 'node:test';
import { logIn, makeHome, open, startConsole } from './program.js';

test('a skill from a repository that changes', async (t) => {
    const home = await makeHome({ '.claude/skills/pdf/SKILL.md': 'mine' });
    const repository = join(home, 'github/anthropics/skills');
    const another = join(home, 'github/o/r');
    await writeFile(
        join(home, '.gitconfig'),
        `[url "file://${home}/github/"]\n\tinsteadOf = https://github.com/\n` +
            '[user]\n\tname = t\n\temail = t@example.com\n',
    );
    const git = (...words) =>
        execFileSync('git', words, { cwd: repository, env: { HOME: home, PATH: '/usr/bin:/bin' } });
    const addRepository = async (words) => {
        await link('仓库').click();
        await button('添加仓库').click();
        await page.getByLabel('Git 地址').fill(words);
        await button('添加').click();
    };
    const publish = async (words) => {
        await writeFile(join(repository, 'pdf/SKILL.md'), `---\nname: pdf\n---\n${words}`);
        git('add', '-A');
        git('commit', '-qm', '.');
    };
    await mkdir(join(repository, 'pdf'), { recursive: true });
    git('init', '-qb', 'main');
    await publish('first');

    const page = await open(t, await startConsole(t, home));
    const button = (name) => page.getByRole('button', { name, exact: true });
    const link = (name) => page.getByRole('link', { name, exact: true });
    const atClaude = () => readFile(join(home, '.claude/skills/pdf/SKILL.md'), 'utf8');
    const mounted = () =>
        page.waitForResponse((answer) =>
            answer.request().postData()?.includes('"store_mount_skills"'),
        );
    await logIn(page, home);

    await link('技能').click();
    await link('发现技能').click();
    await button('装上').click();
    await page.getByText('pdf 装好了').waitFor();
    await link('本地技能').click();
    // An agent without any skills can also get this one.
    for (const agent of ['Claude Code', 'Codex'])
        await Promise.all([
            mounted(),
            page.getByRole('checkbox', { name: `pdf 挂载到 ${agent}` }).check(),
        ]);
    assert.match(await atClaude(), /first$/);

    await publish('second');
    await link('发现技能').click();
    await button('更新').click();
    await page.getByText('pdf 是最新的了').waitFor();
    assert.match(await atClaude(), /second$/);

    git('clone', '-q', repository, another);
    await addRepository('o/r');
    await page.getByRole('link', { name: 'o/r' }).getByText('1 个技能').waitFor();
    await addRepository('o/nothing');
    await page.getByRole('link', { name: 'o/nothing' }).getByText('git 同步失败').waitFor();

    await publish('third');
    await link('本地技能').click();
    await link('pdf').click();
    await Promise.all([mounted(), button('更新').click()]);
    assert.match(await atClaude(), /third$/);
    await button('删除').click();
    await button('删除').last().click();
    await page.getByText('还没有技能').waitFor();
    assert.equal(await atClaude(), 'mine');
});
