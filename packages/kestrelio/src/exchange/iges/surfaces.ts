/*
 * Turns the surface entities of an IGES file into surfaces of the kernel, each with a sign that
 * tells whether its own normal agrees with the file's. The dispatcher looks up the entity, places
 * it and picks a reader by type number; offsets call it again for their base. Where the kernel's
 * surface has a normal fixed by its shape or axis, the sign comes from the matrix or from the
 * swept curve's tangent. Faces and offsets rely on that sign, so a reader that changes how a
 * surface is told must keep the two in step.
 */
import type { BSplineCurveData, CurveId, Point, SurfaceData } from '@zorlen/nurbs-kernel';
import { kernelCall } from '../../kernel/calls.ts';
import { NotImplementedError } from '../../kernel/errors.ts';
import { ext } from '../../kernel/module.ts';
import { _canonicalCurve } from '../../topology/curves.ts';
import type { Matrix } from '../../values/matrices.ts';
import { _vec } from '../../values/vector.ts';
import { _inReach } from '../body/reach.ts';
import { analyticOffset } from '../step/interpreter.ts';
import {
  type Piece,
  _cubicKnots,
  _decrease,
  _pointAndTangent,
  _triples,
  _weights,
  curve,
  segments,
} from './curves.ts';
import type { Entity, Value } from './file.ts';
import { type _Interp, _across } from './interpreter.ts';
import { revolved } from './revolved.ts';

/**
 * A surface, and whether its own normal is the one that the file counts by: the cross product of its derivatives along
 * u and v.
 */
export interface SidedSurface {
  readonly surface: SurfaceData;
  readonly sense: 1 | -1;
}

export type SplineSurface = Extract<SurfaceData, { readonly kind: 'bspline' }>;

/**
 * The depth starts at 1, so 33 nested offsets pass and the 34th throws. That ends a ring of
 * references before the stack overflows.
 */
const DEEPEST = 33;

export function surface(
  interp: _Interp,
  pointer: Value | undefined,
  within: Matrix,
  depth = 1,
): SidedSurface {
  const entity = interp.get(pointer);
  const m = interp.placed(entity, within);
  // Under a mirroring matrix the cross product of the derivatives turns against the normal that is
  // carried along, so surfaces told by an axis need this sign. Splines don't, since their normal
  // comes from u and v itself.
  const sense = interp.handed(m);
  switch (entity.type) {
    case 108:
      return { surface: plane(interp, entity, m), sense };
    case 190:
    case 192:
    case 194:
    case 196:
    case 198:
      return { surface: analytic(interp, entity, m), sense };
    case 114:
      return { surface: splineSurface(interp, entity, m), sense: 1 };
    case 118:
      return { surface: ruled(interp, entity, m), sense: 1 };
    case 120:
      return revolution(interp, entity, m);
    case 122:
      return tabulated(interp, entity, m);
    case 128:
      return { surface: bsplineSurface(interp, entity, m).surface, sense: 1 };
    case 140: {
      if (depth > DEEPEST) {
        throw new RangeError('IGES: offset surfaces refer to each other in a circle');
      }
      // The base is placed within m as well, so the distance needs the scale of m too. A distance
      // of 2 at a scale of 10, on a base of sense -1, becomes -20 along the base's own normal.
      const base = surface(interp, entity.params[4], m, depth + 1);
      // The file counts the distance along its own normal.
      const distance = interp.nums(entity, 3, 1)[0]! * interp.scale(m) * base.sense;
      const offset = { kind: 'offset', basis: base.surface, distance } as const;
      return { surface: analyticOffset(offset) ?? offset, sense: base.sense };
    }
    default:
      throw new NotImplementedError(`surface entity ${entity.type} (DE ${entity.de})`);
  }
}

/**
 * The four numbers tell the plane a x + b y + c z = d. Its origin is the foot of the perpendicular
 * from the symbol's point, or from 0, 0, 0 without one. For 0, 0, 2, 6 and a symbol at 1, 1, 0,
 * the normal is taken 6 / 4 times, which gives 1, 1, 3.
 */
function plane(interp: _Interp, entity: Entity, m: Matrix): SurfaceData {
  const [a, b, c, d] = interp.nums(entity, 0, 4) as [number, number, number, number];
  const symbol = _vec(
    entity.params.length >= 8 ? (interp.nums(entity, 5, 3) as Triple) : [0, 0, 0],
  );
  const normal = _vec([a, b, c]);
  const square = normal.dot(normal);
  // The square is a divisor below. Written this way round, the test refuses NaN as well as 0.
  if (!(square > 0)) throw new RangeError(`IGES: the plane at DE ${entity.de} has no normal`);
  const foot = symbol.add(normal.mul((d - normal.dot(symbol)) / square));
  const z = interp.D(m, normal.toArray());
  return { kind: 'plane', origin: interp.P(m, foot.toArray()), z, x: _across(z) };
}

