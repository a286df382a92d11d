import type { Point, Rgb } from '@zorlen/nurbs-kernel';
import { NotImplementedError } from '../../kernel/errors.ts';
import {
  determinantOf,
  mapDirection,
  mapPoint,
  type Matrix,
  productOf,
} from '../../values/matrices.ts';
import { _vec } from '../../values/vector.ts';
import { _inReach } from '../body/reach.ts';
import type { Entity, IgesFile, Value } from './file.ts';

/** Millimetres for the file's unit flags, from 1. Flag 3 leaves it to the unit's name. */
const FLAG_UNITS = [25.4, 1, 0, 304.8, 1609344, 1000, 1e6, 0.0254, 0.001, 10, 2.54e-5];
const NAMED_UNITS: Readonly<Record<string, number>> = {
  IN: 25.4,
  INCH: 25.4,
  INCHES: 25.4,
  MM: 1,
  FT: 304.8,
  MI: 1609344,
  M: 1000,
  KM: 1e6,
  MIL: 0.0254,
  UM: 0.001,
  CM: 10,
  UIN: 2.54e-5,
};

/** Black, red, green, blue, yellow, magenta, cyan, white. */
const COLORS: readonly Rgb[] = [
  [0, 0, 0],
  [1, 0, 0],
  [0, 1, 0],
  [0, 0, 1],
  [1, 1, 0],
  [1, 0, 1],
  [0, 1, 1],
  [1, 1, 1],
];

/** How far a matrix may stray from a rotation and a uniform scale: files round its entries. */
const CONFORMITY = 1e-6;
const LONGEST_CHAIN = 33;

/** What all readers of the file's entities need. They give geometry in millimetres. */
export class _Interp {
  readonly f: IgesFile;
  /** Millimetres in a unit of the file. */
  readonly mm: number;
  /** The smallest distance that the file tells apart, in millimetres. */
  readonly resolution: number | null;
  /** Where entities stand that belong to no other. */
  readonly root: Matrix;

  constructor(f: IgesFile) {
    this.f = f;
    const [flag, name, finest] = [14, 15, 19].map((index) => f.globals.get(index));
    const named = typeof name === 'string' ? NAMED_UNITS[name.trim().toUpperCase()] : 0;
    const mm = (typeof flag === 'number' && FLAG_UNITS[flag - 1]) || named || 1;
    this.mm = mm;
    this.resolution = typeof finest === 'number' && finest > 0 ? finest * mm : null;
    this.root = [mm, 0, 0, 0, 0, mm, 0, 0, 0, 0, mm, 0, 0, 0, 0, 1];
  }

  get(de: Value | undefined, ...types: readonly number[]): Entity {
    if (typeof de !== 'number' || !Number.isInteger(de) || de <= 0) {
      throw new RangeError(`IGES: ${de ?? 'None'} where a pointer to an entity is expected`);
    }
    const entity = this.f.entities.get(de);
    if (!entity) throw new RangeError(`IGES: the file has no entity at DE ${de}`);
    if (types.length > 0 && !types.includes(entity.type)) {
      throw new NotImplementedError(
        `entity type ${entity.type} (DE ${de}) where ${types.join(' or ')} is expected`,
      );
    }
    return entity;
  }

  /** Parameters as numbers, counted from 0. Fields that were left empty are 0. */
  nums({ params, de }: Entity, from: number, count: number): number[] {
    if (count > LONGEST_DEFAULTS && from + count > params.length) {
      throw new RangeError(`IGES: the parameters of the entity at DE ${de} end too early`);
    }
    return Array.from({ length: count }, (_, at) => {
      const value = params[from + at] ?? 0;
      if (typeof value === 'number') return value;
      throw new RangeError(`IGES: a text where the entity at DE ${de} has a number`);
    });
  }

  ints(entity: Entity, from: number, count: number): number[] {
    return this.nums(entity, from, count).map(Math.trunc);
  }

  point(de: Value | undefined, m: Matrix): Point {
    const entity = this.get(de, 116);
    return this.P(this.placed(entity, m), this.nums(entity, 0, 3));
  }

