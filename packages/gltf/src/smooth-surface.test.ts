/*
 * Checks the smoothing of normals on a rod built as a triangle soup, once with sides that lean
 * little against each other and once with sides that lean more. The vertex count shows which
 * corners were merged, and the normals show whether the wall is round.
 */
import { expect, test } from 'vitest';
import { smoothSurface } from './smooth-surface.ts';

/** The wall of a rod, each side of two triangles, and its lid. */
function rod(sides: number): number[] {
  const at = (side: number, z: number) => {
    // The remainder makes the last side end on exactly the coordinates where the first begins.
    const turn = ((side % sides) / sides) * 2 * Math.PI;
    return [Math.cos(turn), Math.sin(turn), z];
  };
  return Array.from({ length: sides }, (_, side) => {
    const [a, b, c, d] = [at(side, 0), at(side + 1, 0), at(side + 1, 1), at(side, 1)];
    return [a, b, c, a, c, d, d, c, [0, 0, 1]].flat(2);
  }).flat();
}

// Neighbouring sides lean 10° with 36 of them and 30° with 12, on either side of the 20° limit.
test.for([
  [36, 'looks round', 36 * 3 + 1],
  [12, 'keeps its sides', 12 * 4 + 12 + 1],
] as const)('a rod with %i sides %s, and its lid is flat', ([sides, , vertexCount]) => {
  const positions = rod(sides);
  const surface = smoothSurface({ positions });
  expect(surface.positions).toHaveLength(vertexCount * 3);
  const vectorAt = (list: ArrayLike<number>, index: number) =>
    [0, 1, 2].map((axis) => list[index * 3 + axis]!);
  for (const [corner, vertex] of surface.indices.entries()) {
    const place = vectorAt(positions, corner);
    expect(vectorAt(surface.positions, vertex)).toEqual(place.map(Math.fround));
    const [x = 0, y = 0, z = 0] = vectorAt(surface.normals, vertex);
    const isOfLid = corner % 9 >= 6;
    expect(z).toBeCloseTo(isOfLid ? 1 : 0, 6);
    const outward = x * place[0]! + y * place[1]!;
    // A flat side's normal is half a step off its corners, 15° for 12 sides.
    if (!isOfLid) expect(outward).toBeCloseTo(sides === 36 ? 1 : Math.cos(Math.PI / sides), 3);
  }
});
