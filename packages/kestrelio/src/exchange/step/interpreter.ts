/*
 * Turns the geometry of a parsed STEP file into curve and surface records for the kernel. `curve`
 * and `surface` choose by the type name and call themselves and each other for nested geometry.
 * Types they don't know go to the spline readers, which refuse what is no spline. The units are
 * state of the object: a caller sets them with `useUnits` before reading, and they are swapped for
 * a while for curves in the parameters of a surface. The functions at the end build knot lists and
 * simplify offset surfaces.
 */
import type { BSplineCurveData, CurveData, Point, SurfaceData } from '@zorlen/nurbs-kernel';
import { kernelCall } from '../../kernel/calls.ts';
import { ext } from '../../kernel/module.ts';
import { type Vector, _vec } from '../../values/vector.ts';
import { _offsetCurve } from '../body/offset-curve.ts';
import { _inReach } from '../body/reach.ts';
import {
  type StepText,
  Enum,
  Ref,
  type Value,
  itemAt,
  integerOf,
  itemsOf,
  realOf,
  type Units,
  UnitTable,
} from '@zorlen/opencascade/step-text';

type Placement = readonly [origin: Point, z: Point, x: Point];

/** Reads curves and surfaces in millimetres and radians. */
export class _Interp {
  readonly file: StepText;
  readonly units: UnitTable;
  /**
   * The factors for the reads that follow. They stay in force until the next `useUnits`, so
   * whoever reads several representations has to set them for each.
   */
  #scale: Units;
  /** What is being read: a broken file may have instances that refer to themselves. */
  readonly #open = new Set<number>();

  constructor(file: StepText) {
    this.file = file;
    this.units = new UnitTable(file);
    this.#scale = this.units.usual;
  }

  /** Goes on with the units of a representation, or with the usual ones of the file. */
  useUnits(representation: number | null): void {
    this.#scale = this.units.of(representation);
  }

  get angleScale(): number {
    return this.#scale.angle;
  }

