import { _radians } from '../values/angles.ts';
import { _isIterable } from '../values/checks.ts';
import type { Axis } from '../values/axis.ts';
import { _fmtPoint, _formatG, _repr, _typeName } from '../values/text.ts';
import { type PointLike, type Vector, _direction } from '../values/vector.ts';
import {
  type Samples,
  _angleAbout,
  _axesAround,
  _rotation,
  _rotationMinimizing,
} from './frames.ts';

/*
 * How a profile changes on its way along a path. Laws tell it by the fraction of the path's length that was travelled.
 */

export type ScaleLaw = (fraction: number) => number;

/** The scale from start to end, by points of a fraction and a scale, or as a function. */
export type ScaleSetting = readonly number[] | readonly (readonly number[])[] | ScaleLaw;

const TESTED = 64; // steps in which a scale is looked at before anything is swept

/** The scale at each fraction, or null where the size stays. */
export function _scaleLaw(scale: unknown): ScaleLaw | null {
  if (scale === null || scale === undefined) return null;
  const law = readScale(scale);
  for (let step = 0; step <= TESTED; step += 1) {
    const fraction = step / TESTED;
    const value = law(fraction);
    if (value > 0 && Number.isFinite(value)) continue;
    throw new RangeError(
      `sweep: the scale must be positive along the whole path; it is ${_formatG(value)} at ${_formatG(fraction)} of its length`,
    );
  }
  return law;
}

function readScale(scale: unknown): ScaleLaw {
  if (typeof scale === 'function') return (fraction) => Number(scale(fraction));
  const given = _isIterable(scale) ? [...scale] : [];
  const isNumber = (value: unknown) => typeof value === 'number';
  if (given.length === 2 && given.every(isNumber)) {
    const [start, end] = given as [number, number];
    return (fraction) => start + (end - start) * fraction;
  }
  const points = given.map((point) => (_isIterable(point) ? [...point] : []));
  if (!given.length || !points.every((point) => point.length === 2 && point.every(isNumber))) {
    throw new TypeError(
      `sweep: scale is [start, end], [[t, s], ...] or a function of the fraction of the path's length, got ${_typeName(scale)}`,
    );
  }
  const places = points.map(([place]) => place as number);
  const rises = places.slice(1).every((place, at) => place > places[at]!);
  if (places.length < 2 || places[0] !== 0 || places.at(-1) !== 1 || !rises) {
    throw new RangeError('sweep: the points of a scale run from t = 0 to t = 1, t increasing');
  }
  return _monotone(
    places,
    points.map(([, value]) => value as number),
  );
}

/** Cubics through points that rise and fall only as the points do (Fritsch and Butland 1984). */
export function _monotone(places: readonly number[], values: readonly number[]): ScaleLaw {
  const widths = places.slice(1).map((place, at) => place - places[at]!);
  const rises = widths.map((width, at) => (values[at + 1]! - values[at]!) / width);
  const slopes = places.map((_, at) => {
    const [before, after] = [rises[at - 1], rises[at]];
    if (before === undefined || after === undefined) return endSlope(widths, rises, at > 0);
    if (before * after <= 0) return 0;
    const [near, far] = [widths[at - 1]!, widths[at]!];
    const [one, other] = [2 * far + near, far + 2 * near];
    return (one + other) / (one / before + other / after);
  });
  return (fraction) => {
    const next = places.findIndex((place) => place > fraction);
    const at = next < 0 ? widths.length - 1 : Math.max(next - 1, 0);
    const [width, low, high] = [widths[at]!, values[at]!, values[at + 1]!];
    const t = (fraction - places[at]!) / width;
    const rest = 1 - t;
    return (
      low * rest * rest * (1 + 2 * t) +
      high * t * t * (3 - 2 * t) +
      width * t * rest * (slopes[at]! * rest - slopes[at + 1]! * t)
    );
  };
}

