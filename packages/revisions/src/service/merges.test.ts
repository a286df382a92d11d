/*
 * Checks merges, undone merges, conflicts and changes from a backup against real Git repositories.
 * A test opens a project, lets `commitOn` or a clone of the backup play another person or device,
 * and then compares the files, the published status and what Git itself reports. `openTwo` and
 * `connectBackup` supply the tests that need a second device. Much of the work goes on after a
 * request has been sent, so the tests poll the status before they take the next step.
 */
import { mkdirSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { eventually } from '@zorlen/core/testing';
import { expect, test, vi } from 'vitest';
import type { MergePreview } from '../channel/requests.ts';
import type { ConflictRead } from '../contract/history.ts';
import { gitIn, projectFolder, temporaryFolder } from '../fixtures/git-folder.ts';
import { openWorkedProject } from '../fixtures/worked-project.ts';

type Project = Awaited<ReturnType<typeof openWorkedProject>>;

/** The person commits on another branch in a terminal, which is faster than two switches. */
function commitOn({ git }: Project, branch: string, change: (folder: string) => void): void {
  const folder = join(temporaryFolder(), 'worktree');
  // Git refuses a second worktree for a branch that is checked out, so the project has to be on
  // another branch. Removing the worktree at the end frees the branch for a later switch.
  git('worktree', 'add', '--quiet', folder, branch);
  change(folder);
  const there = gitIn(folder);
  // Takes in deletions and renames as well as new text, which the changes passed by some tests
  // need.
  there('add', '--all');
  there('commit', '--quiet', '--message=By hand');
  git('worktree', 'remove', folder);
}

/**
 * Takes the folder last, so that the result can be handed to `commitOn` or be called within a
 * larger change.
 */
const writing = (path: string, text: string) => (folder: string) =>
  writeFileSync(join(folder, path), text);

/** Merges the branch, and gives what "Undo merge" needs. */
async function mergeOf(project: Project, branch: string) {
  // Has to be a merge that goes through: one that stops at a conflict has no revision to take back
  // yet.
  const { revisionId, before } = await project.verb('mergeBranch', branch);
  return { type: 'undoMerge', revisionId: String(revisionId), before: String(before) } as const;
}

test('what a merge brought comes back after "Undo merge"', async () => {
  const project = await openWorkedProject(undefined, { 'a.scad': '1\n2\n3\n', 'b.scad': '1\n' });
  const { write, read, git } = project;
  const preview = () =>
    project.ask({ type: 'previewMerge', branch: 'side' }) as Promise<MergePreview>;
  git('branch', 'side');
  commitOn(project, 'side', writing('a.scad', 'one\n2\n3\n'));
  await project.do(await mergeOf(project, 'side')); // "main" had nothing of its own
  expect(read('a.scad')).toBe('1\n2\n3\n');
  // The merge was taken back, so "side" has to count as unmerged again, with its first change
  // still to come.
  expect(await preview()).toMatchObject({ isContained: false, changes: [{ path: 'a.scad' }] });

  commitOn(project, 'side', writing('a.scad', 'one\n2\nthree\n'));
  // Not saved before the merge, and it has to outlast it.
  write('b.scad', 'mine\n');
  await mergeOf(project, 'side');
  expect([read('a.scad'), read('b.scad')]).toEqual(['one\n2\nthree\n', 'mine\n']);
  expect(await project.verb('mergeBranch', 'side')).toMatchObject({ code: 'MERGE_UP_TO_DATE' });
  expect(git('status', '--porcelain')).toBe('');
});

test('where both have changed the same since a merge was taken back, its changes are decided too', async () => {
  const project = await openWorkedProject(undefined, { 'a.scad': '1\n2\n3\n' });
  const { write, read, git, ask, revisions } = project;
  git('branch', 'side');
  commitOn(project, 'side', writing('a.scad', 'one\n2\nthree\n'));
  await project.do(await mergeOf(project, 'side'));
  write('a.scad', '1\n2\nmine\n');
  await ask({ type: 'mergeBranch', requestId: 'm', branch: 'side' });
  const conflict = () => revisions.status.conflicts[0];
  await expect.poll(() => conflict()?.resolution?.paths).toMatchObject([{ path: 'a.scad' }]);
  const { revisionId } = conflict()!;
  expect(await ask({ type: 'readConflict', revisionId })).toMatchObject({
    files: [{ base: '1\n2\n3\n', ours: '1\n2\nmine\n', theirs: 'one\n2\nthree\n' }],
  });
  await ask({ type: 'chooseSide', revisionId, path: 'a.scad', side: 'theirs' });
  // The choice is worked on after the request has returned, so finishing waits until the conflict
  // is ready and no longer busy.
  await expect.poll(() => conflict()?.resolution).toMatchObject({ ready: true, busy: false });
  await ask({ type: 'finishConflict', revisionId });
  await expect.poll(conflict).toBeUndefined();
  expect(read('a.scad')).toBe('one\n2\nthree\n');
});

test('where one side has deleted a file, the other one’s text can be read, and nothing deletes it unasked', async () => {
  const files = { 'notes.md': '1\n', parts: 'list\n', 'own.md': '1\n' };
  const project = await openWorkedProject(undefined, files);
  const { write, read, git, ask, revisions, folder } = project;
  git('branch', 'side');
  // Three cases in one merge: "notes.md" is deleted here and changed on "main", "own.md" the other
  // way round, and "parts" becomes a folder here while "main" goes on writing it as a file.
  commitOn(project, 'side', (there) => {
    for (const path of ['notes.md', 'parts']) rmSync(join(there, path));
    mkdirSync(join(there, 'parts'));
    writing('parts/foot.md', 'foot\n')(there);
    writing('own.md', '1\nside\n')(there);
  });
  write('notes.md', '1\nmain\n');
  write('parts', 'list\nmain\n');
  rmSync(join(folder, 'own.md'));
  await ask({ type: 'mergeBranch', requestId: 'm', branch: 'side' });
  const conflict = () => revisions.status.conflicts[0];
  await expect.poll(() => conflict()?.resolution?.paths).toHaveLength(3);
  const { revisionId } = conflict()!;
  const { files: found } = (await ask({ type: 'readConflict', revisionId })) as ConflictRead;
  const whole = { chooseOne: true };
  // `lacking` names the side that has no file at the path. `isFolder` is true for "parts" alone,
  // where a folder took its place.
  expect(found).toEqual([
    { ...whole, path: 'notes.md', ours: '1\nmain\n', lacking: { side: 'theirs', isFolder: false } },
    { ...whole, path: 'own.md', theirs: '1\nside\n', lacking: { side: 'ours', isFolder: false } },
    { ...whole, path: 'parts', ours: 'list\nmain\n', lacking: { side: 'theirs', isFolder: true } },
  ]);

  // An agent that decides finds all of them, too.
  await ask({ type: 'resolveWithAgent', revisionId });
  const branch = () => project.events.find(({ type }) => type === 'turnRequested')?.['branch'];
  await expect.poll(branch).toBeDefined();
  // What one side deleted has to be in the branch that the agent gets, or it could not see that
  // there is something to decide.
  expect(git('show', `${String(branch())}:own.md`)).toBe('1\nside');
  expect(git('show', `${String(branch())}:notes.md`)).toBe('1\nmain');

  // Choosing "theirs" means something else for each path: "notes.md" goes, "own.md" comes back,
  // and the file "parts" gives way to the folder.
  for (const [path, side] of [
    ['notes.md', 'theirs'],
    ['own.md', 'theirs'],
    ['parts', 'theirs'],
  ] as const) {
    await ask({ type: 'chooseSide', revisionId, path, side });
  }
  await expect.poll(() => conflict()?.resolution).toMatchObject({ ready: true, busy: false });
  await ask({ type: 'finishConflict', revisionId });
  await expect.poll(conflict).toBeUndefined();
  // Git lists what it tracks: "notes.md" is missing because its deletion was chosen, and "parts"
  // appears only through the file inside it.
  expect(git('ls-files', 'notes.md', 'own.md', 'parts')).toBe('own.md\nparts/foot.md');
  expect(read('own.md')).toBe('1\nside\n');
});

test('a merge after a return to an earlier point brings nothing back that the branch itself had', async () => {
  const project = await openWorkedProject(undefined, { 'b.scad': '1\n' });
  const { write, read, git } = project;
  const start = git('rev-parse', 'HEAD');
  write('b.scad', 'later\n');
  await project.save();
  // The branch starts after "later" was saved. It holds that text without having changed it
  // itself.
  git('branch', 'next');
  commitOn(project, 'next', writing('c.scad', 'new\n'));
  // Puts "b.scad" back to "1" on "main" as a change made after the two branches parted.
  await project.do({ type: 'restore', revisionId: start });
  await project.verb('mergeBranch', 'next');
  // Just "c.scad" is new on "next". Its "later" in "b.scad" is what both started from, so the
  // restored "1" stays.
  expect([read('b.scad'), read('c.scad')]).toEqual(['1\n', 'new\n']);
});

test('a file that one side renamed gets what the other one changed', async () => {
  // The long common text keeps a renamed file similar enough to be recognised, although a line of
  // it changes as well.
  const text = Array.from({ length: 20 }, (_, index) => `line ${index}\n`).join('');
  const files = { 'gear.scad': text, 'plate.scad': `${text}plate\n`, 'rod.scad': `${text}rod\n` };
  const project = await openWorkedProject(undefined, files);
  const { write, read, folder, git } = project;
  git('branch', 'side');
  commitOn(project, 'side', (there) => {
    // The first case: "side" renames the file and "main" adds a line to it under the old name, so
    // "wheel.scad" should get that line.
    renameSync(join(there, 'gear.scad'), join(there, 'wheel.scad'));
    writing('plate.scad', `${text}thick plate\n`)(there);
    writing('rod.scad', `${text}their rod\n`)(there);
  });
  write('gear.scad', `first\n${text}`);
  // The second case is the reverse: "main" renames and "side" changes the last line under the old
  // name.
  renameSync(join(folder, 'plate.scad'), join(folder, 'board.scad'));
  // The third case is a rename with an edit: "rod.scad" goes and a nearly equal "axle.scad" comes.
  // Both sides then have changed the same last line.
  rmSync(join(folder, 'rod.scad'));
  write('axle.scad', `${text}my rod\n`);
  await project.ask({ type: 'mergeBranch', requestId: 'm', branch: 'side' });
  const conflict = () => project.revisions.status.conflicts[0];
  // Only the third case needs a decision, and it is asked under the new name. The other two have
  // been merged without asking.
  await expect.poll(() => conflict()?.resolution?.paths).toMatchObject([{ path: 'axle.scad' }]);

  // As long as it waits, its branch keeps its name.
  const undecided = { message: expect.stringContaining('main wait for your decision') };
  const named = { type: 'renameBranch', requestId: 'r', branch: 'main', name: 'trunk' } as const;
  expect(await project.do(named)).toMatchObject(undecided);
  // The branch that is to be discarded should not be the current one, so that the refusal comes
  // from the waiting conflict.
  await project.verb('switch', 'side');
  expect(await project.verb('discardBranch', 'main')).toMatchObject(undecided);
  await project.verb('switch', 'main');

  const { revisionId } = conflict()!;
  await project.ask({ type: 'chooseSide', revisionId, path: 'axle.scad', side: 'theirs' });
  await expect.poll(() => conflict()?.resolution).toMatchObject({ ready: true, busy: false });
  await project.ask({ type: 'finishConflict', revisionId });
  await expect.poll(() => conflict()).toBeUndefined();
  // None of the old names is left, so a rename on one side was not undone by the change on the
  // other.
  expect(git('ls-files', '*.scad').split('\n')).toEqual(['axle.scad', 'board.scad', 'wheel.scad']);
  expect(read('wheel.scad')).toBe(`first\n${text}`);
  expect(read('board.scad')).toBe(`${text}thick plate\n`);
  expect(read('axle.scad')).toBe(`${text}their rod\n`);
  expect(git('status', '--porcelain')).toBe('');

  // A conflict about a branch that is nowhere any more is none.
  commitOn(project, 'side', writing('axle.scad', 'side\n'));
  write('axle.scad', 'main\n');
  await project.ask({ type: 'mergeBranch', requestId: 'm', branch: 'side' });
  await expect.poll(() => project.revisions.status.conflicts).toHaveLength(1);
  await project.verb('switch', 'side');
  // Git itself renames the branch, past the project. The event below makes the project look at its
  // conflicts again, and this one names a branch that is no longer there.
  git('branch', '--quiet', '--move', 'main', 'trunk');
  project.revisions.send({ type: 'conflictsChanged' });
  await expect.poll(() => project.revisions.status.conflicts).toEqual([]);
});

/** Two devices with one backup, and a branch "side" that the first one has begun. */
async function openTwo() {
  const backup = temporaryFolder();
  const open = async (...args: Parameters<typeof openWorkedProject>) => {
    const project = await openWorkedProject(...args);
    const event = { type: 'connect', kind: 'folder', url: backup } as const;
    project.revisions.send({ type: 'remote', event });
    // The first device has to be backed up before the copy is cloned, because the clone comes from
    // that backup.
    await eventually(() => expect(project.revisions.status.sync.state).toBe('backedUp'));
    return project;
  };
  const files = { 'a.scad': '1\n', 'b.scad': '1\n' };
  const one = await open(undefined, files);
  one.git('branch', 'side');
  commitOn(one, 'side', writing('a.scad', 'side\n'));
  const copy = projectFolder();
  // The second device starts as a clone, so both share their history and can merge each other's
  // changes.
  gitIn(backup)('clone', '--quiet', join(backup, 'project.git'), copy);
  const other = await open(copy);
  const devices = [one, other];
  /** Waits until both have the same, whoever has to merge for that. */
  const meet = (text: string) =>
    eventually(() => {
      const statuses = devices.map(({ revisions }) => revisions.status);
      expect(statuses.map(({ sync }) => sync.state)).toEqual(['backedUp', 'backedUp']);
      const [head, otherHead] = statuses.map(({ headRevisionId }) => headRevisionId);
      // `eventually` calls this again after a failure. While the heads differ, each round asks
      // both devices to sync and then fails below, so a merge made by one can reach the other in a
      // later round.
      if (head !== otherHead) {
        for (const { revisions } of devices) {
          revisions.send({ type: 'sync', event: { type: 'retry' } });
        }
      }
      expect(head).toBe(otherHead);
      // Equal heads alone don't show that the files on disk have followed, so these are read as
      // well.
      expect(devices.map(({ read }) => read('a.scad'))).toEqual([text, text]);
    });
  return { one, other, meet };
}

test('what one device merged and the other one took back, either can merge again', async () => {
  const { one, other, meet } = await openTwo();
  const undo = await mergeOf(one, 'side');
  await meet('side\n');
  // The ids come from the first device. They are known here because `meet` has waited until the
  // merge arrived.
  await other.do(undo);
  await meet('1\n');
  await other.verb('mergeBranch', 'side');
  await meet('side\n');
  // The first device neither took the merge back nor repeated it, yet its own view must include
  // both.
  expect(await one.verb('mergeBranch', 'side')).toMatchObject({ code: 'MERGE_UP_TO_DATE' });
});

test('what one device took back stays out when the other one went on with it, until it is merged again', async () => {
  const { one, other, meet } = await openTwo();
  const undo = await mergeOf(one, 'side');
  await meet('side\n');
  // From here the two go apart: one takes the merge back while the other saves on top of it.
  // Joining them has to keep the undo as well as the new text of "b.scad".
  await one.do(undo);
  other.write('b.scad', 'other\n');
  await other.save();
  await meet('1\n');
  expect(one.read('b.scad')).toBe('other\n');
  // Who merged nothing can take back their own last change.
  expect(await other.do({ type: 'undo' })).toMatchObject({ type: 'toast.undone' });
  expect(other.read('b.scad')).toBe('1\n');
  // The undo does not shut the branch out for good: a merge that is asked for brings "side" back
  // on both devices.
  await one.verb('mergeBranch', 'side');
  await meet('side\n');
});

test('a branch whose own folder can’t be put away is not switched to', async () => {
  const project = await openWorkedProject(undefined, { 'a.scad': '1\n' });
  const { revisions, events, write, read, git, ask } = project;
  git('branch', 'side');
  commitOn(project, 'side', writing('a.scad', 'side\n'));
  // The same line differs on both branches, so the merge in the other folder will stop halfway.
  write('a.scad', 'main\n');
  await project.save();
  revisions.send({ type: 'addCheckout', requestId: 'add', branch: 'side' });
  await expect.poll(() => events.some(({ type }) => type === 'checkoutAdded')).toBe(true);
  // The project chooses the folder of the added checkout, so its path is read from Git's own list.
  const root = git('worktree', 'list', '--porcelain').match(/^worktree (.*side.*)$/m)![1]!;
  // Git ends with an error at the conflict and leaves its merge under way, and that is what keeps
  // this folder from being put away.
  expect(() => gitIn(root)('merge', 'main')).toThrow();

  await ask({ type: 'switch', requestId: 's', branch: 'side' });
  await expect
    .poll(() => events.at(-1))
    .toMatchObject({
      type: 'switchRefused',
      reason: expect.stringMatching(/^side is open in .*side.* merge .* is under way/),
    });
  expect(revisions.status.line?.name).toBe('main');
  // After the refusal the folder still belongs to "main", so a save has to land there and not on
  // "side".
  write('a.scad', 'more\n');
  await project.save();
  expect([read('a.scad').trim(), git('show', 'main:a.scad')]).toEqual(['more', 'more']);

  // With the merge given up nothing holds the folder any more, and the same switch goes through.
  gitIn(root)('merge', '--abort');
  await project.verb('switch', 'side');
  expect(read('a.scad')).toBe('side\n');
});

/** Connects the project with a backup, and gives what changes a branch there as another device does. */
async function connectBackup({ revisions }: Project) {
  const url = temporaryFolder();
  revisions.send({ type: 'remote', event: { type: 'connect', kind: 'folder', url } });
  await eventually(() => expect(revisions.status.sync.state).toBe('backedUp'));
  return (branch: string, path: string, text: string) => {
    // A fresh clone for every change, so that the push builds on what the backup has at that
    // moment.
    const copy = join(temporaryFolder(), 'copy');
    gitIn(url)('clone', '--quiet', `--branch=${branch}`, join(url, 'project.git'), copy);
    writing(path, text)(copy);
    const there = gitIn(copy);
    // Forced, because a test also commits a path that the ignore rules leave out.
    there('add', '--force', path);
    there('commit', '--quiet', '--message=By hand');
    there('push', '--quiet');
    // The push does not go through the project, so it is told to sync at once.
    revisions.send({ type: 'sync', event: { type: 'retry' } });
  };
}

test('a branch that the person’s own Git has open in another folder stays as it is there', async () => {
  const warn = () => undefined; // the log hears of it too
  const project = await openWorkedProject(undefined, { 'a.scad': '1\n' }, { warn });
  const { revisions, git, read } = project;
  git('branch', 'side');
  const folder = join(temporaryFolder(), 'side');
  // Made by plain Git and not by the project, so the project must leave it alone and may just name
  // the folder in its refusals.
  git('worktree', 'add', '--quiet', folder, 'side');
  const reason = `side is open in ${folder}.`;
  const refusal = { type: 'toast.error', message: expect.stringContaining(reason) };
  expect(await project.verb('switch', 'side')).toMatchObject(refusal);
  expect(await project.verb('discardBranch', 'side')).toMatchObject(refusal);

  const changeElsewhere = await connectBackup(project);
  changeElsewhere('side', 'a.scad', 'other device\n');
  const error = `Changes of another device can’t be taken over. ${reason}`;
  // The change waits in the queue with its reason and isn't dropped, so that a later retry can
  // take it over.
  const sync = { state: 'queued', error: expect.stringContaining(error) };
  await eventually(() => expect(revisions.status.sync).toMatchObject(sync));
  expect([git('branch', '--show-current'), read('a.scad')]).toEqual(['main', '1\n']);
  // The branch line alone means that nothing differs. Had the branch been moved under the open
  // folder, its old files would be listed as changed.
  expect(gitIn(folder)('status', '--porcelain', '--branch')).toBe('## side');

  // Once the folder is gone, the change that was held back can come in by a plain retry.
  git('worktree', 'remove', folder);
  revisions.send({ type: 'sync', event: { type: 'retry' } });
  await eventually(() => expect(revisions.status.sync.state).toBe('backedUp'));
  expect(git('show', 'side:a.scad')).toBe('other device');
});

test('a file that the history leaves out is not replaced, and the person hears of it', async () => {
  const files = { '.gitignore': '*.log\n', 'run.log': 'mine\n' };
  const project = await openWorkedProject(undefined, files, { warn: () => undefined });
  const { revisions, read, folder } = project;
  const changeElsewhere = await connectBackup(project);
  // The other device records a file that is ignored here. Taking it over would overwrite a text
  // that the history has no copy of.
  changeElsewhere('main', 'run.log', 'other device\n');
  const error = 'can’t be taken over. run.log is left out of the history here';
  const sync = { state: 'queued', error: expect.stringContaining(error) };
  await eventually(() => expect(revisions.status.sync).toMatchObject(sync));
  expect(read('run.log')).toBe('mine\n');

  // With the file out of the way there is nothing to lose, and the same change is taken over.
  rmSync(join(folder, 'run.log'));
  revisions.send({ type: 'sync', event: { type: 'retry' } });
  await eventually(() => expect(revisions.status.sync.state).toBe('backedUp'));
  expect(read('run.log')).toBe('other device\n');
});

test('a restore holds what was restored, and nothing that was written right after', async () => {
  const project = await openWorkedProject(undefined, { 'a.scad': '1\n', 'b.scad': '1\n' });
  const { write, read, git } = project;
  const start = git('rev-parse', 'HEAD');
  write('a.scad', '2\n');
  // Not awaited, because the next write has to fall into the time between the restored files and
  // the end of the restore.
  const restored = project.do({ type: 'restore', revisionId: start });
  // Polled every millisecond to notice the restored text as early as possible.
  await expect.poll(() => read('a.scad'), { interval: 1 }).toBe('1\n');
  write('b.scad', 'mine\n');
  await restored;
  expect(project.titles()[0]).toBe('Restored V1');
  // The restored revision has the old "b.scad", although the disk held "mine" before the restore
  // had ended. The next save records that text as a change of its own.
  expect(git('show', 'HEAD:b.scad')).toBe('1');
  expect(project.revisions.status.restore.canUndoRestore).toBe(true);
  await project.save();
  expect(git('show', 'HEAD:b.scad')).toBe('mine');
  // A later save ends the offer to undo the restore.
  await expect.poll(() => project.revisions.status.restore.canUndoRestore).toBe(false);
});

test('where Git comes to a branch just as another device’s change does, no save takes that out', async () => {
  const project = await openWorkedProject(undefined, { 'a.scad': '1\n' });
  const { revisions, git, write, read } = project;
  const { port } = revisions;
  git('branch', 'side');
  const changeElsewhere = await connectBackup(project);
  // Taken before the spy is set, because the mock still has to move the branch for real.
  const { updateRef } = port;
  let saving: Promise<unknown> | undefined;
  vi.spyOn(port, 'updateRef').mockImplementation(async (update) => {
    // Steps in once, at the first update of "side". Later ones pass through, as `saving` is set by
    // then.
    if (update.name !== 'side' || saving) return updateRef(update);
    // Git comes to the branch just before it moves, so the folder has the old files while the
    // branch is about to point to a revision with "new.scad".
    git('switch', '--quiet', 'side');
    const outcome = await updateRef(update);
    write('b.scad', 'mine\n');
    // The save starts before the caller learns that the branch has moved. If it recorded the
    // folder as it is, the missing "new.scad" would become a deletion.
    saving = project.save();
    await Promise.race([saving, wait(1000)]); // one that doesn't wait for the change to be taken back is done by then
    return outcome;
  });

  changeElsewhere('side', 'new.scad', 'other device\n');
  // The change arrives in the background, so the test waits until the mock has started the save
  // and then for its end.
  await expect.poll(() => saving).toBeDefined();
  await saving;
  await eventually(() => expect(revisions.status.sync.state).toBe('backedUp'));
  expect([read('new.scad'), read('b.scad')]).toEqual(['other device\n', 'mine\n']);
  // Lists the commits on "side" that deleted a file. The check of the disk alone would miss a
  // deletion that was recorded and then made good.
  expect(git('log', '--diff-filter=D', '--format=%s', 'side')).toBe('');
});
