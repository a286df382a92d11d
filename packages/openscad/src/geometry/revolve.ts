import type { CrossSection, Manifold } from 'manifold-3d';
import { cosDegrees, sinDegrees } from './degrees.ts';
import { fragmentsOf, type Resolution } from './fragments.ts';
import { moveEachCorner, OUTLINE_NOISE, withoutNoise, type GeometryKernel } from './kernel.ts';

const SMALL = 1e-6; // millimetres by which cutting a shape at the axis may leave a point on the other side

/** Whether the axis, x = 0, runs through the inside. */
export function liesOnBothSides(outline: CrossSection): boolean {
  if (outline.isEmpty()) return false;
  const { min, max } = outline.bounds();
  return min[0] < -SMALL && max[0] > SMALL;
}

export interface Revolution {
  /** Degrees. */
  readonly angle: number;
  readonly start: number;
  readonly resolution: Resolution;
}

/** Turns a flat shape, whose y becomes z, around the axis. */
export function revolve(
  kernel: GeometryKernel,
  outline: CrossSection,
  { angle, start, resolution }: Revolution,
): Manifold {
  const { Manifold } = kernel;
  if (angle === 0 || outline.isEmpty()) return Manifold.union([]);
  const { min, max } = outline.bounds();
  const isLeft = min[0] < -SMALL;
  const right = isLeft ? outline.mirror([1, 0]) : outline;
  const sides = fragmentsOf(Math.max(Math.abs(min[0]), Math.abs(max[0])), resolution);
  const steps = Math.max(1, Math.ceil((sides * Math.abs(angle)) / 360));
  const turned =
    steps > 2
      ? Manifold.revolve(right, steps, Math.abs(angle))
      : revolveInFewSteps(kernel, right, steps, Math.abs(angle));
  if (isLeft) right.delete();
  const exact = moveEachCorner(turned, (corner) => {
    corner[2] = withoutNoise(corner[2], OUTLINE_NOISE);
  });
  const first = start + (angle < 0 ? angle : 0) + (isLeft ? 180 : 0);
  const placed = exact.rotate([0, 0, first]);
  exact.delete();
  return placed;
}

/** The library takes a number below 3 for none. */
function revolveInFewSteps(
  { Manifold }: GeometryKernel,
  outline: CrossSection,
  steps: number,
  angle: number,
): Manifold {
  const straight = Manifold.extrude(outline, 1, steps - 1);
  const turned = straight.warp((vertex) => {
    const [x, y, z] = vertex;
    const around = angle * (1 - z);
    vertex[0] = x * cosDegrees(around);
    vertex[1] = x * sinDegrees(around);
    vertex[2] = y;
  });
  straight.delete();
  return turned;
}