/** The slope of a parabola through three points, as far as it doesn't overshoot. */
function endSlope(widths: readonly number[], rises: readonly number[], atEnd: boolean): number {
  const [rise, next] = atEnd ? [rises.at(-1)!, rises.at(-2)] : [rises[0]!, rises[1]];
  if (next === undefined) return rise;
  const [width, beyond] = atEnd ? [widths.at(-1)!, widths.at(-2)!] : [widths[0]!, widths[1]!];
  const slope = ((2 * width + beyond) * rise - width * next) / (width + beyond);
  if (slope * rise <= 0) return 0;
  return rise * next <= 0 && Math.abs(slope) > 3 * Math.abs(rise) ? 3 * rise : slope;
}

/** What tells how a profile stands to its path. */
export type FrameMode = 'rmf' | 'frenet' | 'up';

/** Degrees for each fraction of the path's length, or the total. */
export type TwistSetting = number | ((fraction: number) => number);

/** The law that `up` and `twist` ask for, or null where the sweep keeps its own frame. */
export function _frameLaw(
  up: unknown,
  twist: unknown,
  orient: boolean,
  translational: boolean,
): _Law | null {
  const turn = readTwist(twist);
  const isFree = up === null || up === undefined;
  if (isFree && !turn) return null;
  if (translational || !orient) {
    throw new RangeError(
      'sweep: up and twist turn the profile along the path; they need orient true and translational false',
    );
  }
  if (typeof up === 'string' && up !== 'frenet') {
    throw new RangeError(`sweep: up is an axis, a vector or 'frenet', got ${_repr(up)}`);
  }
  if (isFree) return new _Law('rmf', null, turn);
  if (up === 'frenet') return new _Law('frenet', null, turn);
  return new _Law('up', _direction(up as PointLike | Axis, 'sweep: up'), turn);
}

function readTwist(twist: unknown): ((fraction: number) => number) | null {
  if (typeof twist === 'function') return (fraction) => _radians(Number(twist(fraction)));
  if (typeof twist !== 'number') {
    throw new TypeError(
      `sweep: twist is an angle in degrees or a function of the fraction of the path's length, got ${_typeName(twist)}`,
    );
  }
  if (!Number.isFinite(twist))
    throw new RangeError('sweep: twist must be a finite angle (degrees)');
  const total = _radians(twist);
  return total === 0 ? null : (fraction) => total * fraction;
}

const SUDDEN = Math.PI / 3; // more than this from one sample to the next is a jump

/**
 * Turns a profile about its path: steadily with "rmf", with the direction in which the path bends, or with a fixed
 * direction. It remembers how the profile stood, for the next edge of the path.
 */
export class _Law {
  readonly mode: FrameMode;
  readonly up: Vector | null;
  /** In radians. */
  readonly twist: (fraction: number) => number;
  /** How far the profile comes back turned around a closed path. */
  readonly closingTwist: number;
  /** The angle about the path from the mode's own axis to the profile's x axis, without the twist. */
  theta0: number | null = null;
  /** The profile's x axis at the end of the last edge. */
  endX: Vector | null = null;

  constructor(
    mode: FrameMode,
    up: Vector | null,
    twist: ((fraction: number) => number) | null,
    closingTwist?: number,
  ) {
    this.mode = mode;
    this.up = up;
    this.twist = twist ?? (() => 0);
    this.closingTwist = closingTwist ?? this.twist(1) - this.twist(0);
  }

  /** The same law with a turn more, spread evenly over the path, which makes up for one of the path itself. */
  withTurn(radians: number): _Law {
    const twist = (fraction: number) => this.twist(fraction) + radians * fraction;
    return new _Law(this.mode, this.up, twist, this.closingTwist);
  }

  /** Where it twists most from one of the fractions to the next, and by how much. */
  steepestTwist(fractions: readonly number[]): { readonly at: number; readonly turn: number } {
    const twists = fractions.map(this.twist);
    let steepest = { at: 0, turn: 0 };
    for (const [step, at] of fractions.slice(1).entries()) {
      const turn = Math.abs(twists[step + 1]! - twists[step]!);
      if (turn > steepest.turn) steepest = { at, turn };
    }
    return steepest;
  }

