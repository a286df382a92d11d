import {
  arcPoints,
  cleanGcodeLine,
  gcodeLineOf,
  gcodeWords,
  movesAxes,
  positionOf,
  ToolPath,
  type Extents,
  type GcodeLine,
  type GcodeWord,
  type Position,
} from '@zorlen/runtime/machines/gcode';
import { DrillingCycles } from './drilling-cycles.ts';
import { Unseen, type UnseenPart } from './unseen.ts';

/** A milling program as its bit moves. Lengths are millimetres from the work zero. */
export interface MillingPath {
  readonly pieces: MillingPieces;
  /** One for each line of the program that moves the bit. */
  readonly moves: readonly MillingMove[];
  /** The bits in the order in which they work. */
  readonly bits: readonly MillingBit[];
  readonly lineCount: number;
  /** How far all moves reach, as the machine's driver checks it. */
  readonly extents: Extents;
  /** The lowest place at which something is cut. */
  readonly lowestCut: number | undefined;
  /** What the picture leaves out. */
  readonly unseen: readonly UnseenPart[];
}

/** Straight pieces: those of an arc are short. */
export interface MillingPieces {
  /** Six numbers for each piece: from where, and to where. */
  readonly positions: Float32Array;
  /** 1 for pieces on which nothing is cut. */
  readonly areRapid: Uint8Array;
}

export interface MillingMove {
  /** The line in the file, from 1. */
  readonly line: number;
  /** How many pieces there are up to its end. */
  readonly pieceEnd: number;
}

export interface MillingBit {
  /** Absent where the program doesn't say which bit it begins with. */
  readonly number: number | undefined;
  readonly firstMove: number;
}

const LINES_IN_A_ROW = 5000; // read before the page has a turn again

/** Reads a program for a router or a mill as their drivers do. */
export async function readMillingPath(text: string, signal: AbortSignal): Promise<MillingPath> {
  const reader = new MillingReader();
  let line = 0;
  for (let start = 0; start < text.length;) {
    const end = text.indexOf('\n', start);
    line += 1;
    reader.read(text.slice(start, end < 0 ? undefined : end), line);
    start = end < 0 ? text.length : end + 1;
    if (line % LINES_IN_A_ROW !== 0) continue;
    await new Promise((resolve) => setTimeout(resolve));
    signal.throwIfAborted();
  }
  return reader.finish(line);
}

const cuttingMotions: ReadonlySet<string> = new Set(['1', '2', '3']); // the others are rapid or probe
/** Half circles by their radius often miss by rounding, in millimetres. */
const SLACK = 0.01;
const LARGEST_TURN = Math.PI / 12; // of an arc's pieces, so that small holes look round

class MillingReader {
  readonly #path = new ToolPath({ slack: SLACK });
  readonly #unseen = new Unseen();
  readonly #cycles = new DrillingCycles();
  readonly #positions: number[] = [];
  readonly #areRapid: number[] = [];
  readonly #moves: MillingMove[] = [];
  readonly #bits: MillingBit[] = [];
  #selected: number | undefined;
  #lowestCut: number | undefined;
  #hasPlacedCentres = false;

  read(text: string, line: number): void {
    const cleaned = cleanGcodeLine(text);
    if (cleaned === '') return;
    const words = gcodeWords(cleaned);
    this.#unseen.look(cleaned, words, line);
    if (words.length === 0) return;
    const read = this.#withCentre(words, gcodeLineOf(words));
    this.#selected = read.values.get('T') ?? this.#selected;
    if (words.some(([letter, value]) => letter === 'M' && value === 6)) this.#changeBit();
    const start = { height: this.#path.ownPlace('z'), isAbsolute: this.#path.isAbsolute };
    for (const plain of this.#cycles.expand(words, read, start)) {
      if (!this.#follow(plain)) this.#unseen.add('the arc', line);
    }
    const pieceEnd = this.#areRapid.length;
    if (pieceEnd === (this.#moves.at(-1)?.pieceEnd ?? 0)) return;
    if (this.#bits.length === 0) this.#bits.push({ number: undefined, firstMove: 0 });
    this.#moves.push({ line, pieceEnd });
  }

  finish(lineCount: number): MillingPath {
    return {
      pieces: {
        positions: new Float32Array(this.#positions),
        areRapid: new Uint8Array(this.#areRapid),
      },
      moves: this.#moves,
      bits: this.#bits,
      lineCount,
      extents: this.#path.shown.value,
      lowestCut: this.#lowestCut,
      unseen: this.#unseen.parts,
    };
  }

  #changeBit(): void {
    const last = this.#bits.at(-1);
    if (last && last.number === this.#selected) return;
    const firstMove = this.#moves.length;
    if (last?.firstMove === firstMove) this.#bits.pop(); // it moved nowhere
    this.#bits.push({ number: this.#selected, firstMove });
  }

  /** After G90.1, the centres of arcs are places like their ends. */
  #withCentre(words: readonly GcodeWord[], line: GcodeLine): GcodeLine {
    for (const [letter, value] of words) {
      if (letter === 'G' && value === 90.1) this.#hasPlacedCentres = true;
      if (letter === 'G' && value === 91.1) this.#hasPlacedCentres = false;
    }
    if (!this.#hasPlacedCentres) return line;
    const values = new Map(line.values);
    for (const [word, axis] of [
      ['I', 'x'],
      ['J', 'y'],
      ['K', 'z'],
    ] as const) {
      const value = values.get(word);
      if (value !== undefined) values.set(word, value - (this.#path.ownPlace(axis) ?? 0));
    }
    return { ...line, values };
  }

  /** Gives false for an arc that can't be. */
  #follow(line: GcodeLine): boolean {
    const path = this.#path;
    const { place: before } = path;
    if (path.follow(line) !== undefined) return false;
    if (!movesAxes(line) || line.commands.get('once') === 'G53') return true;
    const { place: after } = path;
    // Where the machine has lifted the bit by its own coordinates, it is above all else.
    const top = path.shown.value.z?.max ?? 0;
    const end = positionOf((axis) => after[axis] ?? (axis === 'z' ? top : 0));
    // Nobody knows the way from an unknown place. Relative programs begin at the zero.
    const start = positionOf((axis) => before[axis] ?? (path.isAbsolute ? end[axis] : 0));
    const isArc = path.motion === '2' || path.motion === '3';
    const points = isArc ? this.#pointsOfArc(line, start, end) : [end];
    let from = start;
    for (const point of points ?? []) {
      this.#add(from, point);
      from = point;
    }
    return points !== undefined;
  }

  #pointsOfArc(
    { values }: GcodeLine,
    start: Position,
    end: Position,
  ): readonly Position[] | undefined {
    const { plane, motion, scale } = this.#path;
    const inMillimetres = new Map(Array.from(values, ([word, value]) => [word, value * scale]));
    const isClockwise = motion === '2';
    const input = { start, end, plane, isClockwise, values: inMillimetres, slack: SLACK };
    const arc = arcPoints(input, LARGEST_TURN);
    return 'points' in arc ? arc.points : undefined;
  }

  #add(from: Position, to: Position): void {
    if (from.x === to.x && from.y === to.y && from.z === to.z) return;
    const isCut = cuttingMotions.has(this.#path.motion);
    this.#positions.push(from.x, from.y, from.z, to.x, to.y, to.z);
    this.#areRapid.push(isCut ? 0 : 1);
    if (isCut) this.#lowestCut = Math.min(this.#lowestCut ?? to.z, to.z);
  }
}
