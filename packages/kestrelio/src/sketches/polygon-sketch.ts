/*
 * Builds a sketch on the XY plane from a list of corner points. The points are turned, cleared of
 * repeats and joined into a closed outline, which is made counterclockwise before its corners are
 * rounded or cut. Input that can't give a region ends in a `RangeError` that starts with the
 * caller's `what`.
 */
import { build } from '../planar/bridge.ts';
import { type Complex, cis, fmt } from '../planar/complex.ts';
import { type Corner, allCorners, assemble } from '../planar/corners.ts';
import { signedArea, simplify } from '../planar/crossings.ts';
import { Frame } from '../planar/frame.ts';
import { GeometryError } from '../planar/geometry-error.ts';
import { orientCcw } from '../planar/pieces.ts';
import { Line2, type Seg, describe } from '../planar/segments.ts';
import { _finite } from '../values/checks.ts';
import { Plane } from '../values/plane.ts';
import type { Sketch } from '../bodies/sketch.ts';

export interface CornerOptions {
  /** The radius by which all corners are rounded. */
  fillet?: number;
  /** The length along both sides at which all corners are cut off. */
  chamfer?: number;
}

/** How the corners are asked to be, or null for sharp ones. */
export function _cornerOptions(what: string, fillet: number, chamfer: number): Corner | null {
  // Must come first: NaN differs from 0 and isn't below it, so it would pass the checks below as a
  // valid size.
  _finite(what, { fillet, chamfer });
  if (fillet !== 0 && chamfer !== 0) {
    throw new RangeError(`${what}: give fillet or chamfer, not both`);
  }
  if (fillet < 0 || chamfer < 0) {
    throw new RangeError(`${what}: fillet and chamfer must not be negative`);
  }
  // Zero stands for not given, so two zeros fall through to null.
  if (fillet !== 0) return { kind: 'fillet', size: fillet, label: `fillet: ${fmt(fillet)}` };
  if (chamfer !== 0) return { kind: 'chamfer', size: chamfer, label: `chamfer: ${fmt(chamfer)}` };
  return null;
}

/** The region within points, turned about the origin by `rotation`, with all corners alike. */
export function _polygonSketch(
  what: string,
  points: readonly Complex[],
  { fillet = 0, chamfer = 0, rotation = 0 }: CornerOptions & { rotation?: number } = {},
): Sketch {
  const corner = _cornerOptions(what, fillet, chamfer);
  const turn = cis((rotation * Math.PI) / 180);
  const turned = rotation === 0 ? points : points.map((point) => point.mul(turn));
  const size = Math.max(1, ...turned.map((point) => point.abs()));
  // Grows with the farthest point from the origin, but never falls below 1e-9: points up to 10
  // away give 1e-8.
  const tol = 1e-9 * size;
  // The first point is compared with the last, so a list that repeats its start to close itself
  // loses one of the two copies.
  const distinct = turned.filter((point, i) => point.sub(turned.at(i - 1)!).abs() > tol);
  if (distinct.length < 3) {
    throw new RangeError(`${what}: a polygon needs at least three distinct points`);
  }
  const sides = distinct.map((point, i) => new Line2(point, distinct[(i + 1) % distinct.length]!));
  const merged = simplified(sides, tol);
  // Either direction passes, as the outline is turned only afterwards. The negated form also
  // refuses an area of NaN.
  if (!(Math.abs(signedArea(merged)) > tol * size)) {
    throw new RangeError(`${what}: the points lie on one line, so the polygon has no area`);
  }
  const outline = orientCcw(merged);
  const loop = corner ? simplified(cornered(what, outline, corner, tol), tol) : outline;
  return build([[loop, []]], new Frame(Plane.XY), null, what);
}

const simplified = (segs: readonly Seg[], tol: number) =>
  simplify(
    segs,
    segs.map(() => ''),
    true,
    tol,
  )[0];

function cornered(what: string, outline: readonly Seg[], corner: Corner, tol: number): Seg[] {
  // Every corner index gets the same `Corner` object.
  const all = new Map(allCorners(outline).map((i) => [i, corner]));
  try {
    return assemble(outline, [], all, true, tol, (i) => describe(outline[i]!))[0];
  } catch (error) {
    // Only failures of the geometry, such as a size that doesn't fit, become a `RangeError`; the
    // first error stays as its `cause`.
    if (error instanceof GeometryError) {
      throw new RangeError(`${what}: ${error.message}`, { cause: error });
    }
    throw error;
  }
}
