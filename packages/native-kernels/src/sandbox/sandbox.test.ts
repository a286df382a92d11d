/*
 * Runs short shell scripts in the real sandbox and checks what they can read, write and leave
 * behind, beside two tests that need no sandbox. The tests share one temporary folder with a
 * workspace and an artifacts folder, and one lease that is taken before them and given back after
 * them. Scripts that finish by themselves go through run, while workers that stay go through
 * spawnContained with a launch that pins the shell by its digest.
 */
import { createHash } from 'node:crypto';
import { mkdirSync, mkdtempSync, readFileSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { readProcessTable } from '@zorlen/contained-processes';
import { canRun, eventually } from '@zorlen/core/testing';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { NativeLaunch } from '../contract.ts';
import { runInNativeSandbox, spawnContained } from './contained.ts';
import { linuxChildrenTree } from './resident.ts';
import { acquireNativeSandbox, releaseNativeSandbox } from './runtime.ts';
import { verifyResources } from './verify-resources.ts';

const hasSandbox = canRun('bwrap', 'socat', 'rg');
/**
 * /bin/sh is a link on many systems. The launch needs the real file, since its folder serves as
 * the runtime root.
 */
const shell = realpathSync('/bin/sh');
let folder: string;
let workspace: string;
let artifacts: string;

beforeAll(() => {
  folder = realpathSync(mkdtempSync(join(tmpdir(), 'qiv-sandbox-')));
  [workspace, artifacts] = ['workspace', 'artifacts'].map((name) => join(folder, name)) as [
    string,
    string,
  ];
  mkdirSync(workspace);
  mkdirSync(artifacts);
  writeFileSync(join(workspace, 'model'), 'box');
  // It lies beside the two folders and in neither, so a script that can read it sees too much.
  writeFileSync(join(folder, 'diary'), 'private');
  acquireNativeSandbox(); // so that it isn't started for each test
});

afterAll(async () => {
  await releaseNativeSandbox();
  rmSync(folder, { recursive: true, force: true });
});

/**
 * The digest is in upper case on purpose: the check has to accept either case.
 */
function launchOf(script: string): NativeLaunch {
  return {
    executablePath: shell,
    executableSha256: createHash('sha256').update(readFileSync(shell)).digest('hex').toUpperCase(),
    executableName: 'Shell',
    arguments: ['-c', script],
    runtimePath: join(shell, '..'),
    resources: [],
    workspacePath: workspace,
    artifactPath: artifacts,
    commandId: 'Shell#1',
  };
}

/**
 * The word after the script becomes its $0. The apostrophe in it must survive the quoting on the
 * way through another shell.
 */
const run = (script: string, signal?: AbortSignal) =>
  runInNativeSandbox({
    executablePath: shell,
    arguments: ['-c', script, "it's"],
    readablePaths: [workspace],
    writablePath: artifacts,
    workingDirectory: workspace,
    commandId: 'test',
    ...(signal && { signal }),
  });

test.skipIf(!hasSandbox)('a program sees its own folders and no others', async () => {
  // The shell sets the four variables after -u by itself. Without them, the list must match
  // exactly, so one that leaks in from this process fails the test.
  const { exitCode, stdout, stderr } = await run(`
    echo "$0" "$(cat model)"; env -u PWD -u _ -u SHLVL -u OLDPWD | sort
    echo done > "$HOME/result"
    cat ../diary; echo changed > model; ln -s /etc "$HOME/link"; exit 3`);
  expect(exitCode).toBe(3);
  expect(stdout.trim().split('\n')).toEqual([
    "it's box",
    `HOME=${artifacts}`,
    'LANG=C.UTF-8',
    'LC_ALL=C.UTF-8',
    'PATH=/usr/bin:/bin',
    `TEMP=${artifacts}`,
    `TMP=${artifacts}`,
    `TMPDIR=${artifacts}`,
  ]);
  expect(stderr).toContain('diary: No such file');
  expect(stderr).toContain('Operation not permitted'); // the link
  // The script's attempt to overwrite the model has failed, as the workspace is only readable.
  expect(readFileSync(join(workspace, 'model'), 'utf8')).toBe('box');
  expect(readFileSync(join(artifacts, 'result'), 'utf8')).toBe('done\n');
});

test.skipIf(!hasSandbox)('a program changes no settings of the system, also as root', async () => {
  const setting = '/proc/sys/kernel/domainname';
  // The name is written back as it was, so even a success would alter nothing. "set" is printed
  // only when both the read and the write succeed.
  const { stdout } = await run(`name=$(cat ${setting}) && echo "$name" > ${setting} && echo set`);
  expect(stdout).toBe('');
});

test.skipIf(!hasSandbox)('a command that is called off ends with all that it started', async () => {
  const controller = new AbortController();
  // The process id begins the number of seconds, which makes the sleepers easy to tell apart: 4321
  // gives sleep 43211 and sleep 43212.
  const sleepers = async () =>
    (await readProcessTable()).filter(({ pid }) =>
      commandOf(pid).startsWith(`sleep ${process.pid}`),
    );
  // The first sleeper leaves the process group through setsid, and the second inherits that TERM
  // is ignored. Neither a signal to the group nor a polite one would end both.
  const running = run(
    `setsid sleep ${process.pid}1 & trap '' TERM; sleep ${process.pid}2`,
    controller.signal,
  );
  await eventually(async () => expect(await sleepers()).toHaveLength(2));
  controller.abort(new Error('enough'));
  await expect(running).rejects.toThrow('enough');
  await eventually(async () => expect(await sleepers()).toEqual([]));
});

/**
 * The kernel separates the arguments by NUL characters, which become spaces to compare with.
 */
function commandOf(pid: number): string {
  try {
    return readFileSync(`/proc/${pid}/cmdline`, 'utf8').replaceAll('\0', ' ');
  } catch {
    return '';
  }
}

test.skipIf(!hasSandbox)('a worker reads what it is sent until it is ended', async () => {
  const worker = await spawnContained(
    launchOf('while read line; do echo "$line $(cat model)"; done'),
  );
  let output = '';
  worker.stdout.on('data', (chunk) => (output += chunk));
  worker.stdin.write('a\nb\n');
  await eventually(() => expect(output).toBe('a box\nb box\n'));
  expect(await worker.sampleResident!()).toBeGreaterThan(100_000);
  await worker.terminate();
  await worker.ended;
  // With the worker gone there is nothing to measure, which has to differ from a size of 0.
  expect(await worker.sampleResident!()).toBeUndefined();
});

test.skipIf(!hasSandbox)('a worker that is ended as it starts leaves nothing behind', async () => {
  // The delays hit different moments of the start, from before the shell may run at all to when it
  // waits for input.
  for (const milliseconds of [0, 5, 20, 50, 100, 200]) {
    const worker = await spawnContained(launchOf('cat'));
    await wait(milliseconds);
    await worker.terminate();
    await worker.ended;
  }
  await eventually(async () => {
    const left = (await readProcessTable()).filter(({ pid }) => commandOf(pid).includes(folder));
    expect(left).toEqual([]);
  });
});

test('the files of a launch must be those that were pinned', async () => {
  const resource = join(folder, 'worker.py');
  writeFileSync(resource, 'one');
  const sha256 = createHash('sha256').update('one').digest('hex');
  // With the root of the file system as runtime root, no path is outside and only the digests
  // decide.
  const launch = { ...launchOf(''), runtimePath: '/' };
  const check = (path = resource, digest = sha256) =>
    verifyResources({ ...launch, resources: [{ path, sha256: digest, label: 'Worker' }] });
  await expect(check(resource, 'f'.repeat(64))).rejects.toThrow(
    'Worker failed its SHA-256 integrity check.',
  );
  // The digest is part of the key of the check, so the failure above isn't remembered against this
  // launch.
  await check();
  await expect(
    verifyResources({ ...launchOf(''), resources: [{ path: resource, sha256, label: 'Worker' }] }),
  ).rejects.toThrow('Worker is outside the native runtime root.');
  await expect(check(join(folder, 'missing'))).rejects.toThrow('ENOENT');
});

test('the tree of a process is followed to its bounds', async () => {
  const tree = (children: (pid: number) => number[]) =>
    linuxChildrenTree(1, async (pid) => children(pid));
  // 3 names 2 again, which is already in the tree and is neither listed nor followed twice.
  expect(await tree((pid) => (pid === 1 ? [2, 3] : pid === 3 ? [4, 2] : []))).toEqual([1, 2, 3, 4]);
  // Three children each make 1 + 3 + 9 = 13, and the next 27 would make 40, so it stops at 32.
  expect(await tree((pid) => [pid * 3, pid * 3 + 1, pid * 3 + 2])).toHaveLength(32);
  // A chain adds one process a level: the root and ten levels make 11.
  expect(await tree((pid) => [pid + 1])).toHaveLength(11);
  expect(await linuxChildrenTree(1, () => Promise.reject(new Error('gone')))).toBeUndefined();
});
