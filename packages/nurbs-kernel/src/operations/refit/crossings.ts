import { boxesMeet, faceBoxesOf } from '../../bodies/boxes.ts';
import { meetingsWithFace } from '../../bodies/curve-meetings.ts';
import type { BodyData } from '../../bodies/data.ts';
import { regionOf } from '../../bodies/uv-region.ts';
import { boxOfCurve } from '../../curves/box.ts';
import type { Curve } from '../../curves/data.ts';
import { isoCurveOf } from '../../surfaces/iso-curve.ts';

const TOLERANCE = 1e-6;
/** Lines drawn on a round face, since two of them may cross without any edge. */
const LINES = 8;

/**
 * Whether changed faces of a body run into faces that they don't border on. OpenCascade calls such a body valid: it looks
 * at each face by itself.
 */
export function crossesItself(data: BodyData, changed: ReadonlySet<number>): boolean {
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