  direction(de: Value | undefined, m: Matrix): Point {
    const entity = this.get(de, 123);
    return this.D(this.placed(entity, m), this.nums(entity, 0, 3));
  }

  /** The placement of a transformation matrix, with those that it stands in. */
  matrix(de: number): Matrix {
    let placement: Matrix | null = null;
    let next = de;
    for (let length = 1; next !== 0; length += 1) {
      if (length > LONGEST_CHAIN) {
        throw new RangeError('IGES: transformation matrices refer to each other in a circle');
      }
      const entity = this.get(next, 124);
      const own = [...this.nums(entity, 0, 12), 0, 0, 0, 1];
      placement = placement ? productOf(own, placement) : own;
      next = entity.transform;
    }
    return placement!;
  }

  /** Where an entity's own coordinates are read that stands in a placement. */
  placed({ transform }: Entity, m: Matrix): Matrix {
    return transform === 0 ? m : productOf(m, this.matrix(transform));
  }

  P(m: Matrix, point: readonly number[]): Point {
    const [x, y, z] = mapPoint(m, point);
    return [_inReach(x), _inReach(y), _inReach(z)];
  }

  D(m: Matrix, direction: readonly number[]): Point {
    return _vec(mapDirection(m, direction)).normalized().toArray();
  }

  /** −1 for a mirror. */
  handed(m: Matrix): 1 | -1 {
    return determinantOf(m) < 0 ? -1 : 1;
  }

  /** What lengths are multiplied by. */
  scale(m: Matrix): number {
    const scale = Math.cbrt(Math.abs(determinantOf(m)));
    const columns = [0, 1, 2].map((column) => [m[column]!, m[column + 4]!, m[column + 8]!]);
    const isConformal = columns.every((a, i) =>
      columns.every((b, j) => {
        const product = a.reduce((sum, entry, row) => sum + entry * b[row]!, 0);
        const wanted = i === j ? scale ** 2 : 0;
        return Math.abs(product - wanted) <= CONFORMITY * scale ** 2;
      }),
    );
    if (scale > 0 && isConformal) return scale;
    throw new NotImplementedError(
      'a transformation matrix that is not a rotation and a uniform scale',
    );
  }

  /** `count` tells how many parameters the entity has of its own: pointers to its properties follow. */
  name({ params, label }: Entity, count: number | null): string {
    const rest = count === null ? [] : params.slice(count);
    const links = rest[0] ?? null;
    if (!isWhole(links) || links < 0 || links >= rest.length - 1) return label;
    const properties = rest[links + 1] ?? null;
    if (!isWhole(properties)) return label;
    for (const pointer of rest.slice(links + 2, links + 2 + Math.max(properties, 0))) {
      const property = typeof pointer === 'number' ? this.f.entities.get(pointer) : undefined;
      const text = property?.params[1];
      if (property?.type === 406 && property.form === 15 && typeof text === 'string') {
        return text.trim();
      }
    }
    return label;
  }

  color({ color }: Entity): Rgb | null {
    if (color >= 0) return COLORS[color - 1] ?? null;
    const definition = this.f.entities.get(-color);
    if (definition?.type !== 314 || definition.params.length < 3) return null;
    const shares = definition.params.slice(0, 3);
    if (shares.some((share) => typeof share === 'string')) return null;
    const [red, green, blue] = shares.map((share) =>
      Math.min(Math.max(Number(share ?? 0) / 100, 0), 1),
    );
    return [red!, green!, blue!];
  }
}

/** Files may leave out fields at the end of an entity. Longer lists tell their length, and must be there. */
const LONGEST_DEFAULTS = 12;

const isWhole = (value: Value): value is number => Number.isInteger(value);

/** Any unit vector at a right angle. */
export function _across(direction: Point): Point {
  const [x] = direction;
  const other = Math.abs(x) < 0.9 ? _vec([1, 0, 0]) : _vec([0, 1, 0]);
  return other.cross(direction).normalized().toArray();
}
