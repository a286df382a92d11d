import { closestOnCurve } from '../curves/closest.ts';
import { boxOfCurve, type Box } from '../curves/box.ts';
import { normalOfSurface } from '../surfaces/evaluate.ts';
import type { Line } from '../surfaces/line-crossings.ts';
import { patchesOf } from '../surfaces/patches.ts';
import { distance, dot, unit, type Vector } from '../vectors.ts';
import { boxOfBody, emptyBox, faceBoxesOf } from './boxes.ts';
import type { BodyData, FaceData } from './data.ts';
import { closestOnFace } from './closest-on-face.ts';
import { hitsOnFace, type RayHit } from './ray-hits.ts';
import { regionsOf } from './regions.ts';
import { regionOf } from './uv-region.ts';

/** Where a point lies, with the number of the item that carries it, or of the cell around it; else −1. */
export type PointPlace = readonly [
  place: 'inside' | 'outside' | 'face' | 'edge' | 'vertex',
  item: number,
  cell: number,
];

/** Where points lie: on an item of the body, in one of its cells, or outside, as in a cavity. */
export function classifyPoints(
  data: BodyData,
  points: readonly Vector[],
  tolerance: number,
): PointPlace[] {
  const around = boxOfBody(data);
  const holds = (point: Vector) => isNear(around, point, tolerance);
  return points.map(
    (point) =>
      (holds(point) && (itemAt(data, point, tolerance) ?? cellAt(data, point, around))) || OUTSIDE,
  );
}

const OUTSIDE: PointPlace = ['outside', -1, -1];

const isNear = ([low, high]: Box, point: Vector, gap: number) =>
  point.every((at, axis) => at >= low[axis]! - gap && at <= high[axis]! + gap);

const edgeBoxes = new WeakMap<BodyData, readonly Box[]>();

/** The item that a point lies on: a vertex rather than its edges, and an edge rather than its faces. */
function itemAt(data: BodyData, point: Vector, tolerance: number): PointPlace | undefined {
  const { vertices, edges, faces } = data;
  const facesNearby = faceBoxesOf(data).flatMap((box, face) =>
    isNear(box, point, tolerance) ? [face] : [],
  );
  const face = facesNearby.find(
    (index) =>
      mayHold(faces[index]!, point, tolerance) &&
      closestOnFace(data, faces[index]!, point).distance <= tolerance,
  );
  if (face === undefined) return undefined;
  const vertex = vertices.findIndex((one) => distance(one.point, point) <= tolerance);
  if (vertex >= 0) return ['vertex', vertex, -1];
  const boxes = edgeBoxes.getOrInsertComputed(data, () =>
    edges.map(({ curve }) => (curve ? boxOfCurve(curve) : emptyBox)),
  );
  const edge = edges.findIndex(
    ({ curve }, index) =>
      curve &&
      isNear(boxes[index]!, point, tolerance) &&
      closestOnCurve(curve, point).distance <= tolerance,
  );
  return edge >= 0 ? ['edge', edge, -1] : ['face', face, -1];
}

/** Rules most points out, where the nearest place takes a search. */
function mayHold(face: FaceData, point: Vector, tolerance: number): boolean {
  if ('frame' in face.surface) return true;
  const { u, v } = regionOf(face).box;
  return patchesOf(face.surface, u, v).some(
    ({ middle, radius }) => distance(middle, point) <= radius + tolerance,
  );
}

/** The first face that a ray meets tells on which of its sides the point lies. */
function cellAt(data: BodyData, point: Vector, [low, high]: Box): PointPlace {
  const reach = 2 * distance(low, high);
  const margin = 1e-6 * reach;
  let first: RayHit | undefined;
  let isAgainstNormal = false;
  for (const direction of DIRECTIONS) {
    const ray: Line = { origin: point, direction };
    first = nearestHit(data, ray, reach, margin);
    if (!first) return OUTSIDE;
    const normal = normalOfSurface(data.faces[first.face]!.surface, first.u, first.v);
    const slant = dot(normal, direction);
    isAgainstNormal = slant < 0;
    // Near an edge, or along a face, another ray tells more.
    if (!first.isOnRim && Math.abs(slant) > 1e-3) break;
  }
  const cell = cellsOf(data).get(sideKey(first!.face, isAgainstNormal));
  return cell === undefined ? OUTSIDE : ['inside', -1, cell];
}

/** Directions of rays: no two parallel, and none along an axis, where models have their faces. */
const DIRECTIONS: readonly Vector[] = Array.from({ length: 12 }, (_, index) => {
  const height = 1 - (2 * index + 1) / 12;
  const turn = 2.399963229728653 * index + 0.7; // the golden angle spreads them over the ball
  const flat = Math.sqrt(1 - height * height);
  return unit([flat * Math.cos(turn), flat * Math.sin(turn), height]);
});

function nearestHit(data: BodyData, ray: Line, reach: number, margin: number): RayHit | undefined {
  let nearest: RayHit | undefined;
  for (const face of data.faces.keys()) {
    for (const hit of hitsOnFace(data, face, ray, [0, nearest?.t ?? reach], margin)) {
      if (!nearest || hit.t < nearest.t) nearest = hit;
    }
  }
  return nearest;
}

const sideKey = (face: number, same: boolean) => 2 * face + Number(same);
const cells = new WeakMap<BodyData['faces'], ReadonlyMap<number, number>>();

/** The cell that each side of a face looks into, for sides that face material. */
function cellsOf(data: BodyData): ReadonlyMap<number, number> {
  return cells.getOrInsertComputed(data.faces, () => {
    const { regions, shells } = regionsOf(data);
    const material = regions.filter(({ kind }) => kind === 'cell');
    return new Map(
      material.flatMap((region, cell) =>
        region.shells.flatMap((shell) =>
          shells[shell]!.sides.map(({ face, same }) => [sideKey(face, same), cell] as const),
        ),
      ),
    );
  });
}