  restart(): void {
    this.theta0 = null;
    this.endX = null;
  }

  /**
   * The profile's x axis at samples of the next edge. `start` is the one that it was given at the edge's start, and
   * `fractions` tell how much of the whole path was travelled at each sample.
   */
  axesAlong(samples: Samples, fractions: readonly number[], start: Vector): Vector[] {
    const { points, tangents } = samples;
    const steady = _rotationMinimizing(points, tangents, start);
    const own = this.#anglesFrom(steady, samples);
    const twists = fractions.map((fraction) => finiteTwist(this.twist(fraction), fraction));
    if (this.mode === 'rmf') this.theta0 = this.theta0 === null ? 0 : -twists[0]!;
    else this.theta0 ??= -own[0]!;
    const axes = steady.map((axis, at) =>
      _rotation(tangents[at]!, own[at]! + this.theta0! + twists[at]!)(axis),
    );
    this.endX = axes.at(-1)!;
    return axes;
  }

  /** The x axis at the start of a later edge, for the modes that don't depend on the way there. */
  startAxis(samples: Samples, fraction: number): Vector {
    const [tangent] = samples.tangents;
    const [any] = _axesAround(tangent!);
    const steady = _rotationMinimizing(samples.points, samples.tangents, any);
    const [own] = this.#anglesFrom(steady, samples);
    return _rotation(tangent!, own! + (this.theta0 ?? 0) + this.twist(fraction))(any);
  }

  /** The angles about the path from axes that turn steadily to the mode's own ones, without jumps. */
  #anglesFrom(steady: readonly Vector[], { points, tangents, bends }: Samples): number[] {
    if (this.mode === 'rmf') return steady.map(() => 0);
    // The direction of a bend changes its sign where the path begins to bend the other way, but the profile stays.
    const period = this.up ? 2 * Math.PI : Math.PI;
    let last: number | null = null;
    const angles = steady.map((axis, at) => {
      const direction = this.up ? acrossUp(this.up, tangents[at]!, points[at]!) : bends[at]!;
      if (!direction) return null;
      const angle = _angleAbout(tangents[at]!, axis, direction);
      const near: number = angle + period * Math.round(((last ?? angle) - angle) / period);
      if (last !== null && Math.abs(near - last) > SUDDEN) throw turnsSuddenly(points[at]!);
      return (last = near);
    });
    return bridged(angles);
  }
}

function acrossUp(up: Vector, tangent: Vector, point: Vector): Vector {
  const side = up.cross(tangent);
  if (side.length > 1e-6) return side.normalized();
  throw new RangeError(
    `sweep: the path runs along up at ${_fmtPoint(point)}, where it doesn't tell how the profile stands; pass another direction`,
  );
}

function turnsSuddenly(point: Vector): RangeError {
  return new RangeError(
    `sweep: up would turn the profile suddenly at ${_fmtPoint(point)}; pass another direction, or leave it out`,
  );
}

/** The angles with even steps where there are none, as on straight stretches. */
function bridged(angles: readonly (number | null)[]): number[] {
  return angles.map((angle, at) => {
    if (angle !== null) return angle;
    const before = angles.findLastIndex((known, index) => index < at && known !== null);
    const after = angles.findIndex((known, index) => index > at && known !== null);
    if (before < 0 || after < 0) return angles[Math.max(before, after)] ?? 0;
    const share = (at - before) / (after - before);
    return angles[before]! + share * (angles[after]! - angles[before]!);
  });
}

function finiteTwist(twist: number, fraction: number): number {
  if (Number.isFinite(twist)) return twist;
  throw new RangeError(
    `sweep: twist must be a finite angle (degrees); it is none at ${_formatG(fraction)} of the path's length`,
  );
}
