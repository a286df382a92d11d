import { weld } from '@zorlen/gltf';

interface FaceMesh {
  readonly vertices: Float32Array;
  readonly normals: Float32Array;
  /** The triangles of each face. */
  readonly faces: readonly Uint32Array[];
}

/** A triangle with one side on a segment. */
interface Neighbour {
  readonly face: number;
  readonly from: number;
  readonly to: number;
  readonly opposite: number;
}

type Pair = [Neighbour, Neighbour];

/**
 * Leaves out the lines where a flat or round side goes on beyond the end of its face. Unions keep the faces of their solids
 * apart, since programs go on naming them, and the solids would look as if they weren't joined.
 */
export function withoutLevelBorders(
  lines: Float32Array,
  { vertices, normals, faces }: FaceMesh,
): Float32Array {
  const [corners, ends] = weld([vertices, lines]).ids as [Uint32Array, Uint32Array];
  const segments = Float64Array.from({ length: ends.length / 2 }, (_, index) =>
    numberOf(ends[index * 2]!, ends[index * 2 + 1]!),
  );
  const neighboursOf = new Map<number, Neighbour[]>();
  for (const segment of segments) neighboursOf.set(segment, []);
  for (const [face, triangles] of faces.entries()) {
    for (const [at, from] of triangles.entries()) {
      const to = triangles[at % 3 === 2 ? at - 2 : at + 1]!;
      const opposite = triangles[at % 3 === 0 ? at + 2 : at - 1]!;
      const neighbours = neighboursOf.get(numberOf(corners[from]!, corners[to]!));
      neighbours?.push({ face, from, to, opposite });
    }
  }

  const isAlike = (one: number, other: number) => {
    const [a, b] = [one * 3, other * 3];
    const [x, y, z] = [normals[a]!, normals[a + 1]!, normals[a + 2]!];
    return x * normals[b]! + y * normals[b + 1]! + z * normals[b + 2]! > LEVEL;
  };
  const isSmooth = ([one, other]: Pair) =>
    isAlike(one.from, other.to) && isAlike(one.to, other.from);
  const isStraight = ({ from, to, opposite }: Neighbour) =>
    isAlike(opposite, from) || isAlike(opposite, to);
  const pairs = [...neighboursOf].filter((entry): entry is [number, Pair] => entry[1].length === 2);
  const borders = Map.groupBy(pairs, ([, [one, other]]) => numberOf(one.face, other.face));
  const level = new Set<number>();
  for (const border of borders.values()) {
    // Beside a hole, triangles of a round side lie askew, so a single one tells for all.
    const goesOn =
      border.every(([, pair]) => isSmooth(pair)) &&
      border.some(([, pair]) => pair.every(isStraight));
    if (goesOn) for (const [segment] of border) level.add(segment);
  }
  return level.size > 0
    ? lines.filter((_, at) => !level.has(segments[Math.floor(at / 6)]!))
    : lines;
}

const LEVEL = 1 - 1e-6;

/** Gives a segment the same number from both of its ends. */
const numberOf = (one: number, other: number) =>
  Math.min(one, other) * 2 ** 26 + Math.max(one, other);
