/*
 * Turns G-code text into timed tasks for a simulated mill. A line is first cut down to the words
 * that the firmware would act on, then it updates the modes that stay set for later lines, then
 * its M codes become tasks, and last comes a dwell, a change of zero or a move. Modes, offsets and
 * the feed override change as soon as a line is read, whereas spindle, switches and laser change
 * when their task finishes. Lines therefore have to come in program order, since a move is worked
 * out from the modes and from the mill's planned position.
 */
import {
  arcPoints,
  cleanGcodeLine,
  gcodeLineOf,
  gcodeWords,
  isWorkOffset,
  MILLIMETRES_PER_INCH,
  movesAxes,
  positionOf,
  workOffsets,
  type GcodeLine,
  type Position,
  type WorkOffset,
} from '@zorlen/runtime/machines/gcode';
import { highestFeed } from '../device-values.ts';
import type { SimulatedController, Task, TaskSource } from './controller.ts';

/**
 * For tasks that take no time and matter for what they do in `finish`.
 */
const instant = { duration: 0 } as const;

/** The firmware refuses nothing that it doesn't know: it passes over it, or takes it for something else. */
function asFirmwareReads(text: string): string {
  const code = text.replace(/[;(].*$/, ''); // what follows a comment doesn't count
  // A line that begins with a line number, a slash or a small letter is dropped whole; small
  // letters further on only take the rest of their own word with them.
  if (/^\s*[N/a-z]/.test(code)) return '';
  const words = cleanGcodeLine(code.replaceAll(/[a-z]\S*/g, ''))
    .replaceAll(/G9([01])\.1/g, 'G9$1')
    .match(/[A-Z][-+.\d]*/g);
  // "G54X10" is left as "G54", because the X belongs to a command that takes no axes. G90 and G91
  // don't count as such a command, so "G90X10" keeps its X.
  let command = ''; // the axes belong to the last one before them
  const counted = (words ?? []).filter((word) => {
    if (/^[GM]/.test(word) && !/^G9[01]$/.test(word)) command = word;
    return !/^[XYZ]/.test(word) || !/^(?:M|G(?:4[039]|5[4-9]|6[14]|8\d|9[34])(?!\d))/.test(command);
  });
  // An arc given by its radius loses its axes: "G2X10R5" becomes "G2R5", which names no place to
  // go to.
  const isByRadius =
    counted.some((word) => /^G0?[23]$/.test(word)) && counted.some((word) => word.startsWith('R'));
  return isByRadius ? counted.filter((word) => !/^[XYZ]/.test(word)).join('') : counted.join('');
}

/** Turns lines of G-code into tasks, with the modes that earlier lines have set. */
export class InterpretedProgram {
  readonly #mill: SimulatedController;
  /**
   * Kept without the "G", such as "1" or "38.2", while the plane keeps its letter.
   */
  #motion = '0';
  #plane = 'G17';
  /**
   * Millimetres in one programmed unit. Places and feeds are multiplied by it on the way in, so
   * that the mill itself works in millimetres.
   */
  #scale = 1;
  #isAbsolute = true;
  /**
   * In millimetres per minute, already converted, so that a later change of units leaves it alone.
   */
  #feed = 1000;
  #speed = 10_000;
  #tool: number | undefined;

  constructor(mill: SimulatedController) {
    this.#mill = mill;
  }

  /**
   * Reads one line and gives the tasks that it adds, which may be none. The order of the steps
   * matters: the modes are set first, so that the M codes and the move of the same line already
   * use them.
   */
  execute(text: string, source: TaskSource): Task[] {
    const cleaned = asFirmwareReads(text);
    const feedRate = /^M220S(\d+)$/.exec(cleaned)?.[1]; // its "S" is no speed of the spindle
    if (feedRate !== undefined) {
      this.#mill.feedOverride = Number(feedRate);
      return [];
    }
    const words = gcodeWords(cleaned);
    const line = gcodeLineOf(words);
    const { commands, values } = line;
    const units = commands.get('units');
    // The units come before the feed: "G20F10" has to store 254, not 10.
    if (units) this.#scale = units === 'G20' ? MILLIMETRES_PER_INCH : 1;
    const distance = commands.get('distance');
    if (distance) this.#isAbsolute = distance === 'G90';
    this.#plane = commands.get('plane') ?? this.#plane;
    this.#motion = commands.get('motion')?.slice(1) ?? this.#motion;
    // A tool is remembered until an M6 takes it, so "T2" and "M6" may stand on different lines.
    this.#tool = values.get('T') ?? this.#tool;
    this.#speed = values.get('S') ?? this.#speed;
    const feed = values.get('F');
    if (feed !== undefined) this.#feed = feed * this.#scale;
    const system = commands.get('system');
    if (system && isWorkOffset(system)) this.#mill.activeOffset = system;

    const codes = words.flatMap(([letter, value]) => (letter === 'M' ? [value] : []));
    // All M codes of the line come before its move or dwell, wherever they are written: "G1X-5M5"
    // stops the spindle first.
    const tasks = codes.flatMap((code) => this.#misc(code, source));
    const once = commands.get('once');
    if (once === 'G4') {
      // Seconds, with S before P: "G4P0.5" lasts 500 ms, and a G4 with neither lasts no time.
      const seconds = values.get('S') ?? values.get('P') ?? 0;
      return [...tasks, { label: 'dwell', duration: seconds * 1000, source }];
    }
    // G10 and G92 return early because their axis words are values for a zero and no place to move
    // to. G53 isn't caught here: it goes on to the move.
    if (once === 'G10') {
      this.#setOffset(values);
      return tasks;
    }
    if (once === 'G92' || once === 'G92.1') {
      this.#shiftZeros(once === 'G92' ? values : undefined);
      return tasks;
    }
    return movesAxes(line) ? [...tasks, ...this.#move(line, source)] : tasks;
  }

  /**
   * Gives the tasks for one M code, and none for a code that it doesn't know. The changes are put
   * into `finish`, so that they happen in their turn among the queued tasks and not while the line
   * is read.
   */
  #misc(code: number, source: TaskSource): Task[] {
    const mill = this.#mill;
    const task = (label: string, finish: () => void): Task[] => [
      { ...instant, label, source, finish },
    ];
    const turn = (speed: number) => () => {
      mill.spindle.target = speed;
      mill.spindle.current = speed;
    };
    const flip = (name: keyof typeof mill.switches, on: boolean) =>
      task(name, () => void (mill.switches[name] = on));
    switch (code) {
      case 600:
        return task('pause', () => {
          // Without a program there is nothing to suspend, and the task ends with no effect.
          if (mill.player) mill.player.suspend = 'wait';
        }).map((pause) => ({ ...pause, isPause: true }));
      case 3:
        return task('spindle', () => {
          // The tool is looked at when the task finishes, so that what ran before it counts.
          // Without a tool the spindle only turns in laser mode; otherwise the mill halts.
          if (mill.tool < 1 && !mill.isLaser) mill.haltWith(1);
          else turn(this.#speed)();
        });
      case 5:
        return task('spindle', turn(0));
      case 6:
        return mill.changeTool(this.#tool ?? mill.tool, source);
      case 7:
        return flip('air', true);
      case 9:
        return flip('air', false);
      case 321:
      case 322:
        return task('laser', () => void (mill.isLaser = code === 321));
      case 490.2:
        return task('release', () => void (mill.isWaitingForTool = true));
      case 491:
        return [
          {
            label: 'calibrate',
            duration: 2000,
            source,
            atc: 3,
            // The phase is cleared by the task itself, as it would otherwise still show after the
            // measuring.
            finish: () => {
              mill.measureTool();
              mill.atc = undefined;
            },
          },
        ];
      case 801:
        return flip('vacuum', true);
      case 802:
        return flip('vacuum', false);
      case 821:
        return flip('light', true);
      case 822:
        return flip('light', false);
      default:
        return [];
    }
  }

  /** Makes the place where the axes are read as the given values, whichever work zero is used. */
  #shiftZeros(values: ReadonlyMap<string, number> | undefined): void {
    const mill = this.#mill;
    const { shift, plannedPosition } = mill;
    const zero = this.#zeroOf(false);
    // `zero - shift` is the zero without the old shift, so that repeated G92 don't add up. With
    // the axis at -50 and an offset of -60, "G92X0" gives a shift of 10: the zero moves to -50 and
    // the axis reads 0. Axes that aren't named keep their shift, and no values at all clear it.
    mill.shift = positionOf((axis) => {
      if (!values) return 0;
      const value = values.get(axis.toUpperCase());
      if (value === undefined) return shift[axis];
      return plannedPosition[axis] - value * this.#scale - (zero[axis] - shift[axis]);
    });
  }

  /** Puts a work zero at a place of the machine, or so that the axes are read as the given values. */
  #setOffset(values: ReadonlyMap<string, number>): void {
    const mill = this.#mill;
    const place = values.get('P') ?? 0;
    // P counts from 1. P0, a missing P or one beyond the list means the offset in use.
    const name: WorkOffset = workOffsets[place - 1] ?? mill.activeOffset;
    const { plannedPosition, shift } = mill;
    const before = mill.offsets.get(name)!;
    const isPlace = values.get('L') === 2;
    // With L2 the value is the place in machine coordinates. Otherwise the offset is reckoned back
    // from where the axis is: at -100 without a shift, "X5" gives -105, from which -100 reads as
    // 5.
    const offset = positionOf((axis) => {
      const value = values.get(axis.toUpperCase());
      if (value === undefined) return before[axis];
      if (isPlace) return value * this.#scale;
      return plannedPosition[axis] - shift[axis] - value * this.#scale;
    });
    mill.offsets.set(name, offset);
    // The length of the tool doesn't go into the offset. It is remembered as the reference
    // instead, with 0 for a tool that hasn't been measured.
    if (!isPlace && values.has('Z')) mill.referenceLength = mill.lengths.get(mill.tool) ?? 0;
  }

  /**
   * Works out the end of a move in machine coordinates and has the mill make tasks of it. Axes
   * that aren't named stay where they are planned to be, and relative values count from there, so
   * that no zero plays a part in them.
   */
  #move({ commands, values }: GcodeLine, source: TaskSource): Task[] {
    const mill = this.#mill;
    const start = mill.plannedPosition;
    const zero = this.#zeroOf(commands.get('once') === 'G53');
    const end = positionOf((axis) => {
      const value = values.get(axis.toUpperCase());
      if (value === undefined) return start[axis];
      return (this.#isAbsolute ? zero[axis] : start[axis]) + value * this.#scale;
    });
    // The override applies to programmed feeds only: F600 at 50 percent runs at 300, while G0
    // keeps the highest feed.
    const feed = this.#motion === '0' ? highestFeed : (this.#feed * mill.feedOverride) / 100;
    if (this.#motion === '38.2') return mill.probe(start, end, { feed, source });
    const isArc = this.#motion === '2' || this.#motion === '3';
    // The end is converted above, but the arc's other words are still in programmed units.
    const scaled = new Map([...values].map(([word, value]) => [word, value * this.#scale]));
    const isClockwise = this.#motion === '2';
    const arc = isArc && arcPoints({ start, end, plane: this.#plane, isClockwise, values: scaled });
    // An arc that yields no points is replaced by a straight line to its end.
    const points = arc && 'points' in arc ? arc.points : [end];
    const tasks: Task[] = [];
    let from = start;
    // Each piece begins where the last one ended. If one of them is refused, the pieces before it
    // are dropped too, so that no part of the arc is returned.
    for (const to of points) {
      const moves = mill.move(from, to, { feed, source });
      if (moves.length === 0) return []; // it would leave the travel, and the mill has halted
      tasks.push(...moves);
      from = to;
    }
    return tasks;
  }

  /**
   * The machine place at which the axes read zero: the active offset plus the shift, and for Z the
   * tool's length offset on top. Machine coordinates (G53) ignore all three.
   */
  #zeroOf(isMachine: boolean): Position {
    if (isMachine) return { x: 0, y: 0, z: 0 };
    const mill = this.#mill;
    const offset = mill.offsets.get(mill.activeOffset)!;
    const zero = positionOf((axis) => offset[axis] + mill.shift[axis]);
    return { ...zero, z: zero.z + mill.lengthOffsetOf(mill.tool) };
  }
}
