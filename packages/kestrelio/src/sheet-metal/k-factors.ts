import { ModelingError } from '../kernel/errors.ts';
import type { Part } from '../bodies/part.ts';
import { _isIterable } from '../values/checks.ts';
import { _formatG, _typeName } from '../values/text.ts';
import { _vec } from '../values/vector.ts';
import type { _BendGeom } from './find-bends.ts';
import { K_FACTOR } from './lengths.ts';
import { _tol } from './sheet-planes.ts';

/** What tells a bend's K-factor when it is asked for by its shape. */
export type BendShape = Pick<_BendGeom, 'angle' | 'radius' | 'thickness'>;

/**
 * The K-factor of bends: a number for all, a function that gets each, or a table of pairs: inside radius divided by
 * thickness, then the K-factor. Between two rows the table is interpolated.
 */
export type KFactorRule =
  | number
  | ((bend: BendShape) => number)
  | readonly (readonly [ratio: number, kFactor: number])[];

/** The K-factor of a bend: by the rule, else the one that it was folded with, else the usual one. */
export function _kFactorOf(
  part: Part,
  bend: _BendGeom,
  rule: KFactorRule | null | undefined,
  what: string,
): number {
  if (rule === null || rule === undefined) return _recordedK(part, bend, what) ?? K_FACTOR;
  const { angle, radius, thickness } = bend;
  const kFactor =
    typeof rule === 'function'
      ? rule({ angle, radius, thickness })
      : _isIterable(rule)
        ? fromTable(rule, radius / thickness, what)
        : rule;
  if (typeof kFactor !== 'number') {
    throw new TypeError(
      `${what}: kFactor must be a number, a function or a table, not a ${_typeName(kFactor)}`,
    );
  }
  if (!(kFactor >= 0 && kFactor <= 1)) {
    throw new RangeError(`${what}: the K-factor must be between 0 and 1 (got ${String(kFactor)})`);
  }
  return kFactor;
}

function fromTable(
  table: Iterable<readonly [ratio: number, kFactor: number]>,
  ratio: number,
  what: string,
): number {
  const rows = [...table].toSorted(([one], [other]) => one - other);
  if (rows.length === 0 || rows.some((row) => !row.every(Number.isFinite) || row.length !== 2)) {
    throw new TypeError(
      `${what}: a table of K-factors has pairs of numbers: inside radius divided by thickness, then the K-factor`,
    );
  }
  const next = rows.findIndex(([at]) => at >= ratio);
  if (next === -1) return rows.at(-1)![1];
  if (next === 0) return rows[0]![1];
  const [[from, low], [to, high]] = [rows[next - 1]!, rows[next]!];
  return low + ((high - low) * (ratio - from)) / (to - from);
}

/** The K-factor that one of the part's bends was folded with, or null when its records don't tell. */
export function _recordedK(
  part: Part,
  bend: Pick<_BendGeom, 'radius' | 'axis' | 'origin'>,
  what: string,
): number | null {
  const tol = _tol(part);
  const known = new Set<number>();
  for (const [origin, direction, radius, kFactor] of part._folds) {
    if (Math.abs(radius - bend.radius) > tol) continue;
    known.add(kFactor);
    const axis = _vec(direction);
    const isParallel = axis.cross(bend.axis).length <= 1e-7;
    if (isParallel && bend.origin.sub(origin).cross(axis).length <= tol) return kFactor;
  }
  // A later fold has moved the bend away from its record.
  if (known.size > 1) {
    const list = [...known].toSorted((one, other) => one - other).map((one) => _formatG(one));
    throw new ModelingError(
      `${what}: the part has bends of inside radius ${_formatG(bend.radius)} folded with different K-factors (${list.join(', ')}), and one of them moved with a later fold; give kFactor (a number, a function or a table)`,
    );
  }
  return known.values().next().value ?? null;
}
