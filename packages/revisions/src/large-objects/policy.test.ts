/*
 * Checks which files are recorded as Git LFS pointers and which attribute lines that calls for.
 * `cleanLargeObjects` yields the tree with pointers and the objects taken out of it,
 * `withOwedAttributes` a tree with the lines added, or nothing if none is owed, and
 * `largeFileRule` a verdict by path and size. The last tests cover the generated blocks and the
 * strict form of a pointer.
 */
import { expect, test } from 'vitest';
import { bytes, textsOf, treeOf } from '../fixtures/revisions.ts';
import { blobOid } from '../objects/blob-ids.ts';
import {
  generatedGitattributesContent,
  generatedIgnoreContent,
  generatedTrackedPatterns,
} from './generated-blocks.ts';
import { lfsPointerFor, readLfsPointer } from './pointer.ts';
import {
  cleanLargeObjects,
  largeFileRule,
  largeObjectThresholdBytes,
  withOwedAttributes,
} from './policy.ts';

/**
 * One byte over the threshold, so size alone can make it a large object.
 */
const large = Buffer.alloc(largeObjectThresholdBytes + 1, 'x');
const options = { format: 'sha1' } as const;
const pointersIn = (tree: ReturnType<typeof treeOf>) =>
  Array.from(tree.entries())
    .filter(({ content }) => readLfsPointer(content))
    .map(({ path }) => path)
    .toSorted();

test('records what the attributes say, and what is too large, as pointers', () => {
  const tree = treeOf({
    '.gitattributes': '*.stl filter=lfs\n*.log -filter\n',
    'small.stl': 'solid',
    'empty.stl': '',
    'large.log': large,
    'large.dat': large,
    'small.dat': 'x',
  });
  const { tree: recorded, objects } = cleanLargeObjects(tree, options);
  // `small.stl` goes by its attribute despite its 5 bytes, and `large.dat` by its size. `-filter`
  // keeps `large.log` out however large it is, and an empty file stays empty.
  expect(pointersIn(recorded)).toEqual(['large.dat', 'small.stl']);
  expect(new Set(objects.values())).toEqual(new Set([bytes('solid'), large]));
  // Cleaning a tree that already holds the pointers must hand back the same instance, not an equal
  // copy.
  expect(cleanLargeObjects(recorded, options).tree).toBe(recorded);
});

test('a repository that began without Git LFS goes on as it is', () => {
  const recorded = (content: Uint8Array) => ({
    oid: blobOid(content, 'sha1'),
    size: content.length,
  });
  // What the history already holds. `old.dat` was as large before, and `same.stl` has the blob id
  // of its present content. `liquid` and `solid!` both have 6 bytes, so only the id shows that
  // `changed.stl` is another.
  const basis = [
    new Map([
      ['old.dat', { oid: 'x', size: large.length }],
      ['same.stl', recorded(bytes('solid'))],
      ['changed.stl', recorded(bytes('liquid'))],
    ]),
  ];
  const tree = treeOf({
    '.gitattributes': '*.stl filter=lfs\n',
    'old.dat': large,
    'new.dat': large,
    'same.stl': 'solid',
    'changed.stl': 'solid!',
  });
  const { tree: cleaned } = cleanLargeObjects(tree, { ...options, basis });
  expect(pointersIn(cleaned)).toEqual(['changed.stl', 'new.dat']);
  // `changed.stl` is covered by the person's `*.stl` line and `old.dat` stays as it is, so only
  // `new.dat` needs a line.
  const owed = withOwedAttributes(tree, { ...options, basis });
  expect([...generatedTrackedPatterns(String(textsOf(owed)!['.gitattributes']))]).toEqual([
    '/new.dat',
  ]);
});

const megabyte = 1_000_000;

