/**
 * For each corner the number of one of the known corners that has the same place. Without negative zeros. A table of our
 * own, since a Map takes four times as long.
 */
export function findCorners(corners: Float32Array, known: Float32Array): Int32Array {
  const mask = 2 ** Math.ceil(Math.log2(known.length + 1)) - 1; // three places or more for each corner
  const table = new Int32Array(mask + 1).fill(-1);
  const knownBits = new Uint32Array(known.buffer);
  const placeOf = (bits: Uint32Array, at: number): number => {
    const [x, y, z] = [bits[at]!, bits[at + 1]!, bits[at + 2]!];
    const mixed = Math.imul(x, 0x9e3779b1) ^ Math.imul(y, 0x85ebca6b) ^ Math.imul(z, 0xc2b2ae35);
    for (let place = mixed ^ (mixed >>> 15); ; place += 1) {
      place &= mask;
      const there = table[place]! * 3;
      if (
        there < 0 ||
        (knownBits[there] === x && knownBits[there + 1] === y && knownBits[there + 2] === z)
      ) {
        return place;
      }
    }
  };
  for (let corner = 0; corner * 3 < known.length; corner += 1) {
    table[placeOf(knownBits, corner * 3)] = corner;
  }
  const bits = new Uint32Array(corners.buffer);
  const found = new Int32Array(corners.length / 3);
  for (let corner = 0; corner < found.length; corner += 1) {
    found[corner] = table[placeOf(bits, corner * 3)]!;
  }
  return found;
}
