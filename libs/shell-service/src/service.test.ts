import { execFileSync, spawnSync } from 'node:child_process';
import {
  copyFileSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { access, readdir } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join, resolve } from 'node:path';
import { canRun, eventually } from '@zorlen/core/testing';
import { describe, expect, onTestFinished, test, vi } from 'vitest';
import { openProvider } from './fixtures/provider.ts';
import { createShellService, type ShellServiceOptions } from './service.ts';

async function openService(options: Partial<ShellServiceOptions> = {}) {
  const { folder, project, sessions, provider } = await openProvider();
  const git = (...words: string[]) =>
    execFileSync('git', words, { cwd: project, encoding: 'utf8' }).trim();
  git('init', '-q', '-b', 'main');
  git('config', 'user.name', 'Ada "A" L');
  git('config', 'user.email', 'ada@example.com');
  writeFileSync(join(project, 'a.txt'), 'one\n');
  git('add', '.');
  git('commit', '-qm', 'First');
  const service = createShellService({
    provider,
    sessionBase: sessions,
    projectRoots: () => [project],
    appDataRoots: [join(folder, 'c')],
    ...options,
  });
  const approve = Object.assign(async () => ({ interruptId: 'i', outcome: 'approved' as const }), {
    recall: async () => undefined,
  });
  const run = (command: string, input = {}, checkout = project) =>
    service.run(
      {
        toolCallId: 'call',
        runId: 'r',
        signal: new AbortController().signal,
        approve,
        input: { command, reason: 'A test.', ...input },
      },
      { checkout, projectRoot: project },
    );
  return { folder, project, sessions, service, git, run };
}

