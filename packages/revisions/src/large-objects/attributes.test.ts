/*
 * Holds the reading of attributes against Git itself: the same files are written to a repository,
 * "git check-attr" is asked about a list of paths, and both answers must agree. One test does so
 * with chosen lines, another with many random patterns, each with and without regard to case. The
 * remaining tests have fixed answers, for letters whose case is hard to fold, for the three-way
 * verdict, and for a pattern with many stars.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { createRandom } from '@zorlen/core/testing';
import { expect, test } from 'vitest';
import { createRepository } from '../fixtures/git-folder.ts';
import { attributeMatcher } from './attribute-pattern.ts';
import { filterStateOf, largeObjectVerdict } from './attributes.ts';

/**
 * The order matters, as the last matching line decides: "kept.raw" must follow "*.raw". "huge"
 * reaches the filter through "large", a macro within a macro. The file in "sub" has Windows line
 * ends, uses the root's macro and defines "own", which has no effect outside the root's file.
 */
const attributes = {
  '.gitattributes': [
    '[attr]large filter=lfs -text',
    '[attr]huge large diff=none',
    '*.stl filter=lfs',
    '/only.top huge',
    'docs/*.pdf large',
    'scans/** filter=lfs',
    '**/deep/x.bin filter=lfs',
    'a/**/b.step filter=lfs',
    'file?.obj filter=lfs',
    '[a-c]x.obj filter=lfs',
    '[!a-c]y.obj filter=lfs',
    String.raw`star\*.txt filter=lfs`,
    '"with space.stl" -filter',
    'folder/ filter=lfs',
    '*.raw filter=lfs',
    'kept.raw !filter',
    '*.enc filter=crypt',
    '*.twice filter=lfs filter=other',
    '# *.txt filter=lfs',
    '*.unrelated text',
  ].join('\n'),
  'sub/.gitattributes':
    '*.stl -filter\r\n*.mine filter=lfs\r\nlocal large\r\n[attr]own filter=lfs\r\nx.own own',
};

const paths = `
  a.stl, sub/a.stl, sub/inner/a.stl, with space.stl, A.STL, only.top, in/only.top,
  docs/x.pdf, docs/a/x.pdf, scans/a/b, scans, deep/x.bin, q/deep/x.bin, xdeep/x.bin,
  a/b.step, a/x/y/b.step, a/xb.step, file1.obj, file12.obj, bx.obj, dx.obj, ay.obj,
  dy.obj, star*.txt, stars.txt, folder/x, x.raw, kept.raw, x.enc, x.twice, x.txt,
  x.unrelated, sub/x.mine, x.mine, sub/local, sub/x.own`
  .split(',')
  .map((path) => path.trim());

test.each([false, true])('reads attributes as Git does (ignoring case: %s)', (ignoreCase) => {
  const { folder, git } = createRepository();
  for (const [path, text] of Object.entries(attributes)) {
    mkdirSync(dirname(join(folder, path)), { recursive: true });
    writeFileSync(join(folder, path), text);
  }
  const listed = git(
    '-c',
    `core.ignoreCase=${ignoreCase}`,
    'check-attr',
    '-z',
    'filter',
    '--',
    ...paths,
  );
  // With "-z", each path gives three fields: path, attribute and value. The value for the second
  // path is therefore field 5.
  const fields = listed.split('\0');
  const stateOf = filterStateOf(new Map(Object.entries(attributes)), { ignoreCase });
  // Git prints the bare value where ours keeps the "=", and "unspecified" where ours has no entry.
  const inGitsWords = (state = 'unspecified') => state.replace(/^=/, '');
  expect(paths.map((path) => [path, inGitsWords(stateOf(path))])).toEqual(
    paths.map((path, index) => [path, fields[index * 3 + 2]]),
  );
});

