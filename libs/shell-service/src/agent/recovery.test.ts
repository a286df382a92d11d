/*
 * Runs the finishing and retrying of commands against a mocked provider and a real temporary
 * folder. openExecution gives each test that folder, one held execution for /box, and a switch
 * that decides what recover answers next. The tests flip the switch between calls and check how
 * far the steps got: whether the files were let go of, whether the private folder is gone, and
 * whether the provider was told to release the execution.
 */
import { chmodSync, existsSync, mkdirSync, realpathSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { HeldExecution, RecoveredExecution } from '../contract.ts';
import { createSessionRoots } from '../session-roots.ts';
import {
  finishExecution,
  ShellRecovery,
  type HoldAnswer,
  type ProjectExecutions,
} from './recovery.ts';

/**
 * recover reads state.canStop at each call, so a test can turn a blocked command into a stopped
 * one while it keeps the same provider and folder.
 */
async function openExecution() {
  const sessionBase = realpathSync(mkdtempSync(join(tmpdir(), 'qiv-recovery-')));
  onTestFinished(() => rmSync(sessionBase, { recursive: true }));
  const { root: privateRoot } = await createSessionRoots(sessionBase);
  const row: HeldExecution = {
    executionId: 'e',
    privateRoot,
    resource: { key: 'box', root: '/box' },
  };
  const state = { canStop: true };
  const provider = {
    inventory: async () => [row],
    recover: vi.fn(async (): Promise<RecoveredExecution[]> => [
      state.canStop
        ? { ...row, status: 'stopped' }
        : { ...row, status: 'blocked', message: 'It runs on.' },
    ]),
    release: vi.fn(async () => undefined),
  };
  return { sessionBase, privateRoot, state, provider };
}

test('a command is given up only once nothing of it runs and nobody holds files for it', async () => {
  const { sessionBase, privateRoot, state, provider } = await openExecution();
  const release = vi.fn(async (): Promise<HoldAnswer> => ({ status: 'refused' }));
  const finish = () =>
    finishExecution(provider, { executionId: 'e', sessionBase, privateRoot, holds: { release } });
  state.canStop = false;
  expect(await finish()).toBe('retained');
  expect(existsSync(privateRoot)).toBe(true);
  expect(release).not.toHaveBeenCalled();
  // The private folder is removed before the holder is asked, so this refusal comes when the
  // folder is already gone. The next call must get past a missing folder to reach "released".
  state.canStop = true;
  expect(await finish()).toBe('retained');
  expect(provider.release).not.toHaveBeenCalled();
  release.mockResolvedValue({ status: 'applied' });
  expect(await finish()).toBe('released');
  expect(provider.release).toHaveBeenCalledWith('e');
});

test('a command that has left read-only folders is given up too', async () => {
  if (process.geteuid!() === 0) {
    process.seteuid!(65_534); // root may remove anything
    onTestFinished(() => process.seteuid!(0));
  }
  // The user is switched before this call, so the folder belongs to the user who has to remove it.
  const { sessionBase, privateRoot, provider } = await openExecution();
  const cache = join(privateRoot, 'home/cache');
  mkdirSync(join(cache, 'module'), { recursive: true });
  // Without write permission on cache, its entry module can't be deleted until the mode is
  // changed.
  chmodSync(cache, 0o500);
  const execution = { executionId: 'e', sessionBase, privateRoot };
  expect(await finishExecution(provider, execution)).toBe('released');
});

test('a command that could not be ended is tried again until its files are free', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  const patience = { timeout: 60_000 };
  const { sessionBase, state, provider } = await openExecution();
  const release = vi.fn(async (): Promise<HoldAnswer> => ({ status: 'applied' }));
  const project = { owns: () => true, held: async () => new Map([['e', release]]) };
  const recovery = new ShellRecovery({
    provider,
    sessionBase,
    projectExecutions: () => [project],
  });
  state.canStop = false;
  recovery.retain('e', '/box');
  vi.advanceTimersByTime(10_000);
  // Advancing the clock starts the retry, but its promises settle later. retain sets a new timer
  // only once the retry is over and the execution still blocks /box, so a waiting timer shows that
  // the next round can begin.
  await vi.waitUntil(() => vi.getTimerCount() > 0, patience);
  expect(release).not.toHaveBeenCalled();
  state.canStop = true;
  vi.advanceTimersByTime(10_000);
  await vi.waitUntil(() => provider.release.mock.calls.length > 0, patience);
  expect(release).toHaveBeenCalledOnce();
});

test('what an earlier process has left waits for its project', async () => {
  const { sessionBase, privateRoot, state, provider } = await openExecution();
  const projects: ProjectExecutions[] = [];
  const recovery = new ShellRecovery({
    provider,
    sessionBase,
    projectExecutions: () => projects,
  });
  state.canStop = false;
  await recovery.recovered();
  expect(await recovery.isBlocked('/box')).toBe(true);
  expect(await recovery.isBlocked('/lid')).toBe(false);
  state.canStop = true;
  // This call asks recover again, gets "stopped", and puts the execution among those that wait for
  // their project. It no longer blocks /box, but without an owner the provider isn't told to
  // release it.
  expect(await recovery.isBlocked('/box')).toBe(false);
  expect(provider.release).not.toHaveBeenCalled();
  // The map has no entry for the execution, so nobody is asked, and a missing answer doesn't count
  // as a refusal.
  projects.push({ owns: (root) => root === '/box', held: async () => new Map() });
  await recovery.reconcileOnce();
  expect(provider.release).toHaveBeenCalledWith('e');
  expect(existsSync(privateRoot)).toBe(false);
});
