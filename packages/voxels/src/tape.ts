import type { Body, Operation } from './body.ts';
import { changes, joins, type Places, type Samples, shapes } from './fields.ts';
import type { TriangleTree } from './mesh-input/triangle-tree.ts';
import { type Placement, within } from './moves.ts';

export interface Instruction {
  readonly operation: Operation;
  readonly constants: readonly number[];
  readonly tree?: TriangleTree;
  /** The placement of a shape that was moved. */
  readonly placement?: Placement;
  /** How many fields it joins. */
  readonly count?: number;
}

/** A body as instructions for a stack: operands come before their operation. It is plain data, which threads are sent. */
export type Tape = readonly Instruction[];

export function tapeOf(body: Body): Tape {
  const backwards: Instruction[] = [];
  // The tree is walked without recursion, since a chain of unions may be very long.
  const open: { body: Body; placement?: Placement }[] = [{ body }];
  for (let next = open.pop(); next; next = open.pop()) {
    const { placement } = next;
    const { operation, constants, operands, tree } = next.body;
    if (operation === 'move') {
      open.push({ body: operands[0]!, placement: within(placement, next.body) });
      continue;
    }
    if (operation in shapes) {
      backwards.push({
        operation,
        constants,
        ...(tree && { tree }),
        ...(placement && { placement }),
      });
    } else {
      // All that these know of are lengths.
      const lengths = placement ? constants.map((length) => length * placement.scale) : constants;
      backwards.push({ operation, constants: lengths, count: operands.length });
    }
    for (const operand of operands) open.push({ body: operand, ...(placement && { placement }) });
  }
  return backwards.toReversed();
}

export type Axes = readonly [xs: Float64Array, ys: Float64Array, zs: Float64Array];

/** Runs tapes on a stack of whole grids: each loop then does one operation on hundreds of samples. */
export class Evaluator {
  readonly #stack: Samples[] = [];
  readonly #length: number;
  readonly #grid: Pick<Places, 'ofX' | 'ofY' | 'ofZ'>;

  /** The grids have so many samples along each axis; a single number is for so many points anywhere. */
  constructor(size: readonly [number, number, number] | number) {
    if (typeof size === 'number') {
      this.#length = size;
      const own = new Uint16Array(size).map((_, at) => at);
      this.#grid = { ofX: own, ofY: own, ofZ: own };
      return;
    }
    const [width, depth, height] = size;
    this.#length = width * depth * height;
    const samples = new Uint16Array(this.#length);
    this.#grid = {
      ofX: samples.map((_, at) => at % width),
      ofY: samples.map((_, at) => Math.floor(at / width) % depth),
      ofZ: samples.map((_, at) => Math.floor(at / (width * depth))),
    };
  }

  get bytes(): number {
    return this.#stack.reduce((sum, { byteLength }) => sum + byteLength, 0);
  }

  /** The next evaluation overwrites the samples. */
  evaluate(tape: Tape, axes: Axes): Samples {
    const findPlaces = this.#placesAlong(axes);
    let depth = 0;
    for (const instruction of tape) depth = this.#run(instruction, depth, findPlaces);
    return this.#stack[0]!;
  }

