import type { MachineRemedy } from '../manifest.ts';
import { movesAxes, type GcodeLine } from './gcode-line.ts';
import type { ToolPath } from './tool-path.ts';

const ROUNDING = 0.01; // mm

/**
 * The work zero from which a program begins with a move in X or Y; false when it has raised Z above the zero before. Nothing is
 * decided by lines that only set something, that leave Z below the zero, or that lead to the X and Y where the bit was `before`.
 * `path` has followed the line.
 */
export function sidewaysFrom(
  line: GcodeLine,
  { place, system, motion }: ToolPath,
  before?: ToolPath['place'],
): string | false | undefined {
  const { commands, values } = line;
  const once = commands.get('once');
  const isParking = once === 'G28' || once === 'G30';
  if (!isParking && !movesAxes(line)) return undefined;
  const isStraight = once === undefined && (motion === '0' || motion === '1');
  const staysAt = (axis: 'x' | 'y') =>
    isStraight && Math.abs((before?.[axis] ?? NaN) - (place[axis] ?? NaN)) < ROUNDING;
  if (values.has('X') && !staysAt('x')) return system;
  if (values.has('Y') && !staysAt('y')) return system;
  if (!values.has('Z')) return values.has('X') || values.has('Y') ? undefined : system;
  return place.z === undefined || place.z >= 0 ? false : undefined; // unknown: a place of the machine
}

const SAME_HEIGHT = 0.5; // mm: the last report of a moving machine lags a little behind it

/** Heights in the machine's own coordinates. */
export interface BitHeights {
  readonly now: number;
  /** Where the program's zero lies. */
  readonly zero: number | undefined;
  /** The highest that the machine can go. */
  readonly top: number | undefined;
  /** Where the last job was ended before it was done. */
  readonly stopped: number | undefined;
  /** The program moves Z itself. Else it works at the height to which somebody has brought the bit. */
  readonly isLowered?: boolean | undefined;
}

/** A Stop leaves the bit in the cut, and most programs begin with a move in X and Y: at full speed, through the stock. */
export function bitInTheWay(heights: BitHeights): string | undefined {
  const { now, zero, top, stopped, isLowered = false } = heights;
  if (top !== undefined && now > top - SAME_HEIGHT) return undefined; // it can't be raised
  const advice = 'and the program first moves sideways. Raise it first.';
  const depth = zero === undefined ? -Infinity : zero - now;
  if (depth > ROUNDING)
    return `The bit is ${Number(depth.toFixed(2))} mm below the zero, ${advice}`;
  // Whoever has just set the zero has the bit on the stock's top.
  if (depth > -ROUNDING && isLowered) return `The bit stands on the zero, ${advice}`;
  const isWhereStopped = stopped !== undefined && Math.abs(stopped - now) < SAME_HEIGHT;
  return isWhereStopped ? `The bit is still where the last job was stopped, ${advice}` : undefined;
}

/** A deeper bit is raised by a few such steps. */
export const raiseBit: MachineRemedy = {
  type: 'action',
  componentId: 'motion',
  action: 'motion.step',
  parameters: { axis: 'z', distance: 10, feed: 600 },
};
