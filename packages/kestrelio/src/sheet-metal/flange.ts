import { ModelingError } from '../kernel/errors.ts';
import { scope } from '../kernel/handles.ts';
import { _opts, declareOptions } from '../kernel/options.ts';
import type { Part } from '../bodies/part.ts';
import { Box } from '../parts/primitives.ts';
import { Edge } from '../topology/edge.ts';
import { Plane } from '../values/plane.ts';
import { _isPositive } from '../values/checks.ts';
import { type FoldOptions, _foldAlong, requireSheet } from './fold.ts';
import { _checkValues, bendAllowance, K_FACTOR } from './lengths.ts';
import { _sheetPlanes, _thicknessBehind, _tol } from './sheet-planes.ts';

export interface FlangeOptions extends FoldOptions {
  /** How many degrees the wall turns up from the sheet: 90 without it. */
  angle?: number;
}
declareOptions<FlangeOptions>('flange', 3, ['angle', 'radius', 'kFactor']);

/**
 * Adds a wall along a straight edge of a sheet, bent towards the face that the edge belongs to. `length` is that of the
 * flat wall beyond the bend.
 *
 *     flange(plate, plate.faces().sortBy().at(-1).edges().sortBy(X).at(-1), 20, { radius: 2 })
 */
export function flange(
  part: Part,
  edge: Edge,
  length: number,
  options?: FlangeOptions | null,
): Part {
  _opts('flange', options, arguments.length);
  return scope(() => {
    requireSheet(part, 'flange');
    if (!_isPositive(length)) {
      throw new RangeError(`flange: the length must be positive (got ${String(length)})`);
    }
    const { plane, side, thickness } = sheetEdge(part, edge);
    const { angle = 90 } = options ?? {};
    const radius = options?.radius ?? thickness;
    const kFactor = options?.kFactor ?? K_FACTOR;
    _checkValues('flange', angle, radius, thickness, kFactor);
    const width = bendAllowance(angle, { radius, thickness, kFactor });

    const along = side.length;
    const strip = Box(along, width + length, thickness).moved(
      new Plane(
        plane.fromLocal([along / 2, (width + length) / 2, -thickness / 2]),
        plane.xDir,
        plane.zDir,
      ).location,
    );
    const middle = new Plane(plane.fromLocal([0, width / 2, 0]), plane.xDir, plane.zDir);
    const flat = part.fuse(strip);
    return _foldAlong(flat, middle, along, { angle, radius, thickness, kFactor }, false, 'flange');
  });
}

/** Where a wall can grow: a plane on the sheet whose x runs along the edge, and whose y leads away from the sheet. */
function sheetEdge(part: Part, given: Edge) {
  if (!(given instanceof Edge) || given.geomType !== 'line') {
    throw new TypeError('flange: give a straight edge of the sheet');
  }
  const edge = Edge._of(part, part._ownEdges(given)[0]!);
  const tol = _tol(part);
  const planes = _sheetPlanes(part);
  const own = edge.faces().flatMap((face) => {
    const plane = planes.find((one) => one.face._f === face._f);
    return plane ? [{ ...plane, thickness: _thicknessBehind(planes, plane, tol) ?? Infinity }] : [];
  });
  const [sheet, wall] = own.toSorted((one, other) => one.thickness - other.thickness);
  if (
    !sheet ||
    !wall ||
    sheet.thickness === Infinity ||
    Math.abs(sheet.normal.dot(wall.normal)) > 1e-7
  ) {
    throw new ModelingError(
      'flange: the edge must lie between a flat face of the sheet and a side at a right angle to it',
    );
  }
  const { normal, thickness } = sheet;
  // Seen from above the sheet, y lies to the left of x.
  const runsRight = normal.cross(edge.direction).dot(wall.normal) > 0;
  const side = runsRight ? edge : edge.reversed();
  return { plane: new Plane(side.start, side.direction, normal), side, thickness };
}
