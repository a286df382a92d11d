/*
 * Turns the curves and surfaces of a body record into the kernel's own, which carry their
 * parameter ranges with them. For an edge, curveBetween finds the parameters of its two ends and
 * limits the curve to the stretch between them. Surfaces that sweep a curve take all of it from
 * curveOf, and an offset surface first converts its basis by the same function. Data that can't be
 * converted, such as knots that don't match the poles, ends in a thrown failure.
 */
import { closestOnCurve } from '../curves/closest.ts';
import type { BsplineCurve, Curve } from '../curves/data.ts';
import { lineBetween } from '../curves/make.ts';
import { invalidInput, notSupported } from '../runtime/failures.ts';
import type { Frame, Surface } from '../surfaces/data.ts';
import {
  combine,
  cross,
  distance,
  dot,
  norm,
  scaled,
  subtract,
  unit,
  type Vector,
} from '../vectors.ts';
import type { BSplineCurveData, CurveData, SurfaceData } from './record.ts';

const TURN = 2 * Math.PI;
const endless = [-Infinity, Infinity] as const;

/** The stretch of a curve between two points on it; all of it where they are the same. */
export function curveBetween(curve: CurveData, start: Vector, end: Vector): Curve {
  const isClosed = start === end || distance(start, end) < 1e-9;
  switch (curve.kind) {
    case 'line':
      return lineBetween(start, end);
    case 'circle':
    case 'ellipse': {
      // An ellipse may come back with its axes exchanged, so angles are measured against these
      // axes and not the record's.
      const whole = curveOf(curve) as Extract<Curve, { readonly kind: 'circle' | 'ellipse' }>;
      const [major, minor] = whole.kind === 'circle' ? [1, 1] : [whole.major, whole.minor];
      const angleOf = (point: Vector) => {
        const offset = subtract(point, whole.centre);
        // Dividing by the half axes gives the curve's parameter, not the angle seen from the
        // centre. With axes 4 and 2, the offset (2, √3) gives 60°, though it is seen at about 41°.
        return Math.atan2(dot(offset, whole.y) / minor, dot(offset, whole.x) / major);
      };
      const from = angleOf(start);
      // The remainder keeps the sign of what is divided, so a turn is added and the remainder
      // taken again. From 3π/4 to −3π/4 the difference is −3π/2, which becomes a sweep of π/2.
      const sweep = isClosed ? 0 : (((angleOf(end) - from) % TURN) + TURN) % TURN;
      return { ...whole, from, to: from + (sweep > 1e-11 ? sweep : TURN) };
    }
    case 'hyperbola': {
      const { origin, x, a, b } = curve;
      const y = cross(curve.z, x);
      // The part along y is b · sinh t, which has one t for each value; the part along x is the
      // same for t and −t.
      const [from, to] = [start, end].map((point) =>
        Math.asinh(dot(subtract(point, origin), y) / b),
      ) as [number, number];
      const hyperbola = { kind: 'hyperbola', centre: origin, x, major: a, minor: b } as const;
      if (from < to) return { ...hyperbola, y, from, to };
      // Ranges must rise, so a stretch that runs down is mirrored: with y turned round, 2 to 1
      // becomes −2 to −1 and passes the same points.
      return { ...hyperbola, y: scaled(y, -1), from: -from, to: -to };
    }
    case 'parabola': {
      const { origin, x, focal } = curve;
      const y = cross(curve.z, x);
      const [from, to] = [start, end].map(
        (point) => dot(subtract(point, origin), y) / (2 * focal),
      ) as [number, number];
      // The middle pole is where the tangents at both ends meet, which makes the spline of degree
      // 2 exact. With focal 1, from 0 to 2, the ends are (0, 0) and (4, 4) and the pole is (0, 2).
      const between = combine(origin, focal * from * to, x, focal * (from + to), y);
      return splineOf({
        degree: 2,
        poles: [start, between, end],
        knots: [0, 0, 0, 1, 1, 1],
        weights: null,
      });
    }
    case 'bspline':
      return splineBetween(splineOf(curve), start, end, isClosed);
  }
}

function splineBetween(
  whole: BsplineCurve,
  start: Vector,
  end: Vector,
  isClosed: boolean,
): BsplineCurve {
  const { poles, from: low, to: high } = whole;
  const [first, last] = [poles[0]!, poles.at(-1)!];
  const near = (a: Vector, b: Vector) => distance(a, b) < 1e-6;
  // Ends that match the curve's own need no search. This also settles a closed edge that starts at
  // the seam.
  if (near(first, start) && near(last, end)) return whole;
  const from = closestOnCurve(whole, start).t;
  // A closed edge that starts elsewhere runs once around: on a curve from 0 to 1, a start at 0.4
  // gives 0.4 to 1.4.
  const to = isClosed ? from : closestOnCurve(whole, end).t;
  if (from < to && !isClosed) return { ...whole, from, to };
  // Only a curve that meets itself can be followed past its end. There 0.8 to 0.3 becomes 0.8 to
  // 1.3.
  if (!near(first, last))
    throw invalidInput('the ends of an edge do not lie on its curve in order');
  // The stretch runs through the place where the closed curve starts.
  return { ...whole, periodic: true, from, to: to + (high - low) };
}

