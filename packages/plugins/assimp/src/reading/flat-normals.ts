/*
 * Gives triangle surfaces without normals one flat normal per triangle. Shared corners are first
 * copied out, so that every three vertices are a triangle, and the normals are then computed from
 * those positions. Texture coordinates and colours are copied out by the same indices to stay in
 * step.
 */
import { TRIANGLES, type GlbScenePrimitive } from '@zorlen/gltf';

type Floats = Float32Array<ArrayBuffer>;

/** The surface with a normal for each triangle, unless it has normals. */
export function withFlatNormals(surface: GlbScenePrimitive): GlbScenePrimitive {
  if (surface.mode !== TRIANGLES || surface.normals) return surface;
  // The indices are taken out of the rest on purpose: they would point into the old, shared
  // vertices.
  const { indices, texCoords, colors, ...others } = surface;
  // Triangles with normals of their own share no corners.
  const separate = (values: Float32Array, size: number) =>
    indices ? valuesAt(values, indices, size) : values;
  const positions = separate(surface.positions, 3);
  return {
    ...others,
    positions,
    normals: flatNormalsOf(positions),
    ...(texCoords && { texCoords: texCoords.map((coordinates) => separate(coordinates, 2)) }),
    ...(colors && { colors: separate(colors, 3) }),
  };
}

/**
 * With indices [2, 0] and size 3, the result holds values 6 to 8, followed by values 0 to 2.
 */
function valuesAt(values: Float32Array, indices: Uint16Array | Uint32Array, size: number): Floats {
  const separate = new Float32Array(indices.length * size);
  for (let index = 0; index < indices.length; index += 1) {
    const from = indices[index]! * size;
    for (let component = 0; component < size; component += 1) {
      separate[index * size + component] = values[from + component]!;
    }
  }
  return separate;
}

/** One for each vertex, of which every three are a triangle. */
export function flatNormalsOf(positions: Float32Array): Floats {
  const normals = new Float32Array(positions.length);
  for (let at = 0; at + 8 < positions.length; at += 9) {
    const x = positions[at]!;
    const y = positions[at + 1]!;
    const z = positions[at + 2]!;
    const ax = positions[at + 3]! - x;
    const ay = positions[at + 4]! - y;
    const az = positions[at + 5]! - z;
    const bx = positions[at + 6]! - x;
    const by = positions[at + 7]! - y;
    const bz = positions[at + 8]! - z;
    // The cross product of two edges from the first corner. Corners (0,0,0), (1,0,0), (0,1,0) give
    // (0,0,1), towards the side from which they run counterclockwise.
    const nx = ay * bz - az * by;
    const ny = az * bx - ax * bz;
    const nz = ax * by - ay * bx;
    const length = Math.sqrt(nx * nx + ny * ny + nz * nz);
    // Written as a negation so that NaN lands here as well; such triangles get (0,0,1).
    const isFlat = !(length > 0); // a triangle without area still needs a direction
    for (let corner = at; corner < at + 9; corner += 3) {
      normals[corner] = isFlat ? 0 : nx / length;
      normals[corner + 1] = isFlat ? 0 : ny / length;
      normals[corner + 2] = isFlat ? 1 : nz / length;
    }
  }
  return normals;
}
