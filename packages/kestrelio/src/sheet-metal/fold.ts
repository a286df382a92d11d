import { kernelCall } from '../kernel/calls.ts';
import { ModelingError } from '../kernel/errors.ts';
import { scope } from '../kernel/handles.ts';
import { ext, k } from '../kernel/module.ts';
import { _opts, declareOptions } from '../kernel/options.ts';
import { type FoldRecord, Part } from '../bodies/part.ts';
import type { Edge } from '../topology/edge.ts';
import { Face } from '../topology/face.ts';
import { Axis } from '../values/axis.ts';
import { Plane } from '../values/plane.ts';
import { _formatG, _typeName } from '../values/text.ts';
import { _checkBendResult, _reliefNote } from './checks.ts';
import { _runThrough } from './collisions.ts';
import { _deformed, _explained } from './deformed.ts';
import { _samplesOf } from './find-bends.ts';
import { _checkValues, bendAllowance, K_FACTOR } from './lengths.ts';
import { type BendEnd, type Winding, _isInPlace, _pieceOf, placeRegions } from './placements.ts';
import { type Cut, type Region, _divided, _regionsOf } from './regions.ts';
import { _asLine, _sheetFaceAt, _sheetPlanes, _tol } from './sheet-planes.ts';

export interface FoldOptions {
  /** The radius of the bend's inside: without it as large as the sheet is thick. */
  radius?: number | null;
  kFactor?: number | null;
}
declareOptions<FoldOptions>('fold', 3, ['radius', 'kFactor']);

const HINT =
  'fold a flat stretch of the sheet that is wide enough for the bend, and keep other bends and walls clear of it';

/**
 * Folds a sheet along a line on one of its faces, towards the side that the face looks to. The line is the middle of the
 * bend. Seen from above the face, what lies on its left turns up, and what lies on its right stays.
 *
 *     fold(Box(60, 30, 2), new Axis([10, 0, 1], [0, 1, 0]), 90, { radius: 3 })
 */
export function fold(
  part: Part,
  line: Axis | Edge,
  angle: number,
  options?: FoldOptions | null,
): Part {
  _opts('fold', options, arguments.length);
  return scope(() => {
    requireSheet(part, 'fold');
    const [point, direction, length] = _asLine(line, 'fold');
    const tol = _tol(part);
    const [normal, thickness, start] = _sheetFaceAt(
      _sheetPlanes(part),
      point,
      direction,
      tol,
      'fold',
    );
    const plane = new Plane(start, direction, normal);
    const bend = {
      angle,
      thickness,
      radius: options?.radius ?? thickness,
      kFactor: options?.kFactor,
    };
    if (length !== null) return _foldAlong(part, plane, length, bend, true, 'fold');
    // An axis goes on for ever: it folds whatever of the sheet it crosses.
    const along = part
      .edges()
      .flatMap(_samplesOf)
      .map((place) => plane.toLocal(place).x);
    const from = Math.min(...along) - thickness;
    const whole = new Plane(plane.fromLocal([from, 0, 0]), direction, normal);
    const reach = Math.max(...along) + thickness - from;
    return _foldAlong(part, whole, reach, bend, false, 'fold');
  });
}

export function requireSheet(part: unknown, what: string): asserts part is Part {
  if (!(part instanceof Part)) {
    throw new TypeError(`${what}: expected a Part, got ${_typeName(part)}`);
  }
  part._requireValid(what);
}

export interface BendRequest {
  readonly angle: number;
  readonly radius: number;
  readonly thickness: number;
  readonly kFactor?: number | null | undefined;
}

/**
 * Folds the sheet along the first `length` of a plane's x direction. The plane lies on the sheet and its normal looks to
 * the inside of the bend; what lies towards its y direction turns.
 */
