/*
 * Finds what a face's surface becomes when a map moves the space around it, trying simple answers
 * before a spline. The map's own exact image comes first, then for cylinders and cones a round
 * surface through the circles at both ends of v, and last a spline fitted over the face's box in u
 * and v. Each of the early tries gives null when it doesn't apply, and control falls through to
 * the next. A fitted spline that turns out flat is swapped for a plane, and only a failed fit
 * throws.
 */
import { uvBoxOf } from '../bodies/boxes.ts';
import type { FaceData } from '../bodies/data.ts';
import { noResult } from '../runtime/failures.ts';
import { surfaceBreaks } from '../surfaces/breaks.ts';
import type { BsplineSurface, Cone, Cylinder, Range, Surface } from '../surfaces/data.ts';
import { normalOfSurface, pointOnSurface } from '../surfaces/evaluate.ts';
import { fitSurface } from '../surfaces/fit.ts';
import {
  combine,
  cross,
  distance,
  dot,
  norm,
  scaled,
  subtract,
  unit,
  type Vector,
} from '../vectors.ts';
import { planeThrough } from './bend-maps.ts';
import { arcThrough, type Exactness, withoutSmooth } from './curve-images.ts';
import type { ExactImage, SpaceMap } from './piece-maps.ts';

export interface FaceImage extends ExactImage {
  /**
   * False for a spline too, where its degrees are high enough to hold the image exactly.
   */
  readonly isFitted: boolean;
}

/** The image of a face's surface, `near` being a point of the face. A fitted one keeps its u and v. */
export function imageOfSurface(
  face: FaceData,
  near: Vector,
  map: SpaceMap,
  exactness: Exactness,
): FaceImage {
  const { surface } = face;
  const { tolerance, maxDegree } = exactness;
  const exact = (image: ExactImage): FaceImage => ({ ...image, isFitted: false });
  const known = map.exactImage(surface, near);
  if (known) return exact(known);
  const { u, v } = uvBoxOf(face);
  const pointAt = (atU: number, atV: number) => map.pointAt(pointOnSurface(surface, atU, atV));
  if (surface.kind === 'cylinder' || surface.kind === 'cone') {
    const round = roundImage(pointAt, u, v, tolerance);
    if (round) return exact(round);
  }
  const [degreeU, degreeV] = polynomialDegrees(surface, u, v);
  const { degree = Infinity } = map;
  // A polynomial map multiplies degrees: a plane has 1 in u and v, so a map of degree 3 needs 3,
  // and a bicubic patch needs 9. A map without a degree counts as infinite and is never exact
  // here.
  const isExact = Math.max(degreeU, degreeV) * degree <= maxDegree;
  const fitted = fitSurface(
    pointAt,
    surfaceKinks(surface, 'u', u),
    surfaceKinks(surface, 'v', v),
    tolerance,
    isExact ? [degreeU * degree, degreeV * degree] : [],
  );
  if (!fitted) throw noResult('a face is bent too sharply to be followed within the tolerance');
  const flat = flattened(fitted, tolerance);
  return flat ? exact(flat) : { surface: fitted, isTurned: false, isFitted: !isExact };
}

/** The degrees of a surface that is one polynomial along u and along v; else infinite. */
function polynomialDegrees(surface: Surface, u: Range, v: Range): [u: number, v: number] {
  if (surface.kind === 'plane') return [1, 1];
  // Weights would make it rational, and a break inside the face's box would make it several
  // polynomials; two breaks are just the ends of the range.
  const isOne =
    surface.kind === 'bspline' &&
    !surface.weights &&
    surfaceBreaks(surface, 'u', u).length === 2 &&
    surfaceBreaks(surface, 'v', v).length === 2;
  return isOne ? [surface.degreeU, surface.degreeV] : [Infinity, Infinity];
}

