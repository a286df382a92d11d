/*
 * Opens whole projects on real folders and compares what the service saves with what Git itself
 * reports. openProject puts the service together with a file provider, a writer and decisions in
 * memory, and the tests then edit files as any other program would. Several close a project and
 * open its folder again, to see what a start finds out about the time in between; the first has to
 * be closed before that. Spies on the file provider show which files are read and which watches
 * are still open.
 */
import { mkdirSync, rmSync, statSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { canRun } from '@zorlen/core/testing';
import { InternalAuthority, NodeFsProvider, qivPathPolicy } from '@zorlen/filesystem';
import { decisionsInMemory } from '@zorlen/types/testing';
import { expect, onTestFinished, test, vi } from 'vitest';
import { createRepository, gitIn, temporaryFolder } from '../fixtures/git-folder.ts';
import { readHistory } from '../history/listings.ts';
import { generatedIgnoreContent } from '../large-objects/generated-blocks.ts';
import { largeObjectThresholdBytes } from '../large-objects/policy.ts';
import { serveRevisions } from './channel.ts';
import { openProjectRevisions, type ProjectRevisionsOptions } from './service.ts';

async function openProject(folder: string, options: Partial<ProjectRevisionsOptions> = {}) {
  // Lies in .git, so it isn't among the files that are saved, and a second start in the same
  // folder gets the same one.
  vi.stubEnv('QIV_CONFIG_DIR', join(folder, '.git/config-of-this-test'));
  const files = new NodeFsProvider(folder, { policy: qivPathPolicy });
  const authority = new InternalAuthority({
    directory: temporaryFolder(),
    // The writer gets access to the folder of this test and to no other.
    isTrustedRoot: (root) => root === folder,
  });
  onTestFinished(() => authority.close());
  const revisions = await openProjectRevisions({
    workspaceRoot: folder,
    projectId: 'project',
    decisions: decisionsInMemory(),
    relayFolder: join(temporaryFolder(), 'relay'),
    openFolder: (root) => ({ files, writer: authority.open(root) }),
    admitFolder: () => () => undefined,
    // An unexpected warning fails the test. Tests that provoke trouble pass their own function,
    // which wins because the options are spread last.
    warn: (message, error) => expect.fail(`${message} ${String(error)}`),
    quietMilliseconds: 50,
    ...options,
  });
  const git = gitIn(folder);
  return { revisions, git, saved: () => git('log', '--format=%s', '--name-only') };
}

test('a folder that is edited with any program saves itself, and Git finds nothing left', async (context) => {
  context.skip(!canRun('git-lfs'));
  const folder = temporaryFolder();
  writeFileSync(join(folder, 'part.kcl'), 'width = 1');
  writeFileSync(join(folder, 'scan.stl'), Buffer.alloc(5_000_000, 'scan'));
  const { revisions, git } = await openProject(folder);
  onTestFinished(() => revisions.close());
  await expect.poll(() => revisions.live?.status).toBe('clean');
  // The folder had no repository and only two files. The start has made the repository and added
  // the two files whose names begin with a dot.
  expect(git('ls-files')).toBe('.gitattributes\n.gitignore\npart.kcl\nscan.stl');
  expect(git('log', '--format=%s')).toBe('Start with the files that were there');
  expect(git('status', '--porcelain')).toBe('');

  writeFileSync(join(folder, 'part.kcl'), 'width = 2');
  mkdirSync(join(folder, 'in'));
  writeFileSync(join(folder, 'in/new.kcl'), 'x');
  await expect.poll(() => git('status', '--porcelain')).toBe('');
  expect(git('show', 'HEAD:part.kcl')).toBe('width = 2');
  // The newest entry names both files, so the edit and the new file went into one revision and not
  // into two.
  expect((await readHistory(revisions.port)).at(0)).toMatchObject({
    summary: 'new, part',
  });
});

test('a new project leaves out what programs make anew, and an older one keeps what it has', async () => {
  const made = ['node_modules/gears/index.js', '.venv/pyvenv.cfg', 'parts/__pycache__/a.pyc'];
  // These look much like the ones above but have to be saved even in a new project: a node_modules
  // further down, and a venv without the dot.
  const own = ['parts/node_modules/a.js', 'venv/part.kcl'];
  const writeAll = (folder: string) => {
    for (const path of [...made, ...own]) {
      mkdirSync(join(folder, path, '..'), { recursive: true });
      writeFileSync(join(folder, path), 'x');
    }
  };
  const fresh = temporaryFolder();
  writeAll(fresh);
  const older = createRepository();
  writeFileSync(join(older.folder, 'part.kcl'), 'width = 1');
  older.git('add', '.');
  older.git('commit', '--quiet', '--message=By hand');
  writeAll(older.folder);
  // Makes a project that already has the generated rules and one committed file, whose path
  // decides whether rules may still be added.
  const beganBefore = (path: string) => {
    const { folder, git } = createRepository();
    writeFileSync(join(folder, '.gitignore'), generatedIgnoreContent(undefined));
    mkdirSync(join(folder, path, '..'), { recursive: true });
    writeFileSync(join(folder, path), 'x');
    git('add', '.');
    git('commit', '--quiet', '--message=By an earlier version');
    writeAll(folder);
    return folder;
  };
  const caches = 'parts/__pycache__/a.pyc';
  // The new folder leaves out all that programs make. The repository with commits of its own gets
  // no rules, so everything is saved. The third has rules but still saves the cache under parts,
  // while node_modules and .venv stay out. In the fourth, one tracked file in .venv is enough for
  // everything to be kept.
  for (const [folder, saved] of [
    [fresh, ['.gitattributes', '.gitignore', ...own]],
    [older.folder, ['part.kcl', ...made, ...own]],
    [beganBefore('part.kcl'), ['.gitignore', 'part.kcl', caches, ...own]],
    [beganBefore('.venv/old.py'), ['.gitignore', '.venv/old.py', ...made, ...own]],
  ] as const) {
    const { revisions, git } = await openProject(folder);
    await revisions.save();
    expect(git('ls-files').split('\n')).toEqual(saved.toSorted());
    await revisions.close();
  }
});

test('saves what is left when it closes, and finds what changed while it was closed', async () => {
  const { folder, git } = createRepository();
  writeFileSync(join(folder, '.gitignore'), 'out\n');
  git('add', '.');
  git('commit', '--quiet', '--message=By hand');
  // Nearly 17 minutes, so here a save comes from closing or from asking, and not from a quiet
  // moment.
  const never = { quietMilliseconds: 1_000_000 };
  const first = await openProject(folder, never);
  await expect.poll(() => first.revisions.live?.status).toBe('clean');
  writeFileSync(join(folder, 'late'), '1');
  writeFileSync(join(folder, 'out'), 'built');
  await first.revisions.close();
  expect(git('log', '--format=%s')).toBe('late\nBy hand');
  // The operation log is found with --all and is missing from the log above, so it is kept outside
  // the person's branch.
  expect(git('log', '--all', '--format=%s')).toContain('Operation log');
  expect(git('ls-files')).toBe('.gitignore\nlate');

  rmSync(join(folder, 'late'));
  const second = await openProject(folder, never);
  // The start notices the deletion but doesn't save it yet, as the quiet time is so long.
  await expect.poll(() => second.revisions.live?.status).toBe('dirty');
  expect(await second.revisions.save()).toMatchObject({ status: 'saved' });
  // The second request finds nothing, so the first has saved the deletion completely.
  expect(await second.revisions.save()).toEqual({ status: 'nothingToSave' });
  expect(git('ls-files')).toBe('.gitignore');
  await second.revisions.close();
});

test('a project that did not change since its last close is opened without reading its files', async () => {
  const folder = temporaryFolder();
  const part = join(folder, 'part.kcl');
  writeFileSync(part, 'width = 1');
  // Whoever reads a file right after it was written can't know whether it will be written again.
  const now = Date.now;
  // With the clock ten seconds ahead, part.kcl counts as written a while ago, and what is noted
  // about it can be relied on at the next start.
  const later = vi.spyOn(Date, 'now').mockImplementation(() => now() + 10_000);
  onTestFinished(() => later.mockRestore());
  const never = { quietMilliseconds: 1_000_000 };
  const first = await openProject(folder, never);
  await first.revisions.close();

  // Put in place after the first close, so it counts the reads of the second start alone.
  const reads = vi.spyOn(NodeFsProvider.prototype, 'readSmallFiles');
  onTestFinished(() => reads.mockRestore());
  const second = await openProject(folder, never);
  await expect.poll(() => second.revisions.live?.status).toBe('clean');
  expect(reads).not.toHaveBeenCalled();
  await second.revisions.close();

  // The new text is as long as the old one, nine characters, and gets the old times back. Whoever
  // compares just size and modification time would miss this edit, which has to be found all the
  // same.
  const { atime, mtime } = statSync(part);
  writeFileSync(part, 'width = 2');
  utimesSync(part, atime, mtime);
  const third = await openProject(folder);
  await expect.poll(() => third.git('show', 'HEAD:part.kcl')).toBe('width = 2');
  await third.revisions.close();
});

test('after other programs have changed files, the next start reads only these', async (context) => {
  context.skip(!canRun('git-lfs'));
  const folder = temporaryFolder();
  const write = (path: string, content: string | Uint8Array) =>
    writeFileSync(join(folder, path), content);
  const text = 'width = 1\n'.repeat(200);
  write('left.kcl', text);
  write('touched.kcl', text);
  write('changed.kcl', text);
  write('gone.kcl', text);
  // One byte above the threshold, so this file is kept as a large object and reading it again
  // would cost the most.
  write('scan.stl', Buffer.alloc(largeObjectThresholdBytes + 1, 'scan'));
  const now = Date.now;
  const later = vi.spyOn(Date, 'now').mockImplementation(() => now() + 10_000);
  onTestFinished(() => later.mockRestore());
  const never = { quietMilliseconds: 1_000_000 };
  const first = await openProject(folder, never);
  await first.revisions.close();
  const before = first.git('ls-tree', '-r', 'HEAD');

  // The same text with a new time: it may be read again but must not show up as a change.
  write('touched.kcl', text);
  write('changed.kcl', text.replace('1', '2')); // as long as before
  rmSync(join(folder, 'gone.kcl'));
  write('new.kcl', text);
  // Covers three ways to read a file, so that a read can't go unnoticed by taking another one.
  const reads = (['readFile', 'readFileStream', 'readSmallFiles'] as const).map((name) =>
    vi.spyOn(NodeFsProvider.prototype, name),
  );
  onTestFinished(() => reads.forEach((spy) => spy.mockRestore()));
  const second = await openProject(folder, never);
  expect(await second.revisions.save()).toMatchObject({ status: 'saved' });
  // A call gets either one path or a list of them, and flatMap makes one flat list of both.
  const read = reads.flatMap((spy) => spy.mock.calls.flatMap(([paths]) => paths));
  expect(read).toContain('changed.kcl');
  expect(read).not.toContain('left.kcl');
  expect(read).not.toContain('scan.stl');
  const after = second.git('ls-tree', '-r', 'HEAD');
  // The deleted and the new file have the same text, so Git would report a rename if it were
  // allowed to. The touched file has to be missing from this list.
  const changes = second.git('show', '--format=', '--name-status', '--no-renames');
  expect(changes).toBe('M\tchanged.kcl\nD\tgone.kcl\nA\tnew.kcl');
  // One file went and one came, so the number of entries stays the same.
  expect(after.split('\n')).toHaveLength(before.split('\n').length);
  await second.revisions.close();
  expect(second.git('status', '--porcelain')).toBe('');
  // Git also lists dangling objects here, so an empty answer means that nothing is broken and
  // nothing was left over.
  expect(second.git('fsck', '--full')).toBe('');
});

test('waits while the person merges, and saves beside their own commits', async () => {
  const { folder, git } = createRepository();
  const write = (text: string) => writeFileSync(join(folder, 'a'), text);
  write('1');
  git('add', '.');
  git('commit', '--quiet', '--message=1');
  git('checkout', '--quiet', '-b', 'side');
  write('side');
  git('commit', '--quiet', '--all', '--message=side');
  git('checkout', '--quiet', 'main');
  write('main');
  git('commit', '--quiet', '--all', '--message=main');
  const { revisions } = await openProject(folder);
  await expect.poll(() => revisions.live?.status).toBe('clean');

  // Both branches have changed the same file, so Git stops with a conflict and fails, and the
  // merge stays open.
  expect(() => git('merge', 'side')).toThrow();
  await expect.poll(() => revisions.live?.waitFor).toEqual({ kind: 'merge' });
  write('both');
  git('commit', '--quiet', '--all', '--message=merged');
  await expect.poll(() => revisions.live?.status).toBe('clean');
  // The person's own commit is still the last one: the project has put nothing on top of it.
  expect(git('log', '-1', '--format=%s')).toBe('merged');
  await revisions.close();
});

test('after a switch in a terminal, files are saved on the branch that they belong to', async () => {
  const { folder, git } = createRepository();
  writeFileSync(join(folder, 'a'), 'main');
  git('add', '.');
  git('commit', '--quiet', '--message=1');
  // Side starts at the same commit as main, so the switch itself changes no file and HEAD alone
  // tells where the next edit belongs.
  git('branch', 'side');
  const { revisions } = await openProject(folder);
  await expect.poll(() => revisions.live?.status).toBe('clean');
  const main = git('rev-parse', 'main');

  git('switch', '--quiet', 'side');
  writeFileSync(join(folder, 'a'), 'side');
  await expect.poll(() => git('show', 'side:a')).toBe('side');
  // Had the project still believed in the old branch, the edit would have moved main.
  expect(git('rev-parse', 'main')).toBe(main);
  await expect.poll(() => revisions.status.line).toEqual({ kind: 'branch', name: 'side' });
  await revisions.close();
});

test('a branch that was made in a terminal is listed once a page asks for it', async () => {
  const { folder, git } = createRepository();
  git('commit', '--quiet', '--allow-empty', '--message=1');
  const { revisions } = await openProject(folder);
  onTestFinished(() => revisions.close());
  await expect.poll(() => revisions.live?.status).toBe('clean');
  const names = () => revisions.status.branches.map(({ name }) => name);
  await expect.poll(names).toEqual(['main']);
  git('branch', 'try');
  // Both ways to a project lead to the one that is open already, so the page's request shows in
  // the status that names reads.
  const page = serveRevisions({ open: async () => revisions, opened: Promise.resolve(revisions) });
  await page.request({ type: 'readBranches' });
  await expect.poll(names).toEqual(['main', 'try']);
});

test('a large file becomes a large object that Git takes for saved', async (context) => {
  context.skip(!canRun('git-lfs'));
  const folder = temporaryFolder();
  const { revisions, git } = await openProject(folder);
  writeFileSync(join(folder, 'scan.stl'), Buffer.alloc(largeObjectThresholdBytes + 1, 'x'));
  await expect.poll(() => git('ls-files')).toContain('scan.stl');
  await expect.poll(() => git('status', '--porcelain')).toBe('');
  // Git holds a short pointer with the hash of the content, and not the content itself.
  expect(git('show', 'HEAD:scan.stl')).toContain('oid sha256:');
  await revisions.close();
});

test('a closed project isn’t watched any more, also after an edit that its end has saved', async () => {
  const { folder } = createRepository();
  const open = new Set<object>();
  const { watch } = NodeFsProvider.prototype;
  // A function with its own “this”, because the real watch has to run on the provider that was
  // called.
  const spy = vi.spyOn(NodeFsProvider.prototype, 'watch').mockImplementation(async function (
    this: NodeFsProvider,
    ...request
  ) {
    const end = await watch.apply(this, request);
    const known = {};
    // Each watch is in the set from its start until its end is called, so the size is the number
    // of those still open.
    open.add(known);
    return () => {
      open.delete(known);
      return end();
    };
  });
  onTestFinished(() => spy.mockRestore());
  // A minute of quiet is longer than the test, so the edit is still unsaved when the project
  // closes and the close has to save it.
  const { revisions } = await openProject(folder, { quietMilliseconds: 60_000 });
  // Without this, the zero at the end would also hold if nothing had ever been watched.
  expect(open.size).toBeGreaterThan(0);
  writeFileSync(join(folder, 'plate.scad'), 'cube(9);');
  await revisions.close();
  expect(open.size).toBe(0);
});

test('a folder that can’t be watched is saved all the same, and many new files at once are too', async () => {
  const folder = temporaryFolder();
  // Linux answers with this error when a user has no more file watches left.
  const watch = vi.spyOn(NodeFsProvider.prototype, 'watch').mockRejectedValue(new Error('ENOSPC'));
  onTestFinished(() => watch.mockRestore());
  // Warnings may come here, and the usual function would fail the test.
  const { revisions, git } = await openProject(folder, { warn: () => undefined });
  mkdirSync(join(folder, 'many'));
  for (let index = 0; index < 700; index += 1) writeFileSync(join(folder, `many/${index}`), '');
  // No watch reports the 700 files, so the save has to find them by looking through the folder
  // itself.
  expect(await revisions.save()).toMatchObject({ status: 'saved' });
  expect(git('ls-files', 'many').split('\n')).toHaveLength(700);
  await revisions.close();
});
