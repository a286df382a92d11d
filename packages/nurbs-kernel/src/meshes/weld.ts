import type { BodyData } from '../bodies/data.ts';

export interface Welded {
  readonly points: Float64Array;
  /** For each extracted place the number of its point. */
  readonly numbers: Uint32Array;
  /** For each vertex of the body the number of its point; beyond the last point where the mesh has none there. */
  readonly vertexPoints: Uint32Array;
}

/** One point for all places of a mesh that are the same. */
export function weldPoints(extracted: Float32Array, body: BodyData): Welded {
  const vertices = new Float32Array(extracted.length + 3 * body.vertices.length);
  vertices.set(extracted);
  vertices.set(
    body.vertices.flatMap(({ point }) => point),
    extracted.length,
  );
  const { firsts, numbers } = numberPlaces(bitsOf(vertices));
  const size = extracted.length / 3;
  const count = numbers.subarray(0, size).reduce((most, number) => Math.max(most, number + 1), 0);
  const points = new Float64Array(3 * count);
  for (let point = 0; point < count; point += 1) {
    points.set(vertices.subarray(3 * firsts[point]!, 3 * firsts[point]! + 3), 3 * point);
  }
  return {
    points,
    numbers: numbers.subarray(0, size),
    vertexPoints: numbers.subarray(size),
  };
}

/** Keys of places in single precision. */
export function bitsOf(vertices: Float32Array): Int32Array {
  return new Int32Array(vertices.map((value) => value + 0).buffer); // −0 is the same place as 0
}

// Points read from files repeat for each triangle, and may differ in the last bits.
const STEPS_PER_SIZE = 1e9;

/** For each point the first one that lies in the same place, or differs by rounding alone. */
export function mergedPoints(points: Float64Array): Uint32Array {
  let largest = 1e-300;
  for (const value of points) largest = Math.max(largest, Math.abs(value));
  // A plain loop: `from` takes seconds for a million triangles.
  const steps = new Int32Array(points.length);
  for (let at = 0; at < points.length; at += 1) {
    steps[at] = Math.round((points[at]! / largest) * STEPS_PER_SIZE);
  }
  const { firsts, numbers } = numberPlaces(steps);
  return numbers.map((number) => firsts[number]!);
}

export interface NumberedPlaces {
  /** Equal places have the same number. They are counted in the order in which they first come. */
  readonly numbers: Uint32Array;
  /** For each number where its place comes first. */
  readonly firsts: readonly number[];
}

/** Tells places apart by their keys, three for each. */
export function numberPlaces(keys: Int32Array): NumberedPlaces {
  const count = keys.length / 3;
  const numbers = new Uint32Array(count);
  const firsts: number[] = [];
  const table = new Int32Array(2 ** Math.ceil(Math.log2(2 * count + 2))).fill(-1);
  for (let place = 0; place < count; place += 1) {
    const at = 3 * place;
    let slot =
      Math.imul(keys[at]!, 73_856_093) ^
      Math.imul(keys[at + 1]!, 19_349_663) ^
      Math.imul(keys[at + 2]!, 83_492_791);
    slot = (slot ^ (slot >>> 15)) & (table.length - 1);
    while (table[slot] !== -1 && !areSame(keys, 3 * firsts[table[slot]!]!, at)) {
      slot = (slot + 1) & (table.length - 1);
    }
    if (table[slot] === -1) {
      table[slot] = firsts.length;
      firsts.push(place);
    }
    numbers[place] = table[slot]!;
  }
  return { numbers, firsts };
}

const areSame = (keys: Int32Array, one: number, other: number): boolean =>
  keys[one] === keys[other] &&
  keys[one + 1] === keys[other + 1] &&
  keys[one + 2] === keys[other + 2];
