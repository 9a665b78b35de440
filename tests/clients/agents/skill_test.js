// Tests that agents which are taken over follow their new skill. It teaches them to find and
// install skills with ravo-cli.

import assert from 'node:assert/strict';
import { execFile } from 'node:child_process';
import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { test } from 'node:test';
import { promisify } from 'node:util';
import { makeScratchFolder, program, startGateway } from '../gateway.js';
import { startUpstream } from '../upstream.js';
import { runAgent } from './agent.js';

const run = promisify(execFile);

// Makes a repository on this disk, which replaces the one on GitHub.
async function makeRepository(home) {
    const github = join(home, 'github');
    const skill = join(github, 'anthropics/skills/pdf');
    await mkdir(skill, { recursive: true });
    await writeFile(join(skill, 'SKILL.md'), '---\nname: pdf\ndescription: Fills forms\n---\n');
    const git = (...words) => run('git', words, { cwd: join(github, 'anthropics/skills') });
    await git('init', '-q', '-b', 'main');
    await git('add', '-A');
    await git('-c', 'user.name=t', '-c', 'user.email=t@example.com', 'commit', '-qm', '.');
    return {
        GIT_CONFIG_COUNT: '1',
        GIT_CONFIG_KEY_0: `url.file://${github}/.insteadOf`,
        GIT_CONFIG_VALUE_0: 'https://github.com/',
    };
}

// Plays a model that runs every command of the skill, in order.
function followSkill(readSkill, runCommand) {
    let left;
    return ({ messages }) => {
        const last = JSON.stringify(messages.at(-1).content);
        if (!last.includes('ravo-cli skill install') && !left) return { calls: [readSkill] };
        left ??= [
            'ravo-cli status',
            ...[...last.matchAll(/ravo-cli [^`\\]+(?=\\+n)/g)].map(([command]) =>
                command.replace('<关键词>', 'pdf').replace('<技能ID>', 'anthropics-skills__pdf'),
            ),
        ];
        const command = left.shift();
        return command ? { calls: [runCommand(command)] } : { text: 'All done.' };
    };
}

const agents = {
    'claude-code': {
        options: ['claude', ['-p', '--dangerously-skip-permissions', 'Find me a skill for PDF.']],
        readSkill: { name: 'Skill', input: { skill: 'ravo' } },
        runCommand: (command) => ({ name: 'Bash', input: { command, description: 'x' } }),
    },
    codex: {
        options: [
            'codex',
            [
                'exec',
                '--skip-git-repo-check',
                '--dangerously-bypass-approvals-and-sandbox',
                'Find me a skill for PDF.',
            ],
        ],
        readSkill: { name: 'exec_command', input: { cmd: 'cat ~/.agents/skills/ravo/SKILL.md' } },
        runCommand: (cmd) => ({ name: 'exec_command', input: { cmd } }),
    },
};

for (const [agent, { options, readSkill, runCommand }] of Object.entries(agents))
    test(`${agent} follows the skill that a takeover gives it`, async (t) => {
        const home = await makeScratchFolder();
        const upstream = await startUpstream(t, followSkill(readSkill, runCommand));
        await startGateway(t, [upstream], { home });
        const env = { HOME: home, SHELL: '/bin/bash', PATH: process.env.PATH, IS_SANDBOX: '1' };
        const ravo = { ...env, RAVO_CONFIG_DIR: join(home, 'config') };
        await run(program, ['env', 'apply', agent], { env: ravo });

        const terminal = await run('setsid', ['-w', 'bash', '-ic', 'env -0'], { env });
        const variables = terminal.stdout.split('\0').filter(Boolean);
        const folder = await makeScratchFolder();
        const said = await runAgent(...options, {
            home,
            folder,
            env: {
                ...Object.fromEntries(variables.map((line) => line.split(/=(.*)/s, 2))),
                ...(await makeRepository(home)),
            },
        });
        assert.match(said, /All done\./);
        const results = JSON.stringify(upstream.requests.at(-1).body.messages);
        for (const told of [
            'failover: ',
            'pdf | anthropics/skills',
            '已安装：anthropics-skills__pdf',
            '已挂载 anthropics-skills__pdf 到 Both',
            '已卸载：anthropics-skills__pdf',
        ])
            assert.ok(results.includes(told), `${told} in ${results}`);
    });
