/*
 * Tests how clones of one hosted repository behave as projects, with a real bare repository as the
 * host. A project's id lives in an identity file that may be committed on some branches, committed
 * in one clone or merely written to disk. The tests check that opening and switching leave no
 * commits behind, that two clones settle on one history whatever ids they saved, and that an empty
 * folder takes over a repository without adding to it.
 */
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { eventually } from '@zorlen/core/testing';
import { expect, test } from 'vitest';
import { gitIn, temporaryFolder } from '../fixtures/git-folder.ts';
import { openWorkedProject } from '../fixtures/worked-project.ts';
import { generatedGitattributesContent } from '../large-objects/generated-blocks.ts';

const identityPath = 'qiv.identity.json';
/**
 * The indentation and the last newline count, because a test below compares the file with this
 * text exactly.
 */
const identityOf = (projectId: string) => `${JSON.stringify({ projectId }, undefined, 2)}\n`;

/** A repository at a host, whose branches have these ids or none. */
function openHost(identities: Readonly<Record<string, string | undefined>>) {
  const url = temporaryFolder();
  gitIn(url)('init', '--quiet', '--bare', '--initial-branch=main');
  const folder = join(temporaryFolder(), 'author');
  gitIn(url)('clone', '--quiet', url, folder);
  const git = gitIn(folder);
  writeFileSync(join(folder, 'plate.scad'), 'cube(1);\n');
  // Somebody with a large file has saved here before.
  const attributes = generatedGitattributesContent(undefined, ['scan.stl']);
  writeFileSync(join(folder, '.gitattributes'), attributes);
  git('add', '.');
  git('commit', '--quiet', '--message=Plate');
  for (const [branch, projectId] of Object.entries(identities)) {
    // A branch starts from main as it stands by then. With main listed first as "shared", side has
    // that id too, although its own entry is undefined.
    git('checkout', '--quiet', '-B', branch, 'main');
    if (projectId !== undefined) {
      writeFileSync(join(folder, identityPath), identityOf(projectId));
      git('add', '.');
      git('commit', '--quiet', `--message=${branch}`);
    }
    git('push', '--quiet', 'origin', branch);
  }
  return {
    url,
    git,
    /** Opens a new clone as a page does: with the id that it has, or with one that the page writes. */
    async open(name: string, savedId?: string) {
      const clone = join(temporaryFolder(), name);
      git('clone', '--quiet', url, clone);
      for (const branch of Object.keys(identities)) {
        // A clone has a local branch just for the one it checked out, so the others are made here
        // from what was fetched.
        if (branch !== 'main') gitIn(clone)('branch', '--quiet', branch, `origin/${branch}`);
      }
      if (savedId !== undefined) {
        // This id is committed in the clone but not pushed, so the host doesn't know of it yet.
        writeFileSync(join(clone, identityPath), identityOf(savedId));
        gitIn(clone)('add', identityPath);
        gitIn(clone)('commit', '--quiet', '--message=qiv.identity');
      }
      // With no id from the host or from savedId, the clone gets its own name as id, such as
      // "one". The file is left uncommitted, as a page would leave it.
      if (!existsSync(join(clone, identityPath))) {
        writeFileSync(join(clone, identityPath), identityOf(name));
      }
      // Read back from the file, so the project opens with the id that is really there, whichever
      // way it came.
      const { projectId } = JSON.parse(readFileSync(join(clone, identityPath), 'utf8'));
      return openWorkedProject(clone, {}, { projectId, computer: name });
    },
  };
}

test.each([
  { main: 'shared', side: undefined },
  { main: undefined, side: 'shared' },
])('who opens a clone and looks around changes none of its branches: %o', async (identities) => {
  const host = openHost(identities);
  const clones = [await host.open('one'), await host.open('two')];
  // Taken after both projects have opened and compared after all the switching, so a commit on any
  // local branch in between would show.
  const refs = clones.map(({ git }) => git('for-each-ref', 'refs/heads'));
  for (const clone of clones) {
    const { git, save, read, revisions } = clone;
    // Both branches are visited twice, so the way back to a branch already seen is covered as
    // well.
    for (const branch of ['side', 'main', 'side', 'main']) {
      expect(await save()).toEqual({ status: 'nothingToSave' });
      expect(git('status', '--porcelain')).toBe('');
      expect(await clone.verb('switch', branch)).toMatchObject({ type: 'toast.branch' });
      const { projectId } = JSON.parse(read(identityPath));
      // Where the entry is undefined this compares the id with itself. What remains checked is
      // that the file exists on that branch and can be parsed.
      expect(projectId).toBe(identities[branch as 'main'] ?? projectId);
      expect(revisions.status.ignoredFiles).toBeUndefined();
    }
    expect(await save()).toEqual({ status: 'nothingToSave' });
    expect(git('status', '--porcelain')).toBe('');
  }
  expect(clones.map(({ git }) => git('for-each-ref', 'refs/heads'))).toEqual(refs);

  // The host's helper runs in the author's folder, and rev-parse gives its path.
  writeFileSync(join(host.git('rev-parse', '--show-toplevel'), 'more.scad'), 'sphere(1);\n');
  host.git('checkout', '--quiet', 'main');
  host.git('add', '.');
  host.git('commit', '--quiet', '--message=More');
  host.git('push', '--quiet', 'origin', 'main');
  for (const { git, read } of clones) {
    // The clones ended on main and have not moved it, so the pull is a plain fast-forward. It
    // would fail if an uncommitted file stood in its way.
    git('pull', '--quiet');
    expect(read('more.scad')).toBe('sphere(1);\n');
  }
});

