import type { MachineProgramSummary } from '@zorlen/runtime/machines';
import {
  grblAxes,
  isWorkOffset,
  MILLIMETRES_PER_INCH,
  positionOf,
  type GrblAxis,
} from '../controller/settings.ts';
import { arcExtremes, axesOfPlane, readArc } from '../protocol/arcs.ts';
import { grblErrorSentence } from '../protocol/codes.ts';
import {
  faultOfLine,
  hasAxes,
  motionOf,
  readGcodeLine,
  type GcodeLine,
} from '../protocol/gcode-line.ts';
import { changesBit, movesAxes, programLines, toolOf, withoutBitChange } from './clean.ts';

export type Extent = { readonly min: number; readonly max: number };
/** Axes that never move are left out. */
export type Extents = { readonly [axis in GrblAxis]?: Extent };

export interface GrblProgram {
  readonly refused: readonly { readonly line: number; readonly reason: string }[];
  /** Those that pause the job. A bit that is asked for before the first move is taken as fitted. */
  readonly toolChanges: readonly { readonly line: number; readonly tool: number | undefined }[];
  /** The work coordinate systems that the program itself chooses. */
  readonly workOffsets: readonly { readonly line: number; readonly name: string }[];
  readonly summary: MachineProgramSummary;
  readonly machineExtents: Extents;
}

const LONGEST_LINE = 79; // characters that Grbl 1.1 takes, blanks and comments not counted

/** Reads a program as the controller will: what of it won't run, and how far it reaches, in millimetres. */
export function readGrblProgram(text: string, name: string): GrblProgram {
  const refused: { line: number; reason: string }[] = [];
  const toolChanges: { line: number; tool: number | undefined }[] = [];
  const workOffsets: { line: number; name: string }[] = [];
  const path = new ToolPath();
  const lines = programLines(text);
  let selected: number | undefined;
  let hasMoved = false;
  /** A bit change has left Z elsewhere than the program did. */
  let isLifted = false;
  for (const { number: line, text: words } of lines) {
    selected = toolOf(words) ?? selected;
    if (hasMoved && changesBit(words)) {
      toolChanges.push({ line, tool: selected });
      isLifted = true;
    }
    hasMoved ||= movesAxes(words);
    const read = readGcodeLine(withoutBitChange(words));
    const isTooLong = words.length > LONGEST_LINE;
    const error = isTooLong ? 11 : 'error' in read ? read.error : path.follow(read);
    if (error !== undefined) refused.push({ line, reason: reasonOf(error, words) });
    if (isLifted && /Z/.test(words)) {
      // These go to a place of the machine, wherever Z stands.
      const isRelative = !path.isAbsolute && !/G(?:28|30|53)(?!\d)/.test(words);
      if (error === undefined && isRelative) refused.push({ line, reason: relativeAfterChange });
      isLifted = false;
    }
    const system = 'error' in read ? undefined : read.commands.get('system');
    if (system && isWorkOffset(system)) workOffsets.push({ line, name: system });
  }
  const facts = { process: 'milling', lines: lines.length, extents: { ...path.work.value } };
  return {
    refused,
    toolChanges,
    workOffsets,
    summary: { name, facts },
    machineExtents: path.machine.value,
  };
}

const relativeAfterChange =
  'After a bit change Z stands elsewhere, so the program can’t go on from there with G91. Move Z with G90 first.';

const hints: readonly (readonly [RegExp, string])[] = [
  [/G4[12](?!\d)/, 'Grbl has no cutter compensation. Export the program with offset paths.'],
  [/G(?:73|8[1-9])/, 'Grbl has no drilling cycles. Export the program with single moves.'],
  [/G43(?![\d.])/, 'Grbl has no tool table. Export the program without tool lengths.'],
  [/M0?7(?!\d)/, 'This controller has no mist coolant. Use M8.'],
  [/M98|M99|^O/, 'Grbl has no subprograms.'],
];

function reasonOf(error: number, words: string): string {
  const hint = error === 20 ? hints.find(([pattern]) => pattern.test(words)) : undefined;
  return hint?.[1] ?? grblErrorSentence(error);
}

/** The smallest and largest places that axes come to. */
class Reach {
  readonly value: { [axis in GrblAxis]?: Extent } = {};

