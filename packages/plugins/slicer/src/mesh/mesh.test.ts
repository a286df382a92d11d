/*
 * Checks the slicer's mesh helpers on small boxes whose numbers can be worked out by hand. Models
 * go through a GLB and back, so units, axes, shared corners and colours are tested together. The
 * other tests give plain arrays to the check for open edges and the STL writer, or bare colours to
 * the warning about merged ones.
 */
import { assert, describe, test } from 'vitest';
import { box, glbOf } from '../fixtures/solids.ts';
import { writeBinaryStl } from './binary-stl.ts';
import { isClosedMesh } from './closed-mesh.ts';
import { mergedColors } from './merged-colors.ts';
import { readTriangleMesh } from './triangle-model.ts';

const cube = box([0, 0, 0], [10, 10, 10]);

test('a model is read in millimetres with Z up, by its coloured parts', async () => {
  const plate = box([0, 0, 0], [10, 20, 3]);
  const model = await readTriangleMesh(
    glbOf({ ...plate, color: '#FF0000' }, box([0, 0, 3], [10, 20, 5])),
  );
  assert.deepEqual(
    model.parts.map(({ color }) => color),
    ['#FF0000', undefined],
  );
  // Red wins narrowly by area: the plate has 580 mm² and the uncoloured box 520.
  assert.equal(model.color, '#FF0000');
  // Two boxes of 12 triangles, with three indices each.
  assert.lengthOf(model.indices, 72);
  assert.lengthOf(model.positions, 12 * 3); // four corners are shared
  const heights = model.parts[1]!.positions.filter((_, index) => index % 3 === 2);
  // GLB lengths are 32-bit floats in metres, so the way back to millimetres may be slightly off.
  assert.closeTo(Math.min(...heights), 3, 1e-5);
  assert.closeTo(Math.max(...heights), 5, 1e-5);
});

test.for([
  [['#000000', '#FFFFFF', '#000000'], '#FFFFFF'],
  [['#000000', undefined], undefined], // an uncoloured model has no colour for its marks
  [['#FF0000'], '#FF0000'],
] as const)('of the colours %j, that of most of the surface counts: %s', async ([colors, main]) => {
  const solids = colors.map((color, index) => {
    // The second solid has 2 · 900 + 4 · 60 = 2040 mm² of surface, a small one only 90. So two
    // black parts with 180 together still lose to a single white one.
    const size = index === 1 ? 30 : 5;
    return { ...box([0, 0, index * 2], [size, size, index * 2 + 2]), ...(color && { color }) };
  });
  assert.equal((await readTriangleMesh(glbOf(...solids))).color, main);
});

test('a red part with a green face is red', async () => {
  // Every triangle gets corners of its own, 36 in all, because a shared corner could hold only one
  // colour. The first six, two triangles, become green and the other ten triangles red.
  const corners = Array.from(cube.indices, (at) => [
    ...cube.positions.subarray(at * 3, at * 3 + 3),
  ]);
  const painted = {
    positions: Float32Array.from(corners.flat()),
    indices: Uint32Array.from(corners.keys()),
    colors: Float32Array.from(corners.flatMap((_, at) => (at < 6 ? [0, 1, 0] : [1, 0, 0]))),
    color: '#FFFFFF',
  };
  assert.equal((await readTriangleMesh(glbOf(painted))).color, '#FF0000');
});

test('a mesh is closed when no edge is open', () => {
  const { positions, indices } = cube;
  assert.isTrue(isClosedMesh(cube));
  // Without its first triangle, the cube has three edges that are used only once.
  assert.isFalse(isClosedMesh({ positions, indices: indices.subarray(3) }));
  // Edges are only paired, whatever their direction, so the same triangle twice counts as closed.
  assert.isTrue(isClosedMesh({ positions, indices: Uint32Array.of(0, 1, 2, 0, 1, 2) }));
  assert.isTrue(isClosedMesh({ positions, indices: new Uint32Array() }));
});

describe('a binary STL', () => {
  test('has the normal of each triangle, and none for one without an area', () => {
    const positions = Float32Array.of(0, 0, 0, 2, 0, 0, 0, 2, 0);
    // The second triangle uses corner 1 twice, so it has no area and its normal has no direction.
    const stl = writeBinaryStl({ positions, indices: Uint32Array.of(0, 1, 2, 0, 1, 1) });
    const view = new DataView(stl.buffer);
    const floats = (offset: number, count: number) =>
      Array.from({ length: count }, (_, index) => view.getFloat32(offset + index * 4, true));
    // 80 bytes of header, 4 for the count and 2 · 50 for the triangles; the second one therefore
    // starts at 84 + 50 = 134.
    assert.equal(stl.length, 184);
    assert.equal(view.getUint32(80, true), 2);
    assert.deepEqual(floats(84, 12), [0, 0, 1, 0, 0, 0, 2, 0, 0, 0, 2, 0]);
    assert.deepEqual(floats(134, 3), [0, 0, 0]);
    assert.equal(new TextDecoder().decode(stl.subarray(0, 28)), '@zorlen/slicer binary stl\0\0\0');
  });

  test('may be empty', () => {
    assert.lengthOf(writeBinaryStl({ ...cube, indices: new Uint32Array() }), 84);
  });
});

test('colours that are lost are told in their order', () => {
  const parts = [{ color: '#FF0000' }, {}, { color: '#00FF00' }];
  // These repeat a colour and the lack of one, so five parts still make three colours, in the
  // order in which they first appear.
  const screws = [{ color: '#00FF00' }, {}];
  const issue = mergedColors({ parts }, 'The parts share surfaces', 'bambu-studio');
  assert.equal(
    issue.message,
    "The parts share surfaces, so the model's 3 colours (#FF0000, uncoloured, #00FF00) print as one.",
  );
  // Unlike the message, the details leave out parts without a colour.
  assert.deepEqual(issue.details?.['colors'], ['#FF0000', '#00FF00']);
  const { message } = mergedColors({ parts: [...parts, ...screws], color: '#FF0000' }, 'So', 'x');
  assert.match(message, /3 colours \(#FF0000, uncoloured, #00FF00\) print as one, in #FF0000\.$/);
});
