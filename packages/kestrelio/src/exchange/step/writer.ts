/*
 * Collects the entities of a STEP file as lines of text and hands out the number of each as it is
 * added. The geometry methods add the parts of an entity first and build its text from their
 * numbers. `text` then numbers the lines in the same order, so lines must never be removed or
 * reordered.
 */
import type { Point } from '@zorlen/nurbs-kernel';
import { _vec } from '../../values/vector.ts';
import { _r, _reals } from './literals.ts';

/**
 * The instances of a STEP file. Each is known by its number and can refer only to those added before. Equal points and
 * directions are written once.
 */
export class _Writer {
  readonly lines: string[] = [];
  readonly #points = new Map<string, number>();
  readonly #directions = new Map<string, number>();

  add(text: string): number {
    // `push` returns the new length, which is the number counted from 1: the first entity gets 1
    // and is written as `#1`.
    return this.lines.push(text);
  }

  point(point: Point): number {
    const coordinates = _reals(point);
    return this.#points.getOrInsertComputed(coordinates, () =>
      this.add(`CARTESIAN_POINT('',${coordinates})`),
    );
  }

  direction(vector: Point): number {
    // Scaling to length 1 comes before the lookup, so (0, 0, 2) and (0, 0, 5) share one entity.
    const coordinates = _reals(unitOf(vector));
    return this.#directions.getOrInsertComputed(coordinates, () =>
      this.add(`DIRECTION('',${coordinates})`),
    );
  }

  axis2(origin: Point, z: Point, x: Point, name = "''"): number {
    const parts = [this.point(origin), this.direction(z), this.direction(x)];
    return this.add(`AXIS2_PLACEMENT_3D(${name},${parts.map((id) => `#${id}`).join()})`);
  }

  line(from: Point, to: Point): number {
    const along = _vec(to).sub(from);
    const direction = this.direction(along.toArray());
    // The vector keeps the true length, so parameter 0 of the line is `from` and parameter 1 is
    // `to`.
    const vector = this.add(`VECTOR('',#${direction},${_r(along.length)})`);
    return this.add(`LINE('',#${this.point(from)},#${vector})`);
  }

  /** The whole file. */
  text(header: readonly string[]): string {
    const instances = this.lines.map((text, index) => `#${index + 1}=${text};`);
    const sections = ['HEADER;', ...header, 'ENDSEC;', 'DATA;', ...instances, 'ENDSEC;'];
    return ['ISO-10303-21;', ...sections, 'END-ISO-10303-21;', ''].join('\n');
  }
}

/**
 * A vector of length zero gives NaN coordinates, so callers must pass distinct points and real
 * directions.
 */
function unitOf(vector: Point): Point {
  const length = Math.hypot(...vector);
  return vector.map((coordinate) => coordinate / length) as unknown as Point;
}
