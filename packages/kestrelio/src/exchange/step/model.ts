/*
 * Holds the contents of a STEP file as frozen objects that compare by their fields. Frames, curves
 * and points share a base class that keeps name, product and colour, compares and prints, while
 * each subclass adds one field and the text that describes it. The freezing is left to the end of
 * each subclass constructor, because a base that froze itself would keep the subclass from setting
 * its own field. The model gathers these items with the bodies and finds a frame by its name.
 */
import type { Rgb } from '@zorlen/nurbs-kernel';
import type { _Body } from '../../topology/body.ts';
import type { Edge } from '../../topology/edge.ts';
import type { Wire } from '../../topology/wire.ts';
import type { Location } from '../../values/location.ts';
import type { Plane } from '../../values/plane.ts';
import { _sameFields } from '../../values/same.ts';
import { _fmtPoint, _repr } from '../../values/text.ts';
import type { Vector } from '../../values/vector.ts';

/** What a STEP file holds beside its bodies: each item has a name, the product that it belongs to, and a colour. */
abstract class StepItem {
  readonly name: string;
  readonly product: string;
  readonly color: Rgb | null;

  constructor(name: string, product: string, color: Rgb | null) {
    this.name = name;
    this.product = product;
    this.color = color;
  }

  /**
   * The constructors have to be the same, so a frame never equals a point, even if both have the
   * same name, product and colour.
   */
  equals(other: unknown): boolean {
    return (
      other instanceof StepItem &&
      other.constructor === this.constructor &&
      _sameFields(this, other)
    );
  }

  /**
   * The last part of the printed text. For a point the whole reads StepPoint('tip', product='Tool
   * B', Vector(1, 2, 3)).
   */
  protected abstract readonly described: string;

  toString(): string {
    const { name, product, described } = this;
    return `${this.constructor.name}(${_repr(name)}, product=${_repr(product)}, ${described})`;
  }

  /**
   * Node prints objects through this method. The symbol comes from the global registry, so
   * node:util need not be imported.
   */
  [Symbol.for('nodejs.util.inspect.custom')](): string {
    return this.toString();
  }
}

/** A named coordinate system, such as the seat of a tool. */
export class StepFrame extends StepItem {
  readonly plane: Plane;

  constructor(name: string, plane: Plane, product = '', color: Rgb | null = null) {
    super(name, product, color);
    this.plane = plane;
    Object.freeze(this);
  }

  /** Takes shapes from the origin to this coordinate system. */
  get location(): Location {
    return this.plane.location;
  }

  protected override get described(): string {
    const { origin, zDir } = this.plane;
    return `Plane(origin=${_fmtPoint(origin)}, normal=${_fmtPoint(zDir)})`;
  }
}

/** A curve that belongs to no body. */
export class StepCurve extends StepItem {
  readonly shape: Edge | Wire;

  constructor(name: string, shape: Edge | Wire, product = '', color: Rgb | null = null) {
    super(name, product, color);
    this.shape = shape;
    Object.freeze(this);
  }

  protected override get described(): string {
    return String(this.shape);
  }
}

/** A point that belongs to no body. */
export class StepPoint extends StepItem {
  readonly point: Vector;

  constructor(name: string, point: Vector, product = '', color: Rgb | null = null) {
    super(name, product, color);
    this.point = point;
    Object.freeze(this);
  }

  protected override get described(): string {
    return String(this.point);
  }
}

/** All that was read from a STEP file. */
export class StepModel {
  readonly bodies: readonly _Body[];
  readonly frames: readonly StepFrame[];
  readonly curves: readonly StepCurve[];
  readonly points: readonly StepPoint[];
  /** Why bodies were left out. */
  readonly skipped: readonly string[];

  constructor(
    bodies: readonly _Body[],
    frames: readonly StepFrame[] = [],
    curves: readonly StepCurve[] = [],
    points: readonly StepPoint[] = [],
    skipped: readonly string[] = [],
  ) {
    this.bodies = bodies;
    this.frames = frames;
    this.curves = curves;
    this.points = points;
    this.skipped = skipped;
    // Freezing is shallow and the arrays are kept as they were given, so a caller must not change
    // them afterwards.
    Object.freeze(this);
  }

  equals(other: unknown): boolean {
    return other instanceof StepModel && _sameFields(this, other);
  }

  /** The coordinate system of a name. The beginning of a product's name chooses among several. */
  frame(name: string, product: string | null = null): Plane {
    // Without a product the prefix is the empty text, which every product name starts with. With
    // products 'Tool A' and 'Tool B', the prefix 'Tool' still finds both, while 'Tool A' finds
    // one.
    const found = this.frames.filter(
      (frame) => frame.name === name && frame.product.startsWith(product ?? ''),
    );
    // Only a single match is an answer. None and several both throw, so a caller never gets an
    // arbitrary frame.
    if (found.length === 1) return found[0]!.plane;
    const inProduct = product ? ` in product ${_repr(product)}` : '';
    if (found.length === 0) {
      // Each name is listed once, however many frames have it. As no two are equal after that, the
      // comparison needs no case for 0.
      const names = [...new Set(this.frames.map((frame) => frame.name))];
      const known = names.toSorted((a, b) => (a < b ? -1 : 1)).map(_repr);
      const rest = known.length === 0 ? 'the file has none' : `there are ${known.join(', ')}`;
      throw new RangeError(`no coordinate system ${_repr(name)}${inProduct}; ${rest}`);
    }
    // Products aren't made unique here: two frames of one name in the same product show that
    // product twice.
    const products = found.map((frame) => _repr(frame.product)).join(', ');
    throw new RangeError(
      `${found.length} coordinate systems are called ${_repr(name)}, in ${products}: choose one with frame(name, product)`,
    );
  }

  toString(): string {
    const { bodies, frames, curves, points, skipped } = this;
    // Skipped bodies are mentioned only if there are some.
    const notes = skipped.length === 0 ? '' : `, ${skipped.length} skipped`;
    return `StepModel(${bodies.length} bodies, ${frames.length} frames, ${curves.length} curves, ${points.length} points${notes})`;
  }

  [Symbol.for('nodejs.util.inspect.custom')](): string {
    return this.toString();
  }
}
