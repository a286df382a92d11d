import { boxesMeet, boxOfBody, faceBoxesOf, joinBoxes } from '../../bodies/boxes.ts';
import { meetingsWithFace } from '../../bodies/curve-meetings.ts';
import type { BodyData } from '../../bodies/data.ts';
import { outwardNormalOf } from '../../bodies/outward-normal.ts';
import { hitsOnFace } from '../../bodies/ray-hits.ts';
import { regionOf } from '../../bodies/uv-region.ts';
import { boxOfCurve } from '../../curves/box.ts';
import type { Curve } from '../../curves/data.ts';
import { pointOnSurface } from '../../surfaces/evaluate.ts';
import { isoCurveOf } from '../../surfaces/iso-curve.ts';
import type { Line } from '../../surfaces/line-crossings.ts';
import { combine, cross, distance, dot, perpendicular, scaled, unit } from '../../vectors.ts';

const TOLERANCE = 1e-6;
/** Lines drawn on a round face, since two of them may cross without any edge. */
const LINES = 8;

/**
 * Whether changed faces of a body run into faces that they don't border on, or take in what they have nothing to do with.
 * OpenCascade calls such a body valid: it looks at each face by itself.
 */
export function crossesItself(data: BodyData, changed: ReadonlySet<number>): boolean {
  return runsThroughItself(data, changed) || overlapsItself(data, changed);
}

function runsThroughItself(data: BodyData, changed: ReadonlySet<number>): boolean {
  const boxes = faceBoxesOf(data);
  const verticesOf = data.faces.map(
    ({ loops }) =>
      new Set(loops.flat().flatMap(({ edge }) => [data.edges[edge]!.start, data.edges[edge]!.end])),
  );
  const lines = new Map<number, readonly Curve[]>();
  const linesOf = (face: number) => lines.getOrInsertComputed(face, () => linesOn(data, face));
  const pierces = (face: number, other: number) =>
    linesOf(face).some(
      (curve) =>
        boxesMeet(boxOfCurve(curve), boxes[other]!, TOLERANCE) &&
        meetingsWithFace(curve, data, other, TOLERANCE).length > 0,
    );
  return [...changed].some((face) =>
    boxes.some(
      (box, other) =>
        other !== face &&
        boxesMeet(box, boxes[face]!, -TOLERANCE) &&
        verticesOf[face]!.isDisjointFrom(verticesOf[other]!) &&
        (pierces(face, other) || pierces(other, face)),
    ),
  );
}

function linesOn(data: BodyData, index: number): Curve[] {
  const face = data.faces[index]!;
  const rim = face.loops.flat().flatMap(({ edge }) => data.edges[edge]!.curve ?? []);
  if (face.surface.kind === 'plane') return rim;
  const { box, spans } = regionOf(face);
  const [from, to] = box.u;
  return [
    ...rim,
    ...Array.from({ length: LINES }, (_, at) => from + ((to - from) * (at + 0.5)) / LINES).flatMap(
      (u) => spans(1, u).map((range) => isoCurveOf(face.surface, true, u, range)),
    ),
  ];
}

/** What overlaps flush, or lies wholly within something else, has no edge that goes through a face. */
function overlapsItself(data: BodyData, changed: ReadonlySet<number>): boolean {
  const boxes = faceBoxesOf(data);
  const around = joinBoxes([...changed].map((face) => boxes[face]!));
  const others = data.shells
    .filter(({ faces }) => !faces.some(({ face }) => changed.has(face)))
    .flatMap(({ faces }) => faces.map(({ face }) => face));
  const near = others.filter((face) => boxesMeet(boxes[face]!, around, -TOLERANCE));
  return [...changed, ...near].some((face) => layersBehind(data, face) !== 1);
}

/** How often there is material just behind the middle of a face: as often as a ray from there leaves it for good. */
function layersBehind(data: BodyData, index: number): number {
  const face = data.faces[index]!;
  const { middle } = regionOf(face);
  const origin = pointOnSurface(face.surface, ...middle);
  const inward = scaled(outwardNormalOf(face, ...middle), -1);
  const x = perpendicular(inward);
  const y = cross(inward, x);
  const [low, high] = boxOfBody(data);
  const reach = [TOLERANCE, 2 * distance(low, high)] as const;
  for (const turn of TURNS) {
    const aside = combine(inward, 0.4 * Math.cos(turn), x, 0.4 * Math.sin(turn), y);
    const layers = layersAlong(data, { origin, direction: unit(aside) }, reach);
    if (layers !== null) return layers;
  }
  return 1;
}

/** Turns of rays, in radians: none leads along an axis, where models have their edges. */
const TURNS = [0.7, 2.9, 5.1, 1.6, 4.2];

/** The layers that a ray leaves, or null for one that meets an edge, or runs along a face. */
function layersAlong(data: BodyData, ray: Line, reach: readonly [number, number]): number | null {
  let layers = 0;
  for (const { face, natural } of data.shells.flatMap(({ faces }) => faces)) {
    for (const { u, v, isOnRim } of hitsOnFace(data, face, ray, reach, TOLERANCE)) {
      const outward = outwardNormalOf({ ...data.faces[face]!, natural }, u, v);
      const slant = dot(outward, ray.direction);
      if (isOnRim || Math.abs(slant) < 1e-3) return null;
      layers += Math.sign(slant);
    }
  }
  return layers;
}
