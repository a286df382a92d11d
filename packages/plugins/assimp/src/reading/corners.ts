/** A corner of a triangle as OBJ files have it: a position, a texture coordinate and a normal, each by its place. */
export const CORNER_SIZE = 3;

/** Gives each distinct corner once, and for each corner in order which of them it is. */
export function joinCorners(corners: Uint32Array): {
  readonly distinct: Uint32Array;
  readonly indices: Uint32Array<ArrayBuffer>;
} {
  const count = corners.length / CORNER_SIZE;
  const slots = new Int32Array(2 ** Math.ceil(Math.log2(count * 1.5 + 1))).fill(-1);
  const distinct = new Uint32Array(corners.length);
  const indices = new Uint32Array(count);
  let length = 0;
  for (let corner = 0; corner < count; corner += 1) {
    const a = corners[corner * CORNER_SIZE]!;
    const b = corners[corner * CORNER_SIZE + 1]!;
    const c = corners[corner * CORNER_SIZE + 2]!;
    const hash = Math.imul(a, 0x9e3779b1) ^ Math.imul(b, 0x85ebca6b) ^ Math.imul(c, 0xc2b2ae35);
    let slot = (hash ^ (hash >>> 15)) & (slots.length - 1);
    let known = slots[slot]!;
    while (known !== -1) {
      const at = known * CORNER_SIZE;
      if (distinct[at] === a && distinct[at + 1] === b && distinct[at + 2] === c) break;
      slot = (slot + 1) & (slots.length - 1);
      known = slots[slot]!;
    }
    if (known === -1) {
      known = slots[slot] = length;
      const at = length * CORNER_SIZE;
      distinct[at] = a;
      distinct[at + 1] = b;
      distinct[at + 2] = c;
      length += 1;
    }
    indices[corner] = known;
  }
  return { distinct: distinct.subarray(0, length * CORNER_SIZE), indices };
}
