/*
 * Runs a charstring on a stack machine and collects the outline it draws as contours of segments.
 * `run` starts `#execute`, which pushes numbers, recurses into subroutines, skips masks and hands
 * the other operators to `#operate` or `#escape`; these take their arguments from the stack and
 * move the pen through `#step`. Nested calls share one stack, pen position, stem count and step
 * budget. Nothing resets that state, so an instance serves one glyph. Non-null `regions` turns on
 * the CFF2 rules: no width, no return or endchar, and blends cut down to their default values.
 */
import { FontError } from './font-error.ts';
import { _isDrawn, _isSame, type Contour, type Point, type Segment } from './outline.ts';

/*
 * Type 2 charstrings: programs that draw a glyph of a CFF or CFF2 table. Hints don't change the outline.
 */

const MAX_DEPTH = 10; // of calls, by the standard
const MAX_STEPS = 1_000_000; // calls within calls can go on for hours

/** Steps are rounded to 1/65536, so that the end of a contour may miss its start by many of them. */
const CLOSED = 1e-3;

export class _Type2 {
  readonly gsubrs: readonly Uint8Array[];
  readonly lsubrs: readonly Uint8Array[];
  readonly gbias: number;
  readonly lbias: number;
  /** How many deltas follow a value that varies, for CFF2, by the index of its variation data. */
  readonly regions: readonly number[] | null;
  /**
   * Picks the entry of `regions` that says how many deltas a blend carries. The charstring itself
   * may change it before it blends.
   */
  vsindex: number;
  stack: number[] = [];
  contours: Segment[][] = [];
  current: Segment[] = [];
  x = 0;
  y = 0;
  start: Point = [0, 0];
  /**
   * Hints draw nothing, but they must be counted: the length of the mask after operators 19 and 20
   * depends on their number.
   */
  stems = 0;
  widthDone: boolean;
  /**
   * Set by endchar. Every nested `#execute` checks it, so the callers stop too, not just the
   * subroutine that met the operator.
   */
  ended = false;
  /** Where a glyph with an accent has it: its place, the letter's code and the accent's code. */
  seac: readonly number[] | null = null;
  #steps = 0;

  constructor(
    gsubrs: readonly Uint8Array[],
    lsubrs: readonly Uint8Array[],
    regions: readonly number[] | null = null,
    vsindex = 0,
  ) {
    this.gsubrs = gsubrs;
    this.lsubrs = lsubrs;
    this.gbias = biasOf(gsubrs);
    this.lbias = biasOf(lsubrs);
    this.regions = regions;
    this.vsindex = vsindex;
    this.widthDone = regions !== null;
  }

  run(charstring: Uint8Array): Contour[] {
    this.#execute(charstring, 0);
    // A contour is otherwise closed by the move that follows it, and the last one has none.
    this.#closeContour();
    return this.contours;
  }

  #execute(code: Uint8Array, depth: number): void {
    // The glyph itself runs at depth 0, so ten nested subroutines pass and the eleventh throws.
    if (depth > MAX_DEPTH) throw new FontError('a charstring calls more than 10 levels deep');
    const byte = (at: number) => {
      const value = code[at];
      if (value === undefined) throw new FontError('a damaged font: a charstring ends early');
      return value;
    };
    // Running out of bytes is a normal end as well: CFF2 subroutines have no return operator.
    for (let at = 0; at < code.length && !this.ended;) {
      this.#steps += 1;
      if (this.#steps > MAX_STEPS) throw new FontError('a charstring that does not end');
      const b0 = byte(at);
      at += 1;
      if (b0 >= 32 || b0 === 28) {
        if (b0 === 28) {
          // Shifting up to the top of 32 bits and back down extends the sign: the bytes FF FE give
          // -2.
          this.stack.push(((byte(at) << 24) | (byte(at + 1) << 16)) >> 16);
          at += 2;
        } else if (b0 < 247) {
          // One byte covers -107 to 107, with 139 as zero.
          this.stack.push(b0 - 139);
        } else if (b0 < 255) {
          const sign = b0 < 251 ? 1 : -1;
          // Two bytes continue where one byte stops: 247 0 gives 108 and 250 255 gives 3 * 256 +
          // 255 + 108 = 1131. First bytes from 251 to 254 give the same range below zero.
          this.stack.push(sign * ((b0 - (b0 < 251 ? 247 : 251)) * 256 + byte(at) + 108));
          at += 1;
        } else {
          const high = (byte(at) << 24) | (byte(at + 1) << 16);
          // A signed number with 16 bits of fraction: the bytes 00 01 80 00 give 98304 / 65536 =
          // 1.5.
          this.stack.push((high | (byte(at + 2) << 8) | byte(at + 3)) / 65_536);
          at += 4;
        }
        continue;
      }
      if (b0 === 11 && !this.regions) return;
      if (b0 === 10) this.#call(this.lsubrs, this.lbias, depth);
      else if (b0 === 29) this.#call(this.gsubrs, this.gbias, depth);
      else if (b0 === 12) {
        this.#escape(byte(at));
        at += 1;
      } else if (b0 === 19 || b0 === 20) {
        // Values still on the stack before a mask are stems without an operator of their own, so
        // they are counted before the mask is measured. It has one bit for each stem, in whole
        // bytes: 9 stems take 2. Miscounting would run mask bytes as operators.
        this.#addStems();
        at += Math.ceil(this.stems / 8);
      } else {
        this.#operate(b0);
      }
    }
  }

