/*
 * Lets several project folders exchange their work through one server and checks what each of them
 * ends up with. The tests write files as a person would, wait for a backup or look for news, and
 * poll the status and the folder until both are as expected. The order of the steps matters:
 * whoever is backed up first sets the version that the others then meet as a merge, a conflict or
 * a large file that cannot be fetched. Tests with large files are skipped where git-lfs cannot
 * run.
 */
import { cpSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { canRun, eventually } from '@zorlen/core/testing';
import { expect, test } from 'vitest';
import { gitIn, temporaryFolder } from '../fixtures/git-folder.ts';
import { openComputer, openTwoComputers } from '../fixtures/two-computers.ts';

const megabyte = 1024 * 1024;

const attributes = { '.gitattributes': '*.step filter=lfs diff=lfs merge=lfs -text\n' };

test('each version of a large file reaches the other computer', async (context) => {
  context.skip(!canRun('git-lfs'));
  const { one, other } = await openTwoComputers(attributes);
  // The second pass replaces a file that the other computer already has, which is another case
  // than the first arrival.
  for (const letter of 'ab') {
    const bytes = Buffer.alloc(5 * megabyte, letter);
    writeFileSync(join(one.folder, 'part.step'), bytes);
    await one.isBackedUp();
    await other.follows(one);
    await eventually(() =>
      expect(readFileSync(join(other.folder, 'part.step')).equals(bytes)).toBe(true),
    );
  }
  expect(other.git('status', '--porcelain')).toBe('');
});

test('modules that two people add side by side reach both, and nobody is asked', async () => {
  // The size is the length of the name, so module('rim') has cube(3) and the bodies differ between
  // most names.
  const module = (name: string) => `module ${name}() {\n  cube(${name.length});\n}\n`;
  const { one, other } = await openTwoComputers({ 'lib.scad': module('b') });
  writeFileSync(join(one.folder, 'lib.scad'), module('rim') + module('b'));
  // This side also puts base in the place of b, so b has to be gone at the end, while rim from the
  // other side stays.
  writeFileSync(join(other.folder, 'lib.scad'), module('foot') + module('base'));
  await Promise.all([one.isBackedUp(), other.isBackedUp()]);
  for (const { folder, revisions, look } of [one, other]) {
    await eventually(() => {
      // The whole callback is repeated, so each try looks again unless a transfer is pending.
      if (revisions.status.sync.state !== 'pending') look();
      const text = readFileSync(join(folder, 'lib.scad'), 'utf8');
      // The names are sorted, because the test leaves open in which order the merge puts them.
      expect(text.match(/(?<=module )\w+/g)?.toSorted()).toEqual(['base', 'foot', 'rim']);
    });
  }
  expect([one, other].flatMap(({ revisions }) => revisions.status.conflicts)).toEqual([]);
});

test('who takes back what was in conflict has nothing left to decide', async () => {
  const { one, other } = await openTwoComputers({ 'pin.scad': 'diameter = 8;\n' });
  writeFileSync(join(one.folder, 'pin.scad'), 'diameter = 9;\n');
  // The 9 has to be in the backup before the other computer saves its 10, or it would not be
  // certain who meets the conflict.
  await one.isBackedUp();
  writeFileSync(join(other.folder, 'pin.scad'), 'diameter = 10;\n');
  await other.revisions.save();
  other.look();
  await eventually(() => expect(other.revisions.status.sync.state).toBe('conflicted'));
  // Going back without a target takes away the 10, and what remains is the 9 from the backup.
  await other.goBack(undefined);
  await eventually(() => expect(other.revisions.status.sync.state).toBe('backedUp'));
  expect(readFileSync(join(other.folder, 'pin.scad'), 'utf8')).toBe('diameter = 9;\n');
  expect(other.revisions.status.conflicts).toEqual([]);
});

test('a project is backed up also after a conflict in a copy of its folder', async () => {
  const { one, other, server } = await openTwoComputers({ 'pin.scad': 'diameter = 8;\n' });
  const write = ({ folder }: { readonly folder: string }, diameter: number) =>
    writeFileSync(join(folder, 'pin.scad'), `diameter = ${diameter};\n`);
  const isSynced = ({ revisions }: typeof other, state: string) =>
    eventually(() => expect(revisions.status.sync.state).toBe(state));
  write(one, 9);
  await one.isBackedUp();
  write(other, 10);
  await other.revisions.save();
  other.look();
  await isSynced(other, 'conflicted');
  await other.goBack(undefined);
  await isSynced(other, 'backedUp');

  const folder = join(temporaryFolder(), 'copied');
  // The copy takes .git along, so it shares the history up to here, including the conflict that
  // was just settled.
  cpSync(other.folder, folder, { recursive: true });
  // With 11 in the backup, both the 12 of the copy and the 13 written later are in conflict with
  // it.
  write(one, 11);
  await one.isBackedUp();
  const copy = await openComputer(folder);
  write(copy, 12);
  await copy.revisions.save();
  const url = server.urlOf('project.git');
  // The copy is connected to the same repository, so two folders with a common past now send to
  // one place.
  copy.revisions.send({ type: 'remote', event: { type: 'connect', kind: 'git', url } });
  await isSynced(copy, 'conflicted');

  write(other, 13);
  await other.revisions.save();
  other.look();
  await isSynced(other, 'conflicted');
  // The second parent of a conflict's revision is expected to be the main of the computer that has
  // to decide. If both folders used one conflict, at least one of them would find the other's head
  // here.
  const sides = await Promise.all(
    [copy, other].map(async ({ revisions }) => {
      const [{ revisionId = '' } = {}] = revisions.status.conflicts;
      return (await revisions.port.readRevision(revisionId))?.parents[1];
    }),
  );
  const heads = [copy, other].map(({ git }) => git('rev-parse', 'main'));
  expect(sides).toEqual(heads); // each has its own to decide
  for (const computer of [other, copy]) {
    await computer.goBack(undefined);
    await isSynced(computer, 'backedUp');
  }
  // After both have taken back their changes, an ordinary change has to get through again.
  write(other, 14);
  await other.isBackedUp();
  await isSynced(other, 'backedUp');
});

test('where a host takes no large files, the other computer goes on with the earlier version', async (context) => {
  context.skip(!canRun('git-lfs'));
  const earlier = Buffer.alloc(3 * megabyte, 'earlier');
  const { one, other, takesLargeFiles } = await openTwoComputers({
    ...attributes,
    'scan.step': earlier,
  });
  const scan = join(other.folder, 'scan.step');
  const isThere = (bytes: Uint8Array) => expect(readFileSync(scan).equals(bytes)).toBe(true);
  takesLargeFiles(false);
  const larger = Buffer.alloc(5 * megabyte, 'larger');
  // The two files differ for the other computer: it has an earlier version of scan.step to go on
  // with, but none of new.step.
  writeFileSync(join(one.folder, 'scan.step'), larger);
  const fresh = Buffer.alloc(5 * megabyte, 'new');
  writeFileSync(join(one.folder, 'new.step'), fresh);
  await one.isBackedUp();
  await other.follows(one);
  isThere(earlier);
  await eventually(() => expect(other.git('status', '--porcelain')).toBe(''));
  const words = / takes no large files. The new new.step and scan.step are only on project\.$/;
  await eventually(() => expect(one.revisions.status.sync.error).toMatch(words));
  // The text is read before the fetch and compared after it. A try that fails has thus already
  // asked again, and the next one can see a newer message.
  await eventually(async () => {
    const told = () => other.revisions.status.largeFiles?.error;
    await eventually(() => expect(told()).toBeDefined());
    const error = told();
    await other.revisions.fetchLargeFiles(); // the log that names the computer may come later
    expect(error).toMatch(words);
  });
  // With no earlier version to show, the folder holds the small pointer text of Git LFS instead of
  // the bytes.
  const pointer = readFileSync(join(other.folder, 'new.step'), 'utf8');
  expect(pointer).toContain('git-lfs');
  // A word in front makes it differ from the pointer that is recorded, as if somebody had edited
  // it by mistake.
  writeFileSync(join(other.folder, 'new.step'), `word ${pointer}`);
  writeFileSync(join(other.folder, 'notes.md'), 'Looks good.');
  await other.isBackedUp();
  // The same is tried once more after a restart, so it must not depend on what the service keeps
  // in memory.
  await other.restart();
  writeFileSync(join(other.folder, 'notes.md'), 'Looks better.');
  await other.isBackedUp();
  isThere(earlier);
  // The two are the commit with the first files and the save with both new versions. A third would
  // mean that the earlier bytes or the edited pointer had been saved as a version.
  expect(other.git('log', '--format=%H', '--', 'scan.step', 'new.step').split('\n')).toHaveLength(
    2,
  );

  takesLargeFiles(true);
  // Now the first computer can send what it still owes; the other can fetch it only after that.
  one.look();
  await eventually(() => expect(one.revisions.status.sync.state).toBe('backedUp'));
  await other.revisions.fetchLargeFiles();
  await eventually(() => isThere(larger));
  // The real bytes also replace the pointer text that was edited above.
  await eventually(() =>
    expect(readFileSync(join(other.folder, 'new.step')).equals(fresh)).toBe(true),
  );
  await other.isBackedUp();
  expect(other.git('status', '--porcelain')).toBe('');
});

test('the earlier version of a large file is there again after a look at another branch', async (context) => {
  context.skip(!canRun('git-lfs'));
  const earlier = Buffer.alloc(5 * megabyte, 'earlier');
  const { one, other, takesLargeFiles } = await openTwoComputers(attributes);
  const scan = join(other.folder, 'scan.step');
  const isThere = (bytes: Uint8Array) => expect(readFileSync(scan).equals(bytes)).toBe(true);
  writeFileSync(join(one.folder, 'scan.step'), earlier);
  await one.isBackedUp();
  await other.follows(one);
  await eventually(() => isThere(earlier));
  // The branch is made while main still has the earlier version, so the later one reaches main
  // alone.
  await other.goTo('side', 'createBranch');
  takesLargeFiles(false);
  writeFileSync(join(one.folder, 'scan.step'), Buffer.alloc(6 * megabyte, 'later'));
  await one.isBackedUp();
  await other.follows(one);
  // The later bytes never got to the host, so the folder keeps those it had.
  isThere(earlier);

  await other.goTo('side');
  const ofSide = Buffer.alloc(megabyte, 'side');
  writeFileSync(scan, ofSide);
  // Main records a version whose bytes are not here, and the folder now holds those of side, so
  // the earlier ones must be brought back from elsewhere.
  await other.goTo('main');
  isThere(earlier);
  await other.goTo('side');
  isThere(ofSide);
  // The earlier bytes differ from what main records. The same last message on both computers is
  // how the test tells that they were not saved there as a change.
  expect(other.git('log', '--format=%s', '-1', 'main')).toBe(one.git('log', '--format=%s', '-1'));
});

test('a discarded branch is gone for everybody until somebody goes on with it, and keeps its name', async () => {
  const { one, other } = await openTwoComputers({ 'tower.scad': 'cube(1);\n' });
  // Gives whether the branch has a head here and whether it is discarded, or undefined while it is
  // unknown. [false, false] is thus a branch that is known and alive but not present here.
  const stateAt = async ({ revisions, look }: typeof one) => {
    if (revisions.status.sync.state !== 'pending') look();
    const branch = revisions.status.branches.find(({ name }) => name === 'square');
    return branch && [branch.head !== undefined, branch.isDiscarded ?? false];
  };
  await one.goTo('square', 'createBranch');
  await one.goTo('square');
  writeFileSync(join(one.folder, 'tower.scad'), 'cube(2);\n');
  await one.isBackedUp('square');
  await eventually(async () => expect(await stateAt(other)).toEqual([false, false]));
  await other.goTo('square');
  // The first computer leaves the branch before it discards it, while the other one is still on
  // it.
  await one.goTo('main');
  await one.goTo('square', 'discardBranch');
  await eventually(async () => expect(await stateAt(one)).toEqual([false, true]));
  // A save on the discarded branch brings it back for the first computer, too, under the same
  // name.
  writeFileSync(join(other.folder, 'tower.scad'), 'cube(3);\n');
  await other.isBackedUp('square');
  await eventually(async () => expect(await stateAt(one)).toEqual([false, false]));
  await other.goTo('main');
  await other.goTo('square', 'discardBranch');
  for (const computer of [one, other]) {
    await eventually(async () => expect(await stateAt(computer)).toEqual([false, true]));
  }
});

test('who took no part in a conflict goes on with one side, and then decides with both before them', async () => {
  // The empty line keeps the two values apart, so that a change of one can be merged without the
  // other.
  const textOf = (diameter: number, length = 12) =>
    `diameter = ${diameter};\n\nlength = ${length};\n`;
  const { one, other, openAnother, server } = await openTwoComputers({ 'pin.scad': textOf(8) });
  const third = await openAnother('third');
  // Two computers are closed, so the 10 gets to the backup first and the third takes no part in
  // what follows.
  await third.close();
  await one.close();
  writeFileSync(join(other.folder, 'pin.scad'), textOf(10));
  await other.isBackedUp();
  writeFileSync(join(one.folder, 'pin.scad'), textOf(9, 15));
  await one.restart();
  await eventually(() => expect(one.revisions.status.sync.state).toBe('conflicted'));
  const atHost = gitIn(server.folderOf('project.git'));
  // The conflict has to be at the host before its computer closes, or the third one could not
  // learn of it.
  await eventually(() => expect(atHost('for-each-ref', 'refs/heads/conflicts')).not.toBe(''));
  await one.close();

  await third.restart();
  const { revisions, folder } = third;
  const textHere = () => readFileSync(join(folder, 'pin.scad'), 'utf8');
  // It goes on with the side that main has in the backup, without waiting for a decision.
  await eventually(() => expect(textHere()).toBe(textOf(10)));
  await eventually(() =>
    expect(revisions.status.conflicts).toMatchObject([
      { foreign: true, resolution: { busy: false, paths: [{ path: 'pin.scad' }] } },
    ]),
  );
  const { revisionId } = revisions.status.conflicts[0]!;
  // Here "ours" is the text of main, and "theirs" what the closed computer wrote.
  expect((await revisions.conflicts.readConflict(revisionId)).files).toMatchObject([
    { ours: textOf(10), theirs: textOf(9, 15) },
  ]);
  const choice = { type: 'choose', path: 'pin.scad', side: 'ours' } as const;
  revisions.send({ type: 'resolution', revisionId, event: choice });
  revisions.send({ type: 'resolution', revisionId, event: { type: 'finish' } });
  // Choosing ours settles only the diameter, which both had changed from 8. The length went from
  // 12 to 15 on one side alone, so it is kept, and the result is 10 with 15.
  await eventually(() => expect(textHere()).toBe(textOf(10, 15)));
  await third.close(); // before the writer of its files ends, which was opened anew
});
