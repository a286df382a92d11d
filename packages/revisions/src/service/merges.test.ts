import { renameSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { eventually } from '@zorlen/core/testing';
import { expect, test } from 'vitest';
import type { MergePreview } from '../channel/requests.ts';
import { gitIn, projectFolder, temporaryFolder } from '../fixtures/git-folder.ts';
import { openWorkedProject } from '../fixtures/worked-project.ts';

type Project = Awaited<ReturnType<typeof openWorkedProject>>;

/** Saves files on a branch, and comes back to "main". */
async function saveOn(project: Project, branch: string, change: () => void): Promise<void> {
  await project.verb('switch', branch);
  change();
  await project.save();
  await project.verb('switch', 'main');
}

/** Merges the branch, and gives what "Undo merge" needs. */
async function mergeOf(project: Project, branch: string) {
  const { revisionId, before } = await project.verb('mergeBranch', branch);
  return { type: 'undoMerge', revisionId: String(revisionId), before: String(before) } as const;
}

test('what a merge brought comes back after "Undo merge", and nothing else that was taken out', async () => {
  const project = await openWorkedProject(undefined, { 'a.scad': '1\n2\n3\n', 'b.scad': '1\n' });
  const { write, read, git } = project;
  const preview = () =>
    project.ask({ type: 'previewMerge', branch: 'side' }) as Promise<MergePreview>;
  await project.verb('createBranch', 'side');
  await saveOn(project, 'side', () => write('a.scad', 'one\n2\n3\n'));
  await project.do(await mergeOf(project, 'side')); // "main" had nothing of its own
  expect(read('a.scad')).toBe('1\n2\n3\n');
  expect(await preview()).toMatchObject({ isContained: false, changes: [{ path: 'a.scad' }] });

  await saveOn(project, 'side', () => write('a.scad', 'one\n2\nthree\n'));
  write('b.scad', 'mine\n');
  const undo = await mergeOf(project, 'side');
  expect([read('a.scad'), read('b.scad')]).toEqual(['one\n2\nthree\n', 'mine\n']);
  expect(await project.verb('mergeBranch', 'side')).toMatchObject({ code: 'MERGE_UP_TO_DATE' });

  // Where both have changed the same since, the conflict is about the old changes too.
  await project.do(undo);
  write('a.scad', '1\n2\nmine\n');
  await project.ask({ type: 'mergeBranch', requestId: 'm', branch: 'side' });
  const conflict = () => project.revisions.status.conflicts[0];
  await expect.poll(() => conflict()?.resolution?.paths).toMatchObject([{ path: 'a.scad' }]);
  const { revisionId } = conflict()!;
  expect(await project.ask({ type: 'readConflict', revisionId })).toMatchObject({
    files: [{ base: '1\n2\n3\n', ours: '1\n2\nmine\n', theirs: 'one\n2\nthree\n' }],
  });
  await project.ask({ type: 'chooseSide', revisionId, path: 'a.scad', side: 'theirs' });
  await expect.poll(() => conflict()?.resolution).toMatchObject({ ready: true, busy: false });
  await project.ask({ type: 'finishConflict', revisionId });
  await expect.poll(() => conflict()).toBeUndefined();
  expect(read('a.scad')).toBe('one\n2\nthree\n');

  // A return to an earlier point takes out what "main" itself had saved. That stays out.
  const start = git('rev-list', '--max-parents=0', 'main');
  write('b.scad', 'later\n');
  await project.verb('createBranch', 'next');
  await saveOn(project, 'next', () => write('c.scad', 'new\n'));
  await project.do({ type: 'restore', revisionId: start });
  await project.verb('mergeBranch', 'next');
  expect([read('a.scad'), read('b.scad'), read('c.scad')]).toEqual(['1\n2\n3\n', '1\n', 'new\n']);
  expect(git('status', '--porcelain')).toBe('');
});

test('a file that one side renamed gets what the other one changed', async () => {
  const text = Array.from({ length: 20 }, (_, index) => `line ${index}\n`).join('');
  const files = { 'gear.scad': text, 'plate.scad': `${text}plate\n`, 'rod.scad': `${text}rod\n` };
  const project = await openWorkedProject(undefined, files);
  const { write, read, folder, git } = project;
  const rename = (from: string, to: string) => renameSync(join(folder, from), join(folder, to));
  await project.verb('createBranch', 'side');
  await saveOn(project, 'side', () => {
    rename('gear.scad', 'wheel.scad');
    write('plate.scad', `${text}thick plate\n`);
    write('rod.scad', `${text}their rod\n`);
  });
  write('gear.scad', `first\n${text}`);
  rename('plate.scad', 'board.scad');
  rmSync(join(folder, 'rod.scad'));
  write('axle.scad', `${text}my rod\n`);
  await project.ask({ type: 'mergeBranch', requestId: 'm', branch: 'side' });
  const conflict = () => project.revisions.status.conflicts[0];
  await expect.poll(() => conflict()?.resolution?.paths).toMatchObject([{ path: 'axle.scad' }]);

  // As long as it waits, its branch keeps its name.
  const undecided = { message: expect.stringContaining('main wait for your decision') };
  const named = { type: 'renameBranch', requestId: 'r', branch: 'main', name: 'trunk' } as const;
  expect(await project.do(named)).toMatchObject(undecided);
  await project.verb('switch', 'side');
  expect(await project.verb('discardBranch', 'main')).toMatchObject(undecided);
  await project.verb('switch', 'main');

  const { revisionId } = conflict()!;
  await project.ask({ type: 'chooseSide', revisionId, path: 'axle.scad', side: 'theirs' });
  await expect.poll(() => conflict()?.resolution).toMatchObject({ ready: true, busy: false });
  await project.ask({ type: 'finishConflict', revisionId });
  await expect.poll(() => conflict()).toBeUndefined();
  expect(git('ls-files', '*.scad').split('\n')).toEqual(['axle.scad', 'board.scad', 'wheel.scad']);
  expect(read('wheel.scad')).toBe(`first\n${text}`);
  expect(read('board.scad')).toBe(`${text}thick plate\n`);
  expect(read('axle.scad')).toBe(`${text}their rod\n`);
  expect(git('status', '--porcelain')).toBe('');

  // A conflict about a branch that is nowhere any more is none.
  await project.verb('switch', 'side');
  write('axle.scad', 'side\n');
  await project.verb('switch', 'main');
  write('axle.scad', 'main\n');
  await project.ask({ type: 'mergeBranch', requestId: 'm', branch: 'side' });
  await expect.poll(() => project.revisions.status.conflicts).toHaveLength(1);
  await project.verb('switch', 'side');
  git('branch', '--quiet', '--move', 'main', 'trunk');
  project.revisions.send({ type: 'conflictsChanged' });
  await expect.poll(() => project.revisions.status.conflicts).toEqual([]);
});

test('two devices merge and take back by turns, and nothing returns by itself', async () => {
  const backup = temporaryFolder();
  const open = async (...args: Parameters<typeof openWorkedProject>) => {
    const project = await openWorkedProject(...args);
    const event = { type: 'connect', kind: 'folder', url: backup } as const;
    project.revisions.send({ type: 'remote', event });
    await eventually(() => expect(project.revisions.status.sync.state).toBe('backedUp'));
    return project;
  };
  const one = await open(undefined, { 'a.scad': '1\n', 'b.scad': '1\n' });
  const copy = projectFolder();
  gitIn(backup)('clone', '--quiet', join(backup, 'project.git'), copy);
  const other = await open(copy);
  /** Waits until both have the same, whoever has to merge for that. */
  const meet = (text: string) =>
    eventually(async () => {
      const heads = [one, other].map(({ revisions }) => {
        const { sync, headRevisionId } = revisions.status;
        if (sync.state === 'backedUp') revisions.send({ type: 'sync', event: { type: 'retry' } });
        return headRevisionId;
      });
      expect(heads[0]).toBe(heads[1]);
      expect([one.read('a.scad'), other.read('a.scad')]).toEqual([text, text]);
    });

  await one.verb('createBranch', 'side');
  await saveOn(one, 'side', () => one.write('a.scad', 'side\n'));
  const first = await mergeOf(one, 'side');
  await meet('side\n');
  await other.do(first);
  await meet('1\n');
  const second = await mergeOf(other, 'side'); // which only the first one has begun
  await meet('side\n');

  // One of them takes it back while the other one goes on with it.
  await one.do(second);
  other.write('b.scad', 'other\n');
  await other.save();
  await meet('1\n');
  expect(one.read('b.scad')).toBe('other\n');
  await one.verb('mergeBranch', 'side');
  await meet('side\n');
  expect(await other.verb('mergeBranch', 'side')).toMatchObject({ code: 'MERGE_UP_TO_DATE' });
  // Whoever merged nothing can take back their own last change.
  expect(await other.do({ type: 'undo' })).toMatchObject({ type: 'toast.undone' });
  await meet('side\n');
  expect(one.read('b.scad')).toBe('1\n');
});

test('a branch whose own folder can’t be put away is not switched to', async () => {
  const project = await openWorkedProject(undefined, { 'a.scad': '1\n' });
  const { revisions, events, write, read, git, ask } = project;
  await project.verb('createBranch', 'side');
  await saveOn(project, 'side', () => write('a.scad', 'side\n'));
  write('a.scad', 'main\n');
  await project.save();
  revisions.send({ type: 'addCheckout', requestId: 'add', branch: 'side' });
  await expect.poll(() => events.some(({ type }) => type === 'checkoutAdded')).toBe(true);
  const root = git('worktree', 'list', '--porcelain').match(/^worktree (.*side.*)$/m)![1]!;
  expect(() => gitIn(root)('merge', 'main')).toThrow();

  await ask({ type: 'switch', requestId: 's', branch: 'side' });
  await expect
    .poll(() => events.at(-1))
    .toMatchObject({
      type: 'switchRefused',
      reason: expect.stringMatching(/^side is open in .*side.* merge .* is under way/),
    });
  expect(revisions.status.line?.name).toBe('main');
  write('a.scad', 'more\n');
  await project.save();
  expect([read('a.scad').trim(), git('show', 'main:a.scad')]).toEqual(['more', 'more']);

  gitIn(root)('merge', '--abort');
  await project.verb('switch', 'side');
  expect(read('a.scad')).toBe('side\n');
});

test('a restore holds what was restored, and nothing that was written right after', async () => {
  const project = await openWorkedProject(undefined, { 'a.scad': '1\n', 'b.scad': '1\n' });
  const { write, read, git } = project;
  const start = git('rev-parse', 'HEAD');
  write('a.scad', '2\n');
  const restored = project.do({ type: 'restore', revisionId: start });
  await expect.poll(() => read('a.scad'), { interval: 1 }).toBe('1\n');
  write('b.scad', 'mine\n');
  await restored;
  expect(project.titles()[0]).toBe('Restored V1');
  expect(git('show', 'HEAD:b.scad')).toBe('1');
  expect(project.revisions.status.restore.canUndoRestore).toBe(true);
  await project.save();
  expect(git('show', 'HEAD:b.scad')).toBe('mine');
  await expect.poll(() => project.revisions.status.restore.canUndoRestore).toBe(false);
});
