/*
 * Runs the Windows provider against a played helper, whose faults are chosen by name, with
 * commands written for a POSIX shell. The tests follow an execution from its launch through its
 * exit to recovery and release, and look at the custody directory and the journal to see what is
 * left behind. Others rewrite a stored record to act as a host that has gone, or call the waiting
 * functions directly with promises that never settle.
 */
import { existsSync } from 'node:fs';
import { readdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { eventually } from '@zorlen/core/testing';
import { describe, expect, test } from 'vitest';
import type { ShellLaunchOutcome } from '../contract.ts';
import { desktopShellProvider } from '../desktop-provider.ts';
import { resultOf, textOf } from '../fixtures/provider.ts';
import { createSessionRoots } from '../session-roots.ts';
import { awaitAnswer, awaitLaunched } from './channel.ts';
import { openPlayedProvider } from './fixtures/launch.ts';

/**
 * Narrows an outcome to its process. A refusal is thrown as JSON, so that a failing test shows the
 * reason the provider gave.
 */
function startedOf(outcome: ShellLaunchOutcome) {
  if (outcome.status !== 'started') throw new Error(JSON.stringify(outcome));
  return outcome.process;
}

describe('a command', () => {
  test('tells its outputs and exit code, and leaves nothing behind', async () => {
    const { launch, provider, directory } = await openPlayedProvider();
    const { executionId, outcome } = await launch('echo out; cat; echo err >&2; exit 7');
    const shell = startedOf(await outcome);
    // Recovery asked for while the shell runs must neither end it nor report it as stopped.
    expect(await provider.recover([executionId])).toMatchObject([
      { status: 'blocked', message: 'The sandboxed shell is still running.' },
    ]);
    // The command contains a plain cat, so this result also depends on its input coming to an end.
    expect(await resultOf(shell)).toEqual({ stdout: 'out\n', stderr: 'err\n', exitCode: 7 });
    // An exit alone does not remove the record: the execution stays in the inventory until it is
    // released, and only then is the directory empty.
    expect(await provider.inventory()).toMatchObject([{ executionId }]);
    expect(await provider.recover([executionId])).toMatchObject([{ status: 'stopped' }]);
    await provider.release(executionId);
    expect(await readdir(directory)).toEqual([]);
  });

  test('may send 16 MiB at once, and ends with a byte more', async () => {
    const large = await openPlayedProvider('large');
    const { stdout, exitCode } = await resultOf(
      startedOf(await (await large.launch('true')).outcome),
    );
    // 16 MiB are 16 * 1024 * 1024 = 16,777,216 bytes, the largest frame that is accepted. The
    // second helper goes one byte over, to 16,777,217.
    expect([stdout.length, exitCode]).toEqual([16_777_216, 0]);

    const tooLarge = await openPlayedProvider('too-large');
    const { executionId, outcome } = await tooLarge.launch('sleep 1000');
    const shell = startedOf(await outcome);
    // The breach shows as a rejected exit, not as an exit code, because the shell had already been
    // reported as started.
    await expect(shell.exited).rejects.toThrow('A 16777217-byte frame exceeds the frame limit.');
    expect(await tooLarge.provider.recover([executionId])).toMatchObject([{ status: 'stopped' }]);
  });

  test('ends when it is stopped, also when nobody has read what it wrote', async () => {
    const { launch } = await openPlayedProvider();
    const stop = new AbortController();
    const { outcome } = await launch('yes', { signal: stop.signal });
    // The outcome has resolved before the stop, so the abort reaches a running shell and shows in
    // its exit instead of rejecting the launch.
    const shell = startedOf(await outcome);
    stop.abort();
    expect(await shell.exited).toEqual({ signal: 'SIGKILL' });
  });

  test('whose helper does not end it is not told as ended', async () => {
    // The shell would run for 2 seconds, far beyond the 100 ms that the helper gets to end it.
    const { launch } = await openPlayedProvider('deaf', { terminationMilliseconds: 100 });
    const { outcome } = await launch('sleep 2');
    const shell = startedOf(await outcome);
    // The helper had to be killed, so nothing has confirmed the end of the shell; the promise
    // rejects rather than claiming it.
    await expect(shell.terminate()).rejects.toThrow(/the helper was ended by SIGKILL/);
  });

  test.each([
    ['crash-late', /^the helper ended with exit code 4 .* lost the shell$/],
    ['cleanup-failed', undefined],
  ])('whose helper has the fault "%s" has its grants undone by recovery', async (fault, error) => {
    const { launch, provider } = await openPlayedProvider(fault);
    const { executionId, outcome, journal, wasUndone } = await launch('exit 3');
    const { exited } = startedOf(await outcome);
    // With a failed clean-up the exit code is known and still told. Only the helper that crashes
    // late leaves the exit unknown.
    if (error) await expect(exited).rejects.toThrow(error);
    else expect(await exited).toEqual({ exitCode: 3 });
    // The journal outlives the helper in both cases, and recovery needs it to know what to undo.
    expect(existsSync(journal)).toBe(true);
    expect(await provider.recover([executionId])).toMatchObject([{ status: 'stopped' }]);
    expect([existsSync(journal), wasUndone()]).toEqual([false, true]);
  });
});

test('a terminal takes what is typed, and sizes that it can have', async () => {
  const { launch } = await openPlayedProvider();
  const stdio = { kind: 'terminal', size: { columns: 80, rows: 24 } } as const;
  const { outcome } = await launch('read line; echo "got $line"', { stdio });
  const shell = startedOf(await outcome);
  if (shell.kind !== 'terminal') throw new Error('This is no terminal.');
  // A size without rows is dropped: the output below begins with the size of 90 by 20 and shows no
  // trace of this one.
  shell.resize({ columns: 90, rows: 0 });
  shell.resize({ columns: 90, rows: 20 });
  shell.write(Buffer.from('dir\n'));
  expect(await textOf(shell.output)).toBe('size {"columns":90,"rows":20}\ngot dir\n');
  expect(await shell.exited).toEqual({ exitCode: 0 });
});

describe('a launch', () => {
  test.each([
    ['refuse', { message: 'the account is locked.', diagnostic: 'error 1909' }],
    ['refuse-start', { status: 'unsupported', requirement: 'terminal' }],
    [
      'crash',
      {
        message: "the helper ended with exit code 3 before the shell's exit was known.",
        diagnostic: 'no more memory',
      },
    ],
    ['malformed', { message: expect.stringMatching(/ready frame is malformed/) }],
    ['unknown', { message: 'The helper sent an unknown frame type 0x42.' }],
  ])('whose helper has the fault "%s" tells why', async (fault, expected) => {
    const { launch, provider } = await openPlayedProvider(fault);
    const { executionId, outcome, wasUndone } = await launch('echo never');
    // The expected fields are spread last, so the refused start replaces the status given here
    // with its own, "unsupported".
    expect(await outcome).toMatchObject({ status: 'sandbox-unavailable', ...expected });
    expect(await provider.recover([executionId])).toMatchObject([{ status: 'stopped' }]);
    // Even a launch that never ran its command may have been granted something, so recovery has to
    // undo it as well.
    expect(wasUndone()).toBe(true);
  });

  test('without a helper tells so', async () => {
    // Setting the option to undefined makes the provider fall back to its own spawner, which then
    // finds no program at the helper's path.
    const { launch } = await openPlayedProvider('', { spawnHelper: undefined! });
    expect(await (await launch('echo never')).outcome).toMatchObject({
      message: expect.stringMatching(/^the helper could not be started: .*ENOENT/),
    });
  });

  test('can be stopped while its helper gets ready', async () => {
    const { launch } = await openPlayedProvider('silent');
    const stop = new AbortController();
    const { outcome, journal } = await launch('echo never', { signal: stop.signal });
    // The journal shows that the helper is at work, so the abort falls into the wait for its
    // answer and not before the launch.
    await eventually(() => expect(existsSync(journal)).toBe(true));
    stop.abort(new Error('enough'));
    await expect(outcome).rejects.toThrow('enough');
  });

  test('does not wait for ever', async () => {
    // Neither the signal nor the promise ever settles anything, which leaves the limit of 1 ms as
    // the only way out of both waits.
    const { signal } = new AbortController();
    const { promise: never } = Promise.withResolvers<never>();
    expect(await awaitAnswer({ answer: never }, signal, 1)).toEqual({
      kind: 'failed',
      message: 'the sandbox helper did not get ready in time.',
    });
    expect(await awaitLaunched({ launched: never }, signal, 1)).toEqual({
      kind: 'failed',
      message: 'the sandbox helper did not start the shell in time.',
    });
  });
});

describe('an execution of an earlier host', () => {
  /** Leaves an execution whose host has ended without a word. */
  async function leaveOne(change: object = {}) {
    // Prepares a real execution, then rewrites its record as if a helper had been armed, and adds
    // a journal of something granted. The change is spread last, so a test can override any field,
    // also those of the armed phase.
    const opened = await openPlayedProvider();
    const { directory, provider } = opened;
    const sessions = join(directory, '../sessions');
    const { root: privateRoot } = await createSessionRoots(sessions);
    const { executionId } = await provider.prepare({ privateRoot });
    const path = join(directory, `${executionId}.json`);
    const record = JSON.parse(await readFile(path, 'utf8')) as object;
    const armed = { phase: 'armed', launcherPid: 4_000_001, runnerPid: 4_000_002 };
    await writeFile(path, JSON.stringify({ ...record, ...armed, ...change }));
    await writeFile(join(directory, `${executionId}.journal`), 'granted');
    return { ...opened, executionId, path };
  }

  test('is over once its helper is gone and has undone what it granted', async () => {
    const { openProvider, executionId } = await leaveOne();
    // Only the runner counts as alive here. One living process of the two is enough to block
    // recovery, and the message names it.
    const running = openProvider('', { processAlive: (pid) => pid === 4_000_002 });
    expect(await running.recover([executionId])).toMatchObject([
      {
        status: 'blocked',
        message: 'The sandbox helper of this execution is still running: 4000002.',
      },
    ]);
    // With the processes gone, a failed undo still blocks. The execution is kept, so that the next
    // provider can try again and succeed.
    expect(await openProvider('no-restore').recover([executionId])).toMatchObject([
      { status: 'blocked', message: expect.stringMatching(/could not undo.*access denied$/) },
    ]);
    const next = openProvider('');
    expect(await next.recover([executionId])).toMatchObject([{ status: 'stopped' }]);
    await next.release(executionId);
    expect(await next.inventory()).toEqual([]);
  });

  test('stays with a host that still runs', async () => {
    const token = crypto.randomUUID();
    // The record now names another owner, with a process that runs and a new token. Another
    // provider must leave it alone, and the one that prepared it finds that its own token no
    // longer matches.
    const { openProvider, provider, executionId } = await leaveOne({ owner: { pid: 1, token } });
    expect(await openProvider('').recover([executionId])).toMatchObject([
      { message: 'Another running Qiv process owns this shell execution.' },
    ]);
    expect(await provider.recover([executionId])).toMatchObject([
      { message: 'Shell custody ownership is no longer current.' },
    ]);
    await expect(provider.release(executionId)).rejects.toThrow('no longer current');
  });

  // Each change breaks one rule of a record: its identity fits its file, an armed phase has its
  // process ids, and the private root lies under the session folder. JSON drops the undefined
  // runner, so that field is missing altogether.
  test.each([
    [{ executionId: '2b0e4c1e-6f55-4c1c-9d0e-0d6c3b1f7a52' }, 'record identity is inconsistent'],
    [{ phase: 'armed', runnerPid: undefined }, 'phase and process identities are inconsistent'],
    [{ privateRoot: '/home' }, 'outside the configured session parent'],
  ])('is not believed with %j', async (change, message) => {
    const { openProvider, executionId } = await leaveOne(change);
    // A record that breaks a rule makes recovery reject as a whole, instead of telling a status
    // for that execution.
    await expect(openProvider('').recover([executionId])).rejects.toThrow(message);
  });
});

test('Windows has a shell only where the helper is installed', () => {
  const options = {
    platform: 'win32',
    dataFolder: '/data',
    appDataRoots: [],
    supervisor: '',
  } as const;
  const providerWith = (windowsHelper?: string) =>
    desktopShellProvider({ ...options, windowsHelper })?.name;
  // The path of the running Node program serves as a helper that exists; nothing is launched with
  // it here.
  expect([providerWith(), providerWith('/no/helper.exe'), providerWith(process.execPath)]).toEqual([
    undefined,
    undefined,
    'qiv-windows-restricted-token-1',
  ]);
});
