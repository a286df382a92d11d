import type { Body, Operation } from './body.ts';
import { sineOfTurns } from './sine.ts';

/** The samples of a cubic grid; x runs fastest. The next evaluation of the same tape overwrites them. */
export type Samples = Float64Array;

interface Instruction {
  readonly operation: Operation;
  readonly constants: readonly number[];
}

/**
 * A body as a list of instructions for a stack of whole grids: each loop then does one operation on hundreds of samples.
 * Only operations that IEEE 754 rounds exactly occur here (no `Math.sin`, `hypot` or `pow`), so that a model has the same
 * bytes on every engine and processor.
 */
export class Tape {
  readonly #instructions: readonly Instruction[];
  readonly #stack: readonly Samples[];
  readonly #side: number;

  /** `side` is the number of samples along each axis of the grids. */
  constructor(body: Body, side: number) {
    this.#instructions = instructionsOf(body);
    this.#stack = Array.from({ length: body.slots }, () => new Float64Array(side ** 3));
    this.#side = side;
  }

  get bytes(): number {
    return this.#stack.reduce((sum, { byteLength }) => sum + byteLength, 0);
  }

  evaluate(xs: Float64Array, ys: Float64Array, zs: Float64Array): Samples {
    let depth = 0;
    for (const { operation, constants } of this.#instructions) {
      if (operation in shapes) {
        const shape = shapes[operation as keyof typeof shapes];
        shape(this.#stack[depth]!, constants, xs, ys, zs, this.#side);
        depth++;
      } else if (operation in changes) {
        changes[operation as keyof typeof changes](this.#stack[depth - 1]!, constants);
      } else {
        depth--;
        const into = this.#stack[depth - 1]!;
        pairs[operation as keyof typeof pairs](into, this.#stack[depth]!, constants);
      }
    }
    return this.#stack[0]!;
  }
}

/** Operands before their operation. Without recursion, since a chain of unions may be very long. */
function instructionsOf(body: Body): Instruction[] {
  const backwards: Instruction[] = [];
  const open = [body];
  for (let next = open.pop(); next; next = open.pop()) {
    backwards.push({ operation: next.operation, constants: next.constants });
    open.push(...next.operands);
  }
  return backwards.toReversed();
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
    for (let at = 0; at < samples.length; at++) samples[at] = -samples[at]!;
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
