/*
 * Runs the helpers of the main process's environment against child processes, files and Git
 * repositories in temporary folders, while the machines, the blocker and the log of the keep-awake
 * test are plain functions. A folder goes away when the running test finishes, so it has to be
 * made inside a test; that is why the table of failing shells holds functions and not paths. The
 * scripts need /bin/sh, mkfifo and git, hence a Unix-like system.
 */
import { execFileSync } from 'node:child_process';
import {
  chmodSync,
  mkdirSync,
  mkdtempSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { eventually } from '@zorlen/core/testing';
import { expect, onTestFinished, test } from 'vitest';
import { desktopEnvironment, type DesktopEnvironmentOptions } from './desktop-environment.ts';
import { keepAwakeWhileStreaming } from './keep-awake.ts';
import { linkedMainWorktree, mainWorktreeCounterpart } from './linked-worktree.ts';
import { loginShellEnvironment } from './login-shell.ts';
import { presetsStamp } from './presets-stamp.ts';
import { readSmallFile } from './small-file.ts';

function createFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), 'qiv-environment-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  return folder;
}

/** A login shell whose start-up files consist of these lines. */
function shellWith(...startUp: string[]): string {
  const path = join(createFolder(), 'shell');
  // The shell is started with "-ilc" and a command, so "$2" is the command that prints the
  // environment. Lines before it play the start-up files, and an "exit" among them keeps it from
  // running.
  writeFileSync(path, ['#!/bin/sh', ...startUp, 'eval "$2"'].join('\n'));
  chmodSync(path, 0o755);
  return path;
}

/**
 * The value of COLOR has an equals sign of its own, which shows that a variable is split at the
 * first one. NODE_OPTIONS has a prefix that isn't taken over.
 */
const tools = 'export PATH="/tools/bin:/usr/bin:/bin" EDITOR=vi COLOR="a=b" NODE_OPTIONS=--bad';

test.for<[title: string, startUp: string[]]>([
  ['at once', []],
  ['after a megabyte of other text', ["head -c 1000000 /dev/zero | tr '\\0' x"]],
  ['beside a program that never ends', ['sleep 1000 &', 'trap "kill $!" EXIT']],
])('tools are found as in a terminal when the login shell answers %s', async ([, startUp]) => {
  const target: NodeJS.ProcessEnv = { PATH: '/usr/bin:/own', EDITOR: 'ed' };
  const imported = await loginShellEnvironment({
    target,
    shell: shellWith(...startUp, tools),
    shellTimeout: 60_000,
  });
  // Of the shell's three folders, /usr/bin was there before, so /tools/bin and /bin make two. The
  // number of applied variables isn't checked, because HOME and USER are handed to the shell where
  // this process has them, and would count as well.
  expect(imported).toMatchObject({ added: 2, fallback: false });
  expect(target).toMatchObject({
    PATH: '/tools/bin:/usr/bin:/bin:/own',
    EDITOR: 'ed',
    COLOR: 'a=b',
  });
  expect(target).not.toHaveProperty('NODE_OPTIONS');
  expect(target).not.toHaveProperty('SHLVL');
});

// These take different ways to the same fallback: the timeout kills the process group, a code
// other than 0 ends the wait, output without the marks is given up when the stream closes, and a
// missing program raises an error event.
test.for<[title: string, shell: () => string]>([
  ['hangs', () => shellWith('sleep 1000')],
  ['fails', () => shellWith('exit 1')],
  ['prints nothing of use', () => shellWith('echo hello', 'exit 0')],
  ['is not there', () => '/no/shell'],
])('a login shell that %s leaves well-known folders', async ([, shell]) => {
  const target = { PATH: '/usr/bin' };
  // Folders that don't exist are dropped, so /usr is the one that is added, in front of what was
  // there.
  const fallbackEntries = ['/usr', '/missing'];
  const options = { target, fallbackEntries, shell: shell(), shellTimeout: 1000 };
  expect(await loginShellEnvironment(options)).toMatchObject({
    added: 1,
    applied: 0,
    fallback: true,
  });
  expect(target).toEqual({ PATH: '/usr:/usr/bin' });
});

const production = { QIV_DESKTOP_CHANNEL: 'production' };
const analytics = {
  QIV_ANALYTICS_KEY: 'key',
  QIV_ANALYTICS_HOST: expect.stringMatching(/^https:/),
};

