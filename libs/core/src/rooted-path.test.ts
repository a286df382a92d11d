/*
 * Feeds path spellings through `assertRootedPath`, which either rewrites them or throws with a
 * code, then tries `isAtOrBelow` on canonical paths.
 */
import { expect, test } from 'vitest';
import { assertRootedPath, isAtOrBelow, VirtualPathError } from './rooted-path.ts';

test.for([
  ['', ''],
  ['.', ''],
  ['a//b/./c/', 'a/b/c'],
  ['a/../b', 'b'],
  ['a..b/...', 'a..b/...'],
])('"%s" is spelled "%s"', ([path, canonical]) => {
  expect(assertRootedPath(path!)).toBe(canonical);
});

// The second path would end inside the root, but its second ".." finds no segment left to remove,
// and that alone refuses it.
test.for([
  ['..', 'PATH_OUTSIDE_ROOT'],
  ['a/../../a', 'PATH_OUTSIDE_ROOT'],
  ['/etc/passwd', 'PATH_OUTSIDE_ROOT'],
  ['a\\..\\..\\b', 'INVALID_PATH'],
  ['a\0', 'INVALID_PATH'],
])('"%s" is refused with %s', ([path, code]) => {
  expect(() => assertRootedPath(path!)).toThrow(
    expect.objectContaining({ name: 'VirtualPathError', code }),
  );
  expect(() => assertRootedPath(path!)).toThrow(VirtualPathError);
});

test('a folder holds itself and what is below it, not its neighbour', () => {
  // A bare prefix test would accept this one.
  expect(isAtOrBelow('a/bc', 'a/b')).toBe(false);
  expect(isAtOrBelow('a/b', 'a/b')).toBe(true);
  expect(isAtOrBelow('a/b/c', 'a')).toBe(true);
  expect(isAtOrBelow('a', '')).toBe(true);
});
