/*
 * Checks when a project saves its files and when it holds back, while Git and other programs work
 * in the same folder. openFolder makes a real repository with one commit, and its open starts a
 * history there and waits until that has settled. The tests then edit files, leave locks or run
 * Git commands, and read from HEAD what was saved. Where the quiet time is never, they ask for
 * saves themselves; elsewhere most wait for one that comes on its own.
 */
import { existsSync, mkdirSync, renameSync, statSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { every } from '@zorlen/core';
import { expect, onTestFinished, test, vi } from 'vitest';
import { createRepository, gitIn, projectFolder } from '../fixtures/git-folder.ts';
import { openHistory } from '../fixtures/open-history.ts';

/**
 * In milliseconds, nearly 17 minutes, which no test lasts.
 */
const never = 1_000_000;

/** A repository with a model, and a history that saves it. */
async function openFolder(...[quiet, options]: [quiet?: number, options?: object]) {
  const { folder, git } = createRepository();
  const write = (path: string, text: string) => {
    mkdirSync(join(folder, path, '..'), { recursive: true });
    writeFileSync(join(folder, path), text);
  };
  write('model.scad', 'cube(1);');
  write('.gitignore', '*.log\n');
  git('add', '.');
  git('commit', '--quiet', '--message=By hand');
  // May be called again after a close, to see what a new start makes of the same folder.
  const open = async () => {
    const revisions = await openHistory(folder, quiet, options);
    let closing: Promise<void> | undefined;
    // A test may close the history itself, and the end of the test closes it once more. Both get
    // the same promise, so it is closed once.
    const close = () => (closing ??= revisions.close());
    onTestFinished(close);
    // Whatever a test writes after this is a change, and not a part of what the start has found.
    await expect.poll(() => revisions.live?.status).toBe('clean');
    return { revisions, close };
  };
  return { folder, git, write, open, saved: () => git('show', 'HEAD:model.scad') };
}

// The program writes every 50 ms, far more often than the quiet time of 700 ms. For the ignored
// log the upper limit is out of reach, so the save shows that ignored writes don't put off the
// quiet time. The table does count as a change and leaves no quiet moment, so there the limit of
// 1000 ms has to bring the save.
test.each([
  ['a log that Git ignores', 'run.log', never],
  ['a table that belongs to the project', 'run.csv', 1000],
])('saves models while a program goes on writing %s', async (_what, path, longest) => {
  const options = { longestMilliseconds: longest };
  const { write, open, saved } = await openFolder(700, options);
  write(path, '');
  await open();
  let line = 0;
  onTestFinished(every(50, () => write(path, `${(line += 1)}`)));
  // Makes sure that the other program is well under way before the model changes.
  await expect.poll(() => line).toBeGreaterThan(3);
  write('model.scad', 'cube(2);');
  await expect.poll(saved).toBe('cube(2);');
});

test.each(['HEAD', 'refs/heads/main', 'packed-refs', 'config'])(
  'a lock on "%s" that a killed Git has left ends no saving',
  async (name) => {
    const { folder, write, open, saved } = await openFolder(never);
    const { revisions, close } = await open();
    const lock = join(folder, '.git', `${name}.lock`);
    writeFileSync(lock, '');
    write('model.scad', 'cube(2);');
    if (name === 'HEAD') {
      // Somebody may hold it this very moment.
      await revisions.save();
      expect(existsSync(lock)).toBe(true);
    }
    // The times are in seconds, so the lock now seems to date from 1970 and no longer counts as
    // one in use.
    utimesSync(lock, 1, 1);
    await revisions.save();
    expect(saved()).toBe('cube(2);');
    await close();
    await open();
    // Looked at only after another start, since the save itself isn't held to having removed the
    // lock.
    expect(existsSync(lock)).toBe(false);
  },
);

test('says since when another program has locked the repository, and removes the lock when asked', async () => {
  const { folder, git, write, open, saved } = await openFolder();
  const { revisions } = await open();
  const lock = join(folder, '.git/index.lock');
  writeFileSync(lock, '');
  write('model.scad', 'cube(2);');
  const since = statSync(lock).mtimeMs;
  await expect.poll(() => revisions.status.waiting).toEqual({ kind: 'locked', since });
  // The time says which lock the person has seen. A time that is off by one millisecond means
  // another lock, which has to stay.
  await revisions.removeLock(since - 1);
  expect(existsSync(lock)).toBe(true);
  await revisions.removeLock(since);
  await expect.poll(saved).toBe('cube(2);');
  await expect.poll(() => git('status', '--porcelain')).toBe('');
});

test('a save that is asked for during a rebase waits for its end', async () => {
  const { git, write, open, saved } = await openFolder(never);
  // Gives the rebase a commit to work on, as HEAD~1 needs a parent.
  git('commit', '--quiet', '--allow-empty', '--message=Second');
  const { revisions } = await open();
  // The editor “false” fails, so Git gives up this rebase before it begins.
  expect(() => git('-c', 'sequence.editor=false', 'rebase', '-i', 'HEAD~1')).toThrow();
  // Puts “break” on the first line of the list of steps, so Git stops right there and the rebase
  // stays open.
  git('-c', 'sequence.editor=sed -i 1ibreak', 'rebase', '-i', 'HEAD~1');
  write('model.scad', 'cube(2);');
  expect(await revisions.save()).toEqual({ status: 'waiting' });
  expect(await revisions.save()).toEqual({ status: 'waiting' });
  // Git doesn't go on with a rebase while there are unstaged changes, so the edit is put aside and
  // comes back afterwards.
  git('stash', '--quiet');
  git('rebase', '--continue');
  git('stash', 'pop', '--quiet');
  // Nobody asks again: the request from the time of the rebase is carried out after its end.
  await expect.poll(saved).toBe('cube(2);');
  await expect.poll(() => git('status', '--porcelain')).toBe('');
});

// The second column is the step of the save before which the files change, the third the one
// around which HEAD moves. Together they place the two halves of a checkout at different points of
// one save.
test.each([
  ['while files are read', 'ignoredPaths', 'gitOperation'],
  ['once they were read', 'gitOperation', 'writeRevision'],
  ['just before they are saved', 'gitOperation', 'updateRef'],
  ['slowly, just before they are saved', 'gitOperation', 'updateRef'],
] as const)(
  'what “git checkout” puts in place %s isn’t saved on the branch before',
  async (when, filesMove, headMoves) => {
    const { folder, git, write, open, saved } = await openFolder(never);
    // Side has cube(2) and main has cube(1), so files of side look like an edit for as long as
    // HEAD still names main.
    git('checkout', '--quiet', '-b', 'side');
    write('model.scad', 'cube(2);');
    git('commit', '--quiet', '--all', '--message=Side');
    git('checkout', '--quiet', 'main');
    const { revisions } = await open();
    const { port } = revisions;
    const head = join(folder, '.git/HEAD');
    // Git takes these steps one after the other, and holds no lock between them. Where the disk is busy, it holds one for longer
    // than other commands wait for it.
    const { [filesMove]: before, [headMoves]: after } = port;
    // Both replacements work for one call, and the second is put in only once the files have
    // changed. So a later try of the same save runs the real steps.
    vi.spyOn(port, filesMove).mockImplementationOnce((async (...given: []) => {
      // The first half of a checkout: the index and the files are those of side, while HEAD still
      // names main.
      git('read-tree', '-m', '-u', 'side');
      vi.spyOn(port, headMoves).mockImplementationOnce((async (...given: []) => {
        const move = after as (...given: readonly unknown[]) => Promise<unknown>;
        // Does what Git does on a slow disk: the new HEAD waits in the lock file for 300 ms and
        // then takes the place of the old one. Meanwhile the save has to cope with the lock.
        if (when.startsWith('slowly')) {
          writeFileSync(`${head}.lock`, 'ref: refs/heads/side\n');
          setTimeout(() => renameSync(`${head}.lock`, head), 300);
          return move(...given);
        }
        // For updateRef, HEAD moves first, so the branch would be written when the checkout has
        // already left it. For the other steps the real call runs first, and its result is out of
        // date as soon as it is returned.
        const isBefore = headMoves === 'updateRef';
        const result = isBefore ? undefined : await move(...given);
        git('symbolic-ref', 'HEAD', 'refs/heads/side');
        return isBefore ? move(...given) : result;
      }) as never);
      return before(...given);
    }) as never);
    expect(await revisions.save()).toEqual({ status: 'nothingToSave' });
    expect(saved()).toBe('cube(2);');
    expect(git('show', 'main:model.scad')).toBe('cube(1);');
    expect(git('log', '--format=%s', 'main')).toBe('By hand');
  },
);

test('another copy that has the project open leaves files alone that one is putting in place', async () => {
  const { folder, git, write, open } = await openFolder(never);
  git('checkout', '--quiet', '-b', 'side');
  write('model.scad', 'cube(2);');
  git('commit', '--quiet', '--all', '--message=Side');
  git('checkout', '--quiet', 'main');
  const { revisions } = await open();
  const other = await openHistory(folder, never);
  onTestFinished(() => other.close());
  const { port } = revisions;
  const { setHead } = port;
  // Stops the switch just before HEAD moves and lets the other copy try to save at that very
  // moment.
  vi.spyOn(port, 'setHead').mockImplementationOnce(async (branch) => {
    expect(await other.save()).toEqual({ status: 'waiting' });
    await setHead(branch);
  });
  await revisions.switchTo({ requestId: 'r', branch: 'side' });
  await expect.poll(() => revisions.status.line?.name).toBe('side');
  await expect.poll(() => other.save()).toEqual({ status: 'nothingToSave' });
  // By hand and Side are the two commits. A third would mean that one of the copies took the
  // switch for an edit.
  expect(git('rev-list', '--all', '--count')).toBe('2');
  expect(git('status', '--porcelain')).toBe('');
});

test('files that a folder’s own rules left out are saved once the rules allow it, also after a start', async () => {
  const { git, write, open } = await openFolder();
  // This rule leaves out the whole folder, even the file that the rule is in.
  write('out/.gitignore', '*');
  write('out/part.scad', 'cube(3);');
  await (await open()).close();
  // Changed while nothing watches, so the next start has to find out that the rule is gone.
  write('out/.gitignore', '');
  await open();
  await expect.poll(() => git('ls-files', 'out')).toBe('out/.gitignore\nout/part.scad');
});

test('nothing is saved while only a part of the files is checked out, and nothing is lost', async () => {
  const { folder, git, write, open, saved } = await openFolder();
  write('lib/part.scad', 'cube(1);');
  const { revisions, close } = await open();
  await expect.poll(() => git('ls-files', 'lib')).toBe('lib/part.scad');
  git('status'); // or Git would leave the file, which it hasn't looked at yet
  // No folder has this name, so lib disappears from the disk while Git still tracks it.
  git('sparse-checkout', 'set', 'none');
  write('model.scad', 'cube(2);');
  expect(await revisions.save()).toEqual({ status: 'waiting' });
  expect(revisions.status.waiting).toEqual({ kind: 'sparse' });
  expect(existsSync(join(folder, 'lib'))).toBe(false);
  await close();
  // Opening and closing must not take the absent lib for deleted either, as the last line checks.
  await openHistory(folder).then((again) => again.close());
  git('sparse-checkout', 'disable');
  await open();
  await expect.poll(saved).toBe('cube(2);');
  expect(git('ls-files', 'lib')).toBe('lib/part.scad');
});

test('a model is saved in a folder that had nothing but ignored files before', async () => {
  const { git, write, open } = await openFolder();
  // At the start nothing in this folder belongs to the project, yet a model that comes later has
  // to be noticed.
  write('out/run.log', 'mine');
  await open();
  write('out/part.scad', 'cube(3);');
  await expect.poll(() => git('ls-files', 'out')).toBe('out/part.scad');
});

test('tells of names that can’t be saved, and once of a repository around the project', async () => {
  const folder = projectFolder();
  // The repository is made in the parent folder, so the project lies inside somebody else's
  // repository.
  const git = gitIn(join(folder, '..'));
  git('init', '--quiet');
  const first = await openHistory(folder);
  await expect.poll(() => first.live?.status).toBe('clean');
  writeFileSync(join(folder, 'a\\b.scad'), 'cube(1);');
  await expect
    .poll(() => first.status.unsaved)
    .toEqual({
      count: 1,
      path: 'a\\b.scad',
      reason: 'name',
    });
  expect(first.takeNotices()).toHaveLength(1);
  // Taking the notices empties the list.
  expect(first.takeNotices()).toEqual([]);
  await first.close();
  const second = await openHistory(folder);
  onTestFinished(() => second.close());
  // The notice isn't repeated after a new start, while the unsaved file is still counted, because
  // that describes how things are now.
  expect(second.takeNotices()).toEqual([]);
  await expect.poll(() => second.status.unsaved?.count).toBe(1);
});

test('while the project’s drive is away, that is said, and saving goes on once it is back', async () => {
  const { folder, write, open, saved } = await openFolder(50, { warn: () => undefined });
  const { revisions } = await open();
  // The folder is gone under its path, as with a drive that was unplugged. A save then answers
  // with a reason and doesn't throw.
  renameSync(folder, `${folder}-away`);
  const reason = expect.stringContaining('Is its drive connected?');
  expect(await revisions.save()).toEqual({ status: 'failed', reason });
  renameSync(`${folder}-away`, folder);
  write('model.scad', 'cube(2);');
  await revisions.save();
  expect(saved()).toBe('cube(2);');
});
