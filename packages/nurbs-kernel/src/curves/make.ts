/*
 * Turns a caller's numbers into the plain data of lines, circles, ellipses and B-splines, and
 * throws an invalid-input failure where they can't describe such a curve. The checks come before
 * the result is put together, finiteness first, so that later comparisons of points and knots
 * don't meet NaN. Points, poles and weights go into the result as they are, not as copies, so a
 * caller mustn't change them afterwards.
 */
import { invalidInput } from '../runtime/failures.ts';
import { distance, scaled, subtract, type Vector } from '../vectors.ts';
import type { BsplineCurve, Circle, Ellipse, Line } from './data.ts';

/**
 * The direction has length 1, so the parameter is the distance from `start`: from (0, 0, 0) to (3,
 * 4, 0) the direction is (0.6, 0.8, 0) and the range 0 to 5. Equal points would divide by 0.
 */
export function lineBetween(start: Vector, end: Vector): Line {
  requireFinite('a point', [...start, ...end]);
  const length = distance(start, end);
  if (length === 0) throw invalidInput('a line needs two different points');
  const direction = scaled(subtract(end, start), 1 / length);
  return { kind: 'line', origin: start, direction, from: 0, to: length };
}

const X: Vector = [1, 0, 0];
const Y: Vector = [0, 1, 0];

export function circleAround(centre: Vector, radius: number): Circle {
  requireFinite('the centre', centre);
  requireLength('the radius', radius);
  return { kind: 'circle', centre, x: X, y: Y, radius, from: 0, to: 2 * Math.PI };
}

/** The longer radius may be either one: the parameter counts from +X all the same. */
export function ellipseAround(centre: Vector, xRadius: number, yRadius: number): Ellipse {
  requireFinite('the centre', centre);
  requireLength('the first radius', xRadius);
  requireLength('the second radius', yRadius);
  return {
    kind: 'ellipse',
    centre,
    x: X,
    y: Y,
    major: xRadius,
    minor: yRadius,
    from: 0,
    to: 2 * Math.PI,
  };
}

const MAX_DEGREE = 25; // OpenCascade takes none above

export function splineOf(
  poles: readonly Vector[],
  distinctKnots: readonly number[],
  multiplicities: readonly number[],
  weights: readonly number[] | null,
  degree: number,
): BsplineCurve {
  requireFinite('a pole', poles.flat());
  requireFinite('a knot', distinctKnots);
  if (!Number.isInteger(degree) || degree < 1 || degree > MAX_DEGREE) {
    throw invalidInput(`the degree is a whole number from 1 to ${MAX_DEGREE}, not ${degree}`);
  }
  // Equal neighbours are refused too: a repeated knot is told by its multiplicity.
  if (distinctKnots.some((knot, i) => i > 0 && !(knot > distinctKnots[i - 1]!))) {
    throw invalidInput('knots must rise');
  }
  const isInner = (i: number) => i > 0 && i < distinctKnots.length - 1;
  if (
    multiplicities.length !== distinctKnots.length ||
    multiplicities.some((times, i) => !(times >= 1 && times <= degree + (isInner(i) ? 0 : 1)))
  ) {
    throw invalidInput(`a knot counts from 1 to ${degree} times, at the ends once more`);
  }
  // With degree 2, knots 0, 1, 2 counted 3, 1, 3 times become 0, 0, 0, 1, 2, 2, 2: seven knots,
  // which need 7 - 2 - 1 = 4 poles.
  const knots = distinctKnots.flatMap((knot, i) =>
    Array.from({ length: multiplicities[i]! }, () => knot),
  );
  if (poles.length < degree + 1 || knots.length !== poles.length + degree + 1) {
    throw invalidInput(
      `${knots.length} knots of degree ${degree} need ${knots.length - degree - 1} poles, got ${poles.length}`,
    );
  }
  if (
    weights &&
    (weights.length !== poles.length || weights.some((w) => !(w > 0 && w < Infinity)))
  ) {
    throw invalidInput('there is one weight above 0 for each pole');
  }
  // Weights that are all 1 become null, which marks the spline as not rational. The range can be
  // narrower than the knots: degree 2 with the single knots 0 to 5 and three poles runs from 2 to
  // 3.
  return {
    kind: 'bspline',
    degree,
    knots,
    poles,
    weights: weights?.some((weight) => weight !== 1) ? weights : null,
    periodic: false,
    from: knots[degree]!,
    to: knots[poles.length]!,
  };
}

function requireFinite(what: string, numbers: readonly number[]): void {
  const wrong = numbers.find((number) => !Number.isFinite(number));
  if (wrong !== undefined) throw invalidInput(`${what} has finite numbers, not ${wrong}`);
}

function requireLength(what: string, length: number): void {
  // Negated, so that NaN fails as well.
  if (!(length > 0 && length < Infinity)) {
    throw invalidInput(`${what} is a length above 0, not ${length}`);
  }
}
