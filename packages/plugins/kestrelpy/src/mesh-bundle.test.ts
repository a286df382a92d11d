/*
 * Checks the reader of mesh bundles with whole bundles, with bundles cut at each length, and with
 * headers written by hand that break one rule each. The hand-made ones are framed as the reader
 * expects: magic text, header length, header, body.
 */
import { expect, test } from 'vitest';
import { makeBundle, tetrahedron } from './fixtures/bundle.ts';
import { readKestrelpyMeshBundle } from './mesh-bundle.ts';

test('numbers are read wherever they lie, and looks are kept', () => {
  const looks = { name: 'Tip', color: '#ff0000', strokeType: 'dashes' };
  // Four paddings in a row cover each remainder by 4, so that numbers are read both in place and
  // from a copy.
  for (const padding of [0, 1, 2, 3]) {
    const bundle = makeBundle([{ ...tetrahedron, ...looks }], {
      padding,
      mechanism: { links: [] },
    });
    const { geometries, mechanism } = readKestrelpyMeshBundle(bundle);
    expect(mechanism).toEqual({ links: [] });
    expect(geometries).toMatchObject([
      {
        ...looks,
        faces: {
          vertices: Float32Array.from(tetrahedron.vertices),
          triangles: Uint32Array.from(tetrahedron.triangles),
        },
        edges: { lines: Float32Array.from(tetrahedron.lines) },
      },
    ]);
  }
});

test('a bundle that was cut anywhere is refused', () => {
  const bundle = makeBundle([tetrahedron]);
  // A set keeps the order of first insertion, so the list below also tells which check refuses the
  // shortest bundles, which the longer ones and which the longest.
  const messages = new Set<string>();
  for (let length = 0; length < bundle.length; length += 1) {
    try {
      readKestrelpyMeshBundle(bundle.slice(0, length));
      // This throws inside the `try`, so its message lands in the set too and makes the final
      // comparison fail.
      expect.fail(`read ${length} bytes of ${bundle.length}`);
    } catch (error) {
      messages.add((error as Error).message);
    }
  }
  expect([...messages]).toEqual([
    'Kestrelpy worker wrote a mesh bundle without its header.',
    'Kestrelpy mesh bundle header exceeds the bundle.',
    'Kestrelpy mesh bundle slice exceeds the bundle.',
  ]);
});

/**
 * A place of [0, 0] is a valid empty slice, so only what `changes` replaces can be at fault.
 */
const facesWith = (changes: object) => {
  const none = [0, 0];
  const faces = { vertices: none, normals: none, triangles: none, faceGroups: [], ...changes };
  return [{ faces, edges: { lines: none, edgeGroups: [] } }];
};

// Most headers pass the schema up to the one fault. 2 ** 53 - 1 is still a whole number to it, and
// is refused only when compared with the length of the bundle. The face group asks for 3 indices
// of a shape that has none.
test.each([
  ['text in place of its header', '{', /JSON/],
  ['no shapes', {}, /shapes/],
  ['half a number', { shapes: facesWith({ vertices: [0, 3] }) }, /no whole numbers/],
  ['a place before its arrays', { shapes: facesWith({ vertices: [-4, 4] }) }, /vertices/],
  ['a place beyond all numbers', { shapes: facesWith({ vertices: [2 ** 53 - 1, 4] }) }, /exceeds/],
  [
    'a face that its triangles lack',
    { shapes: facesWith({ faceGroups: [{ start: 0, count: 3, faceId: 0 }] }) },
    /group exceeds its shape/,
  ],
])('a bundle with %s is refused', (_, header, message) => {
  const text = typeof header === 'string' ? header : JSON.stringify(header);
  // The length of the text serves as its length in bytes, which holds as long as the headers are
  // plain ASCII.
  const size = Buffer.from(Uint32Array.of(text.length).buffer);
  // The body has 8 bytes, so the slice [0, 3] lies within it and fails only because 3 isn't a
  // multiple of 4.
  const bytes = Uint8Array.from(
    Buffer.concat([Buffer.from('KPYMESH1'), size, Buffer.from(text), Buffer.alloc(8)]),
  );
  expect(() => readKestrelpyMeshBundle(bytes)).toThrow(message);
});
