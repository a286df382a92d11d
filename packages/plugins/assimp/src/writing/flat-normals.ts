/** The normal of each vertex, of which every three are a triangle. */
export function flatNormalsOf(positions: Float32Array): Float32Array {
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
    const nx = ay * bz - az * by;
    const ny = az * bx - ax * bz;
    const nz = ax * by - ay * bx;
    const length = Math.sqrt(nx * nx + ny * ny + nz * nz);
    const isFlat = !(length > 0); // a triangle without area still needs a direction
    for (let corner = at; corner < at + 9; corner += 3) {
      normals[corner] = isFlat ? 0 : nx / length;
      normals[corner + 1] = isFlat ? 0 : ny / length;
      normals[corner + 2] = isFlat ? 1 : nz / length;
    }
  }
  return normals;
}
