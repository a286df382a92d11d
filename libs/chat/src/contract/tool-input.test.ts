/*
 * Runs tool inputs through normalizeToolInput and checks which paths are rewritten and which come
 * back untouched. The later tables add the agent's folders, bracketed list keys and the nested
 * lists of a workbench.
 */
import { expect, test } from 'vitest';
import { normalizeToolInput } from './tool-input.ts';

// A single leading slash stands for the project itself and is dropped. Double slashes, drives,
// schemes, control characters and a '..' above the top leave the path unchanged.
test.each([
  ['/src/part.scad', 'src/part.scad'],
  ['a//b/./c', 'a/b/c'],
  ['a/../b', 'b'],
  ['/', ''],
  ['.', ''],
  ['../x', '../x'],
  ['//share/x', '//share/x'],
  ['C:\\x', 'C:\\x'],
  ['file:x', 'file:x'],
  ['a\nb', 'a\nb'],
])('the path "%s" is read as "%s"', (targetFile, repaired) => {
  expect(normalizeToolInput('read_file', { targetFile })).toEqual({ targetFile: repaired });
});

const checkout = '/data/runs/1';
const project = '/home/me/vice';

// With the folder cut off, '/../other/jaw.ts' would climb out, so the whole path stays. The '-2'
// folder shares only the beginning of the name and isn't inside, so it merely loses its slash.
test.each([
  [`${project}/parts/jaw.ts`, 'parts/jaw.ts'],
  [`${checkout}/jaw.ts`, 'jaw.ts'],
  [project, ''],
  [`${project}/../other/jaw.ts`, `${project}/../other/jaw.ts`],
  [`${project}-2/jaw.ts`, 'home/me/vice-2/jaw.ts'],
])('the agent’s commands tell it of "%s", which is "%s" in the project', (path, inside) => {
  expect(normalizeToolInput('grep', { path }, [checkout, project])).toEqual({ path: inside });
  const files = normalizeToolInput('test_model', { 'files[0]': path }, [checkout, project]);
  expect(files).toEqual({ files: [inside] });
});

// Letter case is ignored in the comparison but kept in the result, hence 'Parts'.
test('paths of Windows lead into the project in any letter case', () => {
  const input = { targetFile: 'c:\\users\\Me\\Vice\\Parts\\jaw.ts' };
  expect(normalizeToolInput('read_file', input, ['C:\\Users\\Me\\Vice'])).toEqual({
    targetFile: 'Parts/jaw.ts',
  });
});

// A gap in the indexes or an existing `files` leaves the input alone, and '00' isn't an index.
// Rows without an expected value expect their input.
test.each([
  [
    { 'files[1]': '/b', 'files[0]': 'a', name: 'n' },
    { name: 'n', files: ['a', 'b'] },
  ],
  [{ 'files[0]': 'a', 'files[2]': 'c' }, undefined],
  [
    { 'files[0]': 'a', 'files[00]': 'c' },
    { 'files[00]': 'c', files: ['a'] },
  ],
  [{ 'files[0]': 'a', files: ['b'] }, undefined],
  [{ '__proto__[0]': 'a' }, JSON.parse('{"__proto__":["a"]}')],
])('files of a test given as %o are read as a list', (input, expected = input) => {
  expect(normalizeToolInput('test_model', input as never)).toEqual(expected);
});

// 'constructor' is a name that plain objects inherit, and it must not be taken for a tool.
test('other tools and values stay as they are', () => {
  const input = { targetFile: '/a' };
  expect(normalizeToolInput('constructor', input)).toBe(input);
  expect(normalizeToolInput('read_file', 'text')).toBe('text');
});

test('views and tabs name their files as other tools do', () => {
  const input = {
    views: [{ id: 'a', entryPath: `${project}/jaw.ts` }],
    open: [
      { kind: 'view', target: '/a' },
      { kind: 'file', target: `${checkout}/jaw.ts` },
    ],
  };
  expect(normalizeToolInput('arrange_workbench', input, [checkout, project])).toEqual({
    views: [{ id: 'a', entryPath: 'jaw.ts' }],
    open: [
      { kind: 'view', target: '/a' },
      { kind: 'file', target: 'jaw.ts' },
    ],
  });
});
