import { ModelingError } from '../kernel/errors.ts';
import type { Part } from '../bodies/part.ts';
import { Edge } from '../topology/edge.ts';
import type { Face } from '../topology/face.ts';
import { Axis } from '../values/axis.ts';
import { _typeName } from '../values/text.ts';
import type { Vector } from '../values/vector.ts';

/** A flat face of a sheet. */
export interface SheetPlane {
  readonly face: Face;
  /** A point of the face's plane. */
  readonly point: Vector;
  /** The outward unit normal. */
  readonly normal: Vector;
}

/** How close places of a part must lie to count as one. */
export function _tol(part: Part): number {
  return 1e-6 * Math.max(1, part._extent());
}

export function _sheetPlanes(part: Part): SheetPlane[] {
  return part
    .faces()
    .planar()
    .map((face): SheetPlane => ({ face, point: face.interiorPoint(), normal: face.normalAt() }));
}

/** How far behind a plane the nearest flat face looks the other way, or null where none does. */
export function _thicknessBehind(
  planes: readonly SheetPlane[],
  { point, normal }: Pick<SheetPlane, 'point' | 'normal'>,
  tol: number,
): number | null {
  const depths = planes.flatMap((other) => {
    if (!other.normal.isClose(normal.neg(), 1e-7)) return [];
    const depth = point.sub(other.point).dot(normal);
    return depth > tol ? [depth] : [];
  });
  return depths.length > 0 ? Math.min(...depths) : null;
}

/** A bend line as a point, a unit direction, and its length if it has ends. */
export function _asLine(
  line: unknown,
  what: string,
): readonly [point: Vector, direction: Vector, length: number | null] {
  if (line instanceof Axis) return [line.origin, line.direction, null];
  if (!(line instanceof Edge)) {
    throw new TypeError(
      `${what}: the bend line must be an Axis or a straight Edge, not a ${_typeName(line)}`,
    );
  }
  if (line.geomType !== 'line') {
    throw new RangeError(
      `${what}: the bend line must be straight (an Axis or a Line), not a ${line.geomType}`,
    );
  }
  const { start, end } = line;
  return [start, end.sub(start).normalized(), start.distanceTo(end)];
}

/**
 * The face of the sheet that a bend line is drawn on. Side faces hold lines along their edges too, but the sheet is
 * thinnest behind the face that is meant.
 */
export function _sheetFaceAt(
  planes: readonly SheetPlane[],
  point: Vector,
  direction: Vector,
  tol: number,
  what: string,
): readonly [normal: Vector, thickness: number, point: Vector] {
  let found: { readonly plane: SheetPlane; readonly thickness: number } | undefined;
  for (const plane of planes) {
    const height = point.sub(plane.point).dot(plane.normal);
    if (Math.abs(height) > tol || Math.abs(direction.dot(plane.normal)) > 1e-7) continue;
    const thickness = _thicknessBehind(planes, plane, tol);
    if (thickness !== null && (!found || thickness < found.thickness - tol)) {
      found = { plane, thickness };
    }
  }
  if (!found) {
    throw new ModelingError(
      `${what}: the bend line does not lie on a face of the sheet; draw it on the top or bottom face (for a plate on XY from z = 0 to t: new Axis([x, 0, t], [0, 1, 0]))`,
    );
  }
  const { normal, point: onPlane } = found.plane;
  return [normal, found.thickness, point.sub(normal.mul(point.sub(onPlane).dot(normal)))];
}
