import { createGroups } from '../groups.ts';
import { nextCornerOf, numberEdges } from '../number-edges.ts';
import { cross, dot, normalize, subtract, vectorAt } from '../vectors.ts';
import type { Surface } from './surface.ts';

/**
 * The same triangles, but where more than two meet in an edge, such as between two holes with a corner in common, each pair
 * has corners of its own. Undefined where it can't be told which belong together.
 */
export function partAtEdges(surface: Surface): Surface | undefined {
  const { positions, triangles } = surface;
  const edges = numberEdges(triangles, positions.length / 3);
  const sharing = Map.groupBy(triangles.keys(), (corner) => edges[corner]! >> 1);
  const rounds = Array.from(sharing.values(), (corners) => sortAround(surface, corners));
  const turned = new Set<number>();
  for (;;) {
    const parted = partPairs(triangles, rounds);
    if (!parted) return undefined;
    const isTogether = (corners: readonly number[]) =>
      corners.length > 2 && !areApart(parted, corners);
    const together = [...rounds.keys()].filter((at) => isTogether(rounds[at]!));
    if (together.length === 0) return withPlaces(surface, parted);
    // Parted through the solid, two hollows that meet in an edge stay one surface: these are parted through the hollows.
    for (const at of together) {
      if (turned.has(at)) return undefined;
      turned.add(at);
      const [first, ...others] = rounds[at]!;
      rounds[at] = [...others, first!];
    }
  }
}

/** The triangles with a corner for each group of them that is joined by pairs, which follow each other around an edge. */
function partPairs(
  triangles: Uint32Array,
  rounds: readonly (readonly number[])[],
): Uint32Array | undefined {
  const points = createGroups(triangles.length);
  for (const corners of rounds) {
    for (let at = 0; at < corners.length; at += 2) {
      const [one, other] = [corners[at]!, corners[at + 1]];
      if (other === undefined || triangles[one] === triangles[other]) return undefined;
      points.join(one, nextCornerOf(other));
      points.join(nextCornerOf(one), other);
    }
  }
  const numbers = new Map<number, number>();
  return triangles.map((_, corner) =>
    numbers.getOrInsertComputed(points.groupOf(corner), () => numbers.size),
  );
}

/** Whether no two pairs have both ends of their edge in common. */
function areApart(parted: Uint32Array, corners: readonly number[]): boolean {
  const ends = corners.map((corner) => `${parted[corner]} ${parted[nextCornerOf(corner)]}`);
  return new Set(ends).size === corners.length;
}

function withPlaces({ positions, triangles }: Surface, parted: Uint32Array): Surface {
  const places = new Float32Array((parted.reduce((most, at) => Math.max(most, at), 0) + 1) * 3);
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