  #call(subroutines: readonly Uint8Array[], bias: number, depth: number): void {
    // Only the number of the subroutine is popped; what lies below it stays as arguments for the
    // subroutine. With a bias of 107, the number -107 calls the first one.
    const subroutine = subroutines[this.#pop() + bias];
    if (!subroutine) throw new FontError('a charstring calls a subroutine that is not there');
    this.#execute(subroutine, depth + 1);
  }

  #pop(): number {
    const value = this.stack.pop();
    if (value === undefined) throw new FontError('a charstring takes a value that is not there');
    return value;
  }

  /** The operators of one byte, apart from calls and masks. */
  #operate(operator: number): void {
    const { stack } = this;
    switch (operator) {
      case 1: // hstem
      case 3: // vstem
      case 18: // hstemhm
      case 23: // vstemhm
        this.#addStems();
        return;
      case 4: // vmoveto
        this.#dropWidth(1);
        this.#move(0, this.#pop());
        break;
      case 5: // rlineto
        this.#lines(0, stack.length);
        break;
      case 6: // hlineto
      case 7: // vlineto
        // Directions alternate, and the operator sets the first: hlineto with 10 20 30 goes 10
        // across, 20 up and 30 across.
        for (const [index, step] of stack.entries()) {
          if ((index % 2 === 0) === (operator === 6)) this.#line(step, 0);
          else this.#line(0, step);
        }
        break;
      case 8: // rrcurveto
        for (let at = 0; at < stack.length; at += 6) this.#curve(at);
        break;
      case 14: // endchar
        if (this.regions) break;
        // Four values describe an accented glyph, so a fifth below them is the width; without an
        // accent, a single value is the width. The accented glyph is only noted in `seac`, not
        // drawn here.
        this.#dropWidth(stack.length >= 4 ? 4 : 0);
        if (stack.length >= 4) this.seac = stack.slice(0, 4);
        this.ended = true;
        break;
      case 15: // vsindex
        if (this.regions) this.vsindex = this.#pop();
        break;
      case 16: // blend
        if (!this.regions) break;
        // Returns without clearing the stack, because the values that remain are arguments of the
        // next operator.
        _keepDefaults(stack, this.regions[this.vsindex] ?? 0);
        return;
      case 21: {
        // rmoveto
        this.#dropWidth(2);
        // The vertical step lies on top, so it must be popped first.
        const dy = this.#pop();
        this.#move(this.#pop(), dy);
        break;
      }
      case 22: // hmoveto
        this.#dropWidth(1);
        this.#move(this.#pop(), 0);
        break;
      case 24: {
        // rcurveline
        let at = 0;
        // The last two values belong to the closing line: of 14 values, two curves take 12.
        for (; at + 6 <= stack.length - 2; at += 6) this.#curve(at);
        this.#lines(at, stack.length);
        break;
      }
      case 25: {
        // rlinecurve
        const curve = stack.length - 6;
        this.#lines(0, Math.max(0, curve));
        this.#curve(curve);
        break;
      }
      case 26: // vvcurveto
      case 27: // hhcurveto
        this.#curvesAlong(operator === 27);
        break;
      case 30: // vhcurveto
      case 31: // hvcurveto
        this.#alternatingCurves(operator === 31);
        break;
      default: // reserved
        break;
    }
    this.stack = [];
  }

  /** The first operator that clears the stack may find the glyph's advance width below its own values. */
  #dropWidth(wanted: number): void {
    // The width lies at the bottom of the stack: in 500 10 hmoveto, one value is wanted, so 500
    // goes. The search ends even if nothing was dropped, or a later operator could lose an
    // argument.
    if (!this.widthDone && this.stack.length > wanted) this.stack.shift();
    this.widthDone = true;
  }

  #addStems(): void {
    // Stems come in pairs, so an odd count means a width: of 5 values the first is dropped, which
    // leaves 2 stems.
    this.#dropWidth(this.stack.length - (this.stack.length % 2));
    this.stems += Math.floor(this.stack.length / 2);
    this.stack = [];
  }

  #closeContour(): void {
    const last = this.current.at(-1)?.at(-1);
    if (!last) return;
    // An end that misses the start only by rounding is moved onto it, rather than joined to it by
    // a tiny extra line. A real gap gets a straight line back.
    if (_isSame(last, this.start, CLOSED)) {
      this.current.push([...this.current.pop()!.slice(0, -1), this.start]);
    } else {
      this.current.push([last, this.start]);
    }
    this.contours.push(this.current);
    this.current = [];
  }

  #move(dx: number, dy: number): void {
    // Must come before `start` changes, since the old contour closes at the old start.
    this.#closeContour();
    this.start = this.#step(dx, dy);
  }

  #step(dx: number, dy: number): Point {
    this.x += dx;
    this.y += dy;
    return [this.x, this.y];
  }

  #line(dx: number, dy: number): void {
    const from: Point = [this.x, this.y];
    const to = this.#step(dx, dy);
    if (dx !== 0 || dy !== 0) this.current.push([from, to]);
  }

  #lines(from: number, to: number): void {
    for (let at = from; at + 1 < to; at += 2) this.#line(this.stack[at]!, this.stack[at + 1]!);
  }

  #curve(at: number): void {
    const steps = this.stack.slice(Math.max(0, at), at + 6);
    if (steps.length < 6) throw new FontError('a charstring curve has too few arguments');
    this.#curveBy(steps);
  }

  #curveBy([dxa = 0, dya = 0, dxb = 0, dyb = 0, dxc = 0, dyc = 0]: Steps): void {
    const from: Point = [this.x, this.y];
    // The order matters: each `#step` moves the pen and returns its new place, so each point
    // builds on the one before. The pen has moved even if the curve is then left out.
    const curve = [from, this.#step(dxa, dya), this.#step(dxb, dyb), this.#step(dxc, dyc)];
    if (_isDrawn(curve)) this.current.push(curve);
  }

  /** Curves that begin and end along one axis. */
  #curvesAlong(isHorizontal: boolean): void {
    const { stack } = this;
    // One value beyond the groups of four is the first curve's step across the axis, and it lies
    // at the bottom: hhcurveto with 5 10 20 30 40 gives the steps 10 5, 20 30, 40 0. Later curves
    // get 0.
    let aside = stack.length % 4 === 0 ? 0 : stack.shift()!;
    this.#requireFours();
    for (let at = 0; at < stack.length; at += 4) {
      const [first, dx, dy, last] = stack.slice(at, at + 4) as [number, number, number, number];
      if (isHorizontal) this.#curveBy([first, aside, dx, dy, last, 0]);
      else this.#curveBy([aside, first, dx, dy, 0, last]);
      aside = 0;
    }
  }

  /** Curves that begin along one axis and end along the other, in turn. */
  #alternatingCurves(beginsHorizontal: boolean): void {
    const { stack } = this;
    // Here the extra value lies on top and belongs to the last curve, which then need not end
    // along an axis: hvcurveto with 10 20 30 40 5 gives the steps 10 0, 20 30, 5 40.
    const aside = stack.length % 4 === 0 ? 0 : stack.pop()!;
    this.#requireFours();
    let isHorizontal = beginsHorizontal;
    for (let at = 0; at < stack.length; at += 4) {
      const [first, dx, dy, last] = stack.slice(at, at + 4) as [number, number, number, number];
      const slant = at + 4 === stack.length ? aside : 0;
      if (isHorizontal) this.#curveBy([first, 0, dx, dy, slant, last]);
      else this.#curveBy([0, first, dx, dy, last, slant]);
      isHorizontal = !isHorizontal;
    }
  }

  #requireFours(): void {
    const { length } = this.stack;
    if (length === 0 || length % 4 !== 0) {
      throw new FontError('a charstring curve has too few arguments');
    }
  }

  /** The operators of two bytes. */
  #escape(operator: number): void {
    const arithmetic = arithmetics[operator];
    if (arithmetic) {
      const { count, results } = arithmetic;
      // Popping yields the topmost value first, so the order is turned back: 10 4 with operator 11
      // gives 10 - 4 = 6. The result goes back on the stack, which isn't cleared.
      const values = Array.from({ length: count }, () => this.#pop()).toReversed();
      this.stack.push(...results(values[0]!, values[1]!));
      return;
    }
    const flex = flexes[operator];
    if (!flex) throw new FontError(`charstring operator 12 ${operator} is not supported`);
    if (this.stack.length < flex.count) {
      throw new FontError(`charstring operator 12 ${operator} has too few arguments`);
    }
    for (const curve of flex.curves(this.stack)) this.#curveBy(curve);
    this.stack = [];
  }
}