  /** Evaluates the one sample of a grid of one, and leaves out of the tape what can't matter within `reach` of it. */
  focus(tape: Tape, point: Axes, reach: number): { value: number; tape: Tape } {
    const findPlaces = this.#placesAlong(point);
    const values: number[] = [];
    let depth = 0;
    for (const instruction of tape) {
      depth = this.#run(instruction, depth, findPlaces);
      values.push(this.#stack[depth - 1]![0]!);
    }
    return { value: values.at(-1)!, tape: decisivePart(tape, values, reach) };
  }

  /** Gives the number of fields on the stack afterwards. */
  #run(
    { operation, constants, tree, placement, count = 1 }: Instruction,
    depth: number,
    findPlaces: (placement: Placement | undefined) => Places,
  ): number {
    if (operation in shapes) {
      const out = (this.#stack[depth] ??= new Float64Array(this.#length));
      shapes[operation as keyof typeof shapes](out, constants, findPlaces(placement), tree);
      if (placement && placement.scale !== 1) {
        for (let at = 0; at < out.length; at++) out[at]! *= placement.scale;
      }
      return depth + 1;
    }
    if (operation in changes) {
      changes[operation as keyof typeof changes](this.#stack[depth - 1]!, constants);
      return depth;
    }
    const fields = this.#stack.slice(depth - count, depth) as [Samples, ...Samples[]];
    joins[operation as keyof typeof joins](fields, constants);
    return depth - count + 1;
  }

  /** Finds the samples in the space of a moved shape. Many shapes that were moved as one have the same placement. */
  #placesAlong([xs, ys, zs]: Axes): (placement: Placement | undefined) => Places {
    const unmoved = { xs, ys, zs, ...this.#grid };
    let last: { placement: Placement; places: Places } | undefined;
    return (placement) => {
      if (!placement) return unmoved;
      if (last?.placement !== placement)
        last = { placement, places: moveInward(unmoved, placement) };
      return last.places;
    };
  }
}

function moveInward(places: Places, { inward }: Placement): Places {
  const { xs, ys, zs, ofX, ofY, ofZ } = places;
  const [a, b, c, x0, d, e, f, y0, g, h, i, z0] = inward as [
    ...[number, number, number, number],
    ...[number, number, number, number],
    ...[number, number, number, number],
  ];
  if (b === 0 && c === 0 && d === 0 && f === 0 && g === 0 && h === 0) {
    return {
      ...places,
      xs: xs.map((x) => a * x + x0),
      ys: ys.map((y) => e * y + y0),
      zs: zs.map((z) => i * z + z0),
    };
  }
  const own = new Uint16Array(ofX.length);
  const [ownXs, ownYs, ownZs] = [0, 1, 2].map(() => new Float64Array(ofX.length)) as [
    Float64Array,
    Float64Array,
    Float64Array,
  ];
  // All samples of turned shapes come through here: `Float64Array.from` takes ten times as long.
  for (let at = 0; at < own.length; at++) {
    const x = xs[ofX[at]!]!;
    const y = ys[ofY[at]!]!;
    const z = zs[ofZ[at]!]!;
    own[at] = at;
    ownXs[at] = a * x + b * y + c * z + x0;
    ownYs[at] = d * x + e * y + f * z + y0;
    ownZs[at] = g * x + h * y + i * z + z0;
  }
  return { xs: ownXs, ys: ownYs, zs: ownZs, ofX: own, ofY: own, ofZ: own };
}

/**
 * No field changes by more than the distance. So of fields joined by one operation, those that differ from the result by
 * more than twice the reach never decide it there, and the others give the very same numbers without them.
 */
function decisivePart(tape: Tape, values: readonly number[], reach: number): Tape {
  const begins: number[] = []; // where the operands of each instruction begin
  /** The last instruction of each operand. */
  const operandsOf = (at: number) => {
    const operands = [at - 1];
    while (operands.length < tape[at]!.count!) operands.push(begins[operands.at(-1)!]! - 1);
    return operands;
  };
  tape.forEach(({ operation }, at) => {
    begins.push(operation in shapes ? at : begins[operandsOf(at).at(-1)!]!);
  });

  const backwards: Instruction[] = [];
  // `joined` is the operation that its result goes into, and `result` what the whole chain of that operation gives.
  const open: { at: number; joined?: Operation; result?: number }[] = [{ at: tape.length - 1 }];
  for (let next = open.pop(); next; next = open.pop()) {
    const { at } = next;
    const instruction = tape[at]!;
    const { operation, constants } = instruction;
    if (!(operation in joins)) {
      backwards.push(instruction);
      if (operation in changes) open.push({ at: at - 1 });
      continue;
    }
    const isBlend = operation === 'blend';
    const result = next.joined === operation && !isBlend ? next.result! : values[at]!;
    // A blend lies up to a quarter of its radius below the least field, and ends where the next differs by the radius.
    const range = 2 * reach + (isBlend ? 1.25 * constants[0]! : 0);
    const operands = operandsOf(at);
    const decisive = operands.filter((operand) => Math.abs(values[operand]! - result) <= range);
    const count = decisive.length;
    if (count > 1)
      backwards.push(count < operands.length ? { ...instruction, count } : instruction);
    for (const operand of decisive.toReversed())
      open.push({ at: operand, joined: operation, result });
  }
  return backwards.length < tape.length ? backwards.toReversed() : tape;
}
