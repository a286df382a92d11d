import { TOUCH } from './body.ts';
import { SIDE, STRIDES } from './cells.ts';
import type { Samples } from './fields.ts';
import { BLOCK } from './surface-blocks.ts';
import { type Axes, Evaluator, type Tape } from './tape.ts';
import { lengthOf } from './vectors.ts';

/** Most blocks at an edge of a body have about so many cuts to look at. */
const BATCH = 48;

/** Every other one halves the part of an edge in which it may be cut; those between mostly find the place at once. */
const ROUNDS = 3;

/** The distance between the points that tell how the field rises, in cells. */
const STEP = 1e-4;

const MOST_EDGES = 3 * SIDE ** 3;
const NONE = -1;

type Triple = readonly [Float64Array, Float64Array, Float64Array];

export interface BlockField {
  readonly samples: Samples;
  readonly tape: Tape;
  readonly axes: Axes;
  readonly voxelSize: number;
}

/**
 * The exact places where the surface cuts the edges of a block's cells, and its directions there. Samples alone don't tell
 * them near an edge of the body, where the field has a kink between two samples.
 */
export class EdgeCuts {
  /** The places of the cuts, in cells from the block's first sample. */
  readonly places = createTriple(MOST_EDGES);
  /** The field's directions at the cuts, of length 1, or 0 where the field has no direction: there bodies touch. */
  readonly normals = createTriple(MOST_EDGES);
  #count = 0;
  /** The edge of each cut: 3 × its first sample + its axis. */
  readonly #edges = new Uint16Array(MOST_EDGES);
  readonly #cutOf = new Int16Array(MOST_EDGES).fill(NONE);

  readonly #evaluator = new Evaluator(BATCH);
  readonly #points = createTriple(BATCH);
  /** The ends, inside and outside the body, of the part of an edge that holds the cut, and the field there. */
  readonly #inner = new Float64Array(BATCH);
  readonly #outer = new Float64Array(BATCH);
  readonly #innerValues = new Float64Array(BATCH);
  readonly #outerValues = new Float64Array(BATCH);

  get bytes(): number {
    return this.#evaluator.bytes + MOST_EDGES * (6 * 8 + 4) + 7 * 8 * BATCH;
  }

  clear(): void {
    for (let cut = 0; cut < this.#count; cut++) this.#cutOf[this.#edges[cut]!] = NONE;
    this.#count = 0;
  }

  /** Neighbouring cells share their cuts. */
  add(sample: number, axis: number): void {
    const edge = 3 * sample + axis;
    if (this.#cutOf[edge] !== NONE) return;
    this.#cutOf[edge] = this.#count;
    this.#edges[this.#count++] = edge;
  }

  /** The place of an added cut in the lists. */
  find(sample: number, axis: number): number {
    return this.#cutOf[3 * sample + axis]!;
  }

  examine(field: BlockField): void {
    for (let from = 0; from < this.#count; from += BATCH) {
      const to = Math.min(from + BATCH, this.#count);
      this.#begin(field.samples, from, to);
      for (let round = 0; round < ROUNDS; round++) {
        this.#guess(from, to, round % 2 === 1);
        this.#narrow(this.#evaluate(field, from, to), from, to);
      }
      this.#guess(from, to, false);
      this.#findNormals(field, from, to);
    }
  }

  #begin(samples: Samples, from: number, to: number): void {
    for (let cut = from; cut < to; cut++) {
      const axis = this.#edges[cut]! % 3;
      const sample = (this.#edges[cut]! - axis) / 3;
      this.places[0][cut] = sample % SIDE;
      this.places[1][cut] = Math.floor(sample / SIDE) % SIDE;
      this.places[2][cut] = Math.floor(sample / SIDE ** 2);
      const start = this.places[axis]![cut]!;
      const [first, last] = [samples[sample]!, samples[sample + STRIDES[axis]!]!];
      const at = cut - from;
      this.#inner[at] = first < 0 ? start : start + 1;
      this.#outer[at] = first < 0 ? start + 1 : start;
      this.#innerValues[at] = first < 0 ? first : last;
      this.#outerValues[at] = first < 0 ? last : first;
    }
  }

  #guess(from: number, to: number, isHalf: boolean): void {
    for (let cut = from; cut < to; cut++) {
      const at = cut - from;
      const value = this.#innerValues[at]!;
      const part = isHalf ? 0.5 : value / (value - this.#outerValues[at]!);
      const inner = this.#inner[at]!;
      this.places[this.#edges[cut]! % 3]![cut] = inner + part * (this.#outer[at]! - inner);
    }
  }

  #narrow(values: Samples, from: number, to: number): void {
    for (let cut = from; cut < to; cut++) {
      const at = cut - from;
      const value = values[at]! - TOUCH;
      const place = this.places[this.#edges[cut]! % 3]![cut]!;
      (value < 0 ? this.#inner : this.#outer)[at] = place;
      (value < 0 ? this.#innerValues : this.#outerValues)[at] = value;
    }
  }

  /** Gives the field at the places, or a step away from them along an axis. */
  #evaluate(
    { tape, axes, voxelSize }: BlockField,
    from: number,
    to: number,
    along = NONE,
  ): Samples {
    for (let axis = 0; axis < 3; axis++) {
      const first = axes[axis]![0]!;
      for (let cut = from; cut < to; cut++) {
        const place = this.places[axis]![cut]!;
        const step = axis === along ? stepFrom(place) : 0;
        this.#points[axis]![cut - from] = first + (place + step) * voxelSize;
      }
      const points = this.#points[axis]!;
      points.fill(points[0]!, to - from); // nobody asks for these, but far from a mesh they take long
    }
    return this.#evaluator.evaluate(tape, this.#points);
  }

  #findNormals(field: BlockField, from: number, to: number): void {
    const values = this.#evaluate(field, from, to).slice();
    for (let axis = 0; axis < 3; axis++) {
      const moved = this.#evaluate(field, from, to, axis);
      for (let cut = from; cut < to; cut++) {
        const step = stepFrom(this.places[axis]![cut]!) * field.voxelSize;
        this.normals[axis]![cut] = (moved[cut - from]! - values[cut - from]!) / step;
      }
    }
    const [xs, ys, zs] = this.normals;
    for (let cut = from; cut < to; cut++) {
      const length = lengthOf(xs[cut]!, ys[cut]!, zs[cut]!);
      const scale = length > 0.1 ? 1 / length : 0;
      for (const axis of this.normals) axis[cut]! *= scale;
    }
  }
}

/** A step towards the middle of the block: its tape may lack what matters beyond it. */
function stepFrom(place: number): number {
  return place < BLOCK / 2 ? STEP : -STEP;
}

function createTriple(length: number): Triple {
  return [new Float64Array(length), new Float64Array(length), new Float64Array(length)];
}