/** The steps to a curve's points, each from the one before: x and y in turn. */
type Steps = readonly number[];

interface Flex {
  readonly count: number;
  curves(values: readonly number[]): readonly Steps[];
}

/** Two curves that are nearly a line, told in several ways. */
const flexes: Readonly<Record<number, Flex>> = {
  0: { count: 0, curves: () => [] }, // dotsection
  34: {
    count: 7,
    curves: (values) => {
      const [dx1, dx2, dy2, dx3, dx4, dx5, dx6] = values;
      return [
        [dx1!, 0, dx2!, dy2!, dx3!, 0],
        [dx4!, 0, dx5!, -dy2!, dx6!, 0],
      ];
    },
  },
  35: {
    count: 12,
    curves: (values) => [values.slice(0, 6), values.slice(6, 12)],
  },
  36: {
    count: 9,
    // The last vertical step undoes the sum of the others, so the pair ends at the height where it
    // began: steps of 1, 5 and -4 are followed by -2.
    curves: (values) => {
      const [dx1, dy1, dx2, dy2, dx3, dx4, dx5, dy5, dx6] = values;
      return [
        [dx1!, dy1!, dx2!, dy2!, dx3!, 0],
        [dx4!, 0, dx5!, dy5!, dx6!, -(dy1! + dy2! + dy5!)],
      ];
    },
  },
  37: {
    count: 11,
    curves: (values) => {
      // The last value goes along the axis on which the first five points moved farther; on the
      // other axis the pen returns to where it began. Sums of 100 and 3 end with the step `last`,
      // -3.
      const sum = (from: number) =>
        [0, 2, 4, 6, 8].reduce((total, at) => total + values[from + at]!, 0);
      const [dx, dy] = [sum(0), sum(1)];
      const last = values[10]!;
      const end = Math.abs(dx) > Math.abs(dy) ? [last, -dy] : [-dx, last];
      return [values.slice(0, 6), [...values.slice(6, 10), ...end]];
    },
  },
};

