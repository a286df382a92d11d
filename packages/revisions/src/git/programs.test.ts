/*
 * Checks that programs named by a repository, or lying in a project, don't run when Git is used
 * through the store or the port. The tests work on real repositories in temporary folders, where
 * `touch proof` is the command that must not run. Mostly they ask Git what a setting comes to, or
 * look at what Git did, instead of waiting for that command. The last test is about how much of a
 * program's complaints is kept.
 */
import { execFileSync } from 'node:child_process';
import { chmodSync, existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { createRepository, gitIn, temporaryFolder } from '../fixtures/git-folder.ts';
import { openProject, treeOf } from '../fixtures/revisions.ts';
import { runGitCommand } from './command.ts';
import { receivingWithoutPrograms } from './folder-remotes.ts';
import { openGitStore } from './store.ts';

// Git runs hooks that settings name from version 2.54 on. Every version tells what it would make of these settings.
test('hooks that settings name are off, wherever and whenever they are written', async () => {
  const { folder, git } = createRepository();
  const store = openGitStore({ repositoryPath: folder });
  // `place` goes before `config`, so that `-C` can ask from another folder. Undefined means that
  // nothing sets the value.
  const isOn = (name: string, ...place: readonly string[]) =>
    store.textIfAny([...place, 'config', '--type=bool', `hook.${name}.enabled`]);
  expect(await isOn('x')).toBeUndefined();
  git('config', 'hook.x.command', 'touch proof');
  // The repository itself says true here, so the false below shows that the store's word outweighs
  // it.
  git('config', 'hook.x.enabled', 'true');
  // The name holds a quote and an equals sign. Were `hook.it's=true.enabled=false` split at its
  // first equals sign, another setting would be switched off.
  git('config', "hook.it's=true.command", 'touch proof');
  expect(await isOn('x')).toBe('false');
  expect(await isOn("it's=true")).toBe('false');

  // Git skips an included file that doesn't exist. It is written only afterwards, with the same
  // store still open, so an answer remembered from before would miss hook y.
  git('config', 'include.path', '../more');
  expect(await isOn('y')).toBeUndefined();
  writeFileSync(join(folder, 'more'), '[hook "y"]\n\tcommand = touch proof\n');
  expect(await isOn('y')).toBe('false');

  git('commit', '--quiet', '--allow-empty', '--message=x');
  const linked = join(temporaryFolder(), 'linked');
  git('worktree', 'add', '--quiet', linked);
  // Without this extension, `--worktree` wouldn't write to settings that belong to the linked
  // folder alone.
  git('config', 'extensions.worktreeConfig', 'true');
  gitIn(linked)('config', '--worktree', 'hook.z.command', 'touch proof');
  expect(await isOn('z', '-C', linked)).toBe('false');
});

test('a backup in a folder has its hooks switched off at its own end', async () => {
  const { folder } = createRepository();
  const store = openGitStore({ repositoryPath: folder });
  const backup = join(temporaryFolder(), 'a b.git');
  mkdirSync(backup);
  const git = gitIn(backup);
  git('init', '--quiet', '--bare');
  // A shell reads the command at the other end, where a bare quote or `$HOME` would change the
  // name.
  git('config', "hook.it's=$HOME.command", 'touch proof');
  git('config', 'gc.recentObjectsHook', 'touch proof');
  // Git finds the repository without the ending too.
  const url = `file://${encodeURI(backup.slice(0, -'.git'.length))}`;
  const [option = ''] = await receivingWithoutPrograms(store, url);
  const command = option.slice('--receive-pack='.length);
  // Runs the very command that a push would start, but with `config` in place of the final
  // `receive-pack`, so Git tells what its settings come to. After `sh -c`, the first argument is
  // `$0`, which brings the name in without further quoting.
  const settingThere = (name: string) =>
    execFileSync('sh', ['-c', `${command.replace(/receive-pack$/, 'config "$0"')}`, name], {
      cwd: backup,
      encoding: 'utf8',
    }).trim();
  expect(settingThere("hook.it's=$HOME.enabled")).toBe('false');
  expect(settingThere('receive.autoGC')).toBe('false');
  expect(await receivingWithoutPrograms(store, 'https://example.org/a.git')).toEqual([]);
});

test('a program called like Git that lies in the project isn’t taken for it', async () => {
  const { folder } = createRepository();
  writeFileSync(join(folder, 'git'), '#!/bin/sh\ntouch proof\n');
  chmodSync(join(folder, 'git'), 0o755);
  // A dot and an empty entry both mean the current folder. `findProgram` passes over them, as
  // neither is an absolute path.
  vi.stubEnv('PATH', `.::${process.env['PATH']}`);
  const store = openGitStore({ repositoryPath: folder });
  expect(await store.text(['--version'])).toContain('git version');
  expect(existsSync(join(folder, 'proof'))).toBe(false);
});

test('the history is packed, unless a program of the repository would be asked about it', async () => {
  const { port, git, save } = openProject();
  await port.initStore();
  // More than one pack is now enough for Git to tidy up.
  git('config', 'gc.autoPackLimit', '1');
  // Keeps Git from tidying in the background, so the packs can be counted as soon as `tidyStore`
  // is done.
  git('config', 'gc.autoDetach', 'false');
  for (const text of ['1', '2']) {
    await save(treeOf({ a: text }));
    // Packs just the new objects, so the two rounds leave two packs.
    git('repack', '--quiet');
  }
  const packs = () => /^packs: (\d+)$/m.exec(git('count-objects', '-v'))?.[1];
  git('config', 'gc.recentObjectsHook', 'touch proof');
  await port.tidyStore();
  expect(packs()).toBe('2');
  git('config', '--unset', 'gc.recentObjectsHook');
  await port.tidyStore();
  expect(packs()).toBe('1');
});

test('of a program that complains without an end, the last words are kept', async () => {
  const folder = temporaryFolder();
  const program = join(folder, 'talks');
  // Twenty million zero bytes come before the last line. Less than a tenth may be kept, and it has
  // to be the end.
  const script = '#!/bin/sh\nhead -c 20000000 /dev/zero >&2\necho "fatal: enough" >&2\n';
  writeFileSync(program, script, { mode: 0o755 });
  const { stderr } = await runGitCommand({ gitExecutable: program, cwd: folder, args: [] });
  expect(stderr.toString().endsWith('fatal: enough\n')).toBe(true);
  expect(stderr.length).toBeLessThan(2_000_000);
});
