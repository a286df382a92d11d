import { _opts, _withOptions, declareOptions } from '../kernel/options.ts';
import { _isIterable } from '../values/checks.ts';
import { _formatG } from '../values/text.ts';

/**
 * Where in the sheet the layer lies that keeps its length through a bend, as a share of the thickness from the inside:
 * the usual value for mild steel and aluminium bent in air.
 */
export const K_FACTOR = 0.44;

/** What a bend is made of. Lengths are millimetres. */
export interface BendValues {
  /** The radius of the bend's inside. */
  radius: number;
  thickness: number;
  /** `K_FACTOR` without it. */
  kFactor?: number | null;
}
declareOptions<BendValues>('bendAllowance', 1, ['radius', 'thickness', 'kFactor']);
declareOptions<BendValues>('bendDeduction', 1, ['radius', 'thickness', 'kFactor']);

export interface DevelopedLengthOptions extends BendValues {
  /** The angle of every bend, or one for each: 90 degrees without it. */
  angle?: number | readonly number[];
}
declareOptions<DevelopedLengthOptions>('developedLength', Infinity, [
  'angle',
  'radius',
  'thickness',
  'kFactor',
]);

/** How wide the strip of the flat sheet is that becomes a bend. */
export function bendAllowance(angle: number, options: BendValues): number {
  _opts('bendAllowance', options, arguments.length);
  const { radius, thickness, kFactor } = options;
  const share = kFactor ?? K_FACTOR;
  _checkValues('bendAllowance', angle, radius, thickness, share, 360);
  return (angle * Math.PI * (Number(radius) + share * thickness)) / 180;
}

/**
 * How much shorter the flat sheet is than its legs together, each measured on the outside up to where the outer faces
 * would meet.
 */
export function bendDeduction(angle: number, options: BendValues): number {
  _opts('bendDeduction', options, arguments.length);
  const { radius, thickness, kFactor } = options;
  const share = kFactor ?? K_FACTOR;
  if (!(angle > 0 && angle < 180)) {
    throw new RangeError(
      `bendDeduction: the angle must be above 0 and below 180 degrees (got ${String(angle)})`,
    );
  }
  _checkValues('bendDeduction', angle, radius, thickness, share);
  const setback = (Number(radius) + Number(thickness)) * Math.tan((angle * Math.PI) / 360);
  return 2 * setback - bendAllowance(angle, { radius, thickness, kFactor: share });
}

/**
 * How long a strip has to be cut that is bent into the given legs. Each is measured on the outside, from a free end or
 * from where the outer faces would meet.
 *
 *     developedLength(30, 25, { radius: 2, thickness: 2 })
 */
export function developedLength(...legs: (number | DevelopedLengthOptions)[]): number {
  const [given, options] = _withOptions<number, Partial<DevelopedLengthOptions>>(legs);
  _opts('developedLength', options);
  if (given.length < 2) throw new RangeError('developedLength: give at least two legs');
  const { angle = 90, ...values } = options;
  const bends = given.length - 1;
  const angles = _isIterable(angle)
    ? Array.from(angle, Number)
    : Array.from({ length: bends }, () => Number(angle));
  if (angles.length !== bends) {
    throw new RangeError(
      `developedLength: ${given.length} legs need ${bends} angles, got ${angles.length}`,
    );
  }
  for (const leg of given) {
    if (!(leg > 0)) {
      throw new RangeError(`developedLength: the legs must be positive (got ${String(leg)})`);
    }
  }
  const outside = given.reduce((sum, leg) => sum + Number(leg), 0);
  return angles.reduce((rest, one) => rest - bendDeduction(one, values as BendValues), outside);
}

/** Refuses what no bend can be made of. `maxAngle` may be bent to, but no whole turn. */
export function _checkValues(
  what: string,
  angle: number,
  radius: number,
  thickness: number,
  kFactor: number,
  maxAngle = 180,
): void {
  const refuse = (rule: string, value: unknown) => {
    throw new RangeError(`${what}: ${rule} (got ${String(value)})`);
  };
  if (maxAngle >= 360) {
    if (!(angle > 0 && angle < 360)) {
      refuse('the angle must be above 0 and below 360 degrees', angle);
    }
  } else if (!(angle > 0 && angle <= maxAngle)) {
    refuse(`the angle must be above 0 and at most ${_formatG(maxAngle)} degrees`, angle);
  }
  if (!(radius > 0)) refuse('the radius must be positive', radius);
  if (!(thickness > 0)) refuse('the thickness must be positive', thickness);
  if (!(kFactor >= 0 && kFactor <= 1)) refuse('the K-factor must be between 0 and 1', kFactor);
}