type Triple = [number, number, number];

export function analytic(interp: _Interp, entity: Entity, m: Matrix): SurfaceData {
  const scale = interp.scale(m);
  const { type, form, params } = entity;
  const size = (at: number) => interp.nums(entity, at, 1)[0]!;
  // Lengths grow with the scale of the matrix but angles don't, so the cone's angle is read with
  // size instead.
  const length = (at: number) => _inReach(size(at) * scale);
  const origin = interp.point(params[0], m);
  const hasPointer = (at: number) => form === 1 && Boolean(params[at]);
  const placed = (axis: Point, reference: number) => {
    const z = _vec(axis);
    const told = hasPointer(reference) ? _vec(interp.direction(params[reference], m)) : null;
    // The x axis must be square to z, so the part along z is taken off: 3, 0, 4 on the axis 0, 0,
    // 1 leaves 3, 0, 0 and gives 1, 0, 0. A reference nearly parallel to the axis leaves too
    // little to tell a direction, and _across supplies one.
    const x = told?.sub(z.mul(told.dot(z)));
    return { origin, z: axis, x: x && x.length > 1e-9 ? x.normalized().toArray() : _across(axis) };
  };
  if (type === 196) {
    // A sphere may come without an axis and then takes the z of its placement. With only one of
    // the two pointers, neither is used.
    const isTurned = hasPointer(2) && hasPointer(3);
    const axis = isTurned ? interp.direction(params[2], m) : interp.D(m, [0, 0, 1]);
    const place = isTurned ? placed(axis, 3) : { origin, z: axis, x: _across(axis) };
    return { kind: 'sphere', ...place, radius: length(1) };
  }
  const axis = interp.direction(params[1], m);
  switch (type) {
    case 190:
      return { kind: 'plane', ...placed(axis, 2) };
    case 192:
      return { kind: 'cylinder', ...placed(axis, 3), radius: length(2) };
    case 194: {
      const semi_angle = (size(3) * Math.PI) / 180;
      return { kind: 'cone', ...placed(axis, 4), radius: length(2), semi_angle };
    }
    default:
      return {
        kind: 'torus',
        ...placed(axis, 4),
        major: length(2),
        minor: length(3),
      };
  }
}

/** A spline surface of the file, with the range of u and of v that the file uses. */
export function bsplineSurface(interp: _Interp, entity: Entity, m: Matrix) {
  const [lastU, lastV, u_degree, v_degree] = interp.ints(entity, 0, 4) as [
    number,
    number,
    number,
    number,
  ];
  // The file tells the last index rather than the count: 3 at degree 3 makes 4 control points and
  // 8 knots.
  const [nu, nv] = [lastU + 1, lastV + 1];
  const refuse = (fault: string) =>
    new RangeError(`IGES: the ${fault.replace('{}', `B-spline surface at DE ${entity.de}`)}`);
  if (!(u_degree >= 1 && v_degree >= 1 && nu >= u_degree + 1 && nv >= v_degree + 1)) {
    throw refuse('{} has too few control points for its degree');
  }
  const isPolynomial = interp.ints(entity, 6, 1)[0] === 1;
  const counts = [nu + u_degree + 1, nv + v_degree + 1, nu * nv, 3 * nu * nv, 4];
  // The five runs lie one after another from here, so the order of counts is the order in the
  // file, and each run starts where the one before it ended.
  let from = 9;
  const [u_knots, v_knots, told, coordinates, range] = counts.map((count) => {
    from += count;
    return interp.nums(entity, from - count, count);
  }) as [number[], number[], number[], number[], number[]];
  if (_decrease(u_knots) || _decrease(v_knots)) throw refuse('knots of the {} decrease');
  // The weights are checked even where the polynomial flag then drops them.
  if (!told.every((weight) => weight > 0)) throw refuse('{} has a weight that is not positive');
  const weights = isPolynomial ? null : _weights(told);
  const surface: SplineSurface = {
    kind: 'bspline',
    u_degree,
    v_degree,
    nu,
    nv,
    // The file goes along u first.
    poles: byRows(_triples(coordinates), nu, nv).map((pole) => interp.P(m, pole)),
    u_knots,
    v_knots,
    weights: weights && byRows(weights, nu, nv),
  };
  return { surface, range: range as [u0: number, u1: number, v0: number, v1: number] };
}

/**
 * The point at u, v is item u + v * nu in the file and u * nv + v in the result. With nu 3 and nv
 * 2, place 3 is u 1, v 1 and takes item 4.
 */
const byRows = <Item>(items: readonly Item[], nu: number, nv: number): Item[] =>
  Array.from({ length: nu * nv }, (_, at) => items[Math.floor(at / nv) + (at % nv) * nu]!);

