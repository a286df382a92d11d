/*
 * Checks that files with CR and LF on disk and LF in the history are not taken for changed ones.
 * The tests work on real Git folders: they bring about a state with plain Git, open it as a
 * project, and compare the bytes on disk with what Git has recorded. Most of them rest on
 * `cloneWithPairs`, whose clone has pairs from its first checkout on.
 */
import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { createRepository, gitIn, temporaryFolder } from '../fixtures/git-folder.ts';
import { openWorkedProject } from '../fixtures/worked-project.ts';

/**
 * Twenty lines leave enough unchanged text between the edits of `cube(3)` and `cube(15)` for a
 * merge to take both without a conflict.
 */
const lines = Array.from({ length: 20 }, (_, index) => `cube(${index});\n`).join('');

/** A clone in which Git writes pairs of CR and LF, as the person or the attributes want it. */
function cloneWithPairs(attributes: string, autocrlf: string) {
  const { folder, git } = createRepository();
  writeFileSync(join(folder, 'plate.scad'), lines);
  writeFileSync(join(folder, 'notes.md'), lines);
  // The NUL at the start makes Git see a binary file where it guesses, so its line ends have to
  // stay bare LFs.
  writeFileSync(join(folder, 'photo.jpg'), `\0${lines}`);
  if (attributes) writeFileSync(join(folder, '.gitattributes'), attributes);
  git('add', '.');
  git('commit', '--quiet', '--message=By hand');
  git('branch', 'side');
  const copy = join(temporaryFolder(), 'copy');
  // The setting is given to the clone itself, so it is in force when the files are first written.
  git('clone', '--quiet', '--config', `core.autocrlf=${autocrlf}`, folder, copy);
  // A clone makes a local branch just for the one it checks out, so "side" has to be made again
  // here.
  gitIn(copy)('branch', 'side');
  return copy;
}

test('a switch that a kill has interrupted is taken back, whatever the line ends', async () => {
  const folder = cloneWithPairs('', 'true');
  const git = gitIn(folder);
  const plate = join(folder, 'plate.scad');
  const pairs = readFileSync(plate, 'utf8');
  git('checkout', '--quiet', 'side');
  writeFileSync(plate, pairs.replace('cube(3)', 'cube(300)'));
  git('commit', '--quiet', '--all', '--message=Wider');
  const ofSide = readFileSync(plate);
  git('checkout', '--quiet', 'main');
  // The record needs both ends of the switch: the revision that "main" is at and the one whose
  // files were being written.
  const [before, target] = [git('rev-parse', 'main'), git('rev-parse', 'side')];
  mkdirSync(join(folder, '.git/qiv/replacing'), { recursive: true });
  const record = { branch: 'main', head: before, before, target };
  writeFileSync(join(folder, '.git/qiv/replacing/live.json'), JSON.stringify(record));
  // Now the folder is as a kill would leave it: the record names a switch under way, Git is still
  // on "main", and the file has the bytes of "side" already.
  writeFileSync(plate, ofSide);
  const { save } = await openWorkedProject(folder);
  // If the file were taken for an edit of the person, this would save `cube(300)` on "main".
  expect(await save()).toMatchObject({ status: 'nothingToSave' });
  expect(readFileSync(plate, 'utf8')).toBe(pairs);
});

test('line ends that the person’s own Git has changed in the history stay so', async () => {
  const { folder, git } = createRepository();
  const pairs = lines.replaceAll('\n', '\r\n');
  // Committed before `core.autocrlf` is set, so that the history itself holds the pairs.
  writeFileSync(join(folder, 'plate.scad'), pairs);
  git('add', '.');
  git('commit', '--quiet', '--message=By hand');
  git('config', 'core.autocrlf', 'true');
  // The real function is kept before the spy replaces it, or the mock would call itself without
  // end.
  const { now } = Date;
  vi.spyOn(Date, 'now').mockImplementation(() => now() + 60_000); // or the file would be read again as a fresh one
  onTestFinished(() => void vi.restoreAllMocks());
  const { save } = await openWorkedProject(folder);
  expect(await save()).toMatchObject({ status: 'nothingToSave' });
  // This turns the recorded text into bare LFs and leaves the file on disk alone, so the history
  // and the disk now differ in line ends only.
  git('add', '--renormalize', '.');
  git('commit', '--quiet', '--message=With other line ends');
  expect(await save()).toMatchObject({ status: 'nothingToSave' });
  expect(readFileSync(join(folder, 'plate.scad'), 'utf8')).toBe(pairs);
});

test.each([
  ['core.autocrlf', '', 'true'],
  ['an attribute', '*.scad eol=crlf\n*.md text eol=crlf\n', 'false'],
  ['attributes that guess', '* text=auto eol=crlf\n', 'false'],
])(
  'with pairs of CR and LF for %s, a revision has only the lines that changed',
  async (_name, attributes, autocrlf) => {
    const folder = cloneWithPairs(attributes, autocrlf);
    const project = await openWorkedProject(folder);
    const { git, read, write, save } = project;
    const pairs = lines.replaceAll('\n', '\r\n');
    expect(read('plate.scad')).toBe(pairs);
    expect(await save()).toMatchObject({ status: 'nothingToSave' });
    write('plate.scad', pairs.replace('cube(3)', 'cube(300)'));
    await save();
    // One line removed and one added make 2. Had the line ends been recorded too, all 20 lines
    // would count twice, which makes 40.
    expect(git('show', '--stat', '--format=')).toContain('plate.scad | 2 +-');
    expect(git('status', '--porcelain')).toBe('');

    await project.verb('switch', 'side');
    expect(read('plate.scad')).toBe(pairs);
    expect(git('status', '--porcelain')).toBe('');
    // Neither this edit nor the new file is saved by hand. The switch has to save them on "side",
    // or the merge below would not bring them.
    write('plate.scad', pairs.replace('cube(15)', 'cube(1500)'));
    // A file with both kinds of line ends can't be rebuilt from a single rule, so it must come
    // back byte by byte.
    write('mixed.txt', 'one\r\ntwo\nthree\r\n');
    await project.verb('switch', 'main');
    expect(read('plate.scad')).toContain('cube(300);\r\n');
    await project.verb('mergeBranch', 'side');
    expect(read('plate.scad')).toBe(
      pairs.replace('cube(3)', 'cube(300)').replace('cube(15)', 'cube(1500)'),
    );
    expect(read('mixed.txt')).toBe('one\r\ntwo\nthree\r\n');
    expect(git('status', '--porcelain')).toBe('');
    // An opened revision lies in a folder of its own, where the files have to get the same line
    // ends as in the checkout.
    const { root } = await project.revisions.openRevision(git('rev-parse', 'side'));
    expect(readFileSync(join(root, 'notes.md'), 'utf8')).toBe(pairs);
    // The file is gone from the disk, so undo has to write it from the LF text of the history and
    // put the pairs in again.
    rmSync(join(folder, 'notes.md'));
    await save();
    await project.do({ type: 'undo' });
    expect(read('notes.md')).toBe(pairs);
    expect(readFileSync(join(folder, 'photo.jpg'), 'latin1')).toBe(`\0${lines}`);
  },
);
