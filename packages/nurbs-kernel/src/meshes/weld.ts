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
  const { places, numbers } = weld(vertices.map((value) => value + 0)); // −0 is the same place as 0
  const size = extracted.length / 3;
  const count = numbers.subarray(0, size).reduce((most, number) => Math.max(most, number + 1), 0);
  return {
    points: Float64Array.from(places.slice(0, 3 * count)),
    numbers: numbers.subarray(0, size),
    vertexPoints: numbers.subarray(size),
  };
}

function weld(vertices: Float32Array): { places: readonly number[]; numbers: Uint32Array } {
  const bits = new Uint32Array(vertices.buffer, vertices.byteOffset, vertices.length);
  const count = vertices.length / 3;
  const numbers = new Uint32Array(count);
  const places: number[] = [];
  const table = new Int32Array(2 ** Math.ceil(Math.log2(2 * count + 2))).fill(-1);
  for (let vertex = 0; vertex < count; vertex += 1) {
    const at = 3 * vertex;
    let slot =
      Math.imul(bits[at]!, 73_856_093) ^
      Math.imul(bits[at + 1]!, 19_349_663) ^
      Math.imul(bits[at + 2]!, 83_492_791);
    slot = (slot ^ (slot >>> 15)) & (table.length - 1);
    while (table[slot] !== -1 && !isSamePlace(vertices, places, table[slot]!, at)) {
      slot = (slot + 1) & (table.length - 1);
    }
    if (table[slot] === -1) {
      table[slot] = places.length / 3;
      places.push(vertices[at]!, vertices[at + 1]!, vertices[at + 2]!);
    }
    numbers[vertex] = table[slot]!;
  }
  return { places, numbers };
}

function isSamePlace(
  vertices: Float32Array,
  places: readonly number[],
  place: number,
  at: number,
): boolean {
  return (
    places[3 * place] === vertices[at] &&
    places[3 * place + 1] === vertices[at + 1] &&
    places[3 * place + 2] === vertices[at + 2]
  );
}
