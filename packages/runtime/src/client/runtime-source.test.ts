/*
 * Checks how a runtime source becomes a file locator with optional staged bytes. One table sends
 * well-formed sources through normalizeRuntimeSource, a second expects malformed ones to throw a
 * TypeError with a given text, and the last test lays extra files over a normalized source with
 * withStagedFiles.
 */
import { expect, test } from 'vitest';
import { normalizeRuntimeSource, withStagedFiles, type RuntimeSource } from './runtime-source.ts';

const bytes = (text: string) => new TextEncoder().encode(text);

// In the third row `lib/../a.ts` is staged as `a.ts`, and the entry `./b/c.ts` matches the key
// `b/c.ts` because both are made canonical before they are compared.
test.each<[string, RuntimeSource, ReturnType<typeof normalizeRuntimeSource>]>([
  ['a path', { path: './parts//gear.ts' }, { file: { path: 'parts', filename: 'gear.ts' } }],
  [
    'one file without an entry',
    { files: { 'a.kcl': 'x' } },
    { file: { path: '', filename: 'a.kcl' }, stage: { 'a.kcl': bytes('x') } },
  ],
  [
    'an entry that is spelt in another way than its key',
    { files: { 'lib/../a.ts': 'a', 'b/c.ts': bytes('c') }, entry: './b/c.ts' },
    { file: { path: 'b', filename: 'c.ts' }, stage: { 'a.ts': bytes('a'), 'b/c.ts': bytes('c') } },
  ],
])('%s is located', (_, source, located) => {
  expect(normalizeRuntimeSource(source)).toEqual(located);
});

// A member counts by its presence, not its value: `{ files: undefined }` still takes the files
// branch and fails there as no file map.
test.each<[unknown, string]>([
  ['a.ts', 'must be an object with either `files` or `path`'],
  [{ files: { 'a.ts': '' }, path: 'a.ts' }, 'must use either `files` or `path`'],
  [{ path: 5 }, 'must include either `files` or `path`'],
  [{ path: 'parts/..' }, 'names a folder'],
  [{ files: undefined }, 'must be a non-empty file map'],
  [{ files: {} }, 'must contain at least one file'],
  [{ files: { 'a.ts': '', 'b.ts': '' } }, '`entry` is required'],
  [{ files: { 'a.ts': '' }, entry: '' }, '`entry` is required'],
  [{ files: { 'a.ts': '' }, entry: 'b.ts' }, 'entry "b.ts" must be one of the files keys'],
  [{ files: { 'a.ts': 1 } }, '"a.ts" must hold text or bytes'],
  [
    { files: { 'a.ts': '', './a.ts': '' }, entry: 'a.ts' },
    'files "a.ts" and "./a.ts" resolve to a.ts',
  ],
])('%j is refused', (source, reason) => {
  const normalize = () => normalizeRuntimeSource(source as RuntimeSource);
  expect(normalize).toThrow(TypeError);
  expect(normalize).toThrow(reason);
});

test('a staged file replaces that of the source', () => {
  const source = normalizeRuntimeSource({ files: { 'a.ts': 'old' } });
  expect(withStagedFiles(source, { './a.ts': bytes('new'), b: bytes('b') }).stage).toEqual({
    'a.ts': bytes('new'),
    b: bytes('b'),
  });
  // With nothing to add, the very same object comes back, hence toBe.
  expect(withStagedFiles(source, undefined)).toBe(source);
  expect(() => withStagedFiles(source, 'a.ts' as never)).toThrow('must be a map of runtime paths');
});