function splineOf({ degree, poles, knots, weights }: Omit<BSplineCurveData, 'kind'>): BsplineCurve {
  if (knots.length !== poles.length + degree + 1) {
    throw invalidInput(
      `a curve of degree ${degree} has ${poles.length} poles and ${knots.length} knots`,
    );
  }
  // The curve is defined between these two knots only. Degree 2 with three poles and the knots 0,
  // 0, 0, 1, 1, 1 takes the third and the fourth, so 0 to 1.
  const [from, to] = [knots[degree]!, knots[poles.length]!];
  return { kind: 'bspline', degree, poles, knots, weights, periodic: false, from, to };
}

/** All of a curve, however long. */
export function curveOf(curve: CurveData): Curve {
  switch (curve.kind) {
    case 'line': {
      const { origin, direction } = curve;
      return { kind: 'line', origin, direction: unit(direction), from: -Infinity, to: Infinity };
    }
    case 'circle': {
      const { origin: centre, x, z, radius } = curve;
      return { kind: 'circle', centre, x, y: cross(z, x), radius, from: 0, to: TURN };
    }
    case 'ellipse': {
      const { origin: centre, x, z, r1, r2 } = curve;
      const y = cross(z, x);
      // OpenCascade has the longer axis first, and reads no curve that follows one which doesn't.
      const [along, across, major, minor] = r1 < r2 ? [y, scaled(x, -1), r2, r1] : [x, y, r1, r2];
      // Axes exchanged as y and −x still turn about z, so the ellipse keeps its direction.
      return { kind: 'ellipse', centre, x: along, y: across, major, minor, from: 0, to: TURN };
    }
    case 'bspline':
      return splineOf(curve);
    // Hyperbolas and parabolas end here: curveBetween bounds them by two points, which a generator
    // doesn't have.
    default:
      throw notSupported(`generator curve ${curve.kind}`, 'export the surface as a B-spline');
  }
}

export function surfaceOf(surface: SurfaceData): Surface {
  switch (surface.kind) {
    case 'plane':
      return { kind: 'plane', frame: frameOf(surface), u: endless, v: endless };
    case 'cylinder':
      return {
        kind: 'cylinder',
        frame: frameOf(surface),
        radius: surface.radius,
        u: [0, TURN],
        v: endless,
      };
    case 'sphere': {
      const v = [-Math.PI / 2, Math.PI / 2] as const;
      return { kind: 'sphere', frame: frameOf(surface), radius: surface.radius, u: [0, TURN], v };
    }
    case 'cone': {
      const { radius, semi_angle: halfAngle } = surface;
      // Written as a negation so that NaN is refused as well.
      if (!(Math.abs(halfAngle) < Math.PI / 2)) {
        throw invalidInput('the sides of a cone lean by a right angle or more');
      }
      return { kind: 'cone', frame: frameOf(surface), radius, halfAngle, u: [0, TURN], v: endless };
    }
    case 'torus': {
      const { major, minor } = surface;
      return { kind: 'torus', frame: frameOf(surface), major, minor, u: [0, TURN], v: [0, TURN] };
    }
    case 'bspline': {
      const { u_degree, v_degree, nu, nv, poles, u_knots, v_knots, weights } = surface;
      if (u_knots.length !== nu + u_degree + 1 || v_knots.length !== nv + v_degree + 1) {
        throw invalidInput('the knots of a surface do not match its poles');
      }
      return {
        kind: 'bspline',
        degreeU: u_degree,
        degreeV: v_degree,
        knotsU: u_knots,
        knotsV: v_knots,
        poles,
        weights,
        periodicU: false,
        periodicV: false,
        u: [u_knots[u_degree]!, u_knots[nu]!],
        v: [v_knots[v_degree]!, v_knots[nv]!],
      };
    }
    case 'offset': {
      const basis = surfaceOf(surface.basis);
      return { kind: 'offset', basis, distance: surface.distance, u: basis.u, v: basis.v };
    }
    case 'extrusion': {
      const direction = unit(surface.vector);
      // As a plane, a swept line gets what is done for planes alone, such as the exact projection
      // of curves.
      if (surface.curve.kind === 'line') return planeAlong(surface.curve, direction);
      const curve = curveOf(surface.curve);
      return { kind: 'extrusion', curve, direction, u: [curve.from, curve.to], v: endless };
    }
    case 'revolution': {
      const curve = curveOf(surface.curve);
      const { origin, axis } = surface;
      // Here v follows the curve and u is the angle, while an extrusion has u along its curve.
      return { kind: 'revolution', curve, origin, axis, u: [0, TURN], v: [curve.from, curve.to] };
    }
  }
}

/** What a line sweeps, however far the face reaches. */
function planeAlong(
  { origin, direction }: Extract<CurveData, { readonly kind: 'line' }>,
  along: Vector,
): Surface {
  const x = unit(direction);
  // Both vectors have length 1, so the length of z is the sine of the angle between them. It is
  // below 1 where they aren't square, hence the unit vector in the frame.
  const z = cross(x, along);
  if (norm(z) < 1e-12) throw invalidInput('a line is extruded along itself');
  const frame = frameOf({ origin, x, z: unit(z) });
  return { kind: 'plane', frame, u: endless, v: endless };
}

const frameOf = ({ origin, x, z }: Pick<Frame, 'origin' | 'x' | 'z'>): Frame => ({
  origin,
  x,
  y: cross(z, x),
  z,
});
