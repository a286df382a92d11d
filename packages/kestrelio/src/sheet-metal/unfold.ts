/*
 * Lays a bent sheet metal part flat and checks the result before handing it out. `_unfold` finds
 * the bends, divides the faces where each bend meets what lies beside it, groups them into
 * regions, works out from the region that stays where the others go, and deforms the part to suit.
 * `_finish` then refuses a result that still has bends, is no valid solid, is not as deep as the
 * sheet is thick, or has the wrong volume. Bends, K-factors and windings share one index, and so
 * do cuts and bend ends, which is how the steps refer to each other.
 */
import { ModelingError } from '../kernel/errors.ts';
import { scope } from '../kernel/handles.ts';
import { k } from '../kernel/module.ts';
import { _opts, declareOptions } from '../kernel/options.ts';
import { Part } from '../bodies/part.ts';
import { Face } from '../topology/face.ts';
import { Plane } from '../values/plane.ts';
import { _formatG, _typeName } from '../values/text.ts';
import type { Vector } from '../values/vector.ts';
import { _volumeAgrees } from './checks.ts';
import { _runThrough } from './collisions.ts';
import { _continuations } from './continuations.ts';
import { _deformed, _explained } from './deformed.ts';
import { type _BendGeom, _findBends } from './find-bends.ts';
import { type KFactorRule, _kFactorOf } from './k-factors.ts';
import { K_FACTOR } from './lengths.ts';
import { type BendEnd, type Winding, _pieceOf, placeRegions } from './placements.ts';
import { type Cut, type Region, _divided, _regionsOf } from './regions.ts';
import { type SheetPlane, _sheetPlanes, _thicknessBehind, _tol } from './sheet-planes.ts';
import { _flatVolumeGain } from './zone-volume.ts';

export interface UnfoldOptions {
  /** Without it each bend has the K-factor that it was folded with, or else `K_FACTOR`. */
  kFactor?: KFactorRule | null;
  /** The flat face that stays in place: without it the largest one. */
  fixed?: Face | null;
}
declareOptions<UnfoldOptions>('unfold', 1, ['kFactor', 'fixed']);

/** A sheet metal part with all its bends laid flat, in the plane of the face that stays. */
export function unfold(part: Part, options?: UnfoldOptions | null): Part {
  _opts('unfold', options, arguments.length);
  return scope(() => _unfold(part, options ?? {}, 'unfold').part);
}

export interface UnfoldedBend {
  readonly bend: _BendGeom;
  /** Where its line begins on the flat part, and where that runs. */
  readonly start: Vector;
  readonly direction: Vector;
  /** Points to the side that was the inside of the bend. */
  readonly inside: Vector;
  readonly kFactor: number;
}

export interface Unfolded {
  readonly part: Part;
  /** The face of the flat part that stayed in place. */
  readonly fixed: Face;
  readonly bends: readonly UnfoldedBend[];
  /** Null for a part without bends that has nothing opposite the face. */
  readonly thickness: number | null;
  /** Null where the bends differ. */
  readonly kFactor: number | null;
}

const HINT = 'only a sheet of one thickness with round bends along straight lines unfolds';