interface Arithmetic {
  readonly count: number;
  results(a: number, b: number): readonly number[];
}

const arithmetics: Readonly<Record<number, Arithmetic>> = {
  9: { count: 1, results: (a) => [Math.abs(a)] },
  10: { count: 2, results: (a, b) => [a + b] },
  11: { count: 2, results: (a, b) => [a - b] },
  12: {
    count: 2,
    results: (a, b) => {
      if (b === 0) throw new RangeError('float division by zero');
      return [a / b];
    },
  },
  14: { count: 1, results: (a) => [-a] },
  18: { count: 1, results: () => [] },
  24: { count: 2, results: (a, b) => [a * b] },
  27: { count: 1, results: (a) => [a, a] },
  28: { count: 2, results: (a, b) => [b, a] },
};

/**
 * Calls store signed numbers, and the bias shifts them so that the lowest indexes are reached by
 * negative ones. With 1239 subroutines the last index, 1238, is 1131 + 107, and 1131 is the
 * largest number that fits in two bytes.
 */
const biasOf = ({ length }: readonly unknown[]) =>
  length < 1240 ? 107 : length < 33_900 ? 1131 : 32_768;

/** Keeps the values of the font's own design where values vary, and drops the deltas that follow them. */
export function _keepDefaults(stack: number[], regions: number): void {
  // Below the count lie that many defaults, then `regions` deltas for each of them. With 9 values
  // below a count of 2 and 3 regions, `first` is 9 - 8 = 1, and 3 values stay. An empty stack
  // yields -1 and so fails the same check.
  const count = stack.pop() ?? -1;
  const first = stack.length - count * (regions + 1);
  if (count < 0 || first < 0) throw new FontError('a blend without its operands');
  stack.length = first + count;
}