/** The cylinder or cone that lies where the image of one does, with the same u, if there is one. */
function roundImage(
  pointAt: (u: number, v: number) => Vector,
  u: Range,
  v: Range,
  tolerance: number,
): ExactImage | null {
  const between = ([from, to]: Range, share: number) => from + share * (to - from);
  const circleAt = (atV: number) =>
    arcThrough(
      Array.from({ length: 17 }, (_, at) => pointAt(between(u, at / 16), atV)),
      tolerance,
    );
  const [low, high] = [circleAt(v[0]), circleAt(v[1])];
  if (!low || !high) return null;
  const offset = subtract(high.centre, low.centre);
  const height = norm(offset);
  // The axis comes from the two centres, so a flat ring has none, and the division by the height
  // below would fail.
  if (height <= tolerance) return null;
  // The axis must stand upright on the first circle. With radius 10, height 50 and tolerance 0.001
  // the centres may shift sideways by 0.005, a tilt that moves the rim by 0.001.
  const isOblique = [low.x, low.y].some(
    (across) => Math.abs(dot(offset, across)) > (tolerance * height) / low.radius,
  );
  if (isOblique) return null;
  // A cone's v runs along its wall, not its axis: height 4 with radii 5 and 8 gives a length of 5.
  const slant = Math.hypot(height, high.radius - low.radius);
  // The first circle begins at the low end of u, and the frame where u is 0.
  const [cosine, sine] = [Math.cos(u[0]), Math.sin(u[0])];
  const frame = {
    origin: low.centre,
    x: combine([0, 0, 0], cosine, low.x, -sine, low.y),
    y: combine([0, 0, 0], sine, low.x, cosine, low.y),
    z: scaled(offset, 1 / height),
  };
  const ranges = { u: [0, 2 * Math.PI], v: [-Infinity, Infinity] } as const;
  const surface: Cylinder | Cone =
    Math.abs(high.radius - low.radius) <= tolerance
      ? { kind: 'cylinder', frame, radius: low.radius, ...ranges }
      : {
          kind: 'cone',
          frame,
          radius: low.radius,
          halfAngle: Math.atan2(high.radius - low.radius, height),
          ...ranges,
        };
  const length = surface.kind === 'cone' ? slant : height;
  const placeOf = (atV: number) => ((atV - v[0]) / (v[1] - v[0])) * length;
  // Two good end circles say nothing about the wall between them, which may bulge, twist or
  // stretch unevenly, so points across the whole face are compared at matching u and v.
  const isClose = [0, 0.3, 0.6, 1].every((shareV) =>
    [0, 0.2, 0.45, 0.7, 1].every((shareU) => {
      const [atU, atV] = [between(u, shareU), between(v, shareV)];
      return distance(pointOnSurface(surface, atU, placeOf(atV)), pointAt(atU, atV)) <= tolerance;
    }),
  );
  return isClose
    ? { surface, isTurned: false, uvOf: (_, [atU, atV]) => [atU, placeOf(atV), 0] }
    : null;
}

/** The plane that a fitted surface lies in, if there is one. */
function flattened(surface: BsplineSurface, tolerance: number): ExactImage | null {
  const { poles, knotsV, degreeV, u, v } = surface;
  // The poles of one row run along v: 8 knots of degree 3 make 4, so among 16 poles the corners
  // are 0, 3, 12 and 15.
  const row = knotsV.length - degreeV - 1;
  const corners = [0, row - 1, poles.length - row, poles.length - 1].map((at) => poles[at]!);
  const [a, b, c, d] = corners as [Vector, Vector, Vector, Vector];
  const across = cross(subtract(d, a), subtract(b, c));
  if (norm(across) <= tolerance) return null; // closed, or without width
  const normal = unit(across);
  // A spline without weights stays within the hull of its poles, so checking them bounds the whole
  // surface.
  if (poles.some((pole) => Math.abs(dot(subtract(pole, a), normal)) > tolerance)) return null;
  // The sign of the corners' cross product is arbitrary, so the spline's own normal at its middle
  // picks the plane's side.
  const own = normalOfSurface(surface, (u[0] + u[1]) / 2, (v[0] + v[1]) / 2);
  return planeThrough(a, dot(own, normal) < 0 ? scaled(normal, -1) : normal);
}

/** The ends of the range, and where the surface isn't smooth between them. */
function surfaceKinks(surface: Surface, axis: 'u' | 'v', range: Range): number[] {
  const breaks = surfaceBreaks(surface, axis, range);
  if (surface.kind !== 'bspline') return breaks;
  return axis === 'u'
    ? withoutSmooth(breaks, surface.knotsU, surface.degreeU)
    : withoutSmooth(breaks, surface.knotsV, surface.degreeV);
}
