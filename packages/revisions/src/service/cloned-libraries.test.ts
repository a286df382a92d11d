/*
 * Tests a project whose folder holds a library with a Git repository of its own. The project saves
 * the library's files, yet switching, undoing and restoring must leave them as they are on disk,
 * while a merge may change them. Both tests start from the same setup and compare the project's
 * Git, the library's Git and the files themselves.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { createRepository, gitIn, temporaryFolder } from '../fixtures/git-folder.ts';
import { openWorkedProject } from '../fixtures/worked-project.ts';

const library = 'libraries/MCAD';

/** A library with two versions, and a project in whose folder it was cloned after the branch "early" had begun. */
async function openWithLibrary() {
  const { folder: origin, git: author } = createRepository();
  // Version v1 has gears.scad and only-v1.scad. Version v2 changes the gears and adds
  // only-v2.scad, so the files tell which version is checked out.
  for (const [version, gears] of Object.entries({ v1: 'gear(1);', v2: 'gear(2);' })) {
    writeFileSync(join(origin, 'gears.scad'), gears);
    writeFileSync(join(origin, `only-${version}.scad`), '');
    author('add', '.');
    author('commit', '--quiet', `--message=${version}`);
    author('tag', version);
  }
  const project = await openWorkedProject(undefined, { 'plate.scad': 'cube(1);' });
  await project.verb('createBranch', 'early');
  project.git('clone', '--quiet', origin, library);
  const own = gitIn(join(project.folder, library));
  // The clone starts at v2, the newest commit, so it is moved back before the first save records
  // it on main.
  own('checkout', '--quiet', 'v1');
  expect(await project.save()).toMatchObject({ status: 'saved' });
  return { ...project, own, gears: `${library}/gears.scad` };
}

test('a library with a Git of its own stays as it is on every branch, and is saved all the same', async () => {
  const project = await openWithLibrary();
  const { folder, git, own, gears, save, read, write } = project;
  const filesOf = (branch: string) => git('ls-tree', '-r', '--name-only', branch, library);
  expect(filesOf('main')).toBe(`${gears}\n${library}/only-v1.scad`);

  expect(await project.verb('switch', 'early')).toMatchObject({ type: 'toast.branch' });
  // The branch "early" has no library files, and a plain Git switch would have deleted them. An
  // empty status shows that they are all still there.
  expect(own('status', '--porcelain')).toBe('');
  expect(await save()).toEqual({ status: 'nothingToSave' });
  write('plate.scad', 'cube(2);');
  expect(await save()).toMatchObject({ status: 'saved' });
  // Saving the plate did not take the unchanged library along into this branch.
  expect(filesOf('early')).toBe('');

  await project.close(); // and the next start knows it too
  const again = await openWorkedProject(folder);
  expect(await again.save()).toEqual({ status: 'nothingToSave' });
  write(gears, 'gear(1.5);');
  expect(await again.save()).toMatchObject({ status: 'saved' });
  // Just the edited file is recorded, and only-v1.scad stays out of the branch.
  expect(filesOf('early')).toBe(gears);
  // Puts gears.scad back from the library's own index, so it reads gear(1); again, as on main.
  own('checkout', '--quiet', '.');

  expect(await again.verb('switch', 'main')).toMatchObject({ type: 'toast.branch' });
  expect([read(gears), own('status', '--porcelain')]).toEqual(['gear(1);', '']);
  expect(await again.save()).toEqual({ status: 'nothingToSave' });
  expect(git('status', '--porcelain')).toBe('');
});

test('no undo and no return takes a library back, and what others change in it arrives', async () => {
  const project = await openWithLibrary();
  const { git, own, gears, save, read, write } = project;
  // The root commit is older than the library, so returning to it would remove the library if its
  // files were treated like others.
  const start = git('rev-list', '--max-parents=0', 'HEAD');
  write('plate.scad', 'cube(2);');
  await save();
  own('checkout', '--quiet', 'v2');
  expect(await save()).toMatchObject({ status: 'saved' });
  // The last save held just the library's move to v2. Undo still takes the plate from cube(2); to
  // cube(1);, and the gears stay at v2.
  expect(await project.do({ type: 'undo' })).toMatchObject({ type: 'toast.undone' });
  expect([read('plate.scad'), read(gears)]).toEqual(['cube(1);', 'gear(2);']);
  write('plate.scad', 'cube(3);');
  expect(await project.do({ type: 'restore', revisionId: start })).toMatchObject({
    type: 'toast.restored',
  });
  expect([read('plate.scad'), read(gears)]).toEqual(['cube(1);', 'gear(2);']);
  expect(own('status', '--porcelain')).toBe('');
  // The version made by the return keeps the library as it is on disk, which is why the next save
  // finds nothing.
  expect(git('show', `main:${gears}`)).toBe('gear(2);');
  expect(await save()).toEqual({ status: 'nothingToSave' });

  const elsewhere = join(temporaryFolder(), 'elsewhere');
  git('worktree', 'add', '--quiet', '-b', 'theirs', elsewhere, 'main');
  writeFileSync(join(elsewhere, gears), 'gear(3);');
  gitIn(elsewhere)('commit', '--quiet', '--all', '--message=Wider gears');
  // Removing the worktree leaves its branch "theirs" in place to be merged.
  git('worktree', 'remove', elsewhere);
  expect(await project.verb('mergeBranch', 'theirs')).toMatchObject({ operation: 'merge' });
  expect(read(gears)).toBe('gear(3);');
  expect(await save()).toEqual({ status: 'nothingToSave' });
});
