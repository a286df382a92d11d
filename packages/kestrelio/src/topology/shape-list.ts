import { Axis, X, Y, Z } from '../values/axis.ts';
import { BoundBox } from '../values/box.ts';
import { _reprValue } from '../values/text.ts';
import { type PointLike, type Vector, _vec } from '../values/vector.ts';
import type { Placeable } from './placeable.ts';
import type { Shape } from './shape.ts';

/** What shapes are grouped and sorted by: an axis, a property's name, or a function. */
export type SortKey<Member = Shape> = Axis | string | ((shape: Member) => number);

/** A list of shapes with the selections that models pick faces and edges by. */
export class ShapeList<Member extends Placeable = Shape> extends Array<Member> {
  static override from<Item extends Placeable>(items: Iterable<Item>): ShapeList<Item>;
  static override from<Item, Made = Item>(
    items: Iterable<Item> | ArrayLike<Item>,
    make?: (item: Item, index: number) => Made,
  ): Made[];
  static override from(items: Iterable<unknown>, make?: (item: unknown, index: number) => unknown) {
    return make ? super.from(items, make) : super.from(items);
  }

  override filter<Kept extends Member>(
    test: (member: Member, index: number, list: Member[]) => member is Kept,
  ): ShapeList<Kept>;
  override filter(
    test: (member: Member, index: number, list: Member[]) => unknown,
  ): ShapeList<Member>;
  override filter(
    test: (member: Member, index: number, list: Member[]) => unknown,
  ): ShapeList<Member> {
    return super.filter(test) as ShapeList<Member>;
  }

  override slice(from?: number, to?: number): ShapeList<Member> {
    return super.slice(from, to) as ShapeList<Member>;
  }

  /** The only member. */
  one(): Member {
    if (this.length !== 1) {
      throw new RangeError(`one: the list holds ${this.length} shapes, not one`);
    }
    return this[0]!;
  }

  /** The box around all members. */
  bbox(): BoundBox {
    if (this.length === 0) throw new RangeError('an empty list has no bounding box');
    return Array.from(this, (member) => member.bbox()).reduce((all, box) => all.union(box));
  }

  /** The members by key, the lowest first. */
  sortBy(key: SortKey<Member> = Z): ShapeList<Member> {
    return _list(this.#ranked(key).map(({ member }) => member));
  }

  /** The members by their distance from a point, the nearest first. */
  sortByDistance(point: PointLike): ShapeList<Member> {
    const from = _vec(point);
    return this.sortBy((member) => (member as unknown as Measured).distanceTo(from));
  }

  /**
   * The members in groups of about the same key, the lowest first. No key in a group lies more than
   * `tolerance` above the group's first.
   */
  groupBy(key: SortKey<Member> = Z, tolerance = 1e-4): ShapeList<Member>[] {
    const groups: ShapeList<Member>[] = [];
    let reference = Number.NaN;
    for (const { member, rank } of this.#ranked(key)) {
      if (Math.abs(rank - reference) <= tolerance) {
        groups.at(-1)!.push(member);
      } else {
        groups.push(_list([member]));
        reference = rank;
      }
    }
    return groups;
  }

  /** The members that lie highest. */
  top(): ShapeList<Member> {
    return this.groupBy(Z).at(-1) ?? new ShapeList<Member>();
  }

  #ranked(key: SortKey<Member>): { member: Member; rank: number }[] {
    const rankOf = _keyFn(key as SortKey<unknown>);
    return Array.from(this, (member) => ({ member, rank: rankOf(member) })).toSorted(
      (one, other) => one.rank - other.rank,
    );
  }
}

/** Makes a list of shapes from any other. */
export function _list<Member extends Placeable>(items: Iterable<Member>): ShapeList<Member> {
  // One member after the other: `new Array(list)` with spread arguments fails for large bodies.
  const list = new ShapeList<Member>();
  for (const item of items) list.push(item);
  return list;
}

interface Measured {
  distanceTo(point: Vector): number;
}

const properties = new Set(['length', 'area', 'volume', 'radius']);
const axes: Readonly<Record<string, Axis>> = { x: X, y: Y, z: Z };

/** The function that ranks a shape by a key. */
export function _keyFn(key: SortKey<never> | SortKey<unknown>): (shape: unknown) => number {
  if (key instanceof Axis) return (shape) => key.positionAlong((shape as Shape).center());
  if (typeof key === 'function') return key as (shape: unknown) => number;
  const name = typeof key === 'string' ? key.toLowerCase() : '';
  if (properties.has(name)) return (shape) => (shape as Record<string, number>)[name]!;
  if (Object.hasOwn(axes, name)) return _keyFn(axes[name]!);
  if (name === 'size' || name === 'measure') return (shape) => (shape as Shape)._measure();
  if (name === 'distance') throw new RangeError('use .sortByDistance(point)');
  throw new TypeError(`cannot sort by ${_reprValue(key)}`);
}