/**
 * Joins bicubic patches into one spline. Neighbours share a row of poles, so 2 by 1 patches make 7
 * by 4 poles, and in a shared row the patch that is read later stands.
 */
export function splineSurface(interp: _Interp, entity: Entity, m: Matrix): SplineSurface {
  const [alongU, alongV] = interp.ints(entity, 2, 2) as [number, number];
  if (!(alongU >= 1 && alongV >= 1)) {
    throw new RangeError(`IGES: the parametric spline surface at DE ${entity.de} has no patches`);
  }
  const breaksU = interp.nums(entity, 4, alongU + 1);
  const breaksV = interp.nums(entity, 5 + alongU, alongV + 1);
  const [nu, nv] = [3 * alongU + 1, 3 * alongV + 1];
  const poles = Array.from({ length: nu * nv }, (): number[] => [0, 0, 0]);
  for (let i = 0; i < alongU; i += 1) {
    for (let j = 0; j < alongV; j += 1) {
      // Each row along v takes room for alongV + 1 patches, of which the last is passed over. With
      // 2 patches along v, the row of i = 1 starts 3 * 48 = 144 numbers on.
      const patch = 48 * (i * (alongV + 1) + j);
      const numbers = interp.nums(entity, 6 + alongU + alongV + patch, 48);
      const [hu, hv] = [breaksU[i + 1]! - breaksU[i]!, breaksV[j + 1]! - breaksV[j]!];
      for (const axis of [0, 1, 2]) {
        // The 48 numbers are 16 coefficients for each of x, y and z.
        const net = bezierNet(numbers.slice(16 * axis, 16 * axis + 16), hu, hv);
        for (const [at, value] of net.entries()) {
          poles[(3 * i + Math.floor(at / 4)) * nv + 3 * j + (at % 4)]![axis] = value;
        }
      }
    }
  }
  return {
    kind: 'bspline',
    u_degree: 3,
    v_degree: 3,
    nu,
    nv,
    poles: poles.map((pole) => interp.P(m, pole)),
    u_knots: _cubicKnots(breaksU),
    v_knots: _cubicKnots(breaksV),
    weights: null,
  };
}

/** What 1, t, t² and t³ weigh in the four poles of a cubic arc. */
const POWERS_TO_POLES = [
  [1, 0, 0, 0],
  [1, 1 / 3, 0, 0],
  [1, 2 / 3, 1 / 3, 0],
  [1, 1, 1, 1],
] as const;

/** The net of a patch that is told by powers of u and v: all poles along v for each along u. */
function bezierNet(powers: readonly number[], hu: number, hv: number): number[] {
  return POWERS_TO_POLES.flatMap((forU) =>
    POWERS_TO_POLES.map((forV) =>
      powers.reduce((sum, value, at) => {
        // The power of u runs fastest. The factors hu ** k and hv ** l stretch the patch to a
        // range of 0 to 1: a lone coefficient of 2 for u, with hu 3, gives the poles 0, 2, 4, 6
        // along u.
        const [k, l] = [at % 4, Math.floor(at / 4)];
        return sum + forU[k]! * hu ** k * value * forV[l]! * hv ** l;
      }, 0),
    ),
  );
}

/**
 * The surface runs along the two curves in u and straight from the first to the second in v. Each
 * curve must be a single piece that splineOf can tell as a spline.
 */
export function ruled(interp: _Interp, entity: Entity, m: Matrix): SurfaceData {
  const isCrossed = interp.ints(entity, 2, 1)[0] === 1;
  const [first, second] = entity.params.slice(0, 2).map((pointer) => {
    const pieces = segments(interp, pointer, m);
    if (pieces.length === 1) return splineOf(pieces[0]!);
    throw new NotImplementedError(
      `a composite curve (DE ${pointer}) as a curve of a ruled surface`,
    );
  });
  return kernelCall('import IGES', () => {
    const curves: CurveId[] = [];
    const enter = ({ spline, range }: NonNullable<typeof first>): void => {
      const { poles, knots, degree, weights } = spline;
      const whole = _canonicalCurve(poles, knots, degree, weights);
      // A curve is listed as soon as it exists, so the finally block can free it. The trimmed one
      // takes the place of the whole before that is deleted: if trimming throws, the whole is
      // still listed, and otherwise it isn't freed twice.
      curves.push(whole);
      if (range) curves[curves.length - 1] = ext.trimmed_curve(whole, ...range);
      if (range) ext.delete_curve(whole);
    };
    try {
      enter(first!);
      enter(second!);
      // The start of the first curve then meets the end of the second. This has to happen before
      // the poles are paired.
      if (isCrossed) ext.reverse_curve(curves[1]!);
      // The poles are paired by index below, which needs the same degree, knots and number of
      // poles on both curves.
      ext.make_curves_compatible(curves);
      const [a, b] = [curves[0]!, curves[1]!].map((id): Nurbs => ext.curve_data(id, true)) as [
        Nurbs,
        Nurbs,
      ];
      // One rational curve makes the whole surface rational, and the other then counts with
      // weights of 1.
      const weights = a.weights || b.weights;
      const weightsOf = ({ weights: own, poles }: Nurbs) => own ?? poles.map(() => 1);
      const [ofA, ofB] = [weightsOf(a), weightsOf(b)];
      return {
        kind: 'bspline',
        u_degree: a.degree,
        v_degree: 1,
        nu: a.poles.length,
        nv: 2,
        poles: a.poles.flatMap((pole, at) => [pole, b.poles[at]!]),
        u_knots: a.knots,
        v_knots: [0, 0, 1, 1],
        weights: weights ? ofA.flatMap((weight, at) => [weight, ofB[at]!]) : null,
      };
    } finally {
      for (const id of curves) ext.delete_curve(id);
    }
  });
}

