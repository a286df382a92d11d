/*
 * Tests how a shell sees run checkouts: which attempt a hold is booked under, which folders belong
 * to the project, and how views follow the underlying map. `openCheckouts` builds a shell over
 * fake executions that accept everything, so the refusals in the first test come from the shell or
 * the fake port.
 */
import { mkdir, mkdtemp, realpath, rm, symlink } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { RunCheckout } from '../parts.ts';
import { ProjectCheckouts } from './project-checkouts.ts';
import { createShellCheckouts, type TurnExecutions } from './shell-checkouts.ts';

const key = { chatId: 'chat', turnId: 'turn', runId: 'run', attempt: 1 };
const checkout: RunCheckout = { mode: 'candidate', cwd: '/run' };

function openCheckouts(folder = '/') {
  const executions = {
    hold: vi.fn(async () => ({ status: 'applied' }) as const),
    release: vi.fn(async () => ({ status: 'applied' }) as const),
    // One lease with an execution and one without the optional list, to cover both shapes in
    // `held`.
    leases: async () => [
      { ...key, executionIds: ['old'] },
      { ...key, runId: 'idle' },
    ],
    checkoutsDirectory: join(folder, 'runs'),
  } satisfies TurnExecutions;
  const checkouts = new Map([['run', checkout]]);
  // A path that the folder test makes a symlink, so that ownership has to be found through the
  // real path.
  const workspaceRoot = join(folder, 'linked');
  return { executions, checkouts, ...shellOf() };

  function shellOf() {
    const shell = createShellCheckouts({ workspaceRoot, checkouts, executions });
    return { shell: shell.checkouts, placement: shell.placement };
  }
}

test('holds the files of a run for the attempt that was admitted', async () => {
  const { executions, shell, placement } = openCheckouts();
  const run = shell.get('run')!.executions;
  const refused = { status: 'refused' };
  // No attempt has been admitted yet, so both calls are refused before they reach the fake
  // executions.
  expect(await run.hold('x')).toMatchObject(refused);
  expect(await run.release('x')).toMatchObject(refused);

  const port = placement({
    admit: async ({ key: { attempt } }) => ({ status: attempt < 3 ? 'applied' : 'refused' }),
  });
  await port.admit({ key });
  // `x` is held under attempt 1. Attempt 2 is then admitted and remembered, while attempt 3 is
  // refused and is not. The first release therefore still goes to attempt 1, and the second falls
  // back to attempt 2.
  await run.hold('x');
  await port.admit({ key: { ...key, attempt: 2 } });
  await port.admit({ key: { ...key, attempt: 3 } });
  await run.release('x');
  await run.release('x'); // forgotten, so that it is looked for under the latest attempt
  expect(executions.hold.mock.calls).toEqual([[{ key, executionId: 'x' }]]);
  expect(executions.release.mock.calls).toEqual([
    [{ key, executionId: 'x' }],
    [{ key: { ...key, attempt: 2 }, executionId: 'x' }],
  ]);

  // The `idle` lease names no executions and so adds no entry.
  const held = await shell.executions.held();
  expect([...held.keys()]).toEqual(['old']);
  await held.get('old')!();
  expect(executions.release).toHaveBeenLastCalledWith({ key, executionId: 'old' });
});

test('knows the folders of its project by their real paths', async () => {
  // The temporary folder may itself be reached through a link, so it is resolved first; `owns`
  // compares the given path with real paths.
  const folder = await realpath(await mkdtemp(join(tmpdir(), 'qiv-shell-')));
  onTestFinished(() => rm(folder, { recursive: true }));
  await mkdir(join(folder, 'project'));
  await symlink(join(folder, 'project'), join(folder, 'linked'));
  const { owns } = openCheckouts(folder).shell.executions;
  expect(owns(join(folder, 'project'))).toBe(true);
  expect(owns(join(folder, 'runs/a'))).toBe(false); // there is no such folder yet
  await mkdir(join(folder, 'runs/a'), { recursive: true });
  expect(owns(join(folder, 'runs/a'))).toBe(true);
  expect(owns(join(folder, 'runs'))).toBe(false);
  expect(owns(folder)).toBe(false);
});

test('shows checkouts as they are now, the first project before the others', () => {
  const { shell, checkouts } = openCheckouts();
  // Views are cached by checkout object: the same object gives the same view, and replacing the
  // object below gives a new one.
  expect(shell.get('run')).toBe(shell.get('run'));
  expect(shell.get('run')).toMatchObject(checkout);
  checkouts.set('run', { ...checkout, cwd: '/other' });
  expect(shell.get('run')).toMatchObject({ cwd: '/other' });

  const all = new ProjectCheckouts<RunCheckout>();
  all.projects.set('a', new Map([['run', checkout]]));
  all.projects.set('b', shell);
  checkouts.set('more', checkout);
  // `run` is in both projects and the first one wins, so the plain checkout comes back and not the
  // shell's view. It also counts once, which makes the size 2 with `more`.
  expect(all.get('run')).toBe(checkout);
  expect([all.size, all.has('more'), all.has('none')]).toEqual([2, true, false]);
  const seen: string[] = [];
  all.forEach((_, runId) => seen.push(runId));
  expect(seen.toSorted()).toEqual(['more', 'run']);
  expect([...all].toSorted()).toEqual([...all.entries()].toSorted());
});