export function _unfold(part: Part, { kFactor, fixed }: UnfoldOptions, what: string): Unfolded {
  if (!(part instanceof Part)) {
    throw new TypeError(`${what}: expected a Part, got ${_typeName(part)}`);
  }
  part._requireValid(what);
  const [bends, thickness] = _findBends(part);
  const kFactors = bends.map((bend) => _kFactorOf(part, bend, kFactor, what));
  const common = kFactors[0] ?? (typeof kFactor === 'number' ? kFactor : K_FACTOR);
  const anchor = fixed ? ownFlatFace(part, fixed, what) : _baseFace(part, _sheetPlanes(part));
  const { volume } = part._props();
  // Without bends there is nothing to deform, so the expected volume is the measured one, and
  // `_finish` looks for the thickness itself.
  if (bends.length === 0) {
    return _finish(part, anchor, [], null, volume, volume, common, what);
  }

  const tol = _tol(part);
  // A bend gives one entry for each angle at which the sheet goes on from it. `cuts` is made from
  // this list in the same order, and `placeRegions` depends on that: it looks up the cut numbers
  // of a way in `ends`.
  const ends = bends.flatMap((bend, winding) =>
    distinctAngles(bend, tol).map((angle): BendEnd => ({ winding, angle })),
  );
  const cuts = ends.map(({ winding, angle }) => cutAcross(bends[winding]!, angle));
  const explain = (message: string) => `${what}: unrolling a bend failed (${message}); ${HINT}`;
  const divided = _explained(() => _divided(part, cuts, what, HINT), explain);
  const regions = _regionsOf(divided, cuts, tol);
  const bendOfRegion = regions.map((region) => bendHolding(divided, region, bends, tol));
  // The layer that keeps its length lies within the sheet: with radius 2, thickness 2 and a
  // K-factor of 0.44 it runs 2.88 from the axis.
  const windings = bends.map(({ origin, axis, mid, radius }, index): Winding => ({
    kind: 'unroll',
    origin,
    axis,
    mid,
    radius: radius + kFactors[index]! * thickness!,
  }));
  // The anchor belongs to the undivided part, so its counterpart in `divided` is looked up first.
  // The region that holds it is the one that stays.
  const [anchorFace] = divided._ownFaces(anchor);
  const base = regions.findIndex(({ faces }) => faces.includes(anchorFace!.index));
  const placed = placeRegions(regions, base, windings, (region) => bendOfRegion[region]!, ends);
  if (!placed) {
    throw new ModelingError(
      `${what}: the sheet is closed around its bends and can't be laid flat; cut it open along an edge first`,
    );
  }
  const pieces = placed.map((region) => _pieceOf(region, windings));
  const flat = _explained(() => _deformed(divided, regions, pieces, what), explain);
  // The regions carry face numbers of `divided`, so this check and the lookup of the fixed face
  // below need `_deformed` to keep the order of the faces.
  if (overlaps(flat, regions, tol)) {
    throw new ModelingError(
      `${what}: the flat sheet would overlap itself, so it can't be cut in one piece; make the part of several sheets`,
    );
  }

  // Unrolling about a layer off the middle changes the volume. A bend of 90 degrees with radius 2,
  // thickness 2 and length 10 holds 94.25, but its flat strip at a K-factor of 0.44 holds 4.524 *
  // 2 * 10 = 90.48: a gain of -3.77.
  const gains = regions.map((region, at) => {
    const bend = bendOfRegion[at]!;
    return bend === null
      ? 0
      : _flatVolumeGain(divided, region, bends[bend]!, windings[bend]!.radius);
  });
  // Unrolling doesn't move the sheet at `mid`, where the angle is 0, so the region's location
  // alone carries the bend line over. A bend without a placed region is left out.
  const done = bends.flatMap((bend, index): UnfoldedBend[] => {
    const region = placed.find((one) => one?.winding === index);
    if (!region) return [];
    const { location } = region;
    return [
      {
        bend,
        start: location.mul(bend.origin.add(bend.mid.mul(bend.radius))),
        direction: location.rotateVector(bend.axis),
        inside: location.rotateVector(bend.mid.neg()),
        kFactor: kFactors[index]!,
      },
    ];
  });
  const expected = volume + gains.reduce((sum, gain) => sum + gain, 0);
  const fixedFace = new Face(flat, k.brep_faces(flat._brep)[anchorFace!.index]!);
  const shared = kFactors.every((one) => one === common) ? common : null;
  return _finish(flat, fixedFace, done, thickness, expected, volume, shared, what);
}

function overlaps(flat: Part, regions: readonly Region[], tol: number): boolean {
  return regions.some(({ faces }, at) => {
    const others = regions.slice(at + 1).flatMap((other) => other.faces);
    return others.length > 0 && _runThrough(flat, faces, others, tol);
  });
}

function ownFlatFace(part: Part, fixed: Face, what: string): Face {
  const face = new Face(part, part._ownFaces(fixed)[0]!);
  if (!face.isPlanar) {
    throw new RangeError(`${what}: the fixed face must be flat, not a ${face.geomType} face`);
  }
  return face;
}

/** The largest flat face. Of several, the one that the part stands on, with the rest behind it. */
export function _baseFace(part: Part, planes: readonly SheetPlane[]): Face {
  const areas = planes.map(({ face }) => face.area);
  const largest = Math.max(...areas);
  const center = part.center();
  // Top and bottom of a plate are often equally large, so areas within a millionth count as equal.
  // The height is that of the part's centre over the face, along the outward normal. For a tray
  // with its floor from z = 0 to 2 and its centre at z = 5, the top gets 3 and the underside -5,
  // so the underside wins.
  const [base] = planes
    .filter((_, at) => areas[at]! >= 0.999999 * largest)
    .map(({ face, point, normal }) => ({ face, height: center.sub(point).dot(normal) }))
    .toSorted((one, other) => one.height - other.height);
  if (!base) throw new ModelingError('unfold: the part has no planar face');
  return base.face;
}

