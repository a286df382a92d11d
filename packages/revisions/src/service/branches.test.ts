/*
 * Takes whole projects through restores, branches, merges and conflicts, and compares the answers
 * with what the folder and Git then hold. A test opens a project with its starting files, edits
 * them with `write`, and sends requests through `do`, `verb` or `ask`. Steps build on one another
 * within a test, since each leaves the branch, the history and the files that the next one starts
 * from. Status that follows later is polled.
 */
import { existsSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { serializeParameterRecord } from '@zorlen/parameters';
import { expect, test } from 'vitest';
import type { RevisionRow } from '../contract/history.ts';
import { gitIn } from '../fixtures/git-folder.ts';
import { openWorkedProject as openProject } from '../fixtures/worked-project.ts';

test('returns to an earlier point, and takes back the last change', async () => {
  const project = await openProject(undefined, { 'a.kcl': '1\n2\n3\n', 'qiv.identity.json': '{}' });
  const { write, read, save, git } = project;
  const start = git('rev-parse', 'HEAD');
  write('a.kcl', 'one\n2\n3\n');
  write('deep/new.kcl', 'new');
  await save();
  write('a.kcl', 'one\n2\nthree\n'); // not saved yet when the restore begins

  expect(await project.do({ type: 'restore', revisionId: start })).toMatchObject({
    type: 'toast.restored',
    revisionNumber: 1,
  });
  // The folder goes back to V1 in full: `a.kcl` has its old lines, and `deep/new.kcl`, which came
  // later, is gone from both the index and the disk.
  expect(read('a.kcl')).toBe('1\n2\n3\n');
  expect(git('ls-files')).not.toContain('deep');
  expect(() => read('deep/new.kcl')).toThrow('ENOENT');
  // Newest first. The title "a" is the edit that was unsaved when the restore began: it got a
  // revision of its own before the files were replaced, which is why the undo below can bring back
  // "three".
  expect(project.titles()).toEqual([
    'Restored V1',
    'a',
    'a, new',
    'Start with the files that were there',
  ]);
  expect(git('status', '--porcelain')).toBe('');

  await project.ask({ type: 'nameVersion', revisionId: start, name: 'First try' });
  // Rows come newest first, so the last of these four is the start.
  const [first] = ((await project.ask({ type: 'history', limit: 10 })) as RevisionRow[]).slice(-1);
  expect(first).toMatchObject({ versions: [{ number: 2, name: 'First try' }] });
  expect(await project.do({ type: 'undoRestore' })).toMatchObject({ mode: 'undoRestore' });
  expect(read('a.kcl')).toBe('one\n2\nthree\n');
  expect(read('deep/new.kcl')).toBe('new');
  expect(project.titles()[0]).toBe('Undid the restore');
  expect(await project.do({ type: 'undoRestore' })).toMatchObject({ code: 'UNDO_UNAVAILABLE' });

  // Undo passes over the restore and its undo, and takes back the change before them, "a": `three`
  // becomes `3` again. It does so with a new revision, which is the HEAD that `undoneBy` names.
  const undone = await project.do({ type: 'undo' });
  expect(undone).toMatchObject({ type: 'toast.undone', undoneBy: git('rev-parse', 'HEAD') });
  expect(read('a.kcl')).toBe('one\n2\n3\n');
  // The next undo goes one change further back, to "a, new". After that only the start is left,
  // and there is nothing before it to return to.
  expect(await project.do({ type: 'undo' })).toMatchObject({ type: 'toast.undone' });
  expect(read('a.kcl')).toBe('1\n2\n3\n');
  expect(await project.do({ type: 'undo' })).toMatchObject({ code: 'NOTHING_TO_UNDO' });
});

test('"Undo restore" keeps what was written since, or refuses where that has the same lines', async () => {
  const project = await openProject(undefined, { 'a.kcl': '1\n2\n3\n' });
  const { write, read, save, git } = project;
  const start = git('rev-parse', 'HEAD');
  write('a.kcl', 'one\n2\n3\n');
  await save();
  const returned = { type: 'toast.restored', mode: 'restore' };
  expect(await project.do({ type: 'restore', revisionId: start })).toMatchObject(returned);
  // The added line doesn't touch the first one, so both changes fit together: the undo brings back
  // `one`, and `four` stays.
  write('a.kcl', '1\n2\n3\nfour\n');
  expect(await project.do({ type: 'undoRestore' })).toMatchObject({ mode: 'undoRestore' });
  expect(read('a.kcl')).toBe('one\n2\n3\nfour\n');

  expect(await project.do({ type: 'restore', revisionId: start })).toMatchObject(returned);
  // Now the person's `first` and the undo's `one` want the same line. The undo is refused as a
  // whole, and the file keeps what the person wrote.
  write('a.kcl', 'first\n2\n3\n');
  expect(await project.do({ type: 'undoRestore' })).toMatchObject({ code: 'UNDO_CONFLICT' });
  expect(read('a.kcl')).toBe('first\n2\n3\n');
});

test('creates, switches, merges, renames and discards branches', async () => {
  // Gives the text of a parameter file with a single group and the given width.
  const record = (width: number) =>
    Buffer.from(
      serializeParameterRecord({ activeGroup: 'a', groups: { a: { values: { width } } } }),
    ).toString();
  const project = await openProject(undefined, { 'a.kcl': '1\n2\n3\n', 'old.kcl': 'old' });
  const { write, read, save, git } = project;
  write('a.kcl', '1\n2\nthree\n');
  expect(await project.verb('createBranch', 'wide')).toMatchObject({ operation: 'create' });
  // The edit was not saved when the branch was asked for, yet it is in the branch.
  expect(git('show', 'wide:a.kcl')).toContain('three');
  // Git can't keep `wide` and `wide/er` side by side, because the first name would have to be a
  // branch and a folder of branches at once.
  expect(await project.verb('createBranch', 'wide/er')).toMatchObject({
    code: 'CHECKOUT_CONFLICT',
  });

  write('notes.md', 'unsaved'); // goes into the branch that is left
  expect(await project.verb('switch', 'wide')).toMatchObject({ from: 'main', saved: true });
  expect(git('branch', '--show-current')).toBe('wide');
  expect(() => read('notes.md')).toThrow('ENOENT');
  expect(git('status', '--porcelain')).toBe('');
  write('a.kcl', 'one\n2\nthree\n');
  // A file gives way to a folder of the same name. The switch back to `main` has to turn that
  // around, and the merge has to do it once more.
  rmSync(join(project.folder, 'old.kcl'));
  write('old.kcl/is-a-folder', '');
  write('.qiv/parameters/a.kcl.json', record(5));
  expect(await save()).toMatchObject({ status: 'saved' });

  expect(await project.verb('switch', 'main')).toMatchObject({ from: 'wide' });
  expect([read('notes.md'), read('old.kcl')]).toEqual(['unsaved', 'old']);
  // The tip of `main` before the merge. `undoMerge` needs it later to know where to return to.
  const before = git('rev-parse', 'HEAD');
  const merged = await project.verb('mergeBranch', 'wide');
  expect(merged).toMatchObject({ operation: 'merge', before });
  expect(read('a.kcl')).toBe('one\n2\nthree\n');
  expect(read('old.kcl/is-a-folder')).toBe('');
  expect(git('status', '--porcelain')).toBe('');
  expect(await project.verb('mergeBranch', 'wide')).toMatchObject({ code: 'MERGE_UP_TO_DATE' });
  // A plain undo stops at a merge. Taking that back is a request of its own, which names the merge
  // revision and the tip before it.
  expect(await project.do({ type: 'undo' })).toMatchObject({ code: 'UNDO_PAST_MERGE' });
  const revisionId = String(merged['revisionId']);
  await project.do({ type: 'undoMerge', revisionId, before });
  // `three` stays, since `main` had it before the merge; only `one` came from `wide`.
  expect(read('a.kcl')).toBe('1\n2\nthree\n');

  const rename = { type: 'renameBranch', requestId: 'r', branch: 'main', name: 'trunk' } as const;
  expect(await project.do(rename)).toMatchObject({ branch: 'trunk' });
  await expect.poll(() => project.revisions.status.line?.name).toBe('trunk');
  // The open branch can't be discarded, but `wide` can, though its work is no longer merged into
  // `trunk`.
  expect(await project.verb('discardBranch', 'trunk')).toMatchObject({ type: 'toast.error' });
  await project.verb('discardBranch', 'wide');
  expect(git('branch', '--format=%(refname:short)')).toBe('trunk');
  expect(await save()).toEqual({ status: 'nothingToSave' });
});

test('who has left all branches with Git goes on with a new one, and keeps the edits', async () => {
  const project = await openProject(undefined, { 'a.kcl': '1' });
  const { write, save, git, revisions } = project;
  const start = git('rev-parse', 'HEAD');
  write('a.kcl', '2');
  await save();
  // HEAD now points at a commit and at no branch, so a save has nowhere to go and waits.
  git('checkout', '--quiet', '--detach', start);
  write('a.kcl', 'edited there');
  expect(await save()).toEqual({ status: 'waiting' });
  await expect.poll(() => revisions.status.line).toBeUndefined();

  expect(await project.verb('createBranch', 'main')).toMatchObject({ code: 'CHECKOUT_CONFLICT' });
  expect(await project.verb('createBranch', 'main-2')).toMatchObject({ isOpen: true });
  // The parent of the newest commit that changed `a.kcl`. It must be `start`, where the person was
  // when editing, and not the later tip of `main`, whose text `2` stays as it is.
  const saved = () => git('log', '--format=%P', '--max-count=1', 'main-2', '--', 'a.kcl');
  await expect.poll(saved).toBe(start);
  expect(git('branch', '--show-current')).toBe('main-2');
  expect([git('show', 'main-2:a.kcl'), git('show', 'main:a.kcl')]).toEqual(['edited there', '2']);
  await expect.poll(() => revisions.status.waiting).toBeUndefined();
  expect(revisions.status.line).toEqual({ kind: 'branch', name: 'main-2' });
});

test('a conflict waits until each of its files is decided, and then is in the history', async () => {
  const project = await openProject(undefined, { 'a.kcl': '1\n', 'b.kcl': '1\n', 'c.kcl': '1\n' });
  const { write, read, save, git, revisions } = project;
  await project.verb('createBranch', 'side');
  await project.verb('switch', 'side');
  for (const name of ['a', 'b', 'c']) write(`${name}.kcl`, 'side\n');
  await save();
  await project.verb('switch', 'main');
  // `c.kcl` changes on `side` alone, so it merges without a question, and just `a.kcl` and `b.kcl`
  // become conflicts.
  for (const name of ['a', 'b']) write(`${name}.kcl`, 'main\n');
  await project.ask({ type: 'mergeBranch', requestId: 'm', branch: 'side' });
  const resolution = () => revisions.status.conflicts[0]?.resolution;
  await expect.poll(resolution).toMatchObject({ labels: ['main', 'side'], ready: false });
  expect(revisions.status.branchVerb.conflicts).toEqual(['a.kcl', 'b.kcl']);
  expect(read('a.kcl')).toBe('main\n'); // no file was touched

  const { revisionId } = revisions.status.conflicts[0]!;
  expect(await project.ask({ type: 'readConflict', revisionId })).toMatchObject({
    files: [{ path: 'a.kcl', base: '1\n', ours: 'main\n', theirs: 'side\n' }, { path: 'b.kcl' }],
  });
  // Finishing too early changes nothing but the reason, which tells the person what is still to be
  // decided.
  await project.ask({ type: 'finishConflict', revisionId });
  expect(resolution()?.reason).toBe('Choose a version of each file first.');
  await project.ask({ type: 'chooseSide', revisionId, path: 'a.kcl', side: 'theirs' });
  const content = 'both\n';
  // The side `editor` brings its own text in `content`, instead of taking one of the two versions.
  await project.ask({ type: 'chooseSide', revisionId, path: 'b.kcl', side: 'editor', content });
  await expect.poll(resolution).toMatchObject({ ready: true, busy: false });
  // The person may be on another branch by then.
  await project.verb('switch', 'side');
  await project.ask({ type: 'finishConflict', revisionId });
  await expect.poll(() => revisions.status.conflicts).toEqual([]);
  // One result for each way to settle a file: `a.kcl` took their side, `b.kcl` the text from the
  // editor, and `c.kcl` merged by itself. The `git` helper drops the last line break.
  expect(['a', 'b', 'c'].map((name) => git('show', `main:${name}.kcl`))).toEqual([
    'side',
    'both',
    'side',
  ]);
  // The merge went into `main` while `side` was open, so the files in the folder must not move.
  expect(read('b.kcl')).toBe('side\n');
  expect(git('status', '--porcelain')).toBe('');
  // No branch is left with work that `main` lacks, so `side` counts as merged in Git's eyes as
  // well.
  expect(git('branch', '--no-merged', 'main')).toBe('');
  git('fsck', '--strict');
});

test('an agent decides a conflict on a branch of its own, and merging that settles it', async () => {
  const project = await openProject(undefined, { 'a.kcl': '1\n', 'b.kcl': '1\n' });
  const { write, read, save, revisions } = project;
  await project.verb('createBranch', 'side');
  await project.verb('switch', 'side');
  for (const name of ['a', 'b']) write(`${name}.kcl`, 'side\n');
  await save();
  await project.verb('switch', 'main');
  write('a.kcl', 'main\n');
  await project.ask({ type: 'mergeBranch', requestId: 'm', branch: 'side' });
  await expect.poll(() => revisions.status.conflicts).toHaveLength(1);
  const { revisionId } = revisions.status.conflicts[0]!;
  await project.ask({ type: 'resolveWithAgent', revisionId });
  const task = () => project.events.find(({ type }) => type === 'turnRequested');
  await expect.poll(task).toMatchObject({ paths: ['a.kcl'] });
  const branch = String(task()!['branch']);
  // The agent's task names the same checkout that the branch itself leads to.
  expect(await revisions.checkoutIdOf(branch)).toBe(task()!['checkoutId']);

  await project.verb('switch', branch);
  // The agent's branch holds the conflict as text between Git's markers of seven characters. The
  // lines allowed in the middle leave room for a section with the common base.
  expect(read('a.kcl')).toMatch(/^<{7} main\nmain\n(?:.*\n)*={7}\nside\n>{7} side\n$/);
  write('a.kcl', 'both\n');
  await save();
  await project.verb('switch', 'main');
  // Merging the agent's branch also brings `b.kcl` from `side`, which had no conflict, and the
  // open conflict goes away without `finishConflict`.
  await project.verb('mergeBranch', branch);
  await expect.poll(() => revisions.status.conflicts).toEqual([]);
  expect([read('a.kcl'), read('b.kcl')]).toEqual(['both\n', 'side\n']);
});

test('keeps the texts of two editors as a conflict', async () => {
  const project = await openProject(undefined, { 'a.kcl': 'base' });
  const edit = { type: 'recordEditorConflict', path: 'a.kcl', base: 'base', mine: 'mine' } as const;
  // The file still has the text that the editor started from, so nobody else has changed it and
  // there is no conflict to keep.
  expect(await project.ask(edit)).toEqual({ status: 'unchanged' });
  project.write('a.kcl', 'other');
  await project.save();
  expect(await project.ask(edit)).toMatchObject({ status: 'recorded', into: 'main' });
  await expect.poll(() => project.revisions.status.conflicts).toHaveLength(1);
  const { revisionId } = project.revisions.status.conflicts[0]!;
  // `ours` is the text of the editor that asks, and `theirs` is what was saved in the meantime.
  expect(await project.ask({ type: 'readConflict', revisionId })).toMatchObject({
    files: [{ base: 'base', ours: 'mine', theirs: 'other' }],
  });
});

test('who edits a file that a switch had replaced before it was interrupted is asked where both changed it', async () => {
  const files = { 'a.kcl': '1\n2\nmine\n', 'b.kcl': 'main\n' };
  const project = await openProject(undefined, files);
  const { write, read, git, revisions } = project;
  await project.verb('createBranch', 'side');
  await project.verb('switch', 'side');
  write('a.kcl', '1\n2\n');
  write('b.kcl', 'side\nfoot\n');
  await project.save();
  const target = git('rev-parse', 'side');
  await project.verb('switch', 'main');
  const head = git('rev-parse', 'main');

  // As a process leaves it that ends in the middle of a switch to "side".
  const replacing = { branch: 'main', head, before: head, target };
  write('.git/qiv/replacing/live.json', JSON.stringify(replacing));
  write('a.kcl', 'edit\n1\n2\n');
  write('b.kcl', 'edited\nfoot\n');
  await project.save();
  // Both files are compared with `side` as their base. In `a.kcl` the edit adds a first line and
  // `main` has a third, so all four lines come together. In `b.kcl` both differ from `side` in the
  // same place, so the folder gets the text of `main` and the edit is kept in a conflict.
  expect([read('a.kcl'), read('b.kcl')]).toEqual(['edit\n1\n2\nmine\n', 'main\n']);
  const conflict = () => revisions.status.conflicts[0];
  await expect.poll(() => conflict()?.resolution?.paths).toMatchObject([{ path: 'b.kcl' }]);
  const { revisionId } = conflict()!;
  expect(await project.ask({ type: 'readConflict', revisionId })).toMatchObject({
    files: [{ base: 'side\nfoot\n', ours: 'edited\nfoot\n', theirs: 'main\n' }],
  });
  await project.ask({ type: 'chooseSide', revisionId, path: 'b.kcl', side: 'ours' });
  await expect.poll(() => conflict()?.resolution).toMatchObject({ ready: true, busy: false });
  await project.ask({ type: 'finishConflict', revisionId });
  await expect.poll(conflict).toBeUndefined();
  expect([read('a.kcl'), read('b.kcl')]).toEqual(['edit\n1\n2\nmine\n', 'edited\nfoot\n']);
  // `side` stays unmerged: settling the edit must not bring the history of the interrupted
  // switch's target into `main`.
  expect(git('branch', '--no-merged', 'main', '--format=%(refname:short)')).toBe('side');
});

test('no text of an editor that saves during a switch is lost', async () => {
  const project = await openProject(undefined, { 'a.kcl': 'main' });
  const { write, read, git } = project;
  await project.verb('createBranch', 'side');
  await project.verb('switch', 'side');
  write('a.kcl', 'side');
  await project.save();
  const switched = project.verb('switch', 'main');
  const texts: string[] = [];
  // Writes a new text about every 20 milliseconds until the switch is done, so that some writes
  // can fall into the middle of it. The texts are numbered, which shows which one was last.
  for (let isOver = false; !isOver;) {
    texts.push(`edit ${texts.length}`);
    write('a.kcl', texts.at(-1)!);
    isOver = await Promise.race([switched.then(() => true), new Promise<false>(soon)]);
  }
  await project.save();
  // Looks through the changes on all branches, as a text may be saved on the branch that is left
  // or on the one that is entered.
  const saved = git('log', '--branches', '--format=', '-p', '--', 'a.kcl');
  expect(read('a.kcl')).toBe(texts.at(-1));
  expect(saved).toContain(texts.at(-1));
});

/**
 * Resolves with false after 20 milliseconds, so it loses the race once the switch is over. The
 * test body runs after the file has loaded, so it can use this constant from above.
 */
const soon = (resolve: (isOver: false) => void) => setTimeout(resolve, 20, false);

test('what looks like a repository comes back where Qiv itself has put it away', async () => {
  // Enough for a folder to look like a bare repository. Git stores no empty folders, so the
  // `.keep` files hold `objects` and `refs` in place.
  const bare = {
    HEAD: 'ref: refs/heads/main',
    config: '[core]',
    'objects/.keep': '',
    'refs/.keep': '',
  };
  const project = await openProject(undefined, { 'a.kcl': '1' });
  const { write, save, git, revisions } = project;
  const start = git('rev-parse', 'HEAD');
  // `older` branches off before these files exist, so switching to it has to take them out of the
  // folder.
  await project.verb('createBranch', 'older');
  for (const [name, text] of Object.entries(bare)) write(`fixtures/empty.git/${name}`, text);
  await save();
  const saved = git('rev-parse', 'HEAD');
  const isThere = () => existsSync(join(project.folder, 'fixtures/empty.git/HEAD'));

  expect(await project.do({ type: 'restore', revisionId: start })).toMatchObject({
    type: 'toast.restored',
  });
  expect(isThere()).toBe(false);
  expect(await project.do({ type: 'undoRestore' })).toMatchObject({ mode: 'undoRestore' });
  expect(isThere()).toBe(true);
  await project.verb('switch', 'older');
  expect(isThere()).toBe(false);
  const { root } = await revisions.openRevision(saved); // as an agent's folder is filled
  expect(existsSync(join(root, 'fixtures/empty.git/HEAD'))).toBe(true);

  // Another one stays refused, also at its place.
  git('worktree', 'add', '--quiet', '-b', 'theirs', '../theirs', 'main');
  const theirs = gitIn(join(project.folder, '../theirs'));
  // The same path with another `config`, committed with plain Git: this content was never put away
  // by the project itself.
  writeFileSync(join(project.folder, '../theirs/fixtures/empty.git/config'), '[core]\nfsmonitor=x');
  theirs('commit', '--quiet', '--all', '--message=Change it');
  // Git doesn't open a branch that another worktree still has open, so the worktree goes before
  // the switch is tried.
  git('worktree', 'remove', '../theirs');
  const refused = { message: expect.stringContaining('empty.git would be a repository') };
  expect(await project.verb('switch', 'theirs')).toMatchObject(refused);
  // The refused switch has left the project usable, and the files that `main` holds come back at
  // the very same path.
  expect(await project.verb('switch', 'main')).toMatchObject({ type: 'toast.branch' });
  expect(isThere()).toBe(true);
});

test('a branch can be shown and deleted though a killed process has left half a folder for it', async () => {
  const project = await openProject(undefined, { 'a.kcl': '1' });
  const { git, revisions } = project;
  await project.save();
  for (const branch of ['side', 'old', 'other']) git('branch', branch);
  const fill = async () => undefined;
  // Added and removed again just to learn from `root` where the checkouts of this project lie.
  const { root, id } = await revisions.port.addCheckout({ branch: 'other', fill });
  await revisions.port.removeCheckout(id);
  for (const branch of ['side', 'old']) {
    const half = join(root, '../.new', await revisions.checkoutIdOf(branch));
    // Git now lists a worktree that has the branch open, but `--no-checkout` leaves it without
    // files, like a checkout that was cut off while being made.
    git('worktree', 'add', '--quiet', '--no-checkout', half, branch);
  }
  expect(await project.verb('switch', 'side')).toMatchObject({ type: 'toast.branch' });
  expect(await project.verb('discardBranch', 'old')).toMatchObject({ type: 'toast.branch' });
  // Only the project folder is left in the list, so both halves are gone from Git's records, too.
  expect(git('worktree', 'list').split('\n')).toHaveLength(1);
});
