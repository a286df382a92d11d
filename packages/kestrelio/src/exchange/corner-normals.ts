import type { Mesh } from '../meshes/mesh.ts';

/** The distinct normals of a mesh as one flat list, and the number of each corner's. */
export function _cornerNormals(
  mesh: Mesh,
): readonly [normals: Float32Array, ofCorner: Uint32Array] {
  return _uniqueRows(_unitCornerNormals(mesh), 3);
}

/** Unit normals for each corner, rounded so that those of one flat face are equal. */
export function _unitCornerNormals(mesh: Mesh): Float32Array {
  const normals = mesh.normals ? Float32Array.from(mesh.normals) : flatNormals(mesh);
  const { fround } = Math;
  for (let at = 0; at < normals.length; at += 3) {
    const [x, y, z] = [normals[at]!, normals[at + 1]!, normals[at + 2]!];
    const length = fround(Math.sqrt(fround(fround(fround(x * x) + fround(y * y)) + fround(z * z))));
    for (const [axis, value] of [x, y, z].entries()) {
      normals[at + axis] = Math.round(fround(value / (length || 1)) * 1e7) / 1e7 + 0;
    }
  }
  return normals;
}

function flatNormals({ triangleNormals }: Mesh): Float32Array {
  const corners = new Float32Array(3 * triangleNormals.length);
  for (let at = 0; at < triangleNormals.length; at += 3) {
    const normal = triangleNormals.subarray(at, at + 3);
    for (const corner of [0, 3, 6]) corners.set(normal, 3 * at + corner);
  }
  return corners;
}

/**
 * The distinct rows of a table in the order of their numbers, one after the other, and for each row which of them it is.
 * Meshes have millions of rows, so they are found by a table of places: texts as keys take several times as long.
 */
export function _uniqueRows<Values extends Float32Array | Uint32Array>(
  values: Values,
  width: number,
): readonly [rows: Values, indices: Uint32Array] {
  const count = values.length / width;
  const compare = (a: number, b: number): number => {
    for (let column = 0; column < width; column += 1) {
      const difference = values[a * width + column]! - values[b * width + column]!;
      if (difference !== 0) return difference;
    }
    return 0;
  };
  const { firsts, numbers } = numberRows(values, width, compare);
  const order = Uint32Array.from(firsts.keys()).toSorted((a, b) => compare(firsts[a]!, firsts[b]!));
  const rows = values.slice(0, width * order.length) as Values;
  const places = new Uint32Array(order.length);
  for (const [place, number] of order.entries()) {
    places[number] = place;
    const row = firsts[number]! * width;
    for (let column = 0; column < width; column += 1) {
      rows[place * width + column] = values[row + column]! + 0; // −0 is the same as 0
    }
  }
  for (let row = 0; row < count; row += 1) numbers[row] = places[numbers[row]!]!;
  return [rows, numbers];
}

/** Numbers equal rows alike, in the order in which they first come, and tells where that is. */
function numberRows(
  values: Float32Array | Uint32Array,
  width: number,
  compare: (a: number, b: number) => number,
): { readonly firsts: number[]; readonly numbers: Uint32Array } {
  const count = values.length / width;
  const bits = new Int32Array(values.map((value) => value + 0).buffer);
  const firsts: number[] = [];
  const numbers = new Uint32Array(count);
  const table = new Int32Array(2 ** Math.ceil(Math.log2(2 * count + 2))).fill(-1);
  for (let row = 0; row < count; row += 1) {
    let slot = 0;
    for (let column = 0; column < width; column += 1) {
      slot = Math.imul(slot ^ bits[row * width + column]!, 0x9e3779b1);
      slot ^= slot >>> 15;
    }
    slot &= table.length - 1;
    while (table[slot] !== -1 && compare(firsts[table[slot]!]!, row) !== 0) {
      slot = (slot + 1) & (table.length - 1);
    }
    if (table[slot] === -1) table[slot] = firsts.push(row) - 1;
    numbers[row] = table[slot]!;
  }
  return { firsts, numbers };
}
