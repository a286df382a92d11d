import type { Primitive } from '@gltf-transform/core';
import { RenderError } from '../render-error.ts';

// glTF's modes of primitives beside lists, which `@zorlen/gltf` names.
const [LINES, LINE_LOOP, LINE_STRIP, TRIANGLES, TRIANGLE_STRIP, TRIANGLE_FAN] = [1, 2, 3, 4, 5, 6];

/** The primitive's triangles as three vertices each; none where it consists of points or lines. */
export function trianglesOf(primitive: Primitive, vertexCount: number): Uint32Array {
  const mode = primitive.getMode();
  if (mode === TRIANGLES) return verticesOf(primitive, vertexCount, 3);
  if (mode !== TRIANGLE_STRIP && mode !== TRIANGLE_FAN) return new Uint32Array();
  const vertices = verticesOf(primitive, vertexCount, 1);
  const triangles = new Uint32Array(Math.max(0, vertices.length - 2) * 3);
  for (let index = 0; index + 2 < vertices.length; index += 1) {
    const isTurned = mode === TRIANGLE_STRIP && index % 2 === 1;
    const [first, second, third] =
      mode === TRIANGLE_FAN
        ? [0, index + 1, index + 2]
        : [index, index + (isTurned ? 2 : 1), index + (isTurned ? 1 : 2)];
    triangles.set([vertices[first]!, vertices[second]!, vertices[third]!], index * 3);
  }
  return triangles;
}

/** The primitive's lines as two vertices for each segment; none where it consists of points or triangles. */
export function segmentsOf(primitive: Primitive, vertexCount: number): Uint32Array {
  const mode = primitive.getMode();
  if (mode === LINES) return verticesOf(primitive, vertexCount, 2);
  if (mode !== LINE_STRIP && mode !== LINE_LOOP) return new Uint32Array();
  const vertices = verticesOf(primitive, vertexCount, 1);
  const count = mode === LINE_LOOP ? vertices.length : Math.max(0, vertices.length - 1);
  const segments = new Uint32Array(count * 2);
  for (let index = 0; index < count; index += 1) {
    segments[index * 2] = vertices[index]!;
    segments[index * 2 + 1] = vertices[(index + 1) % vertices.length]!;
  }
  return segments;
}

/** Leaves out what is left over at the end. */
function verticesOf(primitive: Primitive, vertexCount: number, groupSize: number): Uint32Array {
  const indices = primitive.getIndices()?.getArray();
  const length = indices?.length ?? vertexCount;
  const vertices = new Uint32Array(length - (length % groupSize));
  if (indices) vertices.set(indices.subarray(0, vertices.length));
  else for (let index = 0; index < vertices.length; index += 1) vertices[index] = index;

  let greatest = -1;
  for (let index = 0; index < vertices.length; index += 1) {
    if (vertices[index]! > greatest) greatest = vertices[index]!;
  }
  if (greatest < vertexCount) return vertices;
  throw new RenderError('parse', `The GLB has no vertex ${greatest}, which a primitive names`);
}
