import type { OpenCascadeInstance } from '@zorlen/opencascade';
import type { Body } from '../bodies/body.ts';
import { buildBody } from '../bodies/build.ts';
import { enclose } from '../bodies/sew.ts';
import { type CornerLoop, planPolyhedron } from '../bodies/text/polyhedron.ts';
import { noResult } from '../runtime/failures.ts';
import { add, cross, distance, dot, norm, subtract, unit, type Vector } from '../vectors.ts';
import { boxAround } from './overlap.ts';
import { endOf, partnersOf } from './sides.ts';
import { crossOf, pointOf } from './triangles.ts';
import { mergedPoints } from './weld.ts';

/** What single precision leaves of a flat face, as a share of the mesh's size. */
const FLATNESS = 2e-7;

/**
 * The solid within a closed mesh, or null where it would have more faces than allowed, and how many those are. With
 * `areMerged`, neighbouring triangles in one plane are one face.
 */
export function bodyOfTriangles(
  oc: OpenCascadeInstance,
  vertices: Float64Array,
  triangles: Uint32Array,
  areMerged: boolean,
  maxFaces: number,
): { body: Body | null; faces: number } {
  const merged = mergedPoints(vertices);
  const corners = triangles.map((point) => merged[point]!);
  const [low, high] = boxAround({ points: vertices });
  const size = distance(low, high);
  const tolerance = Math.max(1e-7, FLATNESS * size);
  const neighbours = partnersOf(corners);
  if (neighbours.some((side) => side < 0)) {
    throw noResult('the mesh is open, or touches itself along an edge');
  }
  const regions = areMerged
    ? flatRegions(vertices, corners, neighbours, tolerance)
    : Int32Array.from({ length: corners.length / 3 }, (_, triangle) => triangle);
  const count = regions.reduce((most, region) => Math.max(most, region + 1), 0);
  if (maxFaces > 0 && count > maxFaces) return { body: null, faces: count };

  const faces = facesOf(vertices, corners, neighbours, regions, count);
  const used = [...new Set(faces.flat(2))];
  const numbers = new Map(used.map((point, number) => [point, number]));
  const plan = planPolyhedron(
    used.map((point) => pointOf(vertices, point)),
    faces.map((loops) => loops.map((loop) => loop.map((point) => numbers.get(point)!)) as never),
    tolerance,
  );
  const sheet = buildBody(oc, {
    ...plan,
    shells: plan.shells.map((shell) => ({ ...shell, solid: -1 })),
  });
  try {
    return { body: enclose(oc, sheet), faces: count };
  } finally {
    sheet.release();
  }
}

/** For each triangle the number of its face. A face grows from its largest triangle, whose plane is known best. */
function flatRegions(
  vertices: Float64Array,
  corners: Uint32Array,
  neighbours: Int32Array,
  tolerance: number,
): Int32Array {
  const count = corners.length / 3;
  const normals = Array.from({ length: count }, (_, at) => crossOf(vertices, corners, at));
  const areas = normals.map(norm);
  const regions = new Int32Array(count).fill(-1);
  let region = 0;
  for (const seed of [...normals.keys()].toSorted((a, b) => areas[b]! - areas[a]!)) {
    if (regions[seed]! >= 0) continue;
    regions[seed] = region;
    const origin = pointOf(vertices, corners[3 * seed]!);
    const up = unit(normals[seed]!);
    const isFlat = (triangle: number) =>
      // A triangle without area leans nowhere: it belongs to whatever plane its corners lie in.
      dot(normals[triangle]!, up) >= 0.999 * areas[triangle]! - tolerance ** 2 &&
      [0, 1, 2].every((corner) => {
        const point = pointOf(vertices, corners[3 * triangle + corner]!);
        return Math.abs(dot(subtract(point, origin), up)) <= tolerance;
      });
    const members = [seed];
    for (const triangle of members) {
      for (let side = 3 * triangle; side < 3 * triangle + 3; side += 1) {
        const next = Math.floor(neighbours[side]! / 3);
        if (regions[next]! >= 0 || !isFlat(next)) continue;
        regions[next] = region;
        members.push(next);
      }
    }
    region += 1;
  }
  return regions;
}

type Loops = readonly [border: CornerLoop, ...holes: CornerLoop[]];

/** For each face its border and its holes. */
function facesOf(
  vertices: Float64Array,
  corners: Uint32Array,
  neighbours: Int32Array,
  regions: Int32Array,
  count: number,
): Loops[] {
  const borders = Array.from({ length: count }, () => new Map<number, number[]>());
  const normals = Array.from({ length: count }, (): Vector => [0, 0, 0]);
  const facesAt = new Map<number, Set<number>>();
  for (const [side, from] of corners.entries()) {
    const region = regions[Math.floor(side / 3)]!;
    if (side % 3 === 0)
      normals[region] = add(normals[region]!, crossOf(vertices, corners, side / 3));
    if (regions[Math.floor(neighbours[side]! / 3)] === region) continue;
    borders[region]!.getOrInsertComputed(from, () => []).push(endOf(corners, side));
    facesAt.getOrInsertComputed(from, () => new Set()).add(region);
  }
  /** Where two faces go on meeting along a line, their edge does too. */
  const isOnEdge = (before: number, point: number, after: number) => {
    if (facesAt.get(point)!.size > 2) return false;
    const here = pointOf(vertices, point);
    const [back, on] = [before, after].map((other) => subtract(pointOf(vertices, other), here));
    const isStraight = norm(cross(back!, on!)) <= 1e-9 * norm(back!) * norm(on!);
    return isStraight && dot(back!, on!) < 0;
  };
  return borders.map((border, region) => {
    const loops = loopsOf(border).map((loop) =>
      loop.filter((point, at) => !isOnEdge(loop.at(at - 1)!, point, loop[(at + 1) % loop.length]!)),
    );
    const areas = new Map(loops.map((loop) => [loop, turnOf(vertices, loop, normals[region]!)]));
    return loops.toSorted((a, b) => areas.get(b)! - areas.get(a)!) as unknown as Loops;
  });
}

/** Loops that touch in a point are loops of their own. */
function loopsOf(next: Map<number, number[]>): number[][] {
  const loops: number[][] = [];
  for (const [start, ways] of next) {
    while (ways.length > 0) {
      const path = [start];
      for (let point = ways.pop(); point !== undefined; point = next.get(point)?.pop()) {
        const at = path.indexOf(point);
        if (at >= 0) loops.push(path.splice(at));
        path.push(point);
      }
    }
  }
  return loops;
}

/** Twice the area of a loop, positive where it runs counterclockwise around the normal. */
function turnOf(vertices: Float64Array, loop: CornerLoop, normal: Vector): number {
  const origin = pointOf(vertices, loop[0]!);
  const spokes = loop.map((point) => subtract(pointOf(vertices, point), origin));
  return spokes.reduce(
    (sum, spoke, at) => sum + dot(cross(spoke, spokes[(at + 1) % spokes.length]!), normal),
    0,
  );
}
