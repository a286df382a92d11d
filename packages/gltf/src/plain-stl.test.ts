/*
 * Gives plainStl binary files with odd counts or extra bytes, files that it must leave alone, and
 * a text with decimal commas. Whole files are compared, so the header and the count matter as much
 * as the triangles.
 */
import { expect, test } from 'vitest';
import { plainStl } from './plain-stl.ts';

/** Triangles whose bytes are all one number each. */
function block(triangles: readonly number[], told = triangles.length): Buffer {
  const count = Buffer.alloc(4);
  count.writeUInt32LE(told);
  // Begins with "solid" as texts do, but has no "facet normal" or "endsolid", so it still passes
  // for binary.
  const name = Buffer.alloc(80, 'solid part ');
  return Buffer.concat([name, count, ...triangles.map((mark) => Buffer.alloc(50, mark))]);
}

// In the last case the second block tells of 150 bytes and has 50, so it is dropped whole.
test.for<[file: string, bytes: Buffer, triangles: readonly number[]]>([
  ['has no count', block([1, 2], 0), [1, 2]],
  ['has a few bytes behind them', Buffer.concat([block([1, 2]), Buffer.from('\r\n')]), [1, 2]],
  ['has a long text behind them', Buffer.concat([block([1, 2]), Buffer.alloc(400, 'x')]), [1, 2]],
  ['has blanks behind them', Buffer.concat([block([1, 2]), Buffer.alloc(100)]), [1, 2]],
  ['has several blocks', Buffer.concat([block([1, 2]), block([]), block([3])]), [1, 2, 3]],
  ['is cut off in its second block', Buffer.concat([block([1]), block([2], 3)]), [1]],
])('a binary STL file gives its triangles where it %s', ([, bytes, triangles]) => {
  expect(Buffer.from(plainStl(bytes))).toEqual(block(triangles));
});

test('texts, whole files and damaged ones stay as they are', () => {
  const text = Buffer.from(`solid a\n${'facet normal 0 0 1\n'.repeat(9)}endsolid a\n`);
  for (const bytes of [text, block([1, 2]), block([1], 2), Buffer.from('solid'), Buffer.alloc(0)]) {
    // toBe wants the very same array back, not an equal copy.
    expect(plainStl(bytes)).toBe(bytes);
  }
});

test('decimal commas of a text become points, but not those in a name', () => {
  const text = (comma: string) =>
    Buffer.from(
      `solid 1,5 mm\r\n\tfacet normal 0 0 1\n vertex -0${comma}5 0 1${comma}25e+1\nendsolid 1,5 mm`,
    );
  expect(Buffer.from(plainStl(text(','))).toString()).toBe(text('.').toString());
});
