/*
 * Runs whole greps through `withHostContentCalls`, over files in memory and an index made from
 * them. `filesOf` returns the spied `readFile` along with the grep, so tests can check what was
 * read as well as what was found. Most greps here use the real matcher thread, as no other channel
 * is given. Tests change the texts or the handlers after the index is made to bring about files
 * that are gone, too large or read in batches.
 */
import type { FileIndexRow } from '@zorlen/types';
import { expect, test, vi } from 'vitest';
import { refusal } from '../../../errors.ts';
import type { GrepOptions } from '../../calls.ts';
import { withHostContentCalls } from '../content-calls.ts';

/** Files in memory with an index of them. */
function filesOf(texts: Record<string, string>, known: Record<string, Partial<FileIndexRow>> = {}) {
  // Looks the text up when called, while the rows below are made at once. Deleting a text later
  // thus leaves a file that is listed but can't be read.
  const readFile = vi.fn(async (path: string) => {
    const text = texts[path];
    if (text === undefined) throw refusal('ENOENT', 'no such file', path);
    return new TextEncoder().encode(text);
  });
  // The length of the string serves as the size in bytes, which holds for ASCII text like that
  // used here.
  const rows = Object.entries(texts).map(([path, { length }]): FileIndexRow => {
    return { path, type: 'file', size: length, mtimeMs: 0, ...known[path] };
  });
  // With neither `listTree` nor `readSmallFiles`, files are listed with their sizes and each is
  // read by itself.
  const handlers = { readFile: readFile as never, statTree: async () => rows };
  return { texts, readFile, handlers, grep: withHostContentCalls(handlers).grep! };
}

test.for<[pattern: string, options: GrepOptions, matched: string[]]>([
  ['a.c', {}, ['a.c', 'abc', 'A.C']],
  ['a.c', { fixedStrings: true }, ['a.c', 'A.C']],
  ['a.c', { caseSensitive: true }, ['a.c', 'abc']],
  ['a.c', { glob: 'src/*' }, []],
  ['(', { fixedStrings: true }, ['(']],
])('%s with %o', async ([pattern, options, matched]) => {
  // Each line is a case: "abc" tells the dot of an expression from a literal one, "A.C" shows the
  // regard for case, and "(" would be an invalid expression unless taken as fixed text.
  const { grep } = filesOf({ a: 'a.c\nabc\nA.C\n(' });
  const { matches } = await grep(pattern, options);
  expect(matches.map(({ text }) => text)).toEqual(matched);
});

test('skips what is binary, too large or gone, and reads as little as it needs', async () => {
  // 5 MiB is above the default bound of 4 MiB.
  const large = 'x'.repeat(5 * 1024 * 1024);
  const { texts, readFile, grep } = filesOf(
    { text: 'x', known: 'x', sniffed: '\0x', large, gone: 'x', folder: '' },
    { known: { contentKind: 'binary' }, folder: { type: 'dir' } },
  );
  delete texts['gone'];
  const result = await grep('x');
  // The four skipped are "known" and "large", ruled out by the index, and "sniffed" and "gone",
  // found out by reading. The folder counts as neither searched nor skipped.
  expect(result).toMatchObject({ filesSearched: 1, filesSkipped: 4, truncated: false });
  expect(result.matches).toEqual([{ path: 'text', line: 1, column: 1, text: 'x' }]);
  expect(readFile.mock.calls.flat()).toEqual(['text', 'sniffed', 'gone']);
  // A file of exactly the permitted size is still searched, so "large" joins "text".
  expect(await grep('x', { maxFileBytes: large.length })).toMatchObject({ filesSearched: 2 });

  // The rejection hits the first read, that of "text". Not being a regular file only adds one to
  // the skipped, 4 + 1 = 5, whereas the missing permission below fails the whole grep.
  readFile.mockRejectedValueOnce(refusal('EOPNOTSUPP', 'not a regular file', 'text'));
  expect(await grep('x')).toMatchObject({ filesSearched: 0, filesSkipped: 5 });
  readFile.mockRejectedValueOnce(refusal('EACCES', 'permission denied', 'text'));
  await expect(grep('x')).rejects.toMatchObject({ code: 'EACCES' });
});

