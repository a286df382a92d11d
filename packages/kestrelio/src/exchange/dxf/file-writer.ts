import { scope } from '../../kernel/handles.ts';
import { _opts, declareOptions } from '../../kernel/options.ts';
import type { Point2 } from '../../sketches/polygons.ts';
import { _isPositive } from '../../values/checks.ts';
import { _writeFile } from '../../values/files.ts';
import type { Plane } from '../../values/plane.ts';
import { _reprValue } from '../../values/text.ts';
import { type PointLike, _vec } from '../../values/vector.ts';
import '../../curves/edge-arcs.ts';
import type { Writable } from '../items.ts';
import { _drawable, _frame } from './drawable.ts';
import { _entity, _plainEntity } from './entities.ts';
import { _mergeArcs } from './merge-arcs.ts';
import { _UNITS, _UNIT_NAMES } from './units.ts';
import { _Writer } from './writer.ts';

export interface DxfOptions {
  /** What the drawing is drawn in: "mm", unless given. */
  unit?: string;
  /** Whether curves are written as such ("exact", unless given) or as lines and arcs ("arcs"), for machines that take no others. */
  curves?: 'exact' | 'arcs';
  /**
   * How far the lines and arcs may lie off a curve, in millimetres: 0.01, unless given. Splines that few programs know
   * are written as plain cubic ones, which keep to a hundredth of it.
   */
  tolerance?: number;
  /** The plane to draw in, where it can't be told from the shapes. */
  plane?: Plane;
}
const NAMES = ['unit', 'curves', 'tolerance', 'plane'] as const;
declareOptions<DxfOptions>('toDxf', 1, NAMES);
declareOptions<DxfOptions>('exportDxf', 2, NAMES);

/** Flat shapes and views as a DXF drawing, for laser cutters and other programs. */
export function toDxf(shapes: Writable, options?: DxfOptions | null): string {
  _opts('toDxf', options, arguments.length);
  return _dxf(shapes, options ?? {}, 'toDxf');
}

/** Writes flat shapes and views into a DXF file. */
export function exportDxf(shapes: Writable, path: string, options?: DxfOptions | null): void {
  _opts('exportDxf', options, arguments.length);
  _writeFile(path, _dxf(shapes, options ?? {}, 'exportDxf'), 'exportDxf');
}

const IMPERIAL = ['inch', 'in', 'ft'];

export function _dxf(shapes: unknown, options: DxfOptions, what: string): string {
  const { unit = 'mm', curves = 'exact', tolerance = 0.01, plane } = options;
  const [millimetres, code] = _UNITS.get(unit) ?? [];
  if (millimetres === undefined || code === undefined) {
    throw new RangeError(`unknown unit ${_reprValue(unit)}; use ${_UNIT_NAMES}`);
  }
  if (curves !== 'exact' && curves !== 'arcs') {
    throw new RangeError(`${what}: curves is 'exact' or 'arcs', not ${_reprValue(curves)}`);
  }
  if (!_isPositive(tolerance)) {
    throw new RangeError(`${what}: the tolerance must be positive, got ${String(tolerance)}`);
  }
  return scope(() => {
    const items = _drawable(shapes, what);
    if (items.length === 0) throw new RangeError(`${what}: nothing to write`);
    const { origin, xDir, yDir, zDir } = _frame(items, plane, what);
    const f = 1 / millimetres;
    const local = (point: PointLike): Point2 => {
      const offset = _vec(point).sub(origin);
      return [offset.dot(xDir) * f, offset.dot(yDir) * f];
    };
    const writer = new _Writer();
    writer.dash = [3 * f, 1.5 * f];
    for (const { layer, loops, linetype } of items) {
      for (const loop of loops) {
        const edges =
          curves === 'arcs' ? loop.flatMap((edge) => edge.toArcs(tolerance)._edges) : loop;
        const entities = edges.map((edge) =>
          _plainEntity(_entity(edge, local, zDir, f), edge, local, tolerance),
        );
        for (const entity of _mergeArcs(entities)) writer.entity(layer, entity, linetype);
      }
    }
    return writer.text(code, !IMPERIAL.includes(unit));
  });
}
