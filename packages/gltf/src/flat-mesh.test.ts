/*
 * Tests `isFlatMesh` on leaning plates, whose coordinates are rounded to 32 bits.
 */
import { expect, test } from 'vitest';
import { isFlatMesh } from './flat-mesh.ts';

/** A plate of 120 × 60 with its lower corner at x = 1000, leaning as far as the angle says. */
function plateOf(thickness: number, angle: number): Float32Array {
  const corners = [0, thickness].flatMap((z) => [
    [0, 0, z],
    [120, 0, z],
    [120, 60, z],
    [0, 60, z],
  ]);
  return Float32Array.from(
    corners.flatMap(([x = 0, y = 0, z = 0]) => [
      1000 + x,
      y * Math.cos(angle) - z * Math.sin(angle),
      y * Math.sin(angle) + z * Math.cos(angle),
    ]),
  );
}

test('a mesh is flat when it has no thickness, however it leans', () => {
  for (const angle of [0, 0.7, Math.PI / 2]) {
    // With lengths of 1000 and about 134 the tolerance is near 0.0011, far below the thickness of
    // 0.05.
    expect(isFlatMesh([plateOf(0, angle)])).toBe(true);
    expect(isFlatMesh([plateOf(0.05, angle)])).toBe(false);
  }
  const [lying, standing] = [plateOf(0, 0), plateOf(0, 1)];
  // Each plate is flat alone, but one plane must hold all parts together.
  expect(isFlatMesh([lying, standing])).toBe(false);
  expect(isFlatMesh([lying.subarray(0, 6)])).toBe(true); // a line
});