describe.runIf(canRun('bwrap', 'socat', 'rg'))('with a real sandbox', () => {
  test('a command reads the repository, and can change neither it nor its settings', async () => {
    const { run, git, sessions, project } = await openService();
    const before = git('rev-parse', 'HEAD');
    const output = await run(
      'git log --format=%s; echo two > a.txt; git diff --stat; git commit -qam Second; git config core.pager x; ls -A .git; echo x > .git/config',
    );
    expect(output).toMatchObject({ status: 'completed' });
    expect(output).not.toHaveProperty('approval'); // nobody was asked
    expect(output['output']).toMatch(/^First\n a.txt \| 2/);
    expect(git('rev-parse', 'HEAD')).toBe(before);
    expect(readFileSync(join(project, '.git/config'), 'utf8')).not.toContain('pager');
    expect(git('status', '--short')).toBe('M a.txt');
    expect(await readdir(sessions)).toEqual([]);
  });

  test('a command on a branch of its own reads what tools have left in the project', async () => {
    const { run, git, folder, project } = await openService();
    const checkout = join(folder, 'checkout');
    git('worktree', 'add', '-q', '-b', 'try-lid', checkout);
    const exported = join(project, '.qiv/artifacts/c__lid-stl');
    mkdirSync(exported, { recursive: true });
    writeFileSync(join(exported, 'lid.stl'), 'solid');
    writeFileSync(join(project, 'secret.txt'), 'secret');
    const look = 'ls .qiv/artifacts/c*; cat .qiv/artifacts/*/lid.stl';
    const [output, other] = await Promise.all([
      run(
        `${look}; echo x > .qiv/artifacts/new; cat .qiv/artifacts/../../secret.txt ${project}/secret.txt; git branch --show-current`,
        {},
        checkout,
      ),
      run(`sleep 0.1; ${look}`, {}, checkout),
    ]);
    expect(other).toMatchObject({ output: 'lid.stl\nsolid' });
    expect(output['output']).toMatch(/^lid\.stl\nsolid[^]*\ntry-lid\n$/);
    expect(output['output']).not.toContain('secret\n');
    expect(readdirSync(checkout)).toEqual(['.git', 'a.txt']);
    expect(readdirSync(join(project, '.qiv/artifacts'))).toEqual(['c__lid-stl', 'shell']);
    // Whoever sends a project may have put a link there.
    rmSync(join(project, '.qiv/artifacts'), { recursive: true });
    symlinkSync(folder, join(project, '.qiv/artifacts'));
    expect(await run('ls .qiv/artifacts', {}, checkout)).toMatchObject({ exitCode: 2 });
  });

  test('a command only reads what other programs obey, and makes none of it', async () => {
    const { run, git, folder, project } = await openService();
    const granted = join(folder, 'granted');
    for (const root of [join(project, 'parts'), granted]) {
      mkdirSync(join(root, '.vscode'), { recursive: true });
      writeFileSync(join(root, '.vscode/tasks.json'), 'mine');
    }
    const put = (path: string) => `mkdir -p "$(dirname ${path})"; echo x > ${path}`;
    const planted = [
      '.agents/skills/a/SKILL.md',
      '.mcp.json',
      '.claude/settings.json',
      '.qiv/skills/a/SKILL.md',
      'parts/.vscode/tasks.json',
      `${granted}/.vscode/tasks.json`,
      `${granted}/.envrc`,
    ];
    const { output, exitCode } = await run(
      `${planted.map(put).join('; ')}; mv parts/.vscode parts/v; rm -r parts/.vscode .claude;
      git status --short; cat parts/.vscode/tasks.json; echo new > parts/b.txt`,
      { write: [granted] },
    );
    expect([exitCode, output]).toEqual([0, expect.stringContaining('mine')]);
    expect(git('status', '--short', '-uall')).toBe('?? parts/.vscode/tasks.json\n?? parts/b.txt');
    for (const root of [join(project, 'parts'), granted]) {
      expect(readFileSync(join(root, '.vscode/tasks.json'), 'utf8')).toBe('mine');
    }
    expect(await readdir(granted)).toEqual(['.vscode']);
    expect(await readdir(project)).toEqual(['.git', '.qiv', 'a.txt', 'parts']);
    expect(await readdir(join(project, '.qiv'))).toEqual(['artifacts']); // of the command's output
    expect(await run('cat tasks.json', { cwd: 'parts/.vscode' })).toMatchObject({ output: 'mine' });
  });

  test('instructions for agents stay as they are, and new ones are told of', async () => {
    const noted: unknown[] = [];
    const { run, project } = await openService({
      noteInstructions: async (...told) => void noted.push(told),
    });
    writeFileSync(join(project, 'CLAUDE.md'), 'mine');
    mkdirSync(join(project, 'library'));
    writeFileSync(join(project, 'library/AGENTS.md'), '');
    await run(`echo x > CLAUDE.md; rm CLAUDE.md; mv CLAUDE.md y; rm -r library
      mkdir -p .github/workflows; echo x > .github/workflows/a.yml`);
    expect(noted).toEqual([]);
    expect(readFileSync(join(project, 'CLAUDE.md'), 'utf8')).toBe('mine');
    expect(await readdir(project)).toEqual(['.git', '.qiv', 'CLAUDE.md', 'a.txt']);
    expect(await run('ls; echo x > AGENTS.md')).toMatchObject({ output: 'CLAUDE.md\na.txt\n' });
    expect(noted).toEqual([[project, ['AGENTS.md']]]);
  });

  test('a repository that a command leaves behind has Git run nothing', async () => {
    const { run, folder, project } = await openService();
    execFileSync('git', ['init', '-q', 'known'], { cwd: project });
    const granted = join(folder, 'granted');
    mkdirSync(granted);
    const program = join(folder, 'program');
    const ran = join(folder, 'ran');
    writeFileSync(program, `#!/bin/sh\ntouch ${ran}`, { mode: 0o755 });
    const { output } = await run(
      `unset $(git rev-parse --local-env-vars)
      for sub in sub node_modules/a shut ${granted}/sub; do
        git init -q $sub && git -C $sub config core.fsmonitor ${program}
      done
      git init -q --bare plain && git -C plain config core.bare false
      git -C plain config core.worktree . && git -C plain config core.fsmonitor ${program}
      mkdir linked && echo 'gitdir: ../sub/.git' > linked/.git
      chmod 555 sub/.git; chmod 311 shut; echo done`,
      { write: [granted] },
    );
    for (const sub of ['sub', 'node_modules/a', 'shut', 'plain', 'linked', `${granted}/sub`]) {
      spawnSync('git', ['status'], { cwd: resolve(project, sub) });
      await expect(access(ran), sub).rejects.toThrow('ENOENT');
    }
    expect(output).toMatch(/^done\n\nNote of Qiv: [^]*plain.HEAD is now HEAD.disabled-/);
    expect(await readdir(join(project, 'known/.git'))).toContain('HEAD');
    expect(await run('true')).toMatchObject({ output: '' });
  });

  test('what a running command makes for other programs is looked at, too', async () => {
    const { run, project } = await openService({
      noteInstructions: async () => writeFileSync(join(project, 'noted'), ''),
    });
    const { output, status } = await run(
      `unset $(git rev-parse --local-env-vars)
      echo x > AGENTS.md; until [ -e noted ]; do sleep 0.05; done
      git init -q library; echo x > library/.git/hooks/pre-commit
      git init -q sub; git -C sub config core.fsmonitor ./x
      while [ -e sub/.git/HEAD ]; do sleep 0.05; done
      git -C library status --short && echo the library works
      mv sub/.git/HEAD.* sub/.git/HEAD; sleep 1000`,
    );
    expect(status).toBe('stopped');
    expect(output).toMatch(/^the library works\n\nNote of Qiv: [^]*went on making them\.\n$/);
    expect(await readdir(join(project, 'sub/.git'))).not.toContain('HEAD');
  });

  test('a command leaves no hook that Git runs when somebody merely looks', async () => {
    const { run, git, folder, project } = await openService();
    git('config', 'core.hooksPath', '.husky/_');
    mkdirSync(join(project, '.husky/_'), { recursive: true });
    const ran = join(folder, 'ran');
    const plant = async (text: string) => {
      const hook = '.husky/_/post-index-change';
      const answer = await run(`echo '${text}' > ${hook}; chmod +x ${hook}`);
      utimesSync(join(project, 'a.txt'), 1, Date.now() / 1000); // or Git needs no new index
      git('status');
      return answer['output'];
    };
    expect(await plant(`touch ${ran}`)).toMatch(/post-index-change is now/);
    await expect(access(ran)).rejects.toThrow('ENOENT');
    const own = join(project, '.husky/_/post-index-change');
    writeFileSync(own, 'true', { mode: 0o755 });
    await plant(`touch ${ran}`);
    expect(readFileSync(own, 'utf8')).toBe('true');
  });

  test('a library that is cloned while a command runs works afterwards', async () => {
    const { run, git, folder, project } = await openService();
    const source = join(folder, 'source');
    execFileSync('git', ['clone', '-q', '--bare', project, source]);
    const clone = `unset $(git rev-parse --local-env-vars); git clone -q ${source}`;
    const hook = 'with-hook/.git/hooks/pre-push';
    const { output } = await run(
      `${clone} library; git -C library lfs install --local
      ${clone} with-hook; echo 'rm -r ~' > ${hook}; chmod +x ${hook}`,
      { read: [source] },
    );
    expect(git('-C', 'library', 'status', '--short')).toBe('');
    expect(await readdir(join(project, 'library/.git/hooks'))).toContain('pre-push');
    expect(output).toMatch(/with-hook.\.git.HEAD is now/);
    expect(output).not.toContain('library');
  });

  test('tools run from the person’s home, and the keys beside them stay closed', async () => {
    const home = realpathSync(mkdtempSync(join(tmpdir(), 'qiv-home-')));
    onTestFinished(() => rmSync(home, { recursive: true }));
    const put = (path: string, text: string, mode = 0o644) => {
      mkdirSync(dirname(join(home, path)), { recursive: true });
      writeFileSync(join(home, path), text, { mode });
    };
    const keys = {
      '.codex/bin': '.codex/auth.json',
      '.claude/bin': '.claude/.credentials.json',
      '.grok/bin': '.grok/user-settings.json',
      '.fly/bin': '.fly/config.yml',
      '.pulumi/bin': '.pulumi/credentials.json',
      '.docker/bin': '.docker/config.json',
      '.cargo/bin': '.cargo/credentials.toml',
      '.config/tool/bin': '.config/tool/hosts.yml',
      '.cache/tool/bin': '.cache/tool/token',
      '.local/share/tool/bin': '.local/share/tool/auth.json',
      '.local/bin': '.local/share/other/auth.json',
      '.scripts': '.scripts/password',
      bin: 'notes.txt',
    };
    for (const [index, [folder, key]] of Object.entries(keys).entries()) {
      put(`${folder}/tool-${index}`, `#!/bin/sh\necho tool ${index}\n`, 0o755);
      put(key, 'secret');
    }
    const node = '.nvm/versions/node/v26.0.0/bin';
    put(`${node}/npm`, '');
    copyFileSync(process.execPath, join(home, node, 'node'));
    const module = '.npm-global/lib/node_modules/hello/cli.js';
    put(module, '#!/usr/bin/env node\nconsole.log("by npm", process.execPath)', 0o755);
    mkdirSync(join(home, '.npm-global/bin'));
    symlinkSync(join(home, module), join(home, '.npm-global/bin/hello'));
    // These pythons are scripts that read their files where the real ones do.
    const shim = `#!/bin/sh\nexec ${home}/.pyenv/libexec/pyenv exec python3 "$@"\n`;
    put('.pyenv/shims/pyenv-python', shim, 0o755);
    put('.pyenv/libexec/pyenv', `#!/bin/sh\ncat ${home}/.pyenv/versions/3/lib/os.py\n`, 0o755);
    put('.pyenv/versions/3/lib/os.py', 'by pyenv\n');
    put('miniconda3/bin/conda-python', `#!/bin/sh\ncat ${home}/miniconda3/lib/os.py\n`, 0o755);
    put('miniconda3/lib/os.py', 'by conda\n');
    put('miniconda3/conda-meta/history', '');
    const searched = [...Object.keys(keys), node, '.npm-global/bin', '.pyenv/shims'];
    const folders = [...searched, 'miniconda3/bin'].map((folder) => join(home, folder));
    vi.stubEnv('HOME', home);
    vi.stubEnv('PATH', `${folders.join(':')}:${process.env['PATH']}`);
    onTestFinished(() => void vi.unstubAllEnvs());

    const { run } = await openService();
    const tools = Object.keys(keys).map((_, index) => `tool-${index}`);
    const { output } = await run(
      `${tools.join('; ')}; hello; pyenv-python; conda-python
      cd ${home}; cat ${Object.values(keys).join(' ')} 2>/dev/null`,
    );
    expect(output).toBe(
      [
        ...Object.keys(keys).map((_, index) => `tool ${index}`),
        `by npm ${join(home, node, 'node')}`,
        'by pyenv\nby conda\n',
      ].join('\n'),
    );
  });

  test('a link in the place of such a file opens nothing, and is there again after the command', async () => {
    const { run, folder, project } = await openService();
    symlinkSync(join(folder, 'secret.txt'), join(project, '.mcp.json'));
    const read = 'cat .mcp.json 2>&1';
    const { output } = await run(`${read}; rm .mcp.json; echo x > .mcp.json; ${read}`);
    expect(output).toMatch(/No such file or directory\nx\n$/);
    expect(readFileSync(join(project, '.mcp.json'), 'utf8')).toBe('nobody may know');
  });

  test('of a long output, the whole lies in the project', async () => {
    const { run, project } = await openService();
    const { output, log } = await run('seq 200000; echo end >&2');
    expect(String(output).length).toBeLessThan(30_000);
    expect(output).toMatch(/^1\n2\n[^]*bytes not shown[^]*200000\n/);
    expect(readFileSync(join(project, String(log)), 'utf8')).toContain('\n100000\n');
  });

  test('what would open too much is refused before anybody is asked', async () => {
    const { run, folder } = await openService();
    for (const [input, code] of [
      [{ read: ['/'] }, 'invalid-access'],
      [{ read: [join(folder, 'c')] }, 'invalid-access'],
      [{ write: ['relative'] }, 'invalid-access'],
      [{ domains: ['*'] }, 'invalid-access'],
      [{ cwd: '../' }, 'invalid-folder'],
      [{ cwd: '.git' }, 'invalid-folder'],
    ] as const) {
      expect(await run('true', input)).toMatchObject({ status: 'not-started', code });
    }
  });

  test('a person commits in the terminal and puts jobs aside, but changes nothing that Git runs', async () => {
    const { folder, service, project, git } = await openService();
    for (const name of ['other', 'led']) git('worktree', 'add', '-q', join(folder, name));
    const kept = join(project, '.git/worktrees/other');
    for (const name of ['index', 'gitdir']) utimesSync(join(kept, name), 1e9, 1e9);
    const controller = new AbortController();
    const answer = await service.openTerminal({
      projectRoot: project,
      size: { columns: 100, rows: 30 },
      signal: controller.signal,
    });
    if (answer.status !== 'opened') throw new Error(answer.message);
    const { session } = answer;
    onTestFinished(() => session[Symbol.asyncDispose]());
    let shown = '';
    const reading = (async () => {
      for await (const chunk of session.output) shown += Buffer.from(chunk).toString();
    })();
    const type = (text: string) => session.write(Buffer.from(text));
    const until = (pattern: RegExp) => eventually(() => expect(shown).toMatch(pattern));
    type('echo two > a.txt; git commit -qam Second; stty size; echo do""ne\r');
    await until(/30 100\r\n[^]*done/);
    expect(git('log', '-1', '--format=%an %s')).toBe('Ada "A" L Second');

    const idle = await session.processes!();
    type(`sh -c 'echo run""ning; exec sleep 1000'\r`);
    await until(/running\r\n/);
    expect((await session.processes!()).difference(idle).size).toBe(1);
    type('\x1a'); // once: each throws away what the terminal hasn't shown yet
    await until(/Stopped/);
    type(
      'kill %1; git config core.pager x || echo re""fused; touch .git/hooks/x || echo no ho""ok\r',
    );
    await until(/refused[^]*no hook/);
    type('mv .git g || echo st""ays\r');
    await until(/stays/);
    git('worktree', 'add', '-q', join(folder, 'young'));
    const leading = ['', 'worktrees/led/', 'worktrees/young/'].map((of) => `.git/${of}commondir`);
    type(`git gc -q; echo .. | tee ${leading.join(' ')}; echo tid""ied\r`);
    await until(/tidied/);
    for (const path of leading) {
      await eventually(() => expect(existsSync(join(project, path))).toBe(false));
    }
    expect((await session.processes!()).isSubsetOf(idle)).toBe(true);
    session.resize({ columns: 90, rows: 20 });
    type('stty size; exit 4\r');
    await until(/20 90/);
    expect(await session.exited).toEqual({ exitCode: 4 });
    await reading;
    expect(existsSync(join(project, '.git/config.worktree'))).toBe(false);
    await access(kept);
  });
});