test.for<[lines: number, limit: number, truncated: boolean]>([
  [5, 3, true],
  [3, 3, false],
])('of %d matches it tells %d at most', async ([lines, limit, truncated]) => {
  // Reaching the limit isn't enough for `truncated`: there has to be a match beyond it, so 3 of 3
  // gives `false`.
  const { grep } = filesOf({ a: 'x\n'.repeat(lines) });
  const result = await grep('x', { limit });
  expect([result.matches.length, result.truncated]).toEqual([limit, truncated]);
});

test('leaves files unread once it has enough, and tells matches in the order of the files', async () => {
  const paths = Array.from({ length: 100 }, (_, index) => `file ${index}`);
  // With two matches in each file, the first 10 files fill the limit of 20. More may have been
  // read ahead by then, so the test only asks for fewer than all 100.
  const { readFile, grep } = filesOf(Object.fromEntries(paths.map((path) => [path, 'x\nx'])));
  const result = await grep('x', { limit: 20 });
  expect(result).toMatchObject({ filesSkipped: 0, truncated: true });
  expect(result.filesSearched).toBe(readFile.mock.calls.length);
  expect(result.filesSearched).toBeLessThan(paths.length);
  expect(result.matches.map(({ path }) => path)).toEqual(
    paths.slice(0, 10).flatMap((path) => [path, path]),
  );
});

test('reads small files in batches, and others by themselves unless they are too large', async () => {
  const paths = Array.from({ length: 600 }, (_, index) => `file ${index}`);
  // Each file contains its own path, so the matched texts show the order of the files.
  const { texts, handlers } = filesOf(Object.fromEntries(paths.map((path) => [path, path])));
  const others = new Map([
    ['file 300', 300_000],
    ['file 400', 5 * 1024 * 1024],
  ]);
  const readSmallFiles = vi.fn(async (batch: readonly string[]) => {
    const small = batch.filter((path) => !others.has(path));
    return new Map(small.map((path) => [path, new TextEncoder().encode(texts[path])]));
  });
  const { grep } = withHostContentCalls({
    ...handlers,
    readSmallFiles,
    // These rows have no size, so the index can't rule out "file 400"; its size has to come from
    // `stat`.
    listTree: async () => paths.map((path) => ({ path, type: 'file' })),
    stat: async (path) => ({ type: 'file', size: others.get(path)!, mtimeMs: 0 }),
  });
  const { matches, ...summary } = await grep!('file');
  expect(matches.map(({ text }) => text)).toEqual(paths.filter((path) => path !== 'file 400'));
  expect(summary).toEqual({ filesSearched: 599, filesSkipped: 1, truncated: false });
  // 300,000 bytes are within the bound, so "file 300" is read alone. "file 400" is skipped on its
  // size without a read.
  expect(handlers.readFile).toHaveBeenCalledExactlyOnceWith('file 300');
  expect(readSmallFiles.mock.calls.length).toBeLessThan(10);
});

test('a pattern that is none is refused before anything is read', async () => {
  const { readFile, grep } = filesOf({ a: '(' });
  // The expression is built before the listing starts, so the error comes before any file is
  // touched.
  await expect(grep('(')).rejects.toMatchObject({
    code: 'EINVAL',
    message: expect.stringMatching(/^Invalid grep pattern: /),
  });
  expect(readFile).not.toHaveBeenCalled();
});

test('a runaway pattern holds up nobody and is stopped', async () => {
  const { readFile, grep } = filesOf({ trap: `${'a'.repeat(40)}!`, b: 'aa' });
  // The expectation is attached right away, so that the rejection has a handler while the other
  // grep is awaited.
  const search = grep('^(a+)+$');
  const stopped = expect(search).rejects.toMatchObject({
    code: 'ETIMEDOUT',
    message: 'The grep pattern took longer than 5000 ms on trap; its matcher was stopped.',
  });
  // Once both files have been read, the first search has what it needs to start matching.
  await expect.poll(() => readFile.mock.calls).toHaveLength(2);
  expect(await grep('aa$')).toMatchObject({ filesSearched: 2 }); // while the other still runs
  await stopped;
});
