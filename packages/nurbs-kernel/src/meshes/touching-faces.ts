import type { PolygonMesh } from './data.ts';
import { halveSides, sideKey, turnsOf } from './halve.ts';
import { CROWDED, endOf, partnersOf } from './sides.ts';

/**
 * Where two faces nearly touch, as beside a shallow cut, both may have a triangle's side between the same two points of
 * their common rim. It would belong to four triangles, and the mesh count as open. So one of the faces gets a point of
 * its own in the middle.
 */
export function partTouchingFaces(mesh: PolygonMesh): PolygonMesh {
  const parted = crowdedSides(mesh);
  if (parted.size === 0) return mesh;
  return halveSides(
    mesh,
    ({ corners, face }) =>
      turnsOf(corners).find(([a, b]) => parted.get(sideKey(a.point, b.point)) === face) ?? null,
  );
}

/** The sides that belong to four triangles, with a face that has two of these. */
function crowdedSides({ polygons, faces }: PolygonMesh): ReadonlyMap<string, number> {
  const corners = polygons.filter((_, at) => at % 4 !== 0);
  const owners = new Map<string, number[]>();
  for (const [side, partner] of partnersOf(corners).entries()) {
    if (partner !== CROWDED) continue;
    const key = sideKey(corners[side]!, endOf(corners, side));
    owners.getOrInsertComputed(key, () => []).push(faces[Math.floor(side / 3)]!);
  }
  const parted = new Map<string, number>();
  for (const [key, found] of owners) {
    const hasTwo = (face: number) => found.filter((other) => other === face).length === 2;
    const face = found.length === 4 ? found.find(hasTwo) : undefined;
    if (face !== undefined) parted.set(key, face);
  }
  return parted;
}
