/*
 * Turns the bytes of an STL file into a mesh of one part without indices, nine numbers for each
 * triangle. The binary form is tried first and accepted by its length alone; only then are the
 * bytes read as text.
 */
import type { Mesh } from './glb-meshes.ts';

const HEADER_BYTES = 84; // with the number of triangles at its end
const TRIANGLE_BYTES = 50;
const NORMAL_BYTES = 12;

/** The triangles of a binary or a text file, or nothing when it is neither. */
export function stlMesh(bytes: Uint8Array): Mesh | undefined {
  const positions = binaryPositions(bytes) ?? textPositions(bytes);
  return positions && [{ positions }];
}

function binaryPositions(bytes: Uint8Array): Float32Array | undefined {
  if (bytes.length < HEADER_BYTES) return undefined;
  // The bytes may be a view into a larger buffer, so their offset has to go along.
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  const triangles = view.getUint32(HEADER_BYTES - 4, true);
  // Two triangles need exactly 84 + 2 * 50 = 184 bytes; a file that is cut off fails here.
  if (bytes.length !== HEADER_BYTES + TRIANGLE_BYTES * triangles) return undefined;
  const positions = new Float32Array(triangles * 9);
  for (let triangle = 0; triangle < triangles; triangle += 1) {
    const start = HEADER_BYTES + triangle * TRIANGLE_BYTES + NORMAL_BYTES;
    for (let number = 0; number < 9; number += 1) {
      positions[triangle * 9 + number] = view.getFloat32(start + number * 4, true);
    }
  }
  return positions;
}

function textPositions(bytes: Uint8Array): number[] | undefined {
  const text = new TextDecoder().decode(bytes);
  if (!/^\s*solid\b/.test(text)) return undefined;
  const positions: number[] = [];
  for (const [, x, y, z] of text.matchAll(/\bvertex\s+(\S+)\s+(\S+)\s+(\S+)/g)) {
    positions.push(Number(x), Number(y), Number(z));
  }
  // Text without a vertex passes as a mesh without triangles.
  return positions.length % 9 === 0 ? positions : undefined;
}