export function _foldAlong(
  part: Part,
  plane: Plane,
  length: number,
  request: BendRequest,
  partial: boolean,
  what: string,
): Part {
  const { thickness } = request;
  // Models hand in texts too, which would be joined where numbers are added.
  const [angle, radius] = [Number(request.angle), Number(request.radius)];
  const kFactor = Number(request.kFactor ?? K_FACTOR);
  _checkValues(what, angle, radius, thickness, kFactor);
  const width = bendAllowance(angle, { radius, thickness, kFactor });
  const { xDir, zDir } = plane;
  const tol = _tol(part);
  const cutAt = (y: number): Cut => ({
    corner: plane.fromLocal([0, y, -thickness]),
    across: zDir.mul(thickness),
    along: xDir.mul(length),
  });
  const cuts = [cutAt(-width / 2), cutAt(width / 2)];
  const explain = (message: string) =>
    `${what}: folding the sheet failed (${message}); ${HINT}.${_reliefNote(partial)}`;
  const divided = _explained(() => _divided(part, cuts, what, HINT), explain);
  const regions = _regionsOf(divided, cuts, tol);
  const items = k.brep_faces(divided._brep);
  const facesOf = (region: Region) => region.faces.map((face) => new Face(divided, items[face]!));
  const isStrip = regions.map((region) => {
    const { x, y, z } = plane.toLocal(facesOf(region)[0]!.interiorPoint());
    const isUnder = z <= tol && z >= -thickness - tol;
    return isUnder && Math.abs(y) <= width / 2 + tol && x >= -tol && x <= length + tol;
  });
  const strips = regions.filter((_, at) => isStrip[at]);
  const tops = strips
    .flatMap(facesOf)
    .filter((face) => face.isPlanar && face.normalAt().isClose(zDir, 1e-7));
  const reach = tops
    .flatMap((face) => [...face.edges()].flatMap(_samplesOf))
    .map((point) => plane.toLocal(point).y);
  const uncut = () =>
    new ModelingError(
      `${what}: the two sides of the bend hang together beside it; ${HINT}.${_reliefNote(true)}`,
    );
  if (reach.length === 0) throw uncut();
  const isWhole = [-1, 1].every((side) =>
    reach.some((y) => Math.abs(y - (side * width) / 2) <= 10 * tol),
  );
  if (!isWhole) {
    throw new ModelingError(
      `${what}: the bend takes a strip ${_formatG(width)} wide, and the sheet ends within it; ${HINT}`,
    );
  }

  const axis = new Axis(plane.fromLocal([0, -width / 2, radius]), xDir);
  const winding: Winding = {
    kind: 'roll',
    origin: axis.origin,
    axis: xDir,
    mid: zDir.neg(),
    radius: radius + kFactor * thickness,
  };
  const ends: BendEnd[] = [0, (angle * Math.PI) / 180].map((at) => ({ winding: 0, angle: at }));
  const firstStrip = isStrip.indexOf(true);
  const before = regions[firstStrip]!.ways.find(({ cuts: along }) => along.includes(0));
  const placed = placeRegions(
    regions,
    before?.region ?? firstStrip,
    [winding],
    (region) => (isStrip[region] ? 0 : null),
    ends,
  );
  if (!placed) throw uncut();
  const pieces = placed.map((region) => _pieceOf(region, [winding]));
  const folded = _explained(() => _deformed(divided, regions, pieces, what), explain);
  const isMoved = (at: number) => isStrip[at]! || !_isInPlace(placed[at]);
  const [moved, still] = [true, false].map((wanted) =>
    regions.flatMap(({ faces }, at) => (isMoved(at) === wanted ? faces : [])),
  );
  if (_runThrough(folded, moved!, still!, tol)) {
    throw new ModelingError(`${what}: the folded side runs into the rest of the part; ${HINT}`);
  }
  const whole = withoutSeams(folded, regions, what);
  const strip = tops.reduce((sum, face) => sum + face.area, 0);
  _checkBendResult(whole, part, what, strip, radius, thickness, kFactor, axis, partial, HINT);
  const record: FoldRecord = [axis.origin.toArray(), xDir.toArray(), radius, kFactor];
  return whole._shared({ _folds: [...part._folds, record] });
}

/** The sides of the sheet in one face each again, where they were divided for the bend. */
function withoutSeams(folded: Part, regions: readonly Region[], what: string): Part {
  const regionOf = new Map(regions.flatMap(({ faces }, at) => faces.map((face) => [face, at])));
  const edges = k
    .brep_edges(folded._brep)
    .filter((edge) => new Set(k.edge_faces(edge).map(({ index }) => regionOf.get(index))).size > 1);
  const joined = kernelCall(what, () => ext.dissolve_edges(folded._brep, edges));
  const result = folded._like(joined);
  result._h.imported = folded._h.imported;
  return result;
}
