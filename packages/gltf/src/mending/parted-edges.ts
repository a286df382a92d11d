import { createGroups } from '../groups.ts';
import { nextCornerOf, numberEdges } from '../number-edges.ts';
import { cross, dot, normalize, subtract, vectorAt } from '../vectors.ts';
import type { Surface } from './surface.ts';

/**
 * The same triangles, but where more than two meet in an edge, such as between two holes with a corner in common, each pair
 * has corners of its own. Undefined where no more than two meet, or where it can't be told which belong together.
 */
export function partAtEdges({ positions, triangles }: Surface): Surface | undefined {
  const edges = numberEdges(triangles, positions.length / 3);
  const sharing = Map.groupBy(triangles.keys(), (corner) => edges[corner]! >> 1);
  const points = createGroups(triangles.length); // corners of triangles that stay one point
  let isParted = false;
  for (const corners of sharing.values()) {
    if (corners.length > 2) isParted = true;
    const around = sortAround({ positions, triangles }, corners);
    for (let at = 0; at < around.length; at += 2) {
      const [one, other] = [around[at]!, around[at + 1]];
      if (other === undefined || edges[one] === edges[other]) return undefined;
      points.join(one, nextCornerOf(other));
      points.join(nextCornerOf(one), other);
    }
  }
  if (!isParted) return undefined;
  const numbers = new Map<number, number>();
  const parted = triangles.map((_, corner) =>
    numbers.getOrInsertComputed(points.groupOf(corner), () => numbers.size),
  );
  const places = new Float32Array(numbers.size * 3);
  for (const [corner, point] of parted.entries()) {
    places.set(vectorAt(positions, triangles[corner]!), point * 3);
  }
  return { positions: places, triangles: parted };
}

/**
 * Sorts triangles by their direction from an edge, so that the solid lies between the first and the second, and so on. Two
 * that lie on each other, which may be mere lines without a direction, come before the others.
 */
function sortAround(surface: Surface, corners: readonly number[]): readonly number[] {
  if (corners.length <= 2) return corners;
  const { positions, triangles } = surface;
  const tipOf = (corner: number) => triangles[nextCornerOf(nextCornerOf(corner))]!;
  for (const one of corners) {
    const isBack = (other: number) =>
      tipOf(one) === tipOf(other) && triangles[one] !== triangles[other];
    const back = corners.find(isBack);
    if (back === undefined) continue;
    const others = corners.filter((corner) => corner !== one && corner !== back);
    return [one, back, ...sortAround(surface, others)];
  }
  const [first, ...others] = corners as [number, ...number[]];
  const start = vectorAt(positions, triangles[first]!);
  const directionOf = (corner: number) => subtract(vectorAt(positions, tipOf(corner)), start);
  const axis = normalize(subtract(vectorAt(positions, triangles[nextCornerOf(first)]!), start));
  const up = normalize(cross(axis, directionOf(first)));
  const ahead = cross(up, axis);
  const angleOf = (corner: number) => {
    const direction = directionOf(corner);
    const angle = Math.atan2(dot(direction, up), dot(direction, ahead));
    return angle < 0 ? angle + 2 * Math.PI : angle;
  };
  // Counter-clockwise around its edge, the space outside comes behind the first one.
  return [...others.toSorted((one, other) => angleOf(one) - angleOf(other)), first];
}
