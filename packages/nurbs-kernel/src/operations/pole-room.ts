import { uvBoxOf } from '../bodies/boxes.ts';
import type { FaceData } from '../bodies/data.ts';
import { grevillePlaces } from '../curves/interpolate.ts';
import type { BsplineSurface, Range } from '../surfaces/data.ts';
import { evaluateSurface, pointOnSurface } from '../surfaces/evaluate.ts';
import { elevatedAlong, refinedAlong, splineOver } from '../surfaces/rows.ts';
import { norm } from '../vectors.ts';

/** Spans across what is moved on a face, or across its narrow side; surfaces with more take long to measure. */
export const SPANS = 24;
const MAX_SPANS = 96;

/** What a face covers of its surface, as a spline with the same u and v. */
export const splineOfFace = (face: FaceData): BsplineSurface => {
  const { u, v } = uvBoxOf(face);
  return splineOver(face.surface, u, v);
};

/** The surface, at least cubic, with even spans across a range of u and of v: as long along both, if it can be. */
export function withRoom(surface: BsplineSurface, rangeU: Range, rangeV: Range): BsplineSurface {
  const smooth = elevatedAlong(elevatedAlong(surface, 'u', 3), 'v', 3);
  const middleOf = ([from, to]: Range) => (from + to) / 2;
  const centre = evaluateSurface(smooth, middleOf(rangeU), middleOf(rangeV), 1);
  const sizeU = norm(centre.u) * (rangeU[1] - rangeU[0]);
  const sizeV = norm(centre.v) * (rangeV[1] - rangeV[0]);
  const added = ([from, to]: Range, size: number, knots: readonly number[]) => {
    const spans = Math.min(Math.ceil((SPANS * size) / Math.min(sizeU, sizeV)), MAX_SPANS);
    const span = (to - from) / spans;
    return Array.from({ length: spans + 1 }, (_, at) => from + at * span).filter(
      (knot) =>
        knot > knots[0]! &&
        knot < knots.at(-1)! &&
        knots.every((other) => Math.abs(other - knot) > span / 4),
    );
  };
  const alongU = refinedAlong(smooth, 'u', added(rangeU, sizeU, smooth.knotsU));
  return refinedAlong(alongU, 'v', added(rangeV, sizeV, smooth.knotsV));
}

/** For each pole the place on the surface that it pulls most, and the corners of what it pulls. */
export function polesOf(surface: BsplineSurface) {
  const { degreeU, degreeV, knotsU, knotsV } = surface;
  const along = (degree: number, knots: readonly number[]) =>
    grevillePlaces(degree, knots).map((at, pole) => ({
      at,
      ends: [knots[pole]!, knots[pole + degree + 1]!],
    }));
  const vs = along(degreeV, knotsV);
  return along(degreeU, knotsU).flatMap((u) =>
    vs.map((v) => ({
      u: u.at,
      v: v.at,
      place: pointOnSurface(surface, u.at, v.at),
      corners: u.ends.flatMap((a) => v.ends.map((b) => pointOnSurface(surface, a, b))),
    })),
  );
}
