import type { SpacePiece } from '@zorlen/nurbs-kernel';
import { ModelingError } from '../kernel/errors.ts';
import { scope } from '../kernel/handles.ts';
import { k } from '../kernel/module.ts';
import { _opts, declareOptions } from '../kernel/options.ts';
import type { Part } from '../bodies/part.ts';
import type { Shell } from '../bodies/shell.ts';
import type { Shape } from '../topology/shape.ts';
import { Axis, X, Y, Z } from '../values/axis.ts';
import { BoundBox } from '../values/box.ts';
import { _finite, _isIterable } from '../values/checks.ts';
import { Location } from '../values/location.ts';
import { _formatG, _typeName } from '../values/text.ts';
import { type PointLike, Vector, _vec } from '../values/vector.ts';
import { _run } from './deform-run.ts';
import {
  _checkShape,
  type Deformable,
  type Deformed,
  _isBody,
  _onFaces,
  _tolerance,
} from './deform-shapes.ts';

export interface LatticeOptions {
  /** How far the box grows on every side. */
  margin?: number;
}
declareOptions<LatticeOptions>('Lattice', 2, ['margin']);

/** Which points are meant along one axis: all, one (−1 is the last), or several. */
export type LatticeSelector = number | readonly number[] | null;
/** The selectors along x, y and z. Axes that are left out take all points, and so does null for the whole. */
export type LatticeIndex = readonly LatticeSelector[] | number | null;

type LatticePiece = Extract<SpacePiece, { kind: 'lattice' }>;
/** Points by their place along x, then y, then z. */
type Nested<Point> = readonly (readonly (readonly Point[])[])[];

const FEWEST = 2;
const MOST = 12;

/**
 * Control points in a box, which pull along what lies in it.
 *
 *     const lattice = new Lattice(part).scale([null, null, -1], 0.5);
 *     deform(part, lattice);
 */
export class Lattice {
  /** Where the control points are now. Models may write into it. */
  readonly points: PointLike[][][];
  readonly _origin: readonly number[];
  readonly _size: readonly number[];
  readonly _counts: readonly [number, number, number];
  readonly _rest: Nested<readonly number[]>;

  /** A box, or a shape whose box is taken, and how many points there are along each of its directions. */
  constructor(
    box: BoundBox | (Shape & { bbox(): BoundBox }),
    counts: number | readonly number[] = 3,
    options?: LatticeOptions | null,
  ) {
    _opts('Lattice', options, arguments.length);
    const margin = Number(options?.margin ?? 0);
    _finite('Lattice', { margin });
    const { min, max } = boxOf(box);
    this._counts = countsOf(counts);
    const grow = new Vector(margin, margin, margin);
    this._origin = min.sub(grow).toArray();
    this._size = max.add(grow).sub(this._origin).toArray();
    if (!this._size.every((size) => size > 1e-9)) {
      throw new RangeError(
        'Lattice: the box must have a size in all three directions (give a margin for flat shapes)',
      );
    }
    const placesAlong = (axis: number) => {
      const last = this._counts[axis]! - 1;
      return Array.from(
        { length: last + 1 },
        (_, at) => this._origin[axis]! + (at / last) * this._size[axis]!,
      );
    };
    const [alongX, alongY, alongZ] = [0, 1, 2].map(placesAlong);
    this.points = alongX!.map((x) => alongY!.map((y) => alongZ!.map((z) => [x, y, z])));
    this._rest = Object.freeze(
      this.points.map((plane) =>
        Object.freeze(
          plane.map((row) => Object.freeze(row.map((point) => Object.freeze([...point])))),
        ),
      ),
    );
  }

  /** Shifts the selected points. */
  move(index: LatticeIndex, by: PointLike): this {
    const shift = _vec(by);
    return this._update(index, (points) => points.map((point) => point.add(shift)));
  }

  /** Scales the selected points about a centre, or about their own, by one factor or one for each axis. */
  scale(index: LatticeIndex, factor: number | PointLike, center: PointLike | null = null): this {
    this._cells(index);
    const factors = _vec(typeof factor === 'number' ? [factor, factor, factor] : factor);
    return this._update(index, (points) => {
      const middle = center === null ? meanOf(points) : _vec(center);
      return points.map((point) => {
        const { x, y, z } = point.sub(middle);
        return middle.add([x * factors.x, y * factors.y, z * factors.z]);
      });
    });
  }

