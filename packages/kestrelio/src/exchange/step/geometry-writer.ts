/*
 * Writes curve and surface records of the kernel as STEP instances and gives back their ids. Each
 * function first adds the points, directions and placements it needs to the `_Writer`, then the
 * entity that refers to them. A surface comes back with a function for its normal, or with null
 * where the kernel's own applies. Offsets and surfaces of revolution have no branch here, so
 * callers have to sort them out with `_isWritable` first.
 */
import type {
  CurveRecord,
  NurbsCurveRecord,
  NurbsSurfaceRecord,
  Placement,
  Point,
  SurfaceRecord,
} from '@zorlen/nurbs-kernel';
import { type Vector, _vec } from '../../values/vector.ts';
import { _r, _reals, _refs } from './literals.ts';
import type { _Writer } from './writer.ts';

/** The normal of a surface as STEP defines it, near a point of it. */
export type NormalAt = (point: Vector) => Vector;

type Conic = Extract<CurveRecord, { readonly kind: 'circle' | 'ellipse' }>;

/** A whole circle or ellipse. The first radius of an ellipse is the larger in STEP. */
export function _writeConic(w: _Writer, curve: Conic): number {
  const { origin, z, x } = _frameOf(curve.placement);
  if (curve.kind === 'circle') {
    return w.add(`CIRCLE('',#${w.axis2(origin, z.toArray(), x.toArray())},${_r(curve.radius)})`);
  }
  const { radius1, radius2 } = curve;
  // With the radii 2 and 5 the longer one lies along z × x, so that direction becomes the x of the
  // placement and the radii are written as 5, 2. The shape stays the same, but parameter 0 moves
  // by a quarter turn.
  const major = radius1 >= radius2 ? x : z.cross(x);
  const placement = w.axis2(origin, z.toArray(), major.toArray());
  const radii = [radius1, radius2].toSorted((a, b) => b - a);
  return w.add(`ELLIPSE('',#${placement},${radii.map(_r).join()})`);
}

/**
 * `name` is put in as it stands, so it has to be a finished literal with its quotes, like the
 * default.
 */
export function _bsplineCurve(w: _Writer, curve: NurbsCurveRecord, name = "''"): number {
  const poles = _refs(curve.poles.map((pole) => w.point(pole)));
  const form = `${curve.degree},${poles},.UNSPECIFIED.,.F.,.F.`;
  const knots = `${knotLists([curve.knots])},.UNSPECIFIED.`;
  if (!curve.weights) return w.add(`B_SPLINE_CURVE_WITH_KNOTS(${name},${form},${knots})`);
  // With weights the curve is a complex instance, whose parts have to stand in alphabetical order.
  return w.add(
    `(BOUNDED_CURVE() B_SPLINE_CURVE(${form}) B_SPLINE_CURVE_WITH_KNOTS(${knots}) CURVE() GEOMETRIC_REPRESENTATION_ITEM() RATIONAL_B_SPLINE_CURVE(${_reals(curve.weights)}) REPRESENTATION_ITEM(${name}))`,
  );
}

export function _bsplineSurface(w: _Writer, surface: NurbsSurfaceRecord): number {
  const { u_degree, v_degree, u_knots, v_knots, weights } = surface;
  // Poles and weights are flat lists in which v runs fastest. The length of a row follows from the
  // v knots: 6 knots at degree 2 make rows of 3.
  const columns = v_knots.length - v_degree - 1;
  const rowsOf = <Item>(items: readonly Item[], write: (row: readonly Item[]) => string) =>
    `(${Array.from({ length: items.length / columns }, (_, row) => write(items.slice(row * columns, (row + 1) * columns))).join()})`;
  const poles = rowsOf(
    surface.poles.map((pole) => w.point(pole)),
    _refs,
  );
  const form = `${u_degree},${v_degree},${poles},.UNSPECIFIED.,.F.,.F.,.F.`;
  const knots = `${knotLists([u_knots, v_knots])},.UNSPECIFIED.`;
  if (!weights) return w.add(`B_SPLINE_SURFACE_WITH_KNOTS('',${form},${knots})`);
  return w.add(
    `(BOUNDED_SURFACE() B_SPLINE_SURFACE(${form}) B_SPLINE_SURFACE_WITH_KNOTS(${knots}) GEOMETRIC_REPRESENTATION_ITEM() RATIONAL_B_SPLINE_SURFACE(${rowsOf(weights, _reals)}) REPRESENTATION_ITEM('') SURFACE())`,
  );
}

