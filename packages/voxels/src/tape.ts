import { type Body, type Operation, TOUCH } from './body.ts';
import { sineOfTurns } from './sine.ts';

/** The samples of a cubic grid; x runs fastest. */
export type Samples = Float64Array;

export type Axes = readonly [xs: Float64Array, ys: Float64Array, zs: Float64Array];

interface Instruction {
  readonly operation: Operation;
  readonly constants: readonly number[];
}

/** A body as instructions for a stack: operands come before their operation. */
export type Tape = readonly Instruction[];

export function tapeOf(body: Body): Tape {
  const backwards: Instruction[] = [];
  // Without recursion, since a chain of unions may be very long.
  const open = [body];
  for (let next = open.pop(); next; next = open.pop()) {
    backwards.push({ operation: next.operation, constants: next.constants });
    open.push(...next.operands);
  }
  return backwards.toReversed();
}

/**
 * Runs tapes on a stack of whole grids: each loop then does one operation on hundreds of samples. Only operations that
 * IEEE 754 rounds exactly occur here (no `Math.sin`, `hypot` or `pow`), so that a model has the same bytes on every engine
 * and processor.
 */
export class Evaluator {
  readonly #stack: readonly Samples[];
  readonly #side: number;

  /** `side` is the number of samples along each axis of the grids, `slots` that of the body. */
  constructor(side: number, slots: number) {
    this.#stack = Array.from({ length: slots }, () => new Float64Array(side ** 3));
    this.#side = side;
  }

  get bytes(): number {
    return this.#stack.reduce((sum, { byteLength }) => sum + byteLength, 0);
  }

  /** The next evaluation overwrites the samples. */
  evaluate(tape: Tape, axes: Axes): Samples {
    let depth = 0;
    for (const instruction of tape) depth = this.#run(instruction, depth, axes);
    return this.#stack[0]!;
  }

