/*
 * Drives the port on real repositories and compares its answers with what plain Git commands say
 * about the same folder. Most tests open a project, call initStore, save a few trees and read them
 * back, where each save builds on the one before. Where "git fsck --strict" follows, it shows that
 * Git accepts the objects that were written. Some commits and tags are made by Git itself, also
 * malformed ones, to stand for what other programs leave behind.
 */
import { mkdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { canRun } from '@zorlen/core/testing';
import { expect, onTestFinished, test, vi } from 'vitest';
import { createRepository } from '../fixtures/git-folder.ts';
import { ada, bytes, openProject, revisionOf, textsOf, treeOf } from '../fixtures/revisions.ts';

test('a folder becomes a repository whose revisions any Git reads, and they come back', async () => {
  const { port, git, folder, save } = openProject();
  await port.initStore();
  expect(git('status', '--porcelain')).toBe('?? .gitignore');
  // The branch has a name before its first commit, so there is no head yet.
  expect(await port.readHead()).toEqual({ branch: 'main' });
  expect(await port.log()).toEqual([]);

  // Each content could get lost on its way: a line end of CRLF, a NUL, and a file without bytes.
  // The second path has a space and a letter outside ASCII.
  const files = { 'bracket.kcl': 'width = 40\r\n', 'parts/Ä b.txt': '\0\xff', '.gitignore': '' };
  for (const [path, text] of Object.entries(files)) {
    mkdirSync(join(folder, 'parts'), { recursive: true });
    writeFileSync(join(folder, path), text);
  }
  const first = await save(treeOf(files), 'main', 'Drew a bracket');
  // Nothing to report means that the index was brought up to the new commit too. With the commit
  // alone, Git would show these files as changed.
  expect(git('status', '--porcelain')).toBe('');
  expect(git('log', '--format=%s by %an')).toBe('Drew a bracket by Ada');
  expect(textsOf(await port.readTree(first))).toEqual(files);
  // A path that the revision lacks is left out, and is no error.
  expect(textsOf(await port.readTree(first, { paths: ['bracket.kcl', 'none'] }))).toEqual({
    'bracket.kcl': files['bracket.kcl'],
  });

  // This changes the revision but not the file on the disk, which keeps "width = 40".
  const second = await save(treeOf({ ...files, 'bracket.kcl': 'width = 50' }), 'main', 'Wider');
  expect(await port.readHead()).toEqual({ branch: 'main', head: second });
  expect((await port.log()).map(({ summary }) => summary.generated)).toEqual([
    'Wider',
    'Drew a bracket',
  ]);
  expect(await port.readRevision(second)).toMatchObject({
    parents: [first],
    provenance: { actor: ada, capture: 'save' },
    receipt: { commitId: second, conflicted: false },
  });
  expect(await port.diff({ from: first, to: second })).toEqual([
    { path: 'bracket.kcl', kind: 'modified' },
  ]);
  // Without "from", each of the three files counts as a change.
  expect(await port.diff({ to: first })).toHaveLength(3);
  // The first revision has no parent, and gets no entry.
  expect(await port.firstParentChanges([second, first])).toEqual(
    new Map([[second, [{ path: 'bracket.kcl', kind: 'modified' }]]]),
  );
  expect(await port.divergence({ head: second, base: first })).toEqual({ ahead: 1, behind: 0 });
  git('fsck', '--strict');

  await port.initStore(); // again, as at the next start
  // The M in the second column says that the disk differs from the index. The index still has
  // "width = 50", so starting again has reset neither of them.
  expect(git('status', '--porcelain')).toBe(' M bracket.kcl');
});

test('reads and writes SHA-256 repositories, also empty trees and conflicts', async () => {
  const { folder } = createRepository('sha256');
  const { port, git, save } = openProject({ repositoryPath: folder });
  await port.initStore();
  const { objectFormat, engine } = await port.describe();
  expect({ objectFormat, engine }).toEqual({ objectFormat: 'sha256', engine: 'native-git' });
  const empty = await save(treeOf({}));
  const full = await save(treeOf({ 'a/b': 'c' }));
  // A conflict names trees, not commits, so their ids are taken from the receipts. The labels
  // below belong to them by position: "base" is the empty tree in the middle.
  const trees = await Promise.all(
    [full, empty, full].map(async (id) => (await port.readRevision(id))!.receipt.treeId),
  );
  const conflict = { trees, labels: ['main', 'base', 'theirs'] };
  const { commitId } = await port.writeRevision({
    ...revisionOf(treeOf({ 'a/b': 'd' }), [full, empty]),
    conflict,
  });
  expect(await port.conflicts(commitId)).toEqual(conflict);
  expect(await port.conflicts(full)).toBeUndefined();
  // An empty tree is there and has no files, which differs from the undefined of an unknown id.
  expect((await port.readTree(empty))?.size).toBe(0);
  git('fsck', '--strict');
});

test('answers nothing for what is not there', async () => {
  const { port } = openProject();
  await port.initStore();
  const nowhere = 'a'.repeat(40);
  // The first has the form of an id but names no object. Git would resolve "HEAD" and take
  // "--help" for an option, but the port answers to neither.
  for (const id of [nowhere, 'HEAD', '--help', '']) {
    expect(await port.readRevision(id)).toBeUndefined();
    expect(await port.readTree(id)).toBeUndefined();
  }
  // "main~1" is an expression that Git can resolve, not the name of a ref, and "-d" looks like an
  // option.
  for (const name of ['none', 'main~1', 'refs/none', '-d']) {
    expect(await port.readRef(name)).toBeUndefined();
  }
  await expect(port.updateRef({ name: 'main', head: nowhere })).rejects.toMatchObject({
    code: 'UNKNOWN_REVISION',
  });
  await expect(port.diff({ to: nowhere })).rejects.toMatchObject({ code: 'UNKNOWN_REVISION' });
});

test('a ref moves only from where it is expected', async () => {
  const { port, folder, save } = openProject();
  await port.initStore();
  const first = await save(treeOf({ a: '1' }));
  const second = await save(treeOf({ a: '2' }));
  // Without expectedHead the ref must not exist yet. As main is at the second revision, nothing
  // moves and the caller learns where it is.
  expect(await port.updateRef({ name: 'main', head: first })).toEqual({
    status: 'conflicted',
    name: 'main',
    actualHead: second,
    proposedHead: first,
  });
  // Without head this asks to delete the branch, which is refused as well when the expected head
  // is out of date.
  expect(await port.updateRef({ name: 'main', expectedHead: first })).toMatchObject({
    status: 'conflicted',
    actualHead: second,
  });
  const ref = 'refs/qiv/chats/one';
  // Neither head is given: a ref that is absent is to stay absent, which succeeds.
  expect(await port.updateRef({ name: ref })).toEqual({ status: 'updated', name: ref });
  expect(await port.updateRef({ name: ref, head: first })).toMatchObject({ status: 'updated' });
  expect(await port.listRefs('refs/qiv/')).toEqual([{ name: ref, head: first }]);
  expect(await port.updateRef({ name: ref, expectedHead: first })).toMatchObject({
    status: 'updated',
    previousHead: first,
  });
  expect(await port.listRefs('refs/qiv')).toEqual([]);
  // The prefix may end within a name, and branches are matched and listed by their short names.
  expect(await port.listRefs('ma')).toEqual([{ name: 'main', head: second }]);

  // Nobody has moved the branch, but Git can't either.
  writeFileSync(join(folder, '.git/refs/heads/main.lock'), '');
  // Git has to create main.lock itself before it moves the branch. The expected head is right, so
  // this is a failure with its cause and not a conflict.
  await expect(
    port.updateRef({ name: 'main', expectedHead: second, head: first }),
  ).rejects.toMatchObject({
    code: 'ENGINE_FAILED',
    cause: { message: expect.stringMatching(/main\.lock/) },
  });
});

test.each(['HEAD', 'refs/heads/main'])(
  'a copied project whose %s is locked by nobody is saved after a minute',
  async (name) => {
    const { folder, port, save } = openProject();
    await port.initStore();
    const first = await save(treeOf({ a: '1' }));
    const second = await save(treeOf({ a: '2' }));
    writeFileSync(join(folder, `.git/${name}.lock`), '');
    const move = () => port.updateRef({ name: 'main', expectedHead: second, head: first });
    // The lock could belong to a Git that still runs, so it has to hold at first. The second try
    // shows that asking again is not enough to get past it.
    await expect(move()).rejects.toThrow();
    await expect(move()).rejects.toThrow();
    // Only this clock jumps ahead, while the date and the age of the lock file stay as they are.
    // The minute therefore has to be measured with performance.now.
    const clock = vi.spyOn(performance, 'now').mockReturnValue(performance.now() + 60_000);
    onTestFinished(() => clock.mockRestore());
    expect(await move()).toMatchObject({ status: 'updated' });
  },
);

test('the first save stores no file again that the person’s own Git has', async () => {
  const { folder, port, git, save } = openProject();
  git('init', '--quiet', '--initial-branch=main');
  const many = 120; // Git packs as many new objects as these, also when it had them already
  // Each file contains its own number, since equal contents would be a single object and not 120.
  const files = Object.fromEntries(Array.from({ length: many }, (_, index) => [index, `${index}`]));
  for (const [path, text] of Object.entries(files)) writeFileSync(join(folder, path), text);
  git('add', '.');
  git('commit', '--quiet', '--message=Drew');
  await port.initStore();
  await save(treeOf({ ...files, more: 'new' }));
  // Storing the 120 known files again would have left a pack. Just the new file, its tree and the
  // commit were needed.
  expect(git('count-objects', '-v')).toContain('in-pack: 0');
  git('fsck', '--strict');
});

test('versions are tags that Git shows, and can be renamed', async () => {
  const { port, git, save } = openProject();
  await port.initStore();
  const first = await save(treeOf({ a: '1' }));
  git('tag', 'v3'); // of the person's own
  // Both ask at the same time and still have to get different numbers. Counting goes on behind v3,
  // although that tag is no version.
  const [two, four] = await Promise.all(
    ['Printed', 'Sent to Grace'].map((name) =>
      port.tag({ revisionId: first, name, actor: ada, createdAt: 5500 }),
    ),
  );
  expect([two?.number, four?.number]).toEqual([4, 5]);
  expect(git('tag')).toBe('v3\nv4\nv5');
  const renamed = await port.tag({ revisionId: first, name: 'Glued', number: 4, actor: ada });
  expect(await port.listTags()).toEqual([renamed, four]);
  // A tag keeps its time in whole seconds, so 5500 comes back as 5000. Renaming without createdAt
  // keeps that time.
  expect(renamed).toEqual({ ...two, name: 'Glued', createdAt: 5000 });
  expect(git('tag', '--list', '--format=%(subject)', 'v4')).toBe('Glued');
  await expect(port.tag({ revisionId: first, name: 'x', number: 3, actor: ada })).rejects.toThrow(
    'v3 is held by a tag that is not a version.',
  );
});

test('what other programs left in a repository neither hides its history nor ends saving', async () => {
  const { port, git, folder, save } = openProject();
  await port.initStore();
  const first = await save(treeOf({ a: 'one' }));
  const tree = git('rev-parse', 'main^{tree}');
  // In turn: a time zone with too many digits, no space before the time, no name, and no time at
  // all.
  const people = ['Ada <a@b> 12 +051800', 'Ada <a@b>12 +0000', '<a@b> 12 +0000', 'Ada <a@b>'];
  for (const person of people) {
    const input = `tree ${tree}\nparent ${first}\nauthor ${person}\ncommitter ${person}\n\nOld\n`;
    // Without "--literally", Git would refuse to write such a commit.
    const old = git('hash-object', '-t', 'commit', '-w', '--literally', '--stdin', { input });
    // The history has to go on to the parent behind the malformed commit.
    expect((await port.log({ heads: [old] })).map(({ id }) => id)).toEqual([old, first]);
  }

  const input = `object ${first}\ntype commit\ntag v2\n\nWithout a tagger\n`;
  const tag = git('hash-object', '-t', 'tag', '-w', '--literally', '--stdin', { input });
  git('update-ref', 'refs/tags/v2', tag);
  // The name fits a version, but a tag without a tagger is not listed as one, and doesn't make the
  // list fail.
  expect(await port.listTags()).toEqual([]);

  // From here on Git shows "two" wherever the blob with "one" is named. A revision has to give
  // what it was saved with, so the port must not follow the replacement.
  git('replace', git('rev-parse', 'main:a'), git('hash-object', '-w', '--stdin', { input: 'two' }));
  expect(textsOf(await port.readTree(first))).toEqual({ a: 'one' });

  symlinkSync('a', join(folder, 'link'));
  git('add', 'link');
  git('commit', '--quiet', '--message=A link');
  const linked = await port.readTree(git('rev-parse', 'HEAD'));
  expect(textsOf(linked)).toEqual({ a: 'one', link: { to: 'a' } });
  const large = Buffer.alloc(5 * 1024 * 1024, 'x');
  const saved = await save(treeOf({ a: 'one', link: 'one', 'scan.stl': large }));
  // The path "link" is saved as a plain file here, in place of the link that the person's Git
  // committed.
  expect(await port.listTree(saved)).toHaveLength(3);
  // Saving the tree that was read gives the same tree id as the commit "A link", so the link was
  // written as a link again. After this save that commit is two steps back, hence HEAD~2.
  expect(git('rev-parse', `${await save(linked!)}^{tree}`)).toBe(git('rev-parse', 'HEAD~2^{tree}'));
});

test('large files lie beside the commits, and the person’s own Git puts them in place', async (context) => {
  context.skip(!canRun('git-lfs'));
  const { port, git, folder, save } = openProject();
  await port.initStore();
  const large = Buffer.alloc(5 * 1024 * 1024, 'solid\n');
  writeFileSync(join(folder, 'scan.stl'), large);
  // The content comes in two uneven pieces. The size of the pointer has to be that of both
  // together.
  const pointer = await port.storeLargeObject(async function* () {
    yield large.subarray(0, 1000);
    yield large.subarray(1000);
  });
  expect(pointer.size).toBe(large.length);
  const attributes = 'scan.stl filter=lfs diff=lfs merge=lfs -text\n';
  writeFileSync(join(folder, '.gitattributes'), attributes);
  const revision = await save(treeOf({ 'scan.stl': large, '.gitattributes': attributes }));

  const listed = await port.listTree(revision);
  // The revision lists the short pointer text in place of the 5 MiB.
  expect(listed.find(({ path }) => path === 'scan.stl')!.size).toBeLessThan(200);
  // The large file on the disk counts as unchanged: Git's own LFS filter makes the same pointer
  // from it as the port did. The .gitignore was not in the saved tree and stays untracked.
  expect(git('status', '--porcelain')).toBe('?? .gitignore');
  git('checkout', '--force', revision, '--', 'scan.stl');
  expect(readFileSync(join(folder, 'scan.stl')).equals(large)).toBe(true);

  const tree = await port.readTree(revision);
  expect(tree?.file('scan.stl')?.largeObject).toEqual(pointer);
  expect(Buffer.from((await port.readLargeObject(pointer))!).equals(large)).toBe(true);
  // The same files again make the same tree.
  const again = await port.writeRevision(revisionOf(tree!, [revision]));
  // A tree that was read has the large content at hand. Had it been written as an ordinary file
  // instead of its pointer, the id would differ.
  expect(again.treeId).toBe((await port.readRevision(revision))!.treeId);

  const lost = { oid: 'f'.repeat(64), size: 9 };
  expect(await port.readLargeObject(lost)).toBeUndefined();
  // A well-formed pointer to an object that the store lacks.
  const text = `version https://git-lfs.github.com/spec/v1\noid sha256:${lost.oid}\nsize 9\n`;
  const other = await save(treeOf({ 'lost.stl': bytes(text) }), 'other');
  // With "local", the text of the pointer stands in for the missing content. Without that option,
  // the whole read is rejected, as the last check shows.
  expect(textsOf(await port.readTree(other, { largeObjects: 'local' }))).toEqual({
    'lost.stl': text,
  });
  await expect(port.readTree(other)).rejects.toMatchObject({ code: 'MISSING_LARGE_OBJECT' });
});
