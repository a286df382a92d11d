// Folders as people have them: with links, submodules and a Git of their own beside Qiv. Plain Git says what became of them.

import {
  chmodSync,
  existsSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { createRepository, type PersonsGit } from '../fixtures/git-folder.ts';
import { openWorkedProject } from '../fixtures/worked-project.ts';

/**
 * A row of the table: a kind of folder, how it comes about, and what Git must say of it
 * afterwards. A row without `status` expects nothing changed at all, while `recorded` names only
 * some of the entries.
 */
interface RealFolder {
  readonly what: string;
  /** Done before the project is opened, in a repository with `lib/a.scad` and `top.scad`. */
  readonly prepare?: (folder: string, git: PersonsGit) => void;
  /** Done beside the open project. */
  readonly later?: (folder: string, git: PersonsGit) => void;
  /** What Git still calls changed after a save: what the person did themselves. */
  readonly status?: string;
  /** Entries of the last revision, as "mode path". */
  readonly recorded?: readonly string[];
}

/** Everything below the folder: links by their targets, files by their texts. */
function contentsOf(folder: string, path = ''): Record<string, string> {
  const found: Record<string, string> = {};
  for (const name of readdirSync(join(folder, path))) {
    const below = path === '' ? name : `${path}/${name}`;
    const whole = join(folder, below);
    const stats = lstatSync(whole, { throwIfNoEntry: false });
    if (!stats) continue; // its name is in another encoding
    // Compared with the whole relative path, so only the two at the top are skipped. A `.git`
    // inside a submodule counts as content.
    if (below === '.git' || below === '.qiv') continue;
    // Links are asked about first and never walked into, so one to `/etc` adds a single entry and
    // one to a parent can't loop.
    if (stats.isSymbolicLink()) found[below] = `→ ${readlinkSync(whole)}`;
    else if (stats.isFile()) found[below] = readFileSync(whole, 'utf8');
    else if (stats.isDirectory()) Object.assign(found, contentsOf(folder, below));
  }
  return found;
}

/**
 * Leaves the submodule staged, not committed. The untracked `mine.scad` exists nowhere else, so
 * its loss would show in the contents, and it is why Git puts an M beside `gears` in both rows
 * that use this.
 */
function addSubmodule(folder: string, git: PersonsGit): void {
  const { folder: other, git: inOther } = createRepository();
  writeFileSync(join(other, 'gear.scad'), 'module gear() {}');
  inOther('add', '.');
  inOther('commit', '--quiet', '--message=Gears');
  git('submodule', '--quiet', 'add', other, 'gears');
  writeFileSync(join(folder, 'gears/mine.scad'), 'not in any history');
}

const folders: readonly RealFolder[] = [
  {
    what: 'a link to a folder',
    later: (folder) => symlinkSync('lib', join(folder, 'libs')),
    recorded: ['120000 libs'],
  },
  {
    what: 'a link that was saved as copies before',
    // The history has `libs` as a folder and the disk has it as a link, so the save has to replace
    // `libs/a.scad` by the single entry `libs`.
    prepare(folder, git) {
      mkdirSync(join(folder, 'libs'));
      writeFileSync(join(folder, 'libs/a.scad'), 'cube(1);');
      git('add', '.');
      git('commit', '--quiet', '--message=Copies');
      rmSync(join(folder, 'libs'), { recursive: true });
      symlinkSync('lib', join(folder, 'libs'));
    },
    recorded: ['120000 libs'],
  },
  {
    what: 'links that the person has committed, also some that lead nowhere or out of the project',
    prepare(folder, git) {
      // A target counts from the link's own folder, so this one leads to `lib/a.scad`. The next
      // two lead out of the project and nowhere, and must be kept as they are.
      symlinkSync('../lib/a.scad', join(folder, 'lib/same.scad'));
      symlinkSync('/etc', join(folder, 'system'));
      symlinkSync('gone', join(folder, 'broken'));
      git('add', '.');
      git('commit', '--quiet', '--message=Links');
    },
    recorded: ['120000 lib/same.scad', '120000 system', '120000 broken'],
  },
  {
    what: 'links on a disk that can’t hold them',
    prepare(folder, git) {
      symlinkSync('lib', join(folder, 'libs'));
      git('add', '.');
      git('commit', '--quiet', '--message=A link');
      // Set after the commit, so that the history has a real link and only the checkout below
      // writes a plain file. A save must still record mode 120000 for it.
      git('config', 'core.symlinks', 'false');
      rmSync(join(folder, 'libs'));
      git('checkout', '--', 'libs'); // a file with the target as its text
    },
    recorded: ['120000 libs'],
  },
  {
    what: 'files on a disk that calls all of them executable',
    prepare(folder, git) {
      writeFileSync(join(folder, 'run.sh'), 'echo');
      git('add', '.');
      git('update-index', '--chmod=+x', 'run.sh');
      git('commit', '--quiet', '--message=A script');
      // From here on Git disregards the executable bit on disk. `top.scad` has it there but stays
      // 100644, while `run.sh` has it only in the index and stays 100755.
      git('config', 'core.fileMode', 'false');
      chmodSync(join(folder, 'top.scad'), 0o755);
    },
    later(folder) {
      writeFileSync(join(folder, 'new.scad'), 'cube();');
      // An edit must not cost the script its mode, though the file on disk was never made
      // executable.
      writeFileSync(join(folder, 'run.sh'), 'echo 2');
      chmodSync(join(folder, 'new.scad'), 0o755);
    },
    recorded: ['100644 top.scad', '100644 new.scad', '100755 run.sh'],
  },
  {
    what: 'a submodule',
    prepare(folder, git) {
      addSubmodule(folder, git);
      git('commit', '--quiet', '--message=Gears');
    },
    status: ' M gears',
    recorded: ['160000 gears', '100644 .gitmodules'],
  },
  {
    what: 'a submodule that isn’t committed yet',
    later: addSubmodule,
    status: 'AM gears',
    recorded: ['100644 .gitmodules'],
  },
  {
    what: 'two names that differ in case',
    later(folder) {
      // Needs a disk that tells case apart; elsewhere the second write would land in the first
      // file.
      writeFileSync(join(folder, 'Readme.md'), 'one');
      writeFileSync(join(folder, 'README.md'), 'two');
    },
    recorded: ['100644 Readme.md', '100644 README.md'],
  },
  {
    what: 'staged text that differs from the file',
    // The index has “staged” and the file “written”. As the row expects a clean status, the save
    // must record the file's text and bring the index along.
    later(folder, git) {
      writeFileSync(join(folder, 'notes.md'), 'staged');
      git('add', 'notes.md');
      writeFileSync(join(folder, 'notes.md'), 'written');
    },
    recorded: ['100644 notes.md'],
  },
  {
    what: 'a file whose name no path can hold, in the person’s own history',
    prepare(folder, git) {
      writeFileSync(join(folder, 'a\\b.scad'), 'cube();');
      git('add', '.');
      git('commit', '--quiet', '--message=Odd');
    },
    recorded: ['100644 a\\b.scad'],
  },
  {
    what: 'a file whose name is in Latin-1, in the person’s own history',
    prepare(folder, git) {
      // A path given as a string would be written as UTF-8, so the bytes are given directly. Git's
      // output is then read as UTF-8, where the lone byte becomes U+FFFD, as in `recorded`.
      // `contentsOf` can't find the file by that name, so only Git's status would tell of its
      // loss.
      writeFileSync(Buffer.from(`${folder}/caf\xe9.scad`, 'latin1'), 'cube();');
      git('add', '.');
      git('commit', '--quiet', '--message=Odd');
    },
    recorded: ['100644 caf\ufffd.scad'],
  },
];

// Takes each folder through a save, an edit and its undo, a return and its undo, switches and a
// merge. After each of these, the contents, Git's object check and Git's status must all be as
// expected.
test.each(folders)('nothing is lost in a folder with $what', async (row) => {
  const { prepare, later, status = '', recorded = [] } = row;
  const { folder, git } = createRepository();
  mkdirSync(join(folder, 'lib'));
  writeFileSync(join(folder, 'lib/a.scad'), 'cube(1);');
  writeFileSync(join(folder, 'top.scad'), 'use <lib/a.scad>\n');
  git('add', '.');
  git('commit', '--quiet', '--message=By hand');
  prepare?.(folder, git);
  const project = await openWorkedProject(folder);
  const { write, save } = project;
  // With `-z` Git doesn't quote unusual names. A line such as “120000 blob <id>”, a tab and “libs”
  // becomes “120000 libs”.
  const modes = () =>
    git('ls-tree', '-r', '-z', 'HEAD')
      .split('\0')
      .map((line) => line.replace(/^(\d+) \w+ \w+\t/, '$1 '));
  const expectWhole = (contents: Record<string, string>, step: string) => {
    expect(contentsOf(folder), step).toEqual(contents);
    expect(git('fsck', '--strict', '--no-dangling'), step).toBe('');
    // Both sides are trimmed, since ` M gears` begins with a blank that would otherwise count on
    // one side only.
    expect(git('status', '--porcelain=1', '--ignore-submodules=none').trim(), step).toBe(
      status.trim(),
    );
  };

  const first = git('rev-list', '--max-parents=0', 'HEAD');
  later?.(folder, git);
  await save();
  expect(modes()).toEqual(expect.arrayContaining([...recorded]));
  // What the undo, the undone return and the switches below must bring back.
  const whole = contentsOf(folder);
  expectWhole(whole, 'after a save');

  // Branches off before the edit, and `main` stays open. So `side` has the old `top.scad`, and the
  // merge at the end adds nothing but `side.scad`.
  await project.verb('createBranch', 'side');
  write('top.scad', 'use <lib/a.scad>\na();');
  await save();
  const edited = contentsOf(folder);
  expectWhole(edited, 'after an edit');
  expect(await project.do({ type: 'undo' })).toMatchObject({ type: 'toast.undone' });
  expectWhole(whole, 'after an undo');

  expect(await project.do({ type: 'restore', revisionId: first })).toMatchObject({
    type: 'toast.restored',
  });
  expect(existsSync(join(folder, 'lib/a.scad'))).toBe(true);
  expect(await project.do({ type: 'undoRestore' })).toMatchObject({ type: 'toast.restored' });
  expectWhole(whole, 'after a return and its undo');

  expect(await project.verb('switch', 'side')).toMatchObject({ type: 'toast.branch' });
  write('side.scad', 'sphere();');
  await save();
  expect(await project.verb('switch', 'main')).toMatchObject({ type: 'toast.branch' });
  expectWhole(whole, 'after switches');
  expect(await project.verb('mergeBranch', 'side')).toMatchObject({ type: 'toast.branch' });
  expectWhole({ ...whole, 'side.scad': 'sphere();' }, 'after a merge');
  expect(modes()).toEqual(expect.arrayContaining([...recorded]));
});

// `side` goes on tracking `out/run.log` while `main` ignores it, so each change between them could
// delete or overwrite the person's file.
test('a file that only some revisions ignore stays in the folder, whichever of them is there', async () => {
  const project = await openWorkedProject(undefined, { 'a.scad': '1\n', 'out/run.log': 'mine' });
  const { write, read, git } = project;
  const start = git('rev-parse', 'HEAD');
  await project.verb('createBranch', 'side');
  write('.gitignore', '*.log\n');
  // With `--cached` the file leaves the index but stays on disk.
  git('rm', '--quiet', '--cached', 'out/run.log');
  git('add', '.gitignore');
  git('commit', '--quiet', '--message=Logs stay here');
  await project.save();
  const expectIgnored = () => {
    expect(read('out/run.log')).toBe('mine');
    // Git names the folder alone, because all it holds is ignored. Any other change would add a
    // line.
    expect(git('status', '--porcelain', '--ignored')).toBe('!! out/');
  };

  expect(await project.do({ type: 'restore', revisionId: start })).toMatchObject({
    type: 'toast.restored',
  });
  expect(await project.do({ type: 'undoRestore' })).toMatchObject({ type: 'toast.restored' });
  expectIgnored();
  // Twice there and back, since leaving `side`, which tracks the file, is where it could be
  // deleted.
  for (const branch of ['side', 'main', 'side', 'main']) {
    expect(await project.verb('switch', branch)).toMatchObject({ type: 'toast.branch' });
  }
  expectIgnored();
  expect(git('ls-tree', '-r', '--name-only', 'side')).toContain('out/run.log');

  // Now the file differs from the “mine” that `side` has. The switch must keep the newer text and
  // say so.
  write('out/run.log', 'newer');
  expect(await project.verb('switch', 'side')).toMatchObject({
    message: expect.stringContaining('out/run.log is left out of the history here'),
  });
  expect(read('out/run.log')).toBe('newer');
});