// A variable that is blank counts as not set, while one with a value wins over the build and the
// options. Names are compared in upper case, so a locked copy drops "qiv_chosen_folder" too. The
// "channel" in the build's record changes nothing, since just the known address names are read
// from it. Without a key, the host stays out as well.
test.for<[NodeJS.ProcessEnv, DesktopEnvironmentOptions, NodeJS.ProcessEnv]>([
  [{ EDITOR: 'vi' }, {}, { EDITOR: 'vi', ...production }],
  [{ QIV_DESKTOP_CHANNEL: ' ' }, { channel: 'staging' }, { QIV_DESKTOP_CHANNEL: 'staging' }],
  [{ QIV_DESKTOP_CHANNEL: 'own' }, {}, { QIV_DESKTOP_CHANNEL: 'own' }],
  [{ QIV_SHELL_DEBUG: '1' }, {}, { QIV_SHELL_DEBUG: '1', ...production }],
  [{ QIV_SHELL_DEBUG: '1', qiv_chosen_folder: '/' }, { locked: true }, production],
  [
    { QIV_API_ORIGIN: 'https://own.example', QIV_UPDATE_ORIGIN: ' ' },
    { build: { apiOrigin: 'https://a.example', updateOrigin: 'https://u.example', channel: 'x' } },
    {
      QIV_API_ORIGIN: 'https://own.example',
      QIV_UPDATE_ORIGIN: 'https://u.example',
      ...production,
    },
  ],
  [{ QIV_ANALYTICS_KEY: ' key ' }, { analyticsKey: 'other' }, { ...analytics, ...production }],
  [{ QIV_ANALYTICS_KEY: ' ' }, { analyticsKey: 'key' }, { ...analytics, ...production }],
  [{}, { analyticsKey: '' }, production],
])('%o with %o becomes %o', ([source, options, completed]) => {
  expect(desktopEnvironment(source, options)).toEqual(completed);
});

test('the computer stays awake while a machine works', async () => {
  const events: string[] = [];
  let answer = async (): Promise<unknown[]> => ['printer'];
  const stop = keepAwakeWhileStreaming({
    streamingMachines: () => answer(),
    blocker: {
      hold() {
        events.push('held');
        return () => events.push('released');
      },
    },
    log: { log: (level, event) => events.push(`${level} ${event}`) },
    intervalMilliseconds: 1,
  });
  // An attempt empties the list even when it fails. That loses nothing here, because a check holds
  // and logs in one go, without waiting in between.
  const seen = (...expected: string[]) =>
    eventually(() => expect(events.splice(0)).toEqual(expected));
  await seen('held', 'info keep-awake');
  // Fails once: the next answer is in place before the error is thrown, so the check after it
  // finds no machines.
  answer = async () => {
    answer = async () => [];
    throw new Error('The machine host is gone.');
  };
  // The error and the release come from two checks, and taking the events out at each attempt
  // could split them. So this waits for the last one first. Their order shows that a failed check
  // doesn't let the computer sleep.
  await eventually(() => expect(events).toContain('info keep-awake'));
  expect(events.splice(0)).toEqual(['error keep-awake-unknown', 'released', 'info keep-awake']);
  answer = async () => ['cutter'];
  await seen('held', 'info keep-awake');
  stop();
  expect(events).toEqual(['released']);
});

test('small files are read, and nothing else', () => {
  const folder = createFolder();
  const path = (name: string) => join(folder, name);
  writeFileSync(path('full'), 'a'.repeat(4096));
  writeFileSync(path('large'), 'a'.repeat(4097));
  symlinkSync(path('full'), path('link'));
  // Opening a pipe that has no writer would normally block, so this test would hang if the file
  // were opened without O_NONBLOCK.
  execFileSync('mkfifo', [path('pipe')]);
  expect(readSmallFile(path('full'))).toHaveLength(4096);
  for (const name of ['large', 'link', 'pipe', '.', 'missing']) {
    expect(readSmallFile(path(name)), name).toBeUndefined();
  }
});

test('a linked worktree leads to the main one', () => {
  const folder = createFolder();
  const [main, linked] = [join(folder, 'main'), join(folder, 'linked')];
  const git = (...args: string[]) =>
    execFileSync('git', ['-c', 'user.name=a', '-c', 'user.email=a@b', '-C', main, ...args]);
  mkdirSync(join(main, 'parts'), { recursive: true });
  git('init', '--quiet');
  git('commit', '--quiet', '--allow-empty', '-m', 'a');
  git('worktree', 'add', '--quiet', linked);
  // Git doesn't track empty folders, so the new worktree comes without this one.
  mkdirSync(join(linked, 'parts'));
  expect(mainWorktreeCounterpart(join(linked, 'parts'))).toBe(join(main, 'parts'));
  expect(mainWorktreeCounterpart(join(main, 'parts'))).toBeUndefined();

  const copy = join(folder, 'copy');
  mkdirSync(copy);
  // Points to the administration folder of "linked", whose own "gitdir" file leads back to
  // linked/.git and not to this copy. The link has to hold in both directions.
  writeFileSync(join(copy, '.git'), `gitdir: ${join(main, '.git/worktrees/linked')}\n`);
  expect(linkedMainWorktree(join(copy, '.git'))).toBeUndefined(); // Git knows nothing of it
});

test('a stamp changes with any preset', () => {
  const folder = createFolder();
  expect(presetsStamp(undefined)).toBe('');
  // Both top folders are counted even when they are missing, with a time of 0.
  expect(presetsStamp(join(folder, 'missing'))).toBe('2:0');
  mkdirSync(join(folder, 'user', 'own'), { recursive: true });
  const preset = join(folder, 'user', 'own', 'fine.json');
  writeFileSync(preset, '{}');
  // Lies far in the future, so that it is later than the times of the folders just made. The stamp
  // has it in milliseconds, and counts four paths: user, system, user/own and the preset.
  utimesSync(preset, 5_000_000_000, 5_000_000_000);
  expect(presetsStamp(folder)).toBe('4:5000000000000');
});