  length(value: Value): number {
    // Coordinates, radii, offsets and vector lengths all come through here, so they are scaled and
    // passed through `_inReach` alike.
    return _inReach(realOf(value) * this.#scale.length);
  }

  point(ref: Value): Point {
    // Value 0 of an instance is its name, so its data start at 1.
    const coordinates = itemsOf(itemAt(this.#values(ref), 1));
    // Coordinates that are left out count as 0, which lets points with just two serve as points in
    // the plane z = 0.
    const [x = 0, y = 0, z = 0] = coordinates.map((value) => this.length(value));
    return [x, y, z];
  }

  direction(ref: Value): Vector {
    // Neither scaled nor normalized: callers that need unit length see to it themselves.
    const [x = 0, y = 0, z = 0] = itemsOf(itemAt(this.#values(ref), 1)).map(realOf);
    return _vec([x, y, z]);
  }

  axis2(ref: Value): Placement {
    const [type, values] = this.file.get(ref);
    // The 2D form has its x direction in the place where the 3D one has the axis.
    if (type === 'AXIS2_PLACEMENT_2D') {
      const x = values[2] ? this.direction(values[2]).normalized().toArray() : ([1, 0, 0] as const);
      return [this.point(itemAt(values, 1)), [0, 0, 1], x];
    }
    const axis = values[2] ?? null;
    const reference = values[3] ?? null;
    const z = (axis === null ? _vec([0, 0, 1]) : this.direction(axis)).normalized();
    const wanted = reference === null ? crossingOf(z) : this.direction(reference);
    // A reference need not be at right angles to the axis. With the axis (0, 0, 1), a reference of
    // (1, 0, 1) is cut down to (1, 0, 0).
    const across = wanted.sub(z.mul(wanted.dot(z)));
    // A reference along the axis leaves nothing that could be normalized, so a direction derived
    // from a coordinate axis takes its place.
    const x = across.length > 1e-12 ? across : squared(crossingOf(z), z);
    return [this.point(itemAt(values, 1)), z.toArray(), x.normalized().toArray()];
  }

  /** A curve in the u and v of a surface, in numbers of the file. */
  curve2d(ref: Value): CurveData {
    const outer = this.#scale;
    // Numbers in u and v stay as they are in the file, because whether one is an angle or a length
    // depends on the surface. `finally` puts the units back after a failure too, or later lengths
    // would go unscaled.
    this.#scale = { ...outer, length: 1 };
    try {
      return this.curve(ref);
    } finally {
      this.#scale = outer;
    }
  }

  /** The curve in space that a PCURVE tells. */
  pcurve(surface: Value, representation: Value, id: number): CurveData {
    const basis = this.surface(surface);
    const items = itemsOf(this.#values(representation)[1] ?? null);
    // The first reference among the items is taken as the curve, and the rest are ignored.
    const flat = items.find((item) => item instanceof Ref);
    if (!flat) throw new RangeError(`#${id}: the PCURVE holds no curve`);
    const curve = this.curve2d(flat);
    // By now `curve2d` has restored the scale, so the kernel gets the true factors and can apply
    // them to u and v as the kind of surface asks.
    return kernelCall('read STEP curve', () => ext.curve_on_surface(basis, curve, this.#scale));
  }

  curve(ref: Value): CurveData {
    return this.#guarded(ref, (type, values) => {
      const conic = () => {
        const [origin, z, x] = this.axis2(itemAt(values, 1));
        return { origin, z, x };
      };
      const size = (at: number) => this.length(itemAt(values, at));
      switch (type) {
        case 'LINE':
          return {
            kind: 'line',
            origin: this.point(itemAt(values, 1)),
            direction: this.#vector(itemAt(values, 2)),
          };
        case 'CIRCLE':
          return { kind: 'circle', ...conic(), radius: size(2) };
        case 'ELLIPSE':
          return { kind: 'ellipse', ...conic(), r1: size(2), r2: size(3) };
        case 'HYPERBOLA':
          return { kind: 'hyperbola', ...conic(), a: size(2), b: size(3) };
        case 'PARABOLA':
          return { kind: 'parabola', ...conic(), focal: size(2) };
        case 'POLYLINE': {
          const poles = itemsOf(itemAt(values, 1)).map((point) => this.point(point));
          // A polyline becomes a spline of degree 1 with its points at whole parameters: 3 points
          // have the knots 0, 0, 1, 2, 2.
          const knots = _defaultKnots(poles.length, 1, 'quasi-uniform');
          return { kind: 'bspline', degree: 1, poles, knots, weights: null };
        }
        // The first curve of these is the one in space.
        case 'SURFACE_CURVE':
        case 'SEAM_CURVE':
        case 'INTERSECTION_CURVE':
        case 'TRIMMED_CURVE':
          // The trims of a TRIMMED_CURVE are not applied here: the caller gets the whole curve
          // beneath.
          return this.curve(itemAt(values, 1));
        case 'PCURVE':
          return this.pcurve(itemAt(values, 1), itemAt(values, 2), integerOf(ref));
        case 'OFFSET_CURVE_3D': {
          // The standard moves points along reference × tangent.
          const reference = this.direction(itemAt(values, 4)).toArray();
          // `_offsetCurve` moves points along tangent × reference, which is the opposite way,
          // hence the minus.
          return _offsetCurve(this.curve(itemAt(values, 1)), -size(2), reference, integerOf(ref));
        }
        default:
          return this.#splineCurve(ref, type, values);
      }
    });
  }

  surface(ref: Value): SurfaceData {
    return this.#guarded(ref, (type, values) => {
      const placed = () => {
        const [origin, z, x] = this.axis2(itemAt(values, 1));
        return { origin, z, x };
      };
      const size = (at: number) => this.length(itemAt(values, at));
      switch (type) {
        case 'PLANE':
          return { kind: 'plane', ...placed() };
        case 'CYLINDRICAL_SURFACE':
          return { kind: 'cylinder', ...placed(), radius: size(2) };
        case 'SPHERICAL_SURFACE':
          return { kind: 'sphere', ...placed(), radius: size(2) };
        case 'CONICAL_SURFACE': {
          const semi_angle = realOf(itemAt(values, 3)) * this.#scale.angle;
          return { kind: 'cone', ...placed(), radius: size(2), semi_angle };
        }
        case 'TOROIDAL_SURFACE':
        case 'DEGENERATE_TOROIDAL_SURFACE':
          return { kind: 'torus', ...placed(), major: size(2), minor: size(3) };
        case 'OFFSET_SURFACE': {
          const offset = {
            kind: 'offset',
            basis: this.surface(itemAt(values, 1)),
            distance: size(2),
          } as const;
          // An offset that is itself a plain surface is passed on as that. Where `analyticOffset`
          // gives null, the kernel gets the offset with its basis.
          return analyticOffset(offset) ?? offset;
        }
        case 'SURFACE_OF_LINEAR_EXTRUSION': {
          const [curve, vector] = [this.curve(itemAt(values, 1)), this.#vector(itemAt(values, 2))];
          return { kind: 'extrusion', curve, vector };
        }
        case 'SURFACE_OF_REVOLUTION': {
          const curve = this.curve(itemAt(values, 1));
          // The axis is read straight from its instance: the name is skipped, then come the point
          // and a direction. If that is missing, z stands for it.
          const [, origin, axis = null] = this.#values(itemAt(values, 2));
          const direction = axis === null ? _vec([0, 0, 1]) : this.direction(axis);
          const along = direction.normalized().toArray();
          return { kind: 'revolution', curve, origin: this.point(origin!), axis: along };
        }
        case 'RECTANGULAR_TRIMMED_SURFACE':
        case 'CURVE_BOUNDED_SURFACE':
          // The bounds are dropped, and just the surface beneath is read.
          return this.surface(itemAt(values, 1));
        default:
          return this.#splineSurface(ref, type, values);
      }
    });
  }

  #splineCurve(ref: Value, type: string, values: readonly Value[]): BSplineCurveData {
    const parts = this.file.complex.get(integerOf(ref));
    // A plain instance has all its values in one row: the name, cut off here, then degree, poles,
    // form and two flags, so that the knots start at 6. A complex one has a list for each part,
    // without the name.
    const basic = parts ? parts.get('B_SPLINE_CURVE') : values.slice(1);
    const knotted = parts ? parts.get('B_SPLINE_CURVE_WITH_KNOTS') : values.slice(6);
    const form = formOf(type, parts);
    // Types that `curve` doesn't know end here as well, since no form of knots can be told from
    // their names.
    if (!basic || form === null) throw unknownGeometry(ref, type);
    const degree = integerOf(itemAt(basic, 0));
    const poles = itemsOf(itemAt(basic, 1)).map((point) => this.point(point));
    const weights = parts?.get('RATIONAL_B_SPLINE_CURVE');
    return {
      kind: 'bspline',
      degree,
      poles,
      knots:
        form === 'given'
          ? fullKnots(itemAt(knotted, 0), itemAt(knotted, 1))
          : _defaultKnots(poles.length, degree, form),
      weights: weights ? itemsOf(itemAt(weights, 0)).map(realOf) : null,
    };
  }

  #splineSurface(ref: Value, type: string, values: readonly Value[]): SurfaceData {
    const parts = this.file.complex.get(integerOf(ref));
    const basic = parts ? parts.get('B_SPLINE_SURFACE') : values.slice(1);
    // Eight values come before the knots of a plain instance: the name, two degrees, the poles,
    // the form and three flags.
    const knotted = parts ? parts.get('B_SPLINE_SURFACE_WITH_KNOTS') : values.slice(8);
    const form = formOf(type, parts);
    if (!basic || form === null) throw unknownGeometry(ref, type);
    const [u_degree, v_degree] = [integerOf(itemAt(basic, 0)), integerOf(itemAt(basic, 1))];
    const grid = itemsOf(itemAt(basic, 2)).map(itemsOf);
    // The rows of the grid run along u. The first one gives the count for v, and laid end to end
    // they make a list in which v runs fastest.
    const [nu, nv] = [grid.length, grid[0]?.length ?? 0];
    const weights = parts?.get('RATIONAL_B_SPLINE_SURFACE');
    // Both lists of multiplicities come before both lists of knots, so the knots of u or v stand
    // two places after their multiplicities.
    const knots = (at: number, count: number, degree: number) =>
      form === 'given'
        ? fullKnots(itemAt(knotted, at), itemAt(knotted, at + 2))
        : _defaultKnots(count, degree, form);
    return {
      kind: 'bspline',
      u_degree,
      v_degree,
      nu,
      nv,
      poles: grid.flatMap((row) => row.map((point) => this.point(point))),
      u_knots: knots(0, nu, u_degree),
      v_knots: knots(1, nv, v_degree),
      weights: weights
        ? itemsOf(itemAt(weights, 0)).flatMap((row) => itemsOf(row).map(realOf))
        : null,
    };
  }

  #vector(ref: Value): Point {
    const values = this.#values(ref);
    const direction = this.direction(itemAt(values, 1)).normalized();
    // The direction tells only the way. The length comes from the magnitude, in the file's unit: 5
    // in centimetres makes a vector of 50.
    return direction.mul(this.length(itemAt(values, 2))).toArray();
  }

  #values(ref: Value): readonly Value[] {
    return this.file.get(ref)[1];
  }

  #guarded<Result>(ref: Value, read: (type: string, values: readonly Value[]) => Result): Result {
    const id = integerOf(ref);
    // An id is open only while it is being read. Two curves may thus share a surface, but an
    // offset surface whose basis leads back to itself ends in an error instead of endless
    // recursion.
    if (this.#open.has(id)) throw new RangeError(`#${id} refers to itself`);
    this.#open.add(id);
    try {
      return read(...this.file.get(ref));
    } finally {
      // Needed after a failure too: the interpreter is used for further bodies, and an id left
      // behind would look as if it referred to itself.
      this.#open.delete(id);
    }
  }
}

type KnotForm = 'given' | 'uniform' | 'quasi-uniform' | 'bezier';

function formOf(type: string, parts: ReadonlyMap<string, unknown> | undefined): KnotForm | null {
  // A complex instance is judged by the names of all its parts, a plain one by its type. Knots
  // given in the file win over the other forms, and null means that no form is known.
  const names = parts ? [...parts.keys()] : [type];
  const has = (pattern: RegExp) => names.some((name) => pattern.test(name));
  if (has(/^B_SPLINE_(?:CURVE|SURFACE)_WITH_KNOTS$/)) return 'given';
  if (has(/^BEZIER_/)) return 'bezier';
  if (has(/^QUASI_UNIFORM_/)) return 'quasi-uniform';
  return has(/^UNIFORM_/) ? 'uniform' : null;
}

const unknownGeometry = (ref: Value, type: string) =>
  new RangeError(`#${integerOf(ref)} is a ${type}, which can't be read`);

function fullKnots(multiplicities: Value, knots: Value): number[] {
  const times = itemsOf(multiplicities).map(integerOf);
  const values = itemsOf(knots).map(realOf);
  // The kernel would crash.
  if (values.some((knot, at) => knot < values[at - 1]!))
    throw new RangeError('the knots of a B-spline decrease');
  // The multiplicities 2, 1, 2 with the knots 0, 1, 2 give 0, 0, 1, 2, 2. A missing multiplicity
  // counts as 0, and the cap of 100 keeps an absurd one from filling the memory.
  return values.flatMap((knot, at) =>
    Array.from({ length: Math.min(times[at] ?? 0, 100) }, () => knot),
  );
}

/** The knots of B-splines that are stored without. */
export function _defaultKnots(
  count: number,
  degree: number,
  form: Exclude<KnotForm, 'given'>,
): number[] {
  const times = (knot: number, length: number) => Array.from({ length }, () => knot);
  // Uniform knots aren't repeated at the ends: 4 poles at degree 3 get the eight knots from -3 to
  // 4.
  if (form === 'uniform') return Array.from({ length: count + degree + 1 }, (_, at) => at - degree);
  // Degree 0 has to be stopped here, because the number of pieces comes from a division by the
  // degree.
  if (form === 'bezier' && degree === 0) throw new RangeError('integer division or modulo by zero');
  // `last` is both the number of spans and the last knot, and `each` tells how often an inner knot
  // is repeated. 7 poles at degree 3 are two Bézier pieces: four times 0, three times 1 and four
  // times 2, which are the 7 + 3 + 1 knots needed.
  const [last, each] =
    form === 'bezier'
      ? [Math.max(1, Math.floor((count - 1) / degree)), degree]
      : [count - degree, 1];
  const inner = Array.from({ length: Math.max(0, last - 1) }, (_, at) =>
    times(at + 1, each),
  ).flat();
  return [...times(0, degree + 1), ...inner, ...times(last, degree + 1)];
}

/** The plain surface that an offset of a plain one is, unless it passes through the axis or the centre. */
export function analyticOffset({
  basis,
  distance: d,
}: Extract<SurfaceData, { readonly kind: 'offset' }>): SurfaceData | null {
  switch (basis.kind) {
    case 'plane':
      return { ...basis, origin: _vec(basis.origin).add(_vec(basis.z).mul(d)).toArray() };
    case 'cylinder':
    case 'sphere':
      // An offset of -5 on a radius of 3 would pass the axis or the centre, and no radius could
      // tell that.
      return basis.radius + d > 0 ? { ...basis, radius: basis.radius + d } : null;
    case 'cone': {
      const cosine = Math.cos(basis.semi_angle);
      // Moving the wall by d at right angles to itself changes the radius by d / cos: 1 at a half
      // angle of 60° adds 2. The cosine is tested after the division, which in JavaScript gives
      // infinity rather than an error.
      const radius = basis.radius + d / cosine;
      return Math.abs(cosine) > 1e-12 && radius >= 0 ? { ...basis, radius } : null;
    }
    case 'torus': {
      const minor = basis.minor + d;
      // At the major radius the tube would reach the axis, and at 0 it would vanish.
      return minor > 0 && minor < basis.major ? { ...basis, minor } : null;
    }
    default:
      return null;
  }
}

/**
 * Picks a coordinate axis that is well away from z, which has to be of unit length: x as a rule,
 * but y where z itself runs nearly along x.
 */
const crossingOf = (z: Vector): Vector => _vec(Math.abs(z.x) < 0.9 ? [1, 0, 0] : [0, 1, 0]);

/**
 * Takes off the part along z, again for a z of unit length. The result still has to be normalized.
 */
const squared = (direction: Vector, z: Vector): Vector => direction.sub(z.mul(direction.dot(z)));

/** Whether a logical value is true. One that was left out counts as true. */
export const _isTrue = (value: Value | undefined): boolean =>
  !(value instanceof Enum && value.name.toUpperCase() === 'F');
