import { checkTime } from '../runtime/deadline.ts';
import { noResult } from '../runtime/failures.ts';
import { cross, dot, norm, subtract, type Vector } from '../vectors.ts';
import { fillingOf } from './holes.ts';
import { joinRounded } from './join-rounded.ts';
import { endOf, partnersOf } from './sides.ts';
import { leastVolume, skinOf } from './skin.ts';
import { pointOf } from './triangles.ts';
import { cornersOf, usefulTriangles } from './useful-triangles.ts';
import { mergedPoints } from './weld.ts';

export interface Repair {
  readonly triangles: Uint32Array;
  /** For each triangle the old one that it was, or −1. */
  readonly sources: Int32Array;
  /** Holes are closed between the points that are there, so there are none. */
  readonly new_vertices: Float64Array;
}

/**
 * Closes the holes of a mesh. A complete repair first joins points that lie in one place save for rounding, drops the
 * triangles that have no area then, and at last turns all outward.
 */
export function repair(
  vertices: Float64Array,
  triangles: Uint32Array,
  isComplete: boolean,
): Repair {
  const merged = mergedPoints(vertices);
  const joined = triangles.map((point) => merged[point]!);
  if (!isComplete) {
    const sources = Int32Array.from({ length: triangles.length / 3 }, (_, triangle) => triangle);
    const filled = withFilling(vertices, joined, triangles, sources);
    const { volume } = skinOf(vertices, filled.triangles);
    if (Math.abs(volume) < leastVolume(skinOf(vertices, triangles))) {
      throw noResult('the triangles lie a little apart, so that each would be closed by itself');
    }
    return filled;
  }
  const closer = joinRounded(vertices, joined);
  const sources = usefulTriangles(closer);
  const corners = cornersOf(closer, sources);
  turnAlike(corners);
  const repaired = withFilling(vertices, corners, corners, sources);
  const enclosed = turnOutward(vertices, repaired.triangles);
  const skin = skinOf(vertices, corners);
  if (enclosed < Math.max(leastVolume(skin), NOTHING * skin.area ** 1.5)) {
    throw noResult('the triangles enclose nothing, or lie too far apart to be joined');
  }
  return repaired;
}

const NOTHING = 1e-9; // a foil of 100 × 100 × 0.001 mm encloses 3,000 times as much

/** `corners` tells which triangles hang together, `triangles` what they are called. */
function withFilling(
  vertices: Float64Array,
  corners: Uint32Array,
  triangles: Uint32Array,
  sources: Int32Array,
): Repair {
  const filling = fillingOf(vertices, corners);
  const all = new Uint32Array(triangles.length + filling.length);
  all.set(triangles);
  all.set(filling, triangles.length);
  const allSources = new Int32Array(all.length / 3).fill(-1);
  allSources.set(sources);
  return { triangles: all, sources: allSources, new_vertices: new Float64Array() };
}

interface Piece {
  readonly triangles: readonly number[];
  /** The triangles that face the other way than the first. */
  readonly turned: ReadonlySet<number>;
}

/** Triangles that hang together by sides that only two of them share. */
function piecesOf(corners: Uint32Array): Piece[] {
  const partners = partnersOf(corners);
  const seen = new Uint8Array(corners.length / 3);
  const pieces: Piece[] = [];
  for (let first = 0; first < seen.length; first += 1) {
    if (seen[first]) continue;
    seen[first] = 1;
    const triangles = [first];
    const turned = new Set<number>();
    for (const triangle of triangles) {
      for (let side = 3 * triangle; side < 3 * triangle + 3; side += 1) {
        const other = partners[side]!;
        const next = Math.floor(other / 3);
        if (other < 0 || seen[next]) continue;
        seen[next] = 1;
        triangles.push(next);
        // Neighbours that face the same way run along their side in opposite directions.
        const isAlike = corners[other] === endOf(corners, side);
        if (turned.has(triangle) === isAlike) turned.add(next);
      }
    }
    pieces.push({ triangles, turned });
  }
  return pieces;
}

/** Within each piece the triangles that are fewer turn round. */
function turnAlike(corners: Uint32Array): void {
  for (const { triangles, turned } of piecesOf(corners)) {
    const areMost = 2 * turned.size > triangles.length;
    for (const triangle of triangles) {
      if (turned.has(triangle) !== areMost) turnRound(corners, triangle);
    }
  }
}

function turnRound(corners: Uint32Array, triangle: number): void {
  const second = corners[3 * triangle + 1]!;
  corners[3 * triangle + 1] = corners[3 * triangle + 2]!;
  corners[3 * triangle + 2] = second;
}

/**
 * Pieces face away from the material that they bound: inward where they lie within an odd number of others. Returns what
 * all pieces enclose together.
 */
function turnOutward(vertices: Float64Array, corners: Uint32Array): number {
  const pieces = piecesOf(corners).map(({ triangles }) => {
    const places = triangles.map((triangle): Triangle => [
      pointOf(vertices, corners[3 * triangle]!),
      pointOf(vertices, corners[3 * triangle + 1]!),
      pointOf(vertices, corners[3 * triangle + 2]!),
    ]);
    const [origin] = places[0]!;
    const volume = places.reduce((sum, [a, b, c]) => {
      return sum + dot(subtract(a, origin), cross(subtract(b, origin), subtract(c, origin))) / 6;
    }, 0);
    return { triangles, places, volume };
  });
  for (const piece of pieces) {
    const [corner] = piece.places[0]!;
    const around = pieces.filter(
      (other) => other !== piece && Math.abs(turnsAround(other.places, corner)) > 0.5,
    );
    const isCavity = around.length % 2 === 1;
    if (piece.volume < 0 !== isCavity) {
      for (const triangle of piece.triangles) turnRound(corners, triangle);
    }
  }
  return pieces.reduce((sum, { volume }) => sum + Math.abs(volume), 0);
}

type Triangle = readonly [Vector, Vector, Vector];

/** How often triangles go round a point: ±1 inside of a closed piece, 0 outside. */
function turnsAround(triangles: readonly Triangle[], point: Vector): number {
  checkTime();
  const isOutside = [0, 1, 2].some((axis) => {
    const at = point[axis]!;
    return (
      triangles.every((places) => places.every((place) => place[axis]! < at)) ||
      triangles.every((places) => places.every((place) => place[axis]! > at))
    );
  });
  if (isOutside) return 0;
  const angles = triangles.reduce((sum, places) => {
    const [a, b, c] = places.map((place) => subtract(place, point)) as [Vector, Vector, Vector];
    const [la, lb, lc] = [norm(a), norm(b), norm(c)];
    const across = la * lb * lc + dot(a, b) * lc + dot(b, c) * la + dot(c, a) * lb;
    return sum + 2 * Math.atan2(dot(a, cross(b, c)), across);
  }, 0);
  return angles / (4 * Math.PI);
}