  /** Evaluates the one sample of a grid of side 1, and leaves out of the tape what can't matter within `reach` of it. */
  focus(tape: Tape, point: Axes, reach: number): { value: number; tape: Tape } {
    const values: number[] = [];
    let depth = 0;
    for (const instruction of tape) {
      depth = this.#run(instruction, depth, point);
      values.push(this.#stack[depth - 1]![0]!);
    }
    return { value: values.at(-1)!, tape: decisivePart(tape, values, reach) };
  }

  /** Gives the number of fields on the stack afterwards. */
  #run({ operation, constants }: Instruction, depth: number, [xs, ys, zs]: Axes): number {
    if (operation in shapes) {
      const shape = shapes[operation as keyof typeof shapes];
      shape(this.#stack[depth]!, constants, xs, ys, zs, this.#side);
      return depth + 1;
    }
    if (operation in changes) {
      changes[operation as keyof typeof changes](this.#stack[depth - 1]!, constants);
      return depth;
    }
    const into = this.#stack[depth - 2]!;
    pairs[operation as keyof typeof pairs](into, this.#stack[depth - 1]!, constants);
    return depth - 1;
  }
}

/**
 * No field changes by more than the distance. So of fields joined by one operation, those that differ from the result by
 * more than twice the reach never decide it there, and the others give the very same numbers without them.
 */
function decisivePart(tape: Tape, values: readonly number[], reach: number): Tape {
  const begins: number[] = []; // where the operands of each instruction begin
  tape.forEach(({ operation }, at) => {
    if (operation in shapes) begins.push(at);
    else begins.push(operation in changes ? begins[at - 1]! : begins[begins[at - 1]! - 1]!);
  });

  const backwards: Instruction[] = [];
  // `joined` is the operation that its result goes into, and `result` what the whole chain of that operation gives.
  const open: { at: number; joined?: Operation; result?: number }[] = [{ at: tape.length - 1 }];
  for (let next = open.pop(); next; next = open.pop()) {
    const { at } = next;
    const instruction = tape[at]!;
    const { operation, constants } = instruction;
    if (!(operation in pairs)) {
      backwards.push(instruction);
      if (operation in changes) open.push({ at: at - 1 });
      continue;
    }
    const isBlend = operation === 'blend';
    const result = next.joined === operation && !isBlend ? next.result! : values[at]!;
    // A blend lies up to a quarter of its radius below both fields, and ends where they differ by the radius.
    const range = 2 * reach + (isBlend ? 1.25 * constants[0]! : 0);
    const operands = [begins[at - 1]! - 1, at - 1];
    const decisive = operands.filter((operand) => Math.abs(values[operand]! - result) <= range);
    if (decisive.length === 2) backwards.push(instruction);
    for (const operand of decisive) open.push({ at: operand, joined: operation, result });
  }
  return backwards.length < tape.length ? backwards.toReversed() : tape;
}

type Shape = (
  out: Samples,
  constants: readonly number[],
  xs: Float64Array,
  ys: Float64Array,
  zs: Float64Array,
  side: number,
) => void;

const shapes = { box, sphere, capsule, gyroid } satisfies Partial<Record<Operation, Shape>>;

function box(...[out, constants, xs, ys, zs, side]: Parameters<Shape>): void {
  const [cx, cy, cz, hx, hy, hz] = constants as [number, number, number, number, number, number];
  let at = 0;
  for (let k = 0; k < side; k++) {
    const z = Math.abs(zs[k]! - cz) - hz;
    for (let j = 0; j < side; j++) {
      const y = Math.abs(ys[j]! - cy) - hy;
      for (let i = 0; i < side; i++) {
        const x = Math.abs(xs[i]! - cx) - hx;
        const largest = x > y ? (x > z ? x : z) : y > z ? y : z;
        out[at++] = largest <= 0 ? largest : lengthOf(x > 0 ? x : 0, y > 0 ? y : 0, z > 0 ? z : 0);
      }
    }
  }
}

function sphere(...[out, constants, xs, ys, zs, side]: Parameters<Shape>): void {
  const [cx, cy, cz, radius] = constants as [number, number, number, number];
  let at = 0;
  for (let k = 0; k < side; k++) {
    for (let j = 0; j < side; j++) {
      for (let i = 0; i < side; i++) {
        out[at++] = lengthOf(xs[i]! - cx, ys[j]! - cy, zs[k]! - cz) - radius;
      }
    }
  }
}

function capsule(...[out, constants, xs, ys, zs, side]: Parameters<Shape>): void {
  const [ax, ay, az, dx, dy, dz, radius] = constants as [
    ...[number, number, number],
    ...[number, number, number],
    number,
  ];
  const square = dx * dx + dy * dy + dz * dz || 1; // both ends may be one point
  let at = 0;
  for (let k = 0; k < side; k++) {
    const z = zs[k]! - az;
    for (let j = 0; j < side; j++) {
      const y = ys[j]! - ay;
      for (let i = 0; i < side; i++) {
        const x = xs[i]! - ax;
        const along = (x * dx + y * dy + z * dz) / square;
        const part = along < 0 ? 0 : along > 1 ? 1 : along;
        out[at++] = lengthOf(x - part * dx, y - part * dy, z - part * dz) - radius;
      }
    }
  }
}

function gyroid(...[out, constants, xs, ys, zs, side]: Parameters<Shape>): void {
  const [period, halfWall] = constants as [number, number];
  // sin x cos y + sin y cos z + sin z cos x never rises faster than √3 for each radian.
  const scale = period / (6.283185307179586 * Math.sqrt(3));
  const sines = (axis: Float64Array) => axis.map((value) => sineOfTurns(value / period));
  const cosines = (axis: Float64Array) => axis.map((value) => sineOfTurns(value / period + 0.25));
  const [sinX, sinY, sinZ] = [sines(xs), sines(ys), sines(zs)];
  const [cosX, cosY, cosZ] = [cosines(xs), cosines(ys), cosines(zs)];
  let at = 0;
  for (let k = 0; k < side; k++) {
    for (let j = 0; j < side; j++) {
      const fixed = sinY[j]! * cosZ[k]!;
      for (let i = 0; i < side; i++) {
        const value = sinX[i]! * cosY[j]! + fixed + sinZ[k]! * cosX[i]!;
        out[at++] = Math.abs(value) * scale - halfWall;
      }
    }
  }
}

function lengthOf(x: number, y: number, z: number): number {
  return Math.sqrt(x * x + y * y + z * z);
}

const changes = {
  inverse(samples: Samples) {
    for (let at = 0; at < samples.length; at++) samples[at] = 1.5 * TOUCH - samples[at]!;
  },
  offset(samples: Samples, constants: readonly number[]) {
    const distance = constants[0]!;
    for (let at = 0; at < samples.length; at++) samples[at]! -= distance;
  },
};

const pairs = {
  nearest(into: Samples, other: Samples) {
    for (let at = 0; at < into.length; at++) if (other[at]! < into[at]!) into[at] = other[at]!;
  },
  farthest(into: Samples, other: Samples) {
    for (let at = 0; at < into.length; at++) if (other[at]! > into[at]!) into[at] = other[at]!;
  },
  /** The smaller of both, lowered by a parabola where they are nearly equal. */
  blend(into: Samples, other: Samples, constants: readonly number[]) {
    const radius = constants[0]!;
    for (let at = 0; at < into.length; at++) {
      const [a, b] = [into[at]!, other[at]!];
      const overlap = radius - Math.abs(a - b);
      const least = a < b ? a : b;
      into[at] = overlap > 0 ? least - (overlap * overlap) / (4 * radius) : least;
    }
  },
};
