import { _opts, declareOptions } from '../kernel/options.ts';
import { Location, Pos, Rot } from '../values/location.ts';
import { BoundBox } from '../values/box.ts';
import { Plane } from '../values/plane.ts';
import { type PointLike, Vector } from '../values/vector.ts';
import { Face } from './face.ts';
import { Placeable } from './placeable.ts';
import { _asPlane } from './as-plane.ts';
import { ShapeList, _list } from './shape-list.ts';
import { Vertex } from './vertex.ts';
import { _isIterable } from '../values/checks.ts';

/** What stands for one location or several. */
export type LocationItem = Location | Plane | Locations | ShapeList | Face | Vertex | PointLike;

/** A pattern of placements. Times a shape, it gives a copy of the shape at each of them. */
export class Locations extends Array<Location> {
  // Lists made from a pattern are plain ones.
  static override get [Symbol.species](): ArrayConstructor {
    return Array;
  }

  constructor(...items: LocationItem[]) {
    super();
    for (const item of items) for (const location of locationsOf(item)) this.push(location);
  }

  /** Places shapes, or composes with other placements: those are applied first. */
  mul(other: Location | Locations): Locations;
  mul<Shape extends Placeable>(shapes: Shape | Iterable<Shape>): ShapeList<Shape>;
  mul(other: unknown): Locations | ShapeList<Placeable> {
    if (other instanceof Location) return patternOf(this.map((location) => location.mul(other)));
    if (other instanceof Locations) {
      return patternOf(this.flatMap((location) => other.map((inner) => location.mul(inner))));
    }
    const shapes = shapesIn(other);
    return _list(this.flatMap((location) => shapes.map((shape) => location.mul(shape))));
  }

  /** The whole pattern placed elsewhere. */
  moved(by: Location): Locations {
    return patternOf(this.map((location) => by.mul(location)));
  }

  /** The whole pattern placed onto a plane, a flat face or a sketch. */
  on(target: unknown): Locations {
    return this.moved(_asPlane(target).location);
  }

  /** Where the locations take the origin. */
  get points(): Vector[] {
    return this.map((location) => location.position);
  }

  override toString(): string {
    return `Locations(${this.length} locations)`;
  }

  [Symbol.for('nodejs.util.inspect.custom')](): string {
    return this.toString();
  }
}

function locationsOf(item: LocationItem): readonly Location[] {
  if (item instanceof Location) return [item];
  if (item instanceof Locations) return item;
  if (item instanceof ShapeList) return Array.from(item, (shape) => _asPlane(shape).location);
  if (item instanceof Plane || item instanceof Face) return [_asPlane(item).location];
  return [Pos(item instanceof Vertex ? item.point : item)];
}

function shapesIn(value: unknown): readonly Placeable[] {
  if (value instanceof Placeable) return [value];
  const isPoint = value instanceof Vector || (Array.isArray(value) && typeof value[0] === 'number');
  const shapes = _isIterable(value) && !isPoint ? [...value] : [value];
  if (!shapes.every((shape) => shape instanceof Placeable)) {
    throw new TypeError('a pattern applies to locations, shapes and lists of shapes');
  }
  return shapes;
}

function patternOf(locations: Iterable<Location>): Locations {
  const pattern = new Locations();
  for (const location of locations) pattern.push(location);
  return pattern;
}

export interface GridOptions {
  /** Whether the pattern lies around the origin, rather than beginning there. */
  centered?: boolean;
}
declareOptions<GridOptions>('GridLocations', 4, ['centered']);
declareOptions<GridOptions>('HexLocations', 3, ['centered']);

/** Rows along X, one above the other along Y. */
export function GridLocations(
  xSpacing: number,
  ySpacing: number,
  xCount: number,
  yCount: number,
  options?: GridOptions | null,
): Locations {
  _opts('GridLocations', options, arguments.length);
  if (!(xCount >= 1 && yCount >= 1)) throw new RangeError('counts must be at least 1');
  const isCentered = options?.centered ?? true;
  const [columns, rows] = [wholeOf(xCount), wholeOf(yCount)];
  const x = isCentered ? (-xSpacing * (columns - 1)) / 2 : 0;
  const y = isCentered ? (-ySpacing * (rows - 1)) / 2 : 0;
  return patternOf(inRows(columns, rows, (i, j) => Pos(x + i * xSpacing, y + j * ySpacing)));
}

/** Counts are often computed, as `width / 15`. As many copies as fit then have to stand evenly. */
function wholeOf(count: number): number {
  return Math.floor(count + 1e-9);
}

function inRows<Item>(
  xCount: number,
  yCount: number,
  make: (column: number, row: number) => Item,
): Item[] {
  return Array.from({ length: yCount }, (_, row) =>
    Array.from({ length: xCount }, (_, column) => make(column, row)),
  ).flat();
}

export interface PolarOptions {
  /** The place of the first location, in degrees. */
  startAngle?: number;
  /** 360 spaces them all around; less puts the last one at the end. */
  angularRange?: number;
  /** Whether copies turn, so that their X axis points outward. */
  rotate?: boolean;
}
declareOptions<PolarOptions>('PolarLocations', 2, ['startAngle', 'angularRange', 'rotate']);

/** Locations on a circle. */
export function PolarLocations(
  radius: number,
  count: number,
  options?: PolarOptions | null,
): Locations {
  _opts('PolarLocations', options, arguments.length);
  if (!(count >= 1)) throw new RangeError('count must be at least 1');
  const copies = wholeOf(count);
  const { startAngle = 0, angularRange = 360, rotate = true } = options ?? {};
  const isWhole = Math.abs(Math.abs(angularRange) - 360) <= 1e-9;
  const step = isWhole ? angularRange / copies : copies > 1 ? angularRange / (copies - 1) : 0;
  return patternOf(
    Array.from({ length: copies }, (_, index) => {
      const angle = startAngle + index * step;
      const turn = Rot(0, 0, angle);
      const shift = Pos(turn.mul([radius, 0]));
      return rotate ? shift.mul(turn) : shift;
    }),
  );
}

/** A honeycomb: every other row is shifted by half the spacing. */
export function HexLocations(
  spacing: number,
  xCount: number,
  yCount: number,
  options?: GridOptions | null,
): Locations {
  _opts('HexLocations', options, arguments.length);
  const height = (spacing * Math.sqrt(3)) / 2;
  const points = inRows(
    Math.max(0, wholeOf(xCount)),
    Math.max(0, wholeOf(yCount)),
    (i, j) => new Vector((i + (j % 2) / 2) * spacing, j * height, 0),
  );
  if (points.length === 0 || options?.centered === false)
    return patternOf(points.map((p) => Pos(p)));
  const middle = BoundBox.ofPoints(points).center;
  return patternOf(points.map((point) => Pos(point.sub(middle))));
}