  /** Turns the selected points by degrees about the direction of an axis through a centre, or through their own. */
  rotate(
    index: LatticeIndex,
    axis: 'x' | 'y' | 'z' | Axis,
    angle: number,
    center: PointLike | null = null,
  ): this {
    this._cells(index);
    const { direction } = [X, Y, Z][_axisIndex(axis)]!;
    _finite('Lattice.rotate', { angle });
    return this._update(index, (points) => {
      const turn = Location.about(
        new Axis(center === null ? meanOf(points) : center, direction),
        angle,
      );
      return points.map((point) => turn.mul(point));
    });
  }

  /** A selection as one selector for each axis. */
  static _index(index: LatticeIndex): readonly LatticeSelector[] {
    const selectors = index === null ? [] : Array.isArray(index) ? index : [index as number];
    if (selectors.length > 3) throw new RangeError(INDEX_REFUSAL);
    return [0, 1, 2].map((axis) => selectors[axis] ?? null);
  }

  /** The places of all selected points. Those that are selected twice come twice. */
  _cells(index: LatticeIndex): [x: number, y: number, z: number][] {
    const [alongX, alongY, alongZ] = Lattice._index(index).map((selector, axis) =>
      selectedAlong(selector, axis, this._counts[axis]!),
    );
    return alongX!.flatMap((i) =>
      alongY!.flatMap((j) => alongZ!.map((at): [number, number, number] => [i, j, at])),
    );
  }

  /** Changes the selected points all at once. */
  _update(index: LatticeIndex, change: (points: readonly Vector[]) => readonly Vector[]): this {
    const cells = this._cells(index);
    const changed = change(cells.map(([i, j, at]) => _vec(this.points[i]![j]![at]!)));
    for (const [number, [i, j, at]] of cells.entries()) {
      const row = this.points[i]![j]!;
      const stored = row[at];
      const point = changed[number]!.toArray();
      if (Array.isArray(stored) && stored.length === 3) (stored as number[]).splice(0, 3, ...point);
      else row[at] = point;
    }
    return this;
  }

  /** The map that the points make now. */
  _spec(): LatticePiece {
    const [countX, countY, countZ] = this._counts;
    const hasForm =
      isList(this.points, countX) &&
      this.points.every(
        (plane) => isList(plane, countY) && plane.every((row) => isList(row, countZ)),
      );
    const points = hasForm ? this.points.flat(2).flatMap((point) => this.#offsetOf(point)) : [NaN];
    if (!points.every(Number.isFinite)) {
      throw new RangeError('Lattice: points must stay a finite (nx, ny, nz, 3) array');
    }
    return {
      kind: 'lattice',
      origin: triple(this._origin),
      x: [1, 0, 0],
      y: [0, 1, 0],
      z: [0, 0, 1],
      size: triple(this._size),
      counts: this._counts,
      points,
    };
  }

  #offsetOf(point: unknown): number[] {
    const isPoint =
      point instanceof Vector ||
      ((Array.isArray(point) || ArrayBuffer.isView(point)) &&
        (point as ArrayLike<number>).length === 3);
    if (!isPoint) return [NaN];
    const numbers: unknown[] = [...(point as Iterable<unknown>)];
    return numbers.map((one, axis) => (typeof one === 'number' ? one - this._origin[axis]! : NaN));
  }
}

const INDEX_REFUSAL =
  'Lattice: an index is a whole number, null (all) or an array of whole numbers';

const triple = ([x, y, z]: readonly number[]) => [x!, y!, z!] as const;

const isList = (value: unknown, length: number): boolean =>
  Array.isArray(value) && value.length === length;

function boxOf(box: unknown): BoundBox {
  if (box instanceof BoundBox) return box;
  if (typeof box === 'object' && box !== null && 'bbox' in box && typeof box.bbox === 'function') {
    return (box.bbox as () => BoundBox)();
  }
  throw new TypeError(`Lattice: expected a BoundBox or a shape, got ${_typeName(box)}`);
}

function countsOf(counts: unknown): readonly [number, number, number] {
  const given =
    typeof counts === 'number' ? [counts, counts, counts] : _isIterable(counts) ? [...counts] : [];
  const [x, y, z, more] = given.map(Number);
  const isCount = (count?: number) => Number.isInteger(count) && count! >= FEWEST && count! <= MOST;
  if (isCount(x) && isCount(y) && isCount(z) && more === undefined) return [x!, y!, z!];
  throw new RangeError('Lattice: counts must be 2 to 12 points per direction (one int or three)');
}

function selectedAlong(selector: LatticeSelector, axis: number, size: number): number[] {
  if (selector === null) return Array.from({ length: size }, (_, at) => at);
  const items: readonly unknown[] = Array.isArray(selector) ? selector : [selector];
  return items.map((item) => {
    if (!Number.isInteger(item)) throw new RangeError(INDEX_REFUSAL);
    const at = item as number;
    if (at >= -size && at < size) return at < 0 ? at + size : at;
    throw new RangeError(`index ${at} is out of bounds for axis ${axis} with size ${size}`);
  });
}

