import { closestOnCurve } from '../curves/closest.ts';
import { pointOn } from '../curves/evaluate.ts';
import type { Curve } from '../curves/data.ts';
import { pointOnSurface } from '../surfaces/evaluate.ts';
import type { Vector } from '../vectors.ts';
import type { Body, Marks } from './body.ts';
import { boxesMeet, faceBoxesOf } from './boxes.ts';
import type { BodyData } from './data.ts';
import { descendedMarks } from './descent.ts';
import { closestOnFace } from './closest-on-face.ts';
import { regionOf } from './uv-region.ts';

const TOLERANCE = 1e-6;

/**
 * The marks that a body has from another one in the same frame, for algorithms without a history: by place. Curves and
 * surfaces keep their kinds, unless `ofAnyKind` tells that they may have become others.
 */
export function marksByPlace(source: Body, result: Body, ofAnyKind = false): Marks {
  const [old, now] = [source.prototype.data, result.prototype.data];
  return descendedMarks(result.prototype, [
    {
      body: source,
      faces: (face) => facesInPlace(old, now, face, ofAnyKind),
      edges(edge) {
        const curve = now.edges[edge]!.curve!;
        return old.edges.flatMap((one, index) =>
          one.curve && isInPlace(one.curve, curve, ofAnyKind) ? [index] : [],
        );
      },
    },
  ]);
}

/** Faces of which a point well inside lies on the other one: a face may have become smaller or larger. */
function facesInPlace(old: BodyData, now: BodyData, face: number, ofAnyKind: boolean): number[] {
  const box = faceBoxesOf(now)[face]!;
  const middle = middleOf(now, face);
  const isOn = (data: BodyData, index: number, point: Vector) =>
    closestOnFace(data, data.faces[index]!, point).distance <= TOLERANCE;
  return faceBoxesOf(old).flatMap((oldBox, index) =>
    boxesMeet(oldBox, box, TOLERANCE) &&
    (ofAnyKind || old.faces[index]!.surface.kind === now.faces[face]!.surface.kind) &&
    (isOn(old, index, middle) || isOn(now, face, middleOf(old, index)))
      ? [index]
      : [],
  );
}

function middleOf({ faces }: BodyData, face: number): Vector {
  const data = faces[face]!;
  return pointOnSurface(data.surface, ...regionOf(data).middle);
}

function isInPlace(old: Curve, now: Curve, ofAnyKind: boolean): boolean {
  // A place off the middle, where edges may have been joined.
  const placeOn = (curve: Curve) => pointOn(curve, curve.from + 0.4 * (curve.to - curve.from));
  return (
    (ofAnyKind || old.kind === now.kind) &&
    (closestOnCurve(old, placeOn(now)).distance <= TOLERANCE ||
      closestOnCurve(now, placeOn(old)).distance <= TOLERANCE)
  );
}