// `from` is the smallest of the tried sizes that counts as large. An adopted repository gets the
// low limit only if Git LFS is there and the person's own attributes use it. In the last row,
// neither the commented line nor the application's own block counts as such use.
test.each([
  { from: 5, hasGitLfs: true, isAdopted: false, attributes: '' },
  { from: 101, hasGitLfs: false, isAdopted: false, attributes: '' },
  { from: 101, hasGitLfs: true, isAdopted: true, attributes: '' },
  { from: 5, hasGitLfs: true, isAdopted: true, attributes: '*.psd filter=lfs' },
  { from: 101, hasGitLfs: false, isAdopted: true, attributes: '*.psd filter=lfs' },
  {
    from: 101,
    hasGitLfs: true,
    isAdopted: true,
    attributes: generatedGitattributesContent('# *.psd filter=lfs\n', ['huge.stl']),
  },
])(
  'Git LFS gets files from $from MB on (there: $hasGitLfs, in the person’s own repository: $isAdopted, $attributes)',
  ({ from, attributes, ...keepers }) => {
    const isLarge = largeFileRule(new Map([['.gitattributes', attributes]]), { keepers });
    const sizes = [1, 5, 99, 101, 3000];
    // No pattern in the table matches `scan.stl`, so its size decides alone.
    const large = sizes.filter((size) => isLarge('scan.stl', size * megabyte));
    expect(large).toEqual(sizes.filter((size) => size >= from));
  },
);

test('a file stays in the history as long as hosts take it, or have it already', () => {
  const before = { 'small.dat': 3, 'scan.dat': 95, 'huge.dat': 150 };
  const recorded = Object.entries(before).map(
    ([path, size]) => [path, { oid: path, size: size * megabyte }] as const,
  );
  // The sizes in the basis matter: growing from 3 to 6 MB makes a file large, from 95 to 99
  // doesn't, and from 95 to 101 does. A file that had 150 MB before may grow to 151.
  const isLarge = largeFileRule(new Map(), { basis: [new Map(recorded)] });
  expect(isLarge('small.dat', 6 * megabyte)).toBe(true);
  expect(isLarge('scan.dat', 99 * megabyte)).toBe(false);
  expect(isLarge('scan.dat', 101 * megabyte)).toBe(true);
  expect(isLarge('huge.dat', 151 * megabyte)).toBe(false);
});

test('large files get a line in the attributes, once', () => {
  const tree = treeOf({ 'my [big] file.dat': large, 'a/b': 'small' });
  const owing = withOwedAttributes(tree, options)!;
  // Spaces turn into `?`, since a pattern ends at a space, and only the opening bracket needs a
  // backslash.
  expect(textsOf(owing)!['.gitattributes']).toContain(
    String.raw`/my?\[big]?file.dat filter=lfs diff=lfs merge=lfs -text`,
  );
  expect(withOwedAttributes(owing, options)).toBeUndefined();
  // Shows that the escaped pattern really matches the path it was made from.
  expect(pointersIn(cleanLargeObjects(owing, options).tree)).toEqual(['my [big] file.dat']);
});

test('the application’s lines stand among those of the person, who may move them', () => {
  const first = generatedGitattributesContent('*.txt text', ['b']);
  // Takes away the line before the block and puts one with a Windows line end behind it, so the
  // block now stands first in a text of mixed line ends.
  const moved = `${first.replace('*.txt text\n', '')}*.md text\r\n`;
  const second = generatedGitattributesContent(moved, ['a', 'b']);
  // `/b` comes from the existing block and from the argument, yet is listed once.
  expect([...generatedTrackedPatterns(second)]).toEqual(['/a', '/b']);
  expect(second.endsWith('*.md text\r\n')).toBe(true);
  // Without new files, the patterns are read back from the block, so writing it again must change
  // nothing.
  expect(generatedGitattributesContent(second)).toBe(second);
  const ignores = generatedIgnoreContent('out/\n', ['/more/']);
  expect(ignores).toMatch(/^out\/\n# .*\n(?:.+\n)*\/more\/\n# .*\n$/);
  expect(generatedIgnoreContent(ignores, ['/more/'])).toBe(ignores);
});

test.each([
  ['a fourth line', (text: string) => `${text}x\n`],
  ['no last line feed', (text: string) => text.trimEnd()],
  ['Windows line ends', (text: string) => text.replaceAll('\n', '\r\n')],
  ['capital digits', (text: string) => text.replace(/sha256:\w+/, (oid) => oid.toUpperCase())],
  ['a size of 20 digits', (text: string) => text.replace(/size .*/, `size ${'1'.repeat(20)}`)],
  ['another version', (text: string) => text.replace('v1', 'v2')],
])('a text with %s is no pointer', (_name, change) => {
  const { pointer, bytes: file } = lfsPointerFor(bytes('content'));
  // The unchanged text has to be read first. Otherwise a reader that refuses everything would pass
  // each of these cases.
  expect(readLfsPointer(file)).toEqual(pointer);
  expect(readLfsPointer(bytes(change(Buffer.from(file).toString())))).toBeUndefined();
});