type Nurbs = Omit<BSplineCurveData, 'kind'>;

/** The spline of a piece, and its range where that isn't all of it. */
function splineOf({ curve: told, p0, p1, t0, t1 }: Piece) {
  if (told.kind === 'line') {
    // The poles are the ends of the piece itself, so no range is left to trim.
    const spline = { kind: 'bspline', degree: 1, poles: [p0, p1], knots: [0, 0, 1, 1] } as const;
    return { spline: { ...spline, weights: null }, range: null };
  }
  if (told.kind !== 'bspline') {
    throw new NotImplementedError(`a ${told.kind} as a curve of a ruled surface`);
  }
  const { degree, knots, poles } = told;
  // A spline is defined between these two knots: with degree 3 and 5 poles, from knot 3 to knot 5,
  // counted from 0.
  const [low, high] = [knots[degree]!, knots[poles.length]!];
  const [from, to] = [t0 ?? low, t1 ?? high];
  // Ends that miss the full range by rounding alone count as whole, so the curve isn't trimmed for
  // nothing.
  const spare = 1e-12 * (high - low);
  const isWhole = from - low <= spare && high - to <= spare;
  return { spline: told, range: isWhole ? null : ([from, to] as const) };
}

/** A curve turned around a line. The file's u runs along the curve, and its v around the line. */
export function revolution(interp: _Interp, entity: Entity, m: Matrix): SidedSurface {
  const { p0, p1 } = curve(interp, entity.params[0], m, 'the axis of a surface of revolution');
  const generator = curve(interp, entity.params[1], m);
  // Mirroring reverses the sense of a turn, so the axis is flipped along with it. It needs unit
  // length, since revolved takes heights as plain dot products with it.
  const axis = _vec(p1).sub(p0).normalized().mul(interp.handed(m));
  const analytic = revolved(generator, p0, axis);
  if (analytic) return analytic;
  const told = { kind: 'revolution', curve: generator.curve, origin: p0 } as const;
  // Here the surface's own normal is opposite to the file's product of along the curve and around
  // the line, whatever the matrix, since the axis already allows for mirroring.
  return { surface: { ...told, axis: axis.toArray() }, sense: -1 };
}

/**
 * The file tells the sweep by the point where the start of the curve ends up, so that point is
 * placed first and p0 taken off afterwards. Curve and vector are then both placed, and the sign
 * needs no further look at the matrix.
 */
export function tabulated(interp: _Interp, entity: Entity, m: Matrix): SidedSurface {
  const directrix = curve(interp, entity.params[0], m);
  const { curve: told, p0, p1 } = directrix;
  const vector = _vec(interp.P(m, interp.nums(entity, 1, 3))).sub(p0);
  const [middle, along] = _pointAndTangent(directrix);
  const normal = along.cross(vector);
  if (told.kind === 'line') {
    const x = _vec(p1).sub(p0).normalized().toArray();
    const z = normal.normalized().toArray();
    return { surface: { kind: 'plane', origin: p0, z, x }, sense: 1 };
  }
  // The cross product is near 0 for a sweep along the circle's axis in either direction. An
  // oblique one stays a general extrusion.
  if (told.kind === 'circle' && vector.normalized().cross(told.z).length <= 1e-12) {
    const outward = _vec(middle).sub(told.origin);
    // The cylinder keeps the circle's origin, axes and radius; kind must follow the spread, or it
    // would stay a circle. Its own normal points outward, so the sense is -1 where the file's
    // points to the axis.
    return { surface: { ...told, kind: 'cylinder' }, sense: normal.dot(outward) >= 0 ? 1 : -1 };
  }
  return { surface: { kind: 'extrusion', curve: told, vector: vector.toArray() }, sense: 1 };
}
