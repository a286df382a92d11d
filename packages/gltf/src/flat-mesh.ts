import { cross, normalize, subtract, type Vector } from './vectors.ts';

/** What 32-bit numbers lose when a plane is turned, as a share of the largest length. */
const ROUNDING = 1e-6;

/** Whether all positions, x, y and z one after the other, lie in one plane, however it leans. */
export function isFlatMesh(parts: readonly ArrayLike<number>[]): boolean {
  const start = farthest(parts, () => 1).point;
  const [x0, y0, z0] = start;
  const end = farthest(parts, (x, y, z) => Math.hypot(x - x0, y - y0, z - z0));
  const tolerance = ROUNDING * (Math.hypot(...start) + end.distance);
  const [ax, ay, az] = normalize(subtract(end.point, start));
  const side = farthest(parts, (x, y, z) => {
    const [dx, dy, dz] = [x - x0, y - y0, z - z0];
    return Math.hypot(dy * az - dz * ay, dz * ax - dx * az, dx * ay - dy * ax);
  });
  if (side.distance <= tolerance) return true;
  const [nx, ny, nz] = normalize(cross([ax, ay, az], subtract(side.point, start)));
  const height = farthest(parts, (x, y, z) =>
    Math.abs((x - x0) * nx + (y - y0) * ny + (z - z0) * nz),
  );
  return height.distance <= tolerance;
}

/** The first of the positions for which the measure is largest. */
function farthest(
  parts: readonly ArrayLike<number>[],
  measure: (x: number, y: number, z: number) => number,
): { readonly point: Vector; readonly distance: number } {
  let point: Vector = [0, 0, 0];
  let distance = 0;
  for (const positions of parts) {
    for (let at = 0; at < positions.length; at += 3) {
      const [x, y, z] = [positions[at]!, positions[at + 1]!, positions[at + 2]!];
      const found = measure(x, y, z);
      if (found <= distance) continue;
      distance = found;
      point = [x, y, z];
    }
  }
  return { point, distance };
}
