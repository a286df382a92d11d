/*
 * Works out which way a surface faces at one sample of the picture. `createNormalAt` binds the
 * model and its seen points once; the function it returns weighs the normals of a triangle's
 * corners by the sample's place among them, and writes into an array that the caller can reuse.
 */
import type { Surfaces } from './scene.ts';
import type { SeenPoints } from './sight.ts';

/** Writes the direction that a surface faces at a sample, on the side that is seen. Its length is 1. */
export type NormalAt = (normal: Float64Array, triangle: number, x: number, y: number) => void;

export function createNormalAt(
  { positions, normals, triangles }: Surfaces,
  { x: seenX, y: seenY, nearness }: SeenPoints,
  isPerspective: boolean,
): NormalAt {
  return (normal, triangle, x, y) => {
    const a = triangles[triangle * 3]!;
    const b = triangles[triangle * 3 + 1]!;
    const c = triangles[triangle * 3 + 2]!;
    const bx = seenX[b]! - seenX[a]!;
    const by = seenY[b]! - seenY[a]!;
    const cx = seenX[c]! - seenX[a]!;
    const cy = seenY[c]! - seenY[a]!;
    const area = bx * cy - cx * by;

    // The part that each corner has in the sample
    const dx = x - seenX[a]!;
    const dy = y - seenY[a]!;
    let ofB = (dx * cy - cx * dy) / area;
    let ofC = (bx * dy - dx * by) / area;
    let ofA = 1 - ofB - ofC;
    // Weights taken from the picture are wrong on a surface that recedes, and nearness corrects
    // them. Their sum needn't be 1, as the length is divided out below.
    if (isPerspective) {
      ofA *= nearness[a]!;
      ofB *= nearness[b]!;
      ofC *= nearness[c]!;
    }
    let nx = ofA * normals[a * 3]! + ofB * normals[b * 3]! + ofC * normals[c * 3]!;
    let ny = ofA * normals[a * 3 + 1]! + ofB * normals[b * 3 + 1]! + ofC * normals[c * 3 + 1]!;
    let nz = ofA * normals[a * 3 + 2]! + ofB * normals[b * 3 + 2]! + ofC * normals[c * 3 + 2]!;
    let length = Math.sqrt(nx * nx + ny * ny + nz * nz);
    // A flat triangle takes the cross product of two sides. If it has no area either, the normal
    // stays 0 rather than NaN.
    if (length === 0) {
      const ux = positions[b * 3]! - positions[a * 3]!;
      const uy = positions[b * 3 + 1]! - positions[a * 3 + 1]!;
      const uz = positions[b * 3 + 2]! - positions[a * 3 + 2]!;
      const vx = positions[c * 3]! - positions[a * 3]!;
      const vy = positions[c * 3 + 1]! - positions[a * 3 + 1]!;
      const vz = positions[c * 3 + 2]! - positions[a * 3 + 2]!;
      nx = uy * vz - uz * vy;
      ny = uz * vx - ux * vz;
      nz = ux * vy - uy * vx;
      length = Math.sqrt(nx * nx + ny * ny + nz * nz) || 1;
    }
    // Seen from outside, the corners give a negative area; from behind, the normal is turned
    // round.
    const toUnit = (area < 0 ? 1 : -1) / length; // y runs downwards
    normal[0] = nx * toUnit;
    normal[1] = ny * toUnit;
    normal[2] = nz * toUnit;
  };
}