const meanOf = (points: readonly Vector[]): Vector =>
  points.reduce((sum, point) => sum.add(point), new Vector()).div(points.length);

/** 0, 1 or 2 for X, Y or Z. */
export function _axisIndex(axis: unknown): number {
  const index =
    axis instanceof Axis
      ? [X, Y, Z].findIndex(({ direction }) => direction.isParallel(axis.direction))
      : typeof axis === 'string' && axis.length === 1
        ? 'xyz'.indexOf(axis.toLowerCase())
        : -1;
  if (index < 0) throw new RangeError("axis must be X, Y or Z (or 'x', 'y', 'z')");
  return index;
}

export interface LatticeDeformOptions {
  /** How close faces and edges follow the lattice where they can't do so exactly, in millimetres. */
  tolerance?: number | null;
}
declareOptions<LatticeDeformOptions>('deform', 2, ['tolerance']);

/** Pulls a shape along with the control points of a lattice. */
export function deform<Given extends Deformable>(
  shape: Given,
  lattice: Lattice,
  options?: LatticeDeformOptions | null,
): Deformed<Given> {
  _opts('deform', options, arguments.length);
  return scope(() => {
    const source = _checkShape(shape, 'deform');
    if (!(lattice instanceof Lattice)) {
      throw new TypeError(`deform: expected a Lattice, got ${_typeName(lattice)}`);
    }
    const tolerance = _tolerance(options?.tolerance, 'deform');
    const piece = lattice._spec();
    if (_isBody(source)) _checkFolding(source, piece);
    const bounds = _isBody(source) ? volumeBounds(source, piece) : ([1, 1] as const);
    const plan = { shape: source, spec: { pieces: [piece], tolerance }, bounds };
    return _run(plan, 'deform', source) as Deformed<Given>;
  });
}

const FACE_SHARES = [0.1, 0.3, 0.5, 0.7, 0.9];

/** Refuses a lattice that turns space inside out somewhere on a body. */
export function _checkFolding(shape: Part | Shell, piece: LatticePiece): void {
  const samples = [
    ...[...shape.vertices()].map(({ point }) => point),
    ...[...shape.edges()].flatMap((edge) => [0.25, 0.5, 0.75].map((at) => edge.pointAt(at))),
    ..._onFaces(shape, FACE_SHARES),
  ];
  if (samples.length === 0) return;
  const growth = growthAt(samples, piece, shape.bbox().diagonal);
  const least = Math.min(...growth);
  if (least > 1e-6) return;
  const unknown = growth.findIndex(Number.isNaN);
  const worst = samples[unknown < 0 ? growth.indexOf(least) : unknown]!;
  const [x, y, z] = [...worst].map((one) => _formatG(one, 4));
  throw new ModelingError(
    `lattice: the lattice folds the part onto itself near (${x}, ${y}, ${z}); a point was moved past its neighbours. Move the points less`,
  );
}

/** The factor by which the map changes small volumes at each place; below 0 where it turns them inside out. */
function growthAt(
  samples: readonly Vector[],
  piece: LatticePiece,
  diagonal: number,
): readonly number[] {
  const h = 1e-4 * Math.max(diagonal, 1);
  const steps = [X, Y, Z].flatMap(({ direction }) => [direction.mul(h), direction.mul(-h)]);
  const places = samples.flatMap((sample) => steps.map((step) => sample.add(step).toArray()));
  const images = k.deform.map_points({ pieces: [piece] }, places).map((image) => _vec(image));
  return samples.map((_, at) => {
    const [x, y, z] = [0, 2, 4].map((step) =>
      images[6 * at + step]!.sub(images[6 * at + step + 1]!).div(2 * h),
    );
    return x!.cross(y!).dot(z!);
  });
}

const GRID = Array.from({ length: 7 }, (_, at) => at / 6);

/** The least and the largest growth in the box of a body: its volume can't change by more. */
function volumeBounds(shape: Part | Shell, piece: LatticePiece): readonly [number, number] {
  const { min, size, diagonal } = shape.bbox();
  const places = GRID.flatMap((x) =>
    GRID.flatMap((y) => GRID.map((z) => min.add([x * size.x, y * size.y, z * size.z]))),
  );
  const growth = growthAt(places, piece, diagonal);
  return [Math.max(0, Math.min(...growth)), Math.max(...growth)];
}
