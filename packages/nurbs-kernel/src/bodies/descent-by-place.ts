import { closestOnCurve } from '../curves/closest.ts';
import { pointOn } from '../curves/evaluate.ts';
import type { Curve } from '../curves/data.ts';
import { pointOnSurface } from '../surfaces/evaluate.ts';
import { add, dot, scaled, type Vector } from '../vectors.ts';
import type { Body, Marks } from './body.ts';
import { boxesMeet, faceBoxesOf } from './boxes.ts';
import type { BodyData } from './data.ts';
import { descendedMarks } from './descent.ts';
import { closestOnFace } from './closest-on-face.ts';
import { outwardNormalOf } from './outward-normal.ts';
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

/**
 * The marks that the faces of a solid have from those of another one, whose faces lie at a distance behind them, or before
 * them if it is negative. Faces around edges come from none.
 */
export function marksFromBehind(source: Body, result: Body, distance: number): Marks {
  const [old, now] = [source.data, result.data];
  const tolerance = TOLERANCE + 1e-3 * Math.abs(distance); // fitted surfaces keep it as closely
  const isMoved = (from: BodyData, before: number, to: BodyData, after: number, by: number) => {
    const { point, normal } = placeOn(from, before);
    const face = to.faces[after]!;
    const found = closestOnFace(to, face, add(point, scaled(normal, by)));
    return (
      found.distance <= tolerance && dot(outwardNormalOf(face, found.u, found.v), normal) > SAME_WAY
    );
  };
  const boxes = faceBoxesOf(old);
  return descendedMarks(result.prototype, [
    {
      body: source,
      faces: (face) =>
        boxes.flatMap((box, index) => {
          const isNear = boxesMeet(box, faceBoxesOf(now)[face]!, Math.abs(distance) + tolerance);
          const isSame =
            isNear &&
            (isMoved(now, face, old, index, -distance) || isMoved(old, index, now, face, distance));
          return isSame ? [index] : [];
        }),
      edges: () => [],
    },
  ]);
}

const SAME_WAY = 0.9999;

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

const middleOf = (data: BodyData, face: number): Vector => placeOn(data, face).point;

/** A place well inside a face. */
function placeOn({ faces }: BodyData, face: number) {
  const data = faces[face]!;
  const { middle } = regionOf(data);
  return {
    point: pointOnSurface(data.surface, ...middle),
    normal: outwardNormalOf(data, ...middle),
  };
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