test.each<[string, { readonly one?: string; readonly two?: string }]>([
  ['without an id', {}],
  ['which each have saved an id of their own', { one: 'b2', two: 'a1' }],
  ['of which one has saved its id', { one: 'b2' }],
])('two clones %s share one backup, and nobody is asked anything', async (_what, saved) => {
  const host = openHost({ main: undefined });
  const clones = [await host.open('one', saved.one), await host.open('two', saved.two)] as const;
  const [one, two] = clones;
  for (const { revisions } of clones) {
    revisions.send({ type: 'remote', event: { type: 'connect', kind: 'git', url: host.url } });
    // Waits before the next clone connects, so the second one meets a host that the first has
    // already backed up to.
    await eventually(() => expect(revisions.status.sync.state).toBe('backedUp'));
  }
  const expectSame = async (path: string, text: string) => {
    await eventually(() => {
      for (const { revisions } of clones) {
        // Runs again until the expectations hold. A clone that is not busy is asked to sync once
        // more, since it may have settled before the other one pushed; one that is checking or
        // pending is left to finish.
        if (!['checking', 'pending'].includes(revisions.status.sync.state)) {
          revisions.send({ type: 'sync', event: { type: 'retry' } });
        }
      }
      expect(clones.map(({ read }) => read(path))).toEqual([text, text]);
      // Equal files are not enough: both clones must end on the same commit.
      expect(one.git('rev-parse', 'main')).toBe(two.git('rev-parse', 'main'));
    });
  };
  one.write('plate.scad', 'cube(2);\n');
  await one.save();
  await expectSame('plate.scad', 'cube(2);\n');
  two.write('lid.scad', 'cube(3);\n');
  await two.save();
  await expectSame('lid.scad', 'cube(3);\n');
  for (const { git, read, revisions, save } of clones) {
    expect(await save()).toEqual({ status: 'nothingToSave' });
    expect(git('status', '--porcelain')).toBe('');
    expect(revisions.status.conflicts).toEqual([]);
    // With b2 and a1 saved, both clones end with a1. With b2 alone, the second clone takes over
    // b2.
    const shared = saved.two ?? saved.one;
    // If no id was saved, the log holds the two saves and the host's first commit, so neither an
    // id nor a merge was committed.
    if (shared) expect(read(identityPath)).toBe(identityOf(shared));
    else expect(git('log', '--format=%s')).toBe('lid\nplate\nPlate');
  }
});

test('an empty folder that is connected to somebody’s repository adds nothing to it', async () => {
  const host = openHost({ main: undefined });
  const files = { [identityPath]: identityOf('new') };
  const empty = await openWorkedProject(undefined, files, { projectId: 'new' });
  const { revisions, folder, events } = empty;
  revisions.send({ type: 'remote', event: { type: 'connect', kind: 'git', url: host.url } });
  // The arrival has to be seen before closing, because the checks below depend on the host's files
  // being in the folder.
  await eventually(() => expect(events.map(({ type }) => type)).toContain('toast.projectArrived'));
  await empty.close();
  expect(existsSync(join(folder, identityPath))).toBe(false); // pages open the folder anew by that

  const again = { [identityPath]: identityOf('newer') };
  // Opens the same folder with another id, as a page would after finding none.
  const { save, git, read } = await openWorkedProject(folder, again, { projectId: 'newer' });
  expect(read('plate.scad')).toBe('cube(1);\n');
  expect(await save()).toEqual({ status: 'nothingToSave' });
  expect(git('status', '--porcelain')).toBe('');
  // The host's commit is still the whole history, so neither "new" nor "newer" was ever committed
  // on it.
  expect(git('log', '--format=%s')).toBe('Plate');
});