  add(axis: GrblAxis, place: number): void {
    const { min = place, max = place } = this.value[axis] ?? {};
    this.value[axis] = { min: Math.min(min, place), max: Math.max(max, place) };
  }
}

/** Follows the bit through a program, from the modes that every run begins with. */
class ToolPath {
  readonly work = new Reach();
  readonly machine = new Reach();
  motion = '0';
  feedMode = 'G94';
  feed = 0;
  #plane = 'G17';
  #scale = 1;
  isAbsolute = true;
  /** Nobody knows where an axis stands before it is first sent somewhere. */
  readonly #at = new Map<GrblAxis, number>();
  /** How far G92 has moved the zero. */
  readonly #shift = new Map<GrblAxis, number>();

  /** Gives the error that the controller would. */
  follow(line: GcodeLine): number | undefined {
    const fault = faultOfLine(line, this);
    if (fault !== undefined) return fault;
    const { commands, values } = line;
    const units = commands.get('units');
    if (units) this.#scale = units === 'G20' ? MILLIMETRES_PER_INCH : 1;
    const feedMode = commands.get('feed mode') ?? this.feedMode;
    if (feedMode !== this.feedMode) this.feed = 0;
    this.feedMode = feedMode;
    this.feed = values.get('F') ?? this.feed;
    this.#plane = commands.get('plane') ?? this.#plane;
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

  #followMotion(line: GcodeLine): number | undefined {
    const targets = this.#targetsOf(line);
    const isArc = this.motion === '2' || this.motion === '3';
    const error = isArc ? this.#followArc(line, targets) : undefined;
    for (const [axis, place] of targets) this.#reach(axis, place);
    return error;
  }

  #followArc({ values }: GcodeLine, targets: ReadonlyMap<GrblAxis, number>): number | undefined {
    const axes = axesOfPlane(this.#plane);
    // From an unknown place, an arc can't be followed.
    if (axes.some((axis) => !this.#at.has(axis))) return undefined;
    const arc = readArc({
      start: positionOf((axis) => this.#at.get(axis) ?? 0),
      end: positionOf((axis) => targets.get(axis) ?? this.#at.get(axis) ?? 0),
      plane: this.#plane,
      isClockwise: this.motion === '2',
      values: new Map([...values].map(([word, value]) => [word, value * this.#scale])),
    });
    if ('error' in arc) return arc.error;
    for (const { x, y } of arcExtremes(arc)) {
      this.#count(axes[0], x);
      this.#count(axes[1], y);
    }
    return undefined;
  }

  #followInMachine({ values }: GcodeLine): undefined {
    for (const axis of grblAxes) {
      const value = values.get(axis.toUpperCase());
      if (value === undefined) continue;
      this.machine.add(axis, value * this.#scale);
      this.#at.delete(axis);
    }
    return undefined;
  }

  #followOnce(once: string, line: GcodeLine): void {
    if (once === 'G28' || once === 'G30') {
      for (const [axis, place] of this.#targetsOf(line)) this.#reach(axis, place);
      this.#at.clear();
    } else if (once === 'G92') {
      for (const axis of grblAxes) {
        const value = line.values.get(axis.toUpperCase());
        if (value === undefined) continue;
        const before = (this.#at.get(axis) ?? 0) + (this.#shift.get(axis) ?? 0);
        this.#shift.set(axis, before - value * this.#scale);
        this.#at.set(axis, value * this.#scale);
      }
    } else if (once === 'G92.1') {
      for (const [axis, shift] of this.#shift) {
        const at = this.#at.get(axis);
        if (at !== undefined) this.#at.set(axis, at + shift);
      }
      this.#shift.clear();
    }
  }

  #targetsOf({ values }: GcodeLine): Map<GrblAxis, number> {
    return new Map(
      grblAxes.flatMap((axis) => {
        const value = values.get(axis.toUpperCase());
        if (value === undefined) return [];
        // Relative moves from an unknown place count from the work zero, where such programs begin.
        const from = this.isAbsolute ? 0 : (this.#at.get(axis) ?? 0);
        return [[axis, from + value * this.#scale] as const];
      }),
    );
  }

  #reach(axis: GrblAxis, place: number): void {
    this.#at.set(axis, place);
    this.#count(axis, place);
  }

  #count(axis: GrblAxis, place: number): void {
    this.work.add(axis, place + (this.#shift.get(axis) ?? 0));
  }
}
