import type { MachineRemedy } from '../manifest.ts';
import { movesAxes, type GcodeLine } from './gcode-line.ts';
import type { ToolPath } from './tool-path.ts';

/**
 * The work zero from which a program begins with a move in X or Y; false when it has raised Z above the zero before. Nothing is
 * decided by lines that only set something, or that leave Z below the zero. `path` has followed the line.
 */
export function sidewaysFrom(
  line: GcodeLine,
  { place, system }: ToolPath,
): string | false | undefined {
  const { commands, values } = line;
  const once = commands.get('once');
  const isParking = once === 'G28' || once === 'G30';
  if (!isParking && !movesAxes(line)) return undefined;
  if (values.has('X') || values.has('Y') || !values.has('Z')) return system;
  return place.z === undefined || place.z >= 0 ? false : undefined; // unknown: a place of the machine
}

const ROUNDING = 0.01; // mm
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
  /** The program leaves its place at full speed, and moves Z only then. Others work at the height that somebody has chosen. */
  readonly isDragged?: boolean;
}

/** A Stop leaves the bit in the cut, and most programs begin with a move in X and Y: at full speed, through the stock. */
export function bitInTheWay(heights: BitHeights): string | undefined {
  const { now, zero, top, stopped, isDragged = false } = heights;
  if (top !== undefined && now > top - SAME_HEIGHT) return undefined; // it can't be raised
  const advice = 'and the program first moves sideways. Raise it first.';
  const depth = zero === undefined ? -Infinity : zero - now;
  if (depth > ROUNDING)
    return `The bit is ${Number(depth.toFixed(2))} mm below the zero, ${advice}`;
  // Whoever has just set the zero has the bit on the stock's top.
  if (depth > -ROUNDING && isDragged) return `The bit stands on the zero, ${advice}`;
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
