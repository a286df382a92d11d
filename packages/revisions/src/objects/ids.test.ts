/*
 * Compares the ids computed for contents and trees with those of Git, and checks how revision
 * trees behave when they change. The first test gives Git and the tree the same files, Git by way
 * of its index, and expects equal ids in both object formats. The others show that a changed tree
 * leaves the earlier one intact and shares its untouched folders, that paths are unique once
 * normalized, and that a digest can't be used again.
 */
import { expect, test } from 'vitest';
import type { ObjectFormat } from '../contract/port.ts';
import { ImmutableRevisionTree } from '../contract/tree.ts';
import { createRepository } from '../fixtures/git-folder.ts';
import { blobOid, createBlobHashing } from './blob-ids.ts';
import { createDigest } from './object-format.ts';
import { revisionTreeId, treeObject } from './tree-ids.ts';

const bytes = (text: string) => Buffer.from(text);

for (const format of ['sha1', 'sha256'] satisfies ObjectFormat[]) {
  test(`gives contents and trees the ${format} ids that Git gives them`, async () => {
    const { git } = createRepository(format);
    const large = Buffer.alloc(3 * 1024 * 1024 + 1, 'abc');
    const contents = [bytes(''), bytes('width = 40\n'), large];
    // `-w` also stores the blobs, which `write-tree` needs: it refuses an index that names missing
    // objects.
    const oids = contents.map((input) => git('hash-object', '-w', '--stdin', { input }));
    expect(contents.map((content) => blobOid(content, format))).toEqual(oids);
    // Hands over a copy, because the tree below still needs `large`.
    expect(await createBlobHashing().blobOid(Buffer.from(large), format)).toBe(oids[2]);

    // Names that sort differently as text, as bytes and as folders.
    const paths = ['a/b.txt', 'a.txt', 'a-b', 'a0', 'Ä/x', '\uffee', '\u{1f600}', 'z/z/z'];
    // In Git's order the folder "a" counts as "a/", and so comes after "a-b" and "a.txt" but
    // before "a0". The emoji sorts before U+FFEE as UTF-16 but after it as UTF-8 bytes.
    const tree = new ImmutableRevisionTree(
      paths.map((path, index) => ({
        path,
        content: contents[index % 3]!,
        mode: index % 2 ? '100755' : '100644',
      })),
    );
    // Repeats the choice of mode and content from above, since both sides must describe the same
    // files. With `-z`, entries end in NUL and paths need no quoting.
    const listing = paths.map((path, index) => {
      const mode = index % 2 ? '100755' : '100644';
      return `${mode} ${oids[index % 3]}\t${path}\0`;
    });
    git('update-index', '-z', '--index-info', { input: listing.join('') });
    expect(revisionTreeId(tree, format)).toBe(git('write-tree'));
    expect(revisionTreeId(new ImmutableRevisionTree(), format)).toBe(
      git('hash-object', '-t', 'tree', '--stdin', { input: '' }),
    );
  });
}

test('a changed tree shares its other folders and never changes the tree before it', async () => {
  const files = ['a/one', 'a/two', 'b/c/three', 'four'];
  const before = new ImmutableRevisionTree(files.map((path) => ({ path, content: bytes(path) })));
  // `undefined` removes a path, and removing one that doesn't exist does nothing. One file goes
  // and one comes, so the size stays 4.
  const after = before.with(
    new Map([
      ['a/one', { content: bytes('new'), mode: '100755' }],
      ['b/c/three', undefined],
      ['none/such', undefined],
      ['d/five', { content: bytes('five') }],
    ]),
  );
  expect([...after.entries()].map(({ path }) => path).toSorted()).toEqual([
    'a/one',
    'a/two',
    'd/five',
    'four',
  ]);
  expect([after.size, before.size]).toEqual([4, 4]);
  expect(after.mode('a/one')).toBe('100755');
  expect(before.get('a/one')).toEqual(bytes('a/one'));
  expect(before.has('b/c/three')).toBe(true);
  expect(after.root.folders.has('b')).toBe(false); // Git knows no empty folders
  // The id depends on the files alone, not on the steps that led to them: a tree built afresh from
  // the same entries has the same one.
  expect(revisionTreeId(after, 'sha1')).toBe(
    revisionTreeId(new ImmutableRevisionTree(after.entries()), 'sha1'),
  );

  const changed = after.with(new Map([['four', { content: bytes('4') }]]));
  const [one, other] = [await treeObject(after, 'sha1'), await treeObject(changed, 'sha1')];
  const folderOf = ({ entries }: typeof one) => entries.find(({ name }) => name === 'a');
  expect(folderOf(other)).toMatchObject({ oid: folderOf(one)?.oid });
  // Not just equal but the same object: a change copies only the folders on the way to the changed
  // file.
  expect(changed.root.folders.get('a')).toBe(after.root.folders.get('a'));
});

// "a//./b" normalizes to "a/b". The second file is refused instead of silently replacing the
// first.
test('refuses two spellings of one path', () => {
  const files = ['a/b', 'a//./b'].map((path) => ({ path, content: bytes('') }));
  expect(() => new ImmutableRevisionTree(files)).toThrow('Duplicate revision tree path: a/b');
});

test('a digest ends once', () => {
  const digest = createDigest('sha1');
  digest.finish();
  const again = 'This digest has already finished; start another one.';
  expect(() => digest.finish()).toThrow(again);
  expect(() => digest.update('')).toThrow(again);
  // The cast gets past the type check, to show that the format is also checked at run time.
  expect(() => createDigest('md5' as 'sha1')).toThrow('Unknown Git object format');
});