/** Where the sheet goes on from a bend. Tabs that are bent along one line may end at different angles. */
function distinctAngles(bend: _BendGeom, tol: number): number[] {
  const angles: number[] = [];
  for (const { angle } of _continuations(bend)) {
    // Angles are compared as arc lengths on the inside of the bend. For a part of extent 100 `tol`
    // is 0.0001, so at radius 2 angles up to 0.0005 radians apart count as one.
    if (!angles.some((known) => Math.abs(known - angle) * bend.radius <= 10 * tol)) {
      angles.push(angle);
    }
  }
  return angles;
}

/**
 * The rectangle stands radially at the given angle, from the inner round face to the outer one,
 * and is as long as the bend. At angle 0 it points along `mid`, at PI / 2 along the cross product
 * of `axis` and `mid`.
 */
function cutAcross(
  { origin, axis, mid, radius, thickness, length }: _BendGeom,
  angle: number,
): Cut {
  const outward = mid.mul(Math.cos(angle)).add(axis.cross(mid).mul(Math.sin(angle)));
  return {
    corner: origin.add(outward.mul(radius)),
    across: outward.mul(thickness),
    along: axis.mul(length),
  };
}

/** The bend that has one of its cylinders in the region. */
function bendHolding(
  part: Part,
  { faces }: Region,
  bends: readonly _BendGeom[],
  tol: number,
): number | null {
  const items = k.brep_faces(part._brep);
  for (const item of faces) {
    const face = new Face(part, items[item]!);
    if (face.geomType !== 'cylinder') continue;
    const found = bends.findIndex((bend) => isRoundOf(face, bend, tol));
    if (found !== -1) return found;
  }
  return null;
}

/** Whether a cylinder is one of the two that make a bend. */
function isRoundOf(
  face: Face,
  { origin, axis, radius, thickness }: _BendGeom,
  tol: number,
): boolean {
  const own = face.axis;
  // The cross products measure how far the axes are from parallel and how far apart they lie, so
  // an axis that runs the other way, or starts elsewhere on the same line, still fits.
  return (
    own.direction.cross(axis).length <= 1e-7 &&
    own.origin.sub(origin).cross(axis).length <= tol &&
    [radius, radius + thickness].some((wanted) => Math.abs(face.radius - wanted) <= tol)
  );
}

/** Refuses a part that isn't the flat sheet. `volume` is that of the folded one, `expected` that of the flat one. */
function _finish(
  work: Part,
  fixed: Face,
  done: readonly UnfoldedBend[],
  thicknessFound: number | null,
  expected: number,
  volume: number,
  kFactor: number | null,
  what: string,
): Unfolded {
  if (_findBends(work)[0].length > 0) {
    throw new ModelingError(`${what}: not every bend could be unfolded; ${HINT}`);
  }
  const problem = work._solidProblem();
  if (problem !== null) {
    throw new ModelingError(
      `${what}: the unfolded part is not a valid solid (${problem}); ${HINT}`,
    );
  }
  const tol = _tol(work);
  const normal = fixed.normalAt();
  const point = fixed.interiorPoint();
  const thickness = thicknessFound ?? _thicknessBehind(_sheetPlanes(work), { point, normal }, tol);
  if (thickness !== null) {
    // Once the fixed face is moved into XY, a flat sheet is as deep along z as it is thick. A wall
    // left standing 30 high on a sheet of 2 would make this at least 30.
    const depth = work.moved(new Plane(point, null, normal).location.inverse()).bbox().size.z;
    if (Math.abs(depth - thickness) > tol) {
      throw new ModelingError(
        `${what}: the unfolded part is ${_formatG(depth)} deep across the fixed face, the sheet is ${_formatG(thickness)} thick: some of it is not a bend (only pairs of coaxial cylinder faces one thickness apart unfold); ${HINT}`,
      );
    }
  }
  if (!_volumeAgrees(work, expected, volume)) {
    const [found, wanted] = [work._props().volume, expected].map((one) => _formatG(one, 9));
    throw new ModelingError(
      `${what}: the unfolded part has the volume ${found}, expected ${wanted}; ${HINT}`,
    );
  }
  // The flat part starts with an empty list of folds. The fixed face is made anew from the same
  // kernel face, so that it belongs to the part that is returned.
  const part = work._shared({ _folds: [] });
  return { part, fixed: new Face(part, fixed._f), bends: done, thickness, kFactor };
}