/** The multiplicities of each list of knots, then the distinct knots of each. */
function knotLists(lists: readonly (readonly number[])[]): string {
  const distinct = lists.map((knots) => {
    const found: { knot: number; count: number }[] = [];
    for (const knot of knots) {
      const last = found.at(-1);
      // Knots that differ by mere rounding count as one: 0, 0, 0, 1, 1, 1 becomes the
      // multiplicities 3, 3 and the knots 0, 1. The list must not decrease, since a smaller knot
      // would be counted with the one before it.
      if (last && knot - last.knot <= 1e-14 * Math.max(1, Math.abs(knot))) last.count += 1;
      else found.push({ knot, count: 1 });
    }
    return found;
  });
  return [
    ...distinct.map((knots) => `(${knots.map(({ count }) => count).join()})`),
    ...distinct.map((knots) => _reals(knots.map(({ knot }) => knot))),
  ].join();
}

/** Whether STEP can hold a surface of this kind as the kernel does. */
export const _isWritable = (surface: SurfaceRecord | null): surface is WritableSurface =>
  surface !== null && !['offset', 'revolution'].includes(surface.kind);

/**
 * Has to leave out the same kinds as `_isWritable`, whose type guard TypeScript takes on faith.
 */
export type WritableSurface = Exclude<SurfaceRecord, { readonly kind: 'offset' | 'revolution' }>;

/** Writes a surface, and tells its normal; null where that is the kernel's own. */
export function _writeSurface(
  w: _Writer,
  surface: WritableSurface,
): readonly [id: number, normalAt: NormalAt | null] {
  if (surface.kind === 'bspline') return [_bsplineSurface(w, surface), null];
  if (surface.kind === 'extrusion') {
    const curve = writeWhole(w, surface.curve);
    const vector = w.add(`VECTOR('',#${w.direction(surface.direction)},1.0)`);
    return [w.add(`SURFACE_OF_LINEAR_EXTRUSION('',#${curve},#${vector})`), null];
  }
  const { origin, z, x } = _frameOf(surface.placement);
  const place = (axis = z) => `#${w.axis2(origin, axis.toArray(), x.toArray())}`;
  // The part of the offset at right angles to the axis. It points outwards, isn't of unit length,
  // and is zero on the axis. For a cone it tells the outer side, not the tilt of the wall.
  const fromAxis: NormalAt = (point) => {
    const offset = point.sub(origin);
    return offset.sub(z.mul(offset.dot(z)));
  };
  switch (surface.kind) {
    case 'plane':
      return [w.add(`PLANE('',${place()})`), () => z];
    case 'cylinder':
      return [w.add(`CYLINDRICAL_SURFACE('',${place()},${_r(surface.radius)})`), fromAxis];
    case 'cone': {
      const { radius, semi_angle_deg: degrees } = surface;
      // Without an angle the radius is the same all along, so the cone is written as a cylinder.
      if (Math.abs(degrees) < 1e-12) {
        return [w.add(`CYLINDRICAL_SURFACE('',${place()},${_r(radius)})`), fromAxis];
      }
      const angle = (Math.abs(degrees) * Math.PI) / 180;
      // The angle is written as a positive one. A cone of -30° narrows along z and so widens along
      // -z: it becomes one of 30° about the turned axis, with the same radius at the origin.
      const placement = place(degrees < 0 ? z.neg() : z);
      return [w.add(`CONICAL_SURFACE('',${placement},${_r(radius)},${_r(angle)})`), fromAxis];
    }
    case 'sphere':
      return [
        w.add(`SPHERICAL_SURFACE('',${place()},${_r(surface.radius)})`),
        (point) => point.sub(origin),
      ];
    // The normal runs from the centre of the tube to the point. With a major radius of 10 about
    // the z axis, the point (13, 0, 0) has the tube centre (10, 0, 0) and the normal (3, 0, 0).
    case 'torus': {
      const { major_radius: major, minor_radius: minor } = surface;
      return [
        w.add(`TOROIDAL_SURFACE('',${place()},${_r(major)},${_r(minor)})`),
        (point) => point.sub(fromAxis(point).normalized().mul(major).add(origin)),
      ];
    }
  }
}

function writeWhole(w: _Writer, curve: CurveRecord): number {
  if (curve.kind === 'bspline') return _bsplineCurve(w, curve);
  if (curve.kind !== 'line') return _writeConic(w, curve);
  return w.line(curve.origin, _vec(curve.origin).add(curve.direction).toArray());
}

/** The axis and the x direction, at right angles and of unit length. */
export function _frameOf({ origin, z_dir, x_dir }: Placement): {
  readonly origin: Point;
  readonly z: Vector;
  readonly x: Vector;
} {
  const z = _vec(z_dir).normalized();
  const x = _vec(x_dir);
  // Takes off the part of x along z before normalizing: with z = (0, 0, 1), an x of (1, 0, 1)
  // becomes (1, 0, 0). An x parallel to z would leave nothing to normalize.
  return { origin, z, x: x.sub(z.mul(x.dot(z))).normalized() };
}
