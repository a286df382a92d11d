import type { MachineCheck } from '../observations.ts';
import { arcExtremes, axesOfPlane, distanceOf, readArc, sweepOf } from './arcs.ts';
import { motionOf, movesAxes, type GcodeLine } from './gcode-line.ts';
import {
  linearAxes,
  MILLIMETRES_PER_INCH,
  positionOf,
  workOffsets,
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

/** What helps a program that leaves the travel in some axes, where that is known. */
export function travelRemedy(
  outside: readonly LinearAxis[],
  machine: Extents,
  workZero: Position,
  travel: Travel,
): Pick<MachineCheck, 'remedy'> {
  const ownPlaces = axesOutsideTravel({ work: {}, machine }, workZero, travel);
  const ofZero = outside.filter((axis) => !ownPlaces.includes(axis));
  const instruction =
    ofZero.length === 0
      ? 'It goes there by G53 or G10, so another zero doesn’t help. Change that in the program.'
      : // A zero that was never set lies at the machine's own.
        ofZero.some((axis) => workZero[axis] === 0) && 'Set the zero on the stock first.';
  return instruction ? { remedy: { type: 'person', instruction } } : {};
}

/** The smallest and largest places that axes come to. */
class Reach {
  readonly value: { [axis in LinearAxis]?: Extent } = {};

  add(axis: LinearAxis, place: number): void {
    const { [axis]: known } = this.value;
    if (known && place >= known.min && place <= known.max) return; // as most places of a long program
    const { min, max } = known ?? { min: place, max: place };
    this.value[axis] = { min: Math.min(min, place), max: Math.max(max, place) };
  }
}

/** Where a zero lies on an axis: from the work zero that the machine had at first, or at a place of the machine. */
interface Zero {
  readonly isOfMachine: boolean;
  readonly at: number;
}

const unmoved: Zero = { isOfMachine: false, at: 0 };

export interface ToolPathStart {
  /** The work zero that is in use when the program begins. */
  readonly system?: string;
  /** Where the bit stands from it, as far as that is known. */
  readonly place?: { readonly [axis in LinearAxis]?: number };
  /** As `readArc` has it, for who only looks at the program. */
  readonly slack?: number;
}

/** Follows the bit through a program, from the modes that every run begins with. */
export class ToolPath {
  /** How far it reaches from the work zeros as the machine has them. */
  readonly work = new Reach();
  /** How far it reaches in the machine's own coordinates, where only those are known. */
  readonly machine = new Reach();
  /** All of this as a picture shows it, from the program's first zero. */
  readonly shown = new Reach();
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
  system: string;
  /** From the program's zero. Nobody knows where an axis stands before it is first sent somewhere. */
  readonly #at = new Map<LinearAxis, number>();
  /** Where the program's zero lies now, with all that moves it. */
  #zero: { readonly [axis in LinearAxis]: Zero } = { x: unmoved, y: unmoved, z: unmoved };
  /** What G10 has made of each work zero, as "G54x". */
  readonly #offsets = new Map<string, Zero>();
  /** How far G92 has moved all of them. */
  readonly #shift = new Map<LinearAxis, number>();
  #toolLength = 0;
  /** The first place of the machine that G10 gave a zero: the picture begins there. */
  readonly #firstPlace = new Map<LinearAxis, number>();
  /** Axes that stand wherever a probe has touched. */
  readonly #probed = new Set<LinearAxis>();

  readonly #slack: number;

  constructor({ system = 'G54', place = {}, slack = 0 }: ToolPathStart = {}) {
    this.system = system;
    this.#slack = slack;
    for (const axis of linearAxes) {
      const { [axis]: at } = place;
      if (at !== undefined) this.#at.set(axis, at);
    }
  }

  /** Where the bit stands from the program's first zero, in the axes in which that is known. */
  get place(): { readonly [axis in LinearAxis]: number | undefined } {
    const placeOn = (axis: LinearAxis) => {
      const at = this.#at.get(axis);
      return at === undefined ? undefined : this.#fromFirstZero(axis, at);
    };
    return { x: placeOn('x'), y: placeOn('y'), z: placeOn('z') };
  }

  /** Where the bit stands as the program counts, in its own units. */
  ownPlace(axis: LinearAxis): number | undefined {
    const at = this.#at.get(axis);
    return at === undefined ? undefined : at / this.scale;
  }

  /** Gives the error of an arc that can't be. */
  follow(line: GcodeLine): number | undefined {
    const error = this.#followLine(line);
    const stop = line.commands.get('stop');
    if (stop === 'M2' || stop === 'M30') this.#end();
    return error;
  }

  /** Machines read on after a program's end, with the modes that every program begins with. */
  #end(): void {
    this.motion = '1';
    this.plane = 'G17';
    this.isAbsolute = true;
    this.feedMode = 'G94';
    if (this.system !== 'G54') this.#moveZero(() => (this.system = 'G54'));
  }

  #followLine(line: GcodeLine): number | undefined {
    this.moved = 0;
    const { commands, values } = line;
    const units = commands.get('units');
    if (units) this.scale = units === 'G20' ? MILLIMETRES_PER_INCH : 1;
    const feedMode = commands.get('feed mode') ?? this.feedMode;
    if (feedMode !== this.feedMode) this.feed = 0;
    this.feedMode = feedMode;
    this.feed = values.get('F') ?? this.feed;
    this.plane = commands.get('plane') ?? this.plane;
    const toolLength = commands.get('tool length');
    if (toolLength) {
      const length = toolLength === 'G49' ? 0 : (values.get('Z') ?? 0) * this.scale;
      this.#moveZero(() => (this.#toolLength = length));
    }
    const system = commands.get('system');
    if (system !== undefined && system !== this.system) {
      this.#moveZero(() => (this.system = system));
    }
    const distance = commands.get('distance');
    if (distance) this.isAbsolute = distance === 'G90';
    const once = commands.get('once');
    if (once !== undefined) this.#followOnce(once, line);
    this.motion = motionOf(line, this);
    if (!movesAxes(line)) return undefined;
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
    const isProbing = this.motion.startsWith('38');
    for (const [axis, place] of targets) {
      this.#reach(axis, place);
      if (isProbing) this.#probed.add(axis);
    }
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
      slack: this.#slack,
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
      const place = value * this.scale;
      this.machine.add(axis, place);
      this.#probed.delete(axis);
      const { isOfMachine, at } = this.#zero[axis];
      if (isOfMachine) this.#at.set(axis, place - at);
      else this.#at.delete(axis);
    }
    return undefined;
  }

  #followOnce(once: string, line: GcodeLine): void {
    if (once === 'G28' || once === 'G30') {
      const between = this.#targetsOf(line);
      for (const [axis, place] of between) this.#reach(axis, place);
      // Only the axes that are named go to the place that the machine has kept.
      for (const axis of between.size > 0 ? between.keys() : linearAxes) this.#at.delete(axis);
    } else if (once === 'G10') {
      this.#moveOffset(line);
    } else if (once === 'G92') {
      this.#nameHere(line, this.system, (axis, way) => {
        this.#shift.set(axis, (this.#shift.get(axis) ?? 0) + way);
      });
    } else if (once === 'G92.1') {
      this.#moveZero(() => this.#shift.clear());
    }
  }

  #moveOffset(line: GcodeLine): void {
    const { values } = line;
    const number = values.get('P') ?? 0;
    const system = workOffsets[number - 1] ?? this.system; // 0 is the one in use
    if (values.get('L') === 2) {
      this.#moveZero(() => {
        for (const axis of linearAxes) {
          const value = values.get(axis.toUpperCase());
          if (value === undefined) continue;
          const at = value * this.scale;
          this.#offsets.set(system + axis, { isOfMachine: true, at });
          if (!this.#firstPlace.has(axis)) this.#firstPlace.set(axis, at);
        }
      });
    } else if (values.get('L') === 20) {
      this.#nameHere(line, system, (axis, way) => {
        const { isOfMachine, at } = this.#offsets.get(this.system + axis) ?? unmoved;
        this.#offsets.set(system + axis, { isOfMachine, at: at + way });
      });
    }
  }

  /** Moves zeros so far that the bit stands at the values of the line. */
  #nameHere(
    { values }: GcodeLine,
    system: string,
    move: (axis: LinearAxis, way: number) => void,
  ): void {
    this.#moveZero(() => {
      for (const axis of linearAxes) {
        const value = values.get(axis.toUpperCase());
        if (value === undefined) continue;
        const place = value * this.scale;
        // A program that probes finds the zero that the person has set, and not the end of its way.
        if (this.#probed.has(axis) && system === this.system) this.#at.set(axis, place);
        if (!this.#at.has(axis)) this.#at.set(axis, 0); // where such programs begin
        move(axis, this.#at.get(axis)! - place);
      }
    });
  }

  /** The bit stays where it is, while the program's zero moves. */
  #moveZero(change: () => void): void {
    const before = this.#zero;
    change();
    const zeroOn = (axis: LinearAxis): Zero => {
      const { isOfMachine, at } = this.#offsets.get(this.system + axis) ?? unmoved;
      const toolLength = axis === 'z' ? this.#toolLength : 0;
      return { isOfMachine, at: at + (this.#shift.get(axis) ?? 0) + toolLength };
    };
    this.#zero = { x: zeroOn('x'), y: zeroOn('y'), z: zeroOn('z') };
    for (const [axis, at] of this.#at) {
      this.#at.set(
        axis,
        at + this.#shownAt(axis, before[axis]) - this.#shownAt(axis, this.#zero[axis]),
      );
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
    this.#probed.delete(axis);
    this.#count(axis, place);
  }

  #count(axis: LinearAxis, place: number): void {
    const { isOfMachine, at } = this.#zero[axis];
    this.shown.add(axis, this.#fromFirstZero(axis, place));
    if (isOfMachine) {
      this.machine.add(axis, place + at);
      return;
    }
    this.work.add(axis, place + at);
    this.#stage.add(axis, place + at);
  }

  #fromFirstZero(axis: LinearAxis, place: number): number {
    return place + this.#shownAt(axis, this.#zero[axis]);
  }

  /** Where a zero lies from the program's first one. Nobody knows how the machine counts there, so the first place is taken for it. */
  #shownAt(axis: LinearAxis, { isOfMachine, at }: Zero): number {
    return isOfMachine ? at - this.#firstPlace.get(axis)! : at;
  }
}
