/**
 * Checks a stored indexed mesh: a 20-byte prefix, a 4 by 4 float matrix, one or two sets of
 * vertices, then the triangle indices. The counts are bounded and matched to the exact byte length
 * before the loops use them as offsets. A refusal is a thrown TypeError.
 */
const headerBytes = 84;
const magic = 0x31504b50; // "PKP1"
const maxIndices = 2_147_483_647;
const maxVertices = Math.floor(maxIndices / 3);
const identity = [1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1];

/** Refuses a stored mesh that no worker may read: its program trusts what it is given. */
export function validateMeshBytes(bytes: Uint8Array): void {
  if (bytes.length < headerBytes) throw new TypeError('Truncated indexed mesh.');
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.length);
  if (view.getUint32(0, true) !== magic || view.getUint32(4, true) !== 1) {
    throw new TypeError('Indexed mesh codec version mismatch.');
  }
  const vertexCount = view.getUint32(8, true);
  const indexCount = view.getUint32(12, true);
  const placed = view.getUint32(16, true);
  const isBounded = vertexCount <= maxVertices && indexCount <= maxIndices && placed <= 1;
  if (!isBounded || indexCount % 3 !== 0) throw new TypeError('Invalid indexed mesh layout.');
  // A vertex takes 12 bytes, and a placed mesh holds two sets. Three vertices put the first index
  // at 84 + 36 = 120, or at 156 when placed.
  const firstIndex = headerBytes + 12 * vertexCount * (1 + placed);
  if (bytes.length !== firstIndex + 4 * indexCount) {
    throw new TypeError('Indexed mesh length mismatch.');
  }
  // Starting at 20 covers the matrix as well as the vertices.
  for (let at = 20; at < firstIndex; at += 4) {
    if (!Number.isFinite(view.getFloat32(at, true))) {
      throw new TypeError('Nonfinite indexed mesh value.');
    }
  }
  const matrix = identity.map((_, index) => view.getFloat32(20 + 4 * index, true));
  // These four entries stay fixed even in a placed mesh; entry 12, for one, may differ.
  if ([3, 7, 11, 15].some((index) => matrix[index] !== identity[index])) {
    throw new TypeError('Invalid indexed mesh affine matrix.');
  }
  // `Object.is` tells a negative zero.
  if (placed === 0 && matrix.some((value, index) => !Object.is(value, identity[index]))) {
    throw new TypeError('Invalid unplaced indexed mesh matrix.');
  }
  // With no vertices every index is out of range, so such a mesh passes only without indices.
  for (let at = firstIndex; at < bytes.length; at += 4) {
    if (view.getUint32(at, true) >= vertexCount) {
      throw new TypeError('Indexed mesh index out of range.');
    }
  }
}
