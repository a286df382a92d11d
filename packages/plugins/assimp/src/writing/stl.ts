/*
 * Writes the triangles of a solid model as binary STL, in a buffer whose size follows from their
 * count. Each surface's shared vertices are first spread out to three per triangle, from which the
 * normals are computed.
 */
import { flatNormalsOf } from './flat-normals.ts';
import type { ModelWriter } from './contract.ts';
import type { CoordinateSystem } from './parts.ts';
import { solidPartsOf } from './solid-parts.ts';

/**
 * 80 bytes that stay zero, then the count of triangles in 4.
 */
const HEADER_LENGTH = 84;
/**
 * Twelve floats make 48 bytes; the last two stay zero.
 */
const TRIANGLE_LENGTH = 50;

/** All shapes in one binary file, which knows nothing but triangles. */
export const writeStl: ModelWriter = ({ document, name, options }) => {
  const parts = solidPartsOf(document, options['coordinateSystem'] as CoordinateSystem);
  const surfaces = parts.flatMap((part) => part.surfaces);
  const count = surfaces.reduce((sum, { triangles }) => sum + triangles.length / 3, 0);
  const bytes = new Uint8Array(HEADER_LENGTH + count * TRIANGLE_LENGTH);
  const words = new DataView(bytes.buffer);
  words.setUint32(80, count, true);
  let at = HEADER_LENGTH;
  for (const { positions, triangles } of surfaces) {
    const corners = new Float32Array(triangles.length * 3);
    for (let value = 0; value < corners.length; value += 1) {
      // Value 4 is the y of the second corner: positions[triangles[1] * 3 + 1].
      corners[value] = positions[triangles[Math.floor(value / 3)]! * 3 + (value % 3)]!;
    }
    const normals = flatNormalsOf(corners);
    for (let from = 0; from < corners.length; from += 9, at += TRIANGLE_LENGTH) {
      // A triangle's three corners have equal normals, so the first one's is enough.
      for (let axis = 0; axis < 3; axis += 1)
        words.setFloat32(at + axis * 4, normals[from + axis]!, true);
      for (let value = 0; value < 9; value += 1) {
        words.setFloat32(at + 12 + value * 4, corners[from + value]!, true);
      }
    }
  }
  return [{ name: `${name}.stl`, bytes }];
};
