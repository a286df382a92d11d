import { arcExtremes, axesOfPlane, distanceOf, readArc, sweepOf } from './arcs.ts';
import { hasAxes, motionOf, type GcodeLine } from './gcode-line.ts';
import {
  linearAxes,
  MILLIMETRES_PER_INCH,
  positionOf,
  type LinearAxis,
  type Position,
  type Travel,
} from './positions.ts';

export type Extent = { readonly min: number; readonly max: number };
/** Axes that never move are left out. */
export type Extents = { readonly [axis in LinearAxis]?: Extent };

const SPARE = 0.001; // millimetres: rounding is no collision

/** The axes in which a program leaves the travel when its work zero lies there. */
export function axesOutsideTravel(
  { work, machine }: { readonly work: Extents; readonly machine: Extents },
  workZero: Position,
  travel: Travel,
): LinearAxis[] {
  return linearAxes.filter((axis) => {
    const { min, max } = travel[axis];
    const leaves = (reached: Extent | undefined, shift: number) =>
      reached !== undefined &&
      (reached.min + shift < min - SPARE || reached.max + shift > max + SPARE);
    return leaves(work[axis], workZero[axis]) || leaves(machine[axis], 0);
  });
}

/** The smallest and largest places that axes come to. */
class Reach {
  readonly value: { [axis in LinearAxis]?: Extent } = {};

  add(axis: LinearAxis, place: number): void {
    const { min = place, max = place } = this.value[axis] ?? {};
    this.value[axis] = { min: Math.min(min, place), max: Math.max(max, place) };
  }
}

/** Follows the bit through a program, from the modes that every run begins with. */
export class ToolPath {
  readonly work = new Reach();
  readonly machine = new Reach();
  /** What `work` has grown by since it was asked for last. */
  #stage = new Reach();
  motion = '0';
  feedMode = 'G94';
  feed = 0;
  plane = 'G17';
  /** The factor from the program's units to millimetres. */
  scale = 1;
  isAbsolute = true;
  /** How long the way of the last line was, in millimetres, as far as it is known. */
  moved = 0;
  /** Nobody knows where an axis stands before it is first sent somewhere. */
  readonly #at = new Map<LinearAxis, number>();
  /** How far G92 has moved the zero. */
  readonly #shift = new Map<LinearAxis, number>();

  /** Where the bit stands from the work zero, in the axes in which that is known. */
  get place(): { readonly [axis in LinearAxis]: number | undefined } {
    const placeOn = (axis: LinearAxis) => {
      const at = this.#at.get(axis);
      return at === undefined ? undefined : at + (this.#shift.get(axis) ?? 0);
    };
    return { x: placeOn('x'), y: placeOn('y'), z: placeOn('z') };
  }

  /** Gives the error of an arc that can't be. */
  follow(line: GcodeLine): number | undefined {
    this.moved = 0;
    const { commands, values } = line;
    const units = commands.get('units');
    if (units) this.scale = units === 'G20' ? MILLIMETRES_PER_INCH : 1;
    const feedMode = commands.get('feed mode') ?? this.feedMode;
    if (feedMode !== this.feedMode) this.feed = 0;
    this.feedMode = feedMode;
    this.feed = values.get('F') ?? this.feed;
    this.plane = commands.get('plane') ?? this.plane;
    const distance = commands.get('distance');
    if (distance) this.isAbsolute = distance === 'G90';
    const once = commands.get('once');
    if (once !== undefined && once !== 'G53') {
      this.#followOnce(once, line);
      return undefined;
    }
    this.motion = motionOf(line, this);
    if (!hasAxes(line) || commands.has('tool length')) return undefined;
    return once === 'G53' ? this.#followInMachine(line) : this.#followMotion(line);
  }

  /** Tells how far the work has reached since this was asked last, as with one of several tools. */
  takeStage(): Extents {
    const { value } = this.#stage;
    this.#stage = new Reach();
    return value;
  }

  #followMotion(line: GcodeLine): number | undefined {
    const targets = this.#targetsOf(line);
    const isArc = this.motion === '2' || this.motion === '3';
    const way = [...targets].map(([axis, place]) => place - (this.#at.get(axis) ?? place));
    this.moved = Math.hypot(...way);
    const error = isArc ? this.#followArc(line, targets) : undefined;
    for (const [axis, place] of targets) this.#reach(axis, place);
    return error;
  }

  #followArc({ values }: GcodeLine, targets: ReadonlyMap<LinearAxis, number>): number | undefined {
    const axes = axesOfPlane(this.plane);
    // From an unknown place, an arc can't be followed.
    if (axes.some((axis) => !this.#at.has(axis))) return undefined;
    const arc = readArc({
      start: positionOf((axis) => this.#at.get(axis) ?? 0),
      end: positionOf((axis) => targets.get(axis) ?? this.#at.get(axis) ?? 0),
      plane: this.plane,
      isClockwise: this.motion === '2',
      values: new Map([...values].map(([word, value]) => [word, value * this.scale])),
    });
    if ('error' in arc) return arc.error;
    this.moved = Math.abs(sweepOf(arc).sweep) * distanceOf(arc.centre, arc.start);
    for (const { x, y } of arcExtremes(arc)) {
      this.#count(axes[0], x);
      this.#count(axes[1], y);
    }
    return undefined;
  }

  #followInMachine({ values }: GcodeLine): undefined {
    for (const axis of linearAxes) {
      const value = values.get(axis.toUpperCase());
      if (value === undefined) continue;
      this.machine.add(axis, value * this.scale);
      this.#at.delete(axis);
    }
    return undefined;
  }

  #followOnce(once: string, line: GcodeLine): void {
    if (once === 'G28' || once === 'G30') {
      for (const [axis, place] of this.#targetsOf(line)) this.#reach(axis, place);
      this.#at.clear();
    } else if (once === 'G92') {
      for (const axis of linearAxes) {
        const value = line.values.get(axis.toUpperCase());
        if (value === undefined) continue;
        const before = (this.#at.get(axis) ?? 0) + (this.#shift.get(axis) ?? 0);
        this.#shift.set(axis, before - value * this.scale);
        this.#at.set(axis, value * this.scale);
      }
    } else if (once === 'G92.1') {
      for (const [axis, shift] of this.#shift) {
        const at = this.#at.get(axis);
        if (at !== undefined) this.#at.set(axis, at + shift);
      }
      this.#shift.clear();
    }
  }

  #targetsOf({ values }: GcodeLine): Map<LinearAxis, number> {
    return new Map(
      linearAxes.flatMap((axis) => {
        const value = values.get(axis.toUpperCase());
        if (value === undefined) return [];
        // Relative moves from an unknown place count from the work zero, where such programs begin.
        const from = this.isAbsolute ? 0 : (this.#at.get(axis) ?? 0);
        return [[axis, from + value * this.scale] as const];
      }),
    );
  }

  #reach(axis: LinearAxis, place: number): void {
    this.#at.set(axis, place);
    this.#count(axis, place);
  }

  #count(axis: LinearAxis, place: number): void {
    const fromZero = place + (this.#shift.get(axis) ?? 0);
    this.work.add(axis, fromZero);
    this.#stage.add(axis, fromZero);
  }
}
