/*
 * Writes a triangle mesh as a binary STL: a header, the number of triangles, then one record of
 * fixed size for each, all little-endian.
 */
import type { TriangleMesh } from './triangle-model.ts';

const HEADER_BYTES = 80;
/**
 * Twelve 32-bit floats take 48 bytes; the last two, the attribute count, stay zero.
 */
const FACET_BYTES = 50;

export function writeBinaryStl({ positions, indices }: TriangleMesh): Uint8Array<ArrayBuffer> {
  const count = Math.floor(indices.length / 3);
  const stl = new Uint8Array(HEADER_BYTES + 4 + FACET_BYTES * count);
  // The text mustn't begin with "solid", by which many readers recognise the text form of STL.
  new TextEncoder().encodeInto('@zorlen/slicer binary stl', stl);
  const view = new DataView(stl.buffer);
  view.setUint32(HEADER_BYTES, count, true);
  for (let facet = 0; facet < count; facet += 1) {
    const corners = [0, 1, 2].map((corner) => indices[facet * 3 + corner]! * 3);
    const [p, q, r] = corners.map((at) => positions.subarray(at, at + 3));
    const numbers = [...normalOf(p!, q!, r!), ...p!, ...q!, ...r!];
    const offset = HEADER_BYTES + 4 + FACET_BYTES * facet;
    for (const [index, value] of numbers.entries()) {
      view.setFloat32(offset + index * 4, value, true);
    }
  }
  return stl;
}

/** The unit normal, or zero for a triangle without an area. */
function normalOf(p: Float32Array, q: Float32Array, r: Float32Array): number[] {
  const [ux, uy, uz] = [q[0]! - p[0]!, q[1]! - p[1]!, q[2]! - p[2]!];
  const [vx, vy, vz] = [r[0]! - p[0]!, r[1]! - p[1]!, r[2]! - p[2]!];
  const normal = [uy * vz - uz * vy, uz * vx - ux * vz, ux * vy - uy * vx];
  // Dividing by 1 instead of 0 keeps NaN out of the file.
  const length = Math.hypot(...normal) || 1;
  return normal.map((value) => value / length);
}
