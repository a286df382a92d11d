/*
 * Calls the edit tool on real files in a project made for each case, then compares both the answer
 * and the bytes on disk. The tables cover how the old text is found, how line breaks are kept and
 * which edits are refused. The later tests turn to edits bound to a digest and to a file that
 * changes between reading and writing.
 */
import { readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { contentDigestOf } from '@zorlen/core';
import { expect, test, vi } from 'vitest';
import { openProject } from '../fixtures/project.ts';
import { editFileMaxBytes } from './text-snapshot.ts';

const utf8 = (text: string) => new TextEncoder().encode(text);

// The first row would fail if the new text were used as a replacement pattern, where '$&' means
// the match. In the fourth, '\nb' matches the whole '\r\nb', so no lone '\r' is left behind. In
// the last, the zero-width space lies outside the match and has to survive.
test.for<[what: string, before: string, oldString: string, newString: string, after: string]>([
  ['puts the text in as it stands', 'a = 4\n', '4', "$& $1 $'", "a = $& $1 $'\n"],
  ['deletes', 'a = 4 // mm\n', ' // mm', '', 'a = 4\n'],
  ['finds "\\n" in "\\r\\n", and keeps it', 'a\r\nb\r\n', 'a\nb', 'c\nd\ne', 'c\r\nd\r\ne\r\n'],
  ['takes no line break apart', 'a\r\nb\r\nc', '\nb', '\nd', 'a\r\nd\r\nc'],
  ['adds lines with the breaks of the file', 'a\r\nb\r\n', 'b', 'b\nc', 'a\r\nb\r\nc\r\n'],
  ['keeps the byte-order mark', '\ufeffa\r\nb', 'a\n', 'c\n', '\ufeffc\r\nb'],
  ['forgives blanks at the ends of lines', 'if\n  a\nend', 'if  \n  a \n', 'b\n', 'b\nend'],
  ['forgives blanks that the file has', 'if \t\n  a\nend', 'if\n  a', 'b', 'b\nend'],
  ['takes typographic signs for plain ones', '// “3 µm – 4”', '"3 μm - 4"', '5', '// 5'],
  ['leaves what surrounds such signs', 'a\u200b “b” c', '"b" c', 'd', 'a\u200b d'],
])('an edit %s', async ([, before, oldString, newString, after]) => {
  const { root, call } = await openProject({ 'a.kcl': before });
  const result = await call('edit_file', { targetFile: 'a.kcl', oldString, newString });
  expect(result).toMatchObject({ isError: false, occurrences: 1 });
  // Decoding in Node keeps a byte-order mark, so a lost one would show here.
  expect(await readFile(join(root, 'a.kcl'), 'utf8')).toBe(after);
  expect(result['revision']).toEqual({ path: 'a.kcl', digest: contentDigestOf(utf8(after)) });
});

test('an edit tells how many places and lines it has changed', async () => {
  const { call } = await openProject({ 'a.kcl': 'x\nx\ny\nx' });
  // The path is written with './', yet the messages name it 'a.kcl'.
  const edit = { targetFile: './a.kcl', oldString: 'x', newString: 'z\nz' };
  expect(await call('edit_file', edit)).toMatchObject({
    errorCode: 'ambiguousMatch',
    message: 'oldString matched 3 locations. Include more context or set replaceAll.',
    retryable: true,
  });
  // Three lines of 'x' go and each is replaced by two of 'z', which makes 3 removed and 6 added.
  // The 'y' between them counts as neither.
  expect(await call('edit_file', { ...edit, replaceAll: true })).toMatchObject({
    message: 'Replaced 3 occurrences in a.kcl',
    diffStats: {
      linesAdded: 6,
      linesRemoved: 3,
      originalContent: 'x\nx\ny\nx',
      modifiedContent: 'z\nz\nz\nz\ny\nz\nz',
    },
  });
  expect(await call('edit_file', { ...edit, oldString: 'y' })).toMatchObject({
    message: 'Replaced 1 occurrence in a.kcl',
  });
});

/**
 * 'a\n' has two bytes, so half the limit in repeats fills it exactly, and one more byte is too
 * many.
 */
const large = 'a\n'.repeat(editFileMaxBytes / 2);

// In 'aaa' the text 'aa' stands at 0 and at 1, and both count although they overlap. Half a
// surrogate pair has no form in UTF-8, and the byte 0xb5 after an 'a' is no valid UTF-8. Turning
// the first 'a' of the large text into 'b' gives a unique match, so size is the only ground for
// refusal.
test.for<[what: string, before: string | Uint8Array, edit: object, refusal: object]>([
  ['an unknown text', 'a', { oldString: 'b' }, { errorCode: 'contextNotFound' }],
  ['only blanks', 'a', { oldString: '  ' }, { errorCode: 'contextNotFound' }],
  ['no text', 'a', { oldString: '' }, { errorCode: 'validationError' }],
  ['half a character', 'a', { newString: '\ud83d' }, { errorCode: 'validationError' }],
  ['one of two overlapping places', 'aaa', { oldString: 'aa' }, { errorCode: 'ambiguousMatch' }],
  [
    'a file that is too large',
    `${large}b`,
    { oldString: 'b' },
    { message: 'Target file exceeds the 262144-byte limit.' },
  ],
  [
    'to make a file too large',
    large.replace('a', 'b'),
    { oldString: 'b', newString: 'bb' },
    { message: 'Edited file exceeds the 262144-byte limit.' },
  ],
  ['UTF-16', new Uint8Array([0xff, 0xfe, 97, 0]), {}, { errorCode: 'unsupportedTextEncoding' }],
  ['Latin-1', new Uint8Array([97, 0xb5]), {}, { errorCode: 'invalidTextEncoding' }],
])('refuses to edit %s, and leaves the file', async ([, before, edit, refusal]) => {
  const { root, call } = await openProject({ a: before });
  // The row's edit is spread last, so it replaces the defaults, and a row with {} uses them as
  // they are.
  const input = { targetFile: 'a', oldString: 'a', newString: 'c', ...edit };
  expect(await call('edit_file', input)).toMatchObject({ ...refusal, isError: true });
  // Compared as bytes, since two of the files can't be decoded as UTF-8.
  const bytes = typeof before === 'string' ? utf8(before) : before;
  expect(new Uint8Array(await readFile(join(root, 'a')))).toEqual(bytes);
});

// The limit itself is still allowed, and replacing one letter with another keeps the size there.
test('edits a file of the largest size', async () => {
  const { call } = await openProject({ a: large.replace('a', 'b') });
  const edit = { targetFile: 'a', oldString: 'b', newString: 'c' };
  expect(await call('edit_file', edit)).toMatchObject({ occurrences: 1 });
});

// With a digest, the forgiving search is off: 'a\nb' isn't found in 'a\r\nb', though a plain edit
// would find it. The new text goes in as written, too, so its '\n' stays beside the '\r\n' of the
// file.
test('a reviewed edit replaces only what was reviewed, as it was quoted', async () => {
  const text = 'a\r\nb';
  const { root, call } = await openProject({ 'a.kcl': text });
  const edit = {
    targetFile: 'a.kcl',
    oldString: 'a\nb',
    newString: 'c\nd',
    expectedDigest: contentDigestOf(utf8(text)),
  };
  const notFound = await call('edit_file', edit);
  expect(notFound).toMatchObject({
    errorCode: 'editConflict',
    message: 'Reviewed literal context was not found. Read and review the file again.',
  });
  expect(notFound).not.toHaveProperty('retryable');

  expect(await call('edit_file', { ...edit, oldString: 'b' })).toMatchObject({ isError: false });
  expect(await readFile(join(root, 'a.kcl'), 'utf8')).toBe('a\r\nc\nd');
  // The edit before this one changed the file, so the digest no longer fits, even though 'a' is
  // still there.
  expect(await call('edit_file', { ...edit, oldString: 'a' })).toMatchObject({
    errorCode: 'editConflict',
    message: 'Reviewed bytes changed before commit. Read and review the file again.',
  });
});

test('an edit is planned again when somebody else has written meanwhile', async () => {
  const { root, provider, call } = await openProject({ 'a.kcl': 'width = 4' });
  // Bound before the spy takes its place, so the mock reaches the real method rather than itself.
  const read = provider.readFile.bind(provider);
  // Only the first read is altered: it returns the old bytes after the file has already been
  // overwritten, so the first write must find a mismatch.
  vi.spyOn(provider, 'readFile').mockImplementationOnce((async (path: string) => {
    const bytes = await read(path);
    await writeFile(join(root, path), 'height = 2\nwidth = 4');
    return bytes;
  }) as never);
  const edit = { targetFile: 'a.kcl', oldString: 'width = 4', newString: 'width = 5' };
  expect(await call('edit_file', edit)).toMatchObject({ staleRecovered: true, occurrences: 1 });
  // The height line survives only if the second plan was made on the newer bytes.
  expect(await readFile(join(root, 'a.kcl'), 'utf8')).toBe('height = 2\nwidth = 5');
});
