import type { Shape } from '../geometry/shapes.ts';
import type { Position } from '../language/syntax.ts';
import type { Run } from './run.ts';

/** Flat shapes and solids can't be combined: those that are unlike the first one are left out, and the first of them is marked. */
export function keepOneDimension(
  shapes: readonly Shape[],
  { report }: Run,
  at: Position,
  places?: ReadonlyMap<Shape, Position>,
): readonly Shape[] {
  const dimension = shapes.find((shape) => shape.dimension !== undefined)?.dimension;
  const kept = shapes.filter(
    (shape) => shape.dimension === undefined || shape.dimension === dimension,
  );
  if (kept.length < shapes.length) {
    const left = dimension === 2 ? 'solids' : 'flat shapes';
    const place = places?.get(shapes.find((shape) => !kept.includes(shape))!) ?? at;
    report.warn(`Flat shapes and solids can't be combined. The ${left} are left out.`, place);
  }
  return kept;
}