test.each([false, true])(
  'matches random patterns as Git does (ignoring case: %s)',
  (ignoreCase) => {
    const random = createRandom(7);
    // Strings one to six parts together. It hides the "join" of "node:path" in this test, so the
    // path of the file below is written out.
    const join = (parts: readonly string[]) =>
      Array.from({ length: 1 + random(6) }, () => parts[random(parts.length)]).join('');
    // Leaves out strings with a slash at either end or two in a row, among patterns as well as
    // paths.
    const isWhole = (path: string) => !/^\/|\/$|\/\//.test(path);
    const some = (parts: readonly string[], count: number) =>
      [...new Set(Array.from({ length: count }, () => join(parts)))].filter(isWhole);
    const isUsual = (pattern: string) => !/[^/]\*\*|\*\*[^/]/.test(pattern); // Git reads others in its own way
    const patterns = some(['a', 'b', 'B', 'é', '/', '*', '**/', '[ab]'], 600).filter(isUsual);
    const asked = some(['a', 'b', 'A', 'B', 'é', '/'], 200);
    const { folder, git } = createRepository();
    // Each pattern sets an attribute of its own, such as "p12", so that one call to Git tells
    // which patterns match which paths.
    const lines = patterns.map((pattern, index) => `${pattern} p${index}`);
    writeFileSync(`${folder}/.gitattributes`, lines.join('\n'));
    const input = asked.join('\0');
    const listed = git(
      '-c',
      `core.ignoreCase=${ignoreCase}`,
      'check-attr',
      '-z',
      '--stdin',
      '--all',
      {
        input,
      },
    );
    // Turns the fields "a/b", "p12" and "set" into "a/b 12", the same form that our matches get.
    const theirs = new Set(
      listed.matchAll(/([^\0]+)\0p(\d+)\0set\0/g).map(([, ...pair]) => pair.join(' ')),
    );
    const matchers = patterns.map((pattern) => attributeMatcher(pattern, ignoreCase));
    const ours = asked.flatMap((path) =>
      matchers.flatMap((matches, index) => (matches(path) ? `${path} ${index}` : [])),
    );
    // Two empty sets would be equal, so this makes sure that Git found enough matches for the
    // comparison to mean something.
    expect(theirs.size).toBeGreaterThan(500);
    expect(new Set(ours)).toEqual(theirs);
  },
);

// Pattern and path differ in case alone, so the same pair must fail once case counts. The emoji
// takes two UTF-16 code units but has to be read as one character.
test.each([
  ['*ΟΔΟΣ.stl', 'a/οδοσ.stl'], // a small "Σ" looks otherwise at the end of a word
  ['[ab]😀?.STL', 'b😀x.stl'],
  ['**/É/*', 'é/x'],
])('%s matches %s where case does not count', (pattern, path) => {
  expect(attributeMatcher(pattern, true)(path)).toBe(true);
  expect(attributeMatcher(pattern)(path)).toBe(false);
});

test('tells files that are kept from Git LFS from those that no line speaks of', () => {
  const verdict = largeObjectVerdict(new Map(Object.entries(attributes)));
  // "kept.raw" is false because a line resets its filter explicitly, and "x.enc" because it has
  // another filter. Only "x.txt", which just a comment mentions, stays undefined.
  expect(['x.raw', 'kept.raw', 'x.enc', 'x.txt'].map(verdict)).toEqual([
    true,
    false,
    false,
    undefined,
  ]);
  expect(largeObjectVerdict(new Map())('x.raw')).toBeUndefined();
  const files = new Map(Object.entries(attributes));
  // Both the folder "sub" and the pattern "*.mine" have to match without regard to case here.
  expect(largeObjectVerdict(files, { ignoreCase: true })('Sub/X.MINE')).toBe(true);
});

test('patterns that would hold a regular expression for minutes are read at once', () => {
  // A backtracking expression could try a huge number of ways to share out the letters among a
  // hundred stars before it finds that the final "b" is absent.
  const pattern = `${'*a'.repeat(100)}b filter=lfs`;
  const verdict = largeObjectVerdict(new Map([['.gitattributes', pattern]]));
  expect(verdict('a'.repeat(5000))).toBeUndefined();
});
