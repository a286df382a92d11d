import type { BuiltInModule } from '../evaluation/built-in-modules.ts';

import { cosDegrees, sinDegrees } from '../evaluation/degrees.ts';
import type { ModuleRequest } from '../evaluation/modules.ts';
import { ModelFault } from '../evaluation/run.ts';
import { flagAt, numberAt, vectorAt } from '../evaluation/read-values.ts';
import { extrudeTwisted } from '../geometry/extrude.ts';
import {
  createOutline,
  outlineOf,
  solidOf,
  type Geometry,
  type GeometryKernel,
  type Point2,
} from '../geometry/kernel.ts';
import type { Dimension, Shape } from '../geometry/shapes.ts';
import { fragmentsOf, resolutionOf, type Resolution } from './fragments.ts';

/** What changes the dimension of its children, or their outline. */
export const extrusionModules: Readonly<Record<string, BuiltInModule>> = {
  linear_extrude: {
    parameters: ['height', 'v', 'center', 'convexity', 'twist', 'slices', 'segments', 'scale', 'h'],
    make: makeLinearExtrusion,
  },
  rotate_extrude: {
    parameters: ['angle', 'start', 'convexity'],
    make: makeRotation,
  },
  projection: {
    parameters: ['cut', 'convexity'],
    make(request) {
      const child = childOf(request, 3);
      if (child === undefined) return undefined;
      const isCut = flagAt(request, 'cut');
      return request.run.shapes.made(
        { name: 'projection', parameters: String(isCut), dimension: 2 },
        (_kernel, [geometry]) => {
          const solid = solidOf(geometry);
          return { dimension: 2, outline: isCut ? solid.slice(0) : solid.project() };
        },
        [child],
      );
    },
  },
  offset: { parameters: ['r', 'delta', 'chamfer'], make: makeOffset },
  fill: {
    parameters: [],
    make(request) {
      const child = childOf(request, 2);
      return (
        child &&
        request.run.shapes.made(
          { name: 'fill', parameters: '', dimension: 2 },
          (kernel, [geometry]) => fillHoles(kernel, geometry),
          [child],
        )
      );
    },
  },
};

function childOf({ children, run, warn }: ModuleRequest, dimension: Dimension): Shape | undefined {
  const child = run.shapes.combined('union', children());
  if (child.dimension === dimension) return child;
  if (child.dimension !== undefined) {
    warn(`It works on ${dimension === 2 ? 'flat shapes, not solids' : 'solids, not flat shapes'}.`);
  }
  return undefined;
}

function makeLinearExtrusion(request: ModuleRequest): Shape | undefined {
  const child = childOf(request, 2);
  if (child === undefined) return undefined;
  const direction = vectorAt(request, 'v', [3, 3]) as readonly [number, number, number] | undefined;
  const length = numberAt(request, 'height') ?? numberAt(request, 'h');
  const along = directionOf(direction, length);
  const { scale } = request.values;
  const [scaleX = 1, scaleY = 1] =
    typeof scale === 'number' ? [scale, scale] : (vectorAt(request, 'scale', [2, 3]) ?? []);
  const extrusion = {
    height: along[2],
    lean: [along[0], along[1]] as Point2,
    isCentered: flagAt(request, 'center'),
    twist: numberAt(request, 'twist') ?? 0,
    slices: numberAt(request, 'slices'),
    segments: numberAt(request, 'segments'),
    scale: [Math.max(0, scaleX), Math.max(0, scaleY)] as Point2,
  };
  const resolution = resolutionOf(request);
  return request.run.shapes.made(
    {
      name: 'linear_extrude',
      parameters: JSON.stringify([extrusion, extrusion.twist === 0 ? [] : resolution]),
      dimension: 3,
    },
    (kernel, [geometry]) => ({
      dimension: 3,
      solid: extrude(kernel, outlineOf(geometry), { ...extrusion, resolution }),
    }),
    [child],
  );
}

function directionOf(
  direction: readonly [number, number, number] | undefined,
  length: number | undefined,
): readonly [number, number, number] {
  if (direction === undefined) return [0, 0, length ?? 100];
  if (length === undefined) return direction;
  const factor = length / Math.hypot(...direction);
  return Number.isFinite(factor)
    ? [direction[0] * factor, direction[1] * factor, direction[2] * factor]
    : [0, 0, 0];
}

interface Extrusion {
  readonly height: number;
  /** How far the top stands beside the bottom. */
  readonly lean: Point2;
  readonly isCentered: boolean;
  readonly twist: number;
  readonly slices: number | undefined;
  readonly segments: number | undefined;
  readonly scale: Point2;
  readonly resolution: Resolution;
}

function extrude(
  kernel: GeometryKernel,
  outline: ReturnType<typeof outlineOf>,
  { lean, isCentered, height, ...shape }: Extrusion,
) {
  const { Manifold } = kernel;
  if (!(height > 0) || outline.isEmpty()) return Manifold.union([]);
  const solid =
    shape.twist === 0
      ? Manifold.extrude(outline, height, 0, 0, shape.scale, isCentered)
      : extrudeTwisted(kernel, outline, { ...shape, height, isCentered });
  const [x, y] = lean;
  if (x === 0 && y === 0) return solid;
  const leaning = solid.transform([
    1,
    0,
    0,
    0,
    0,
    1,
    0,
    0,
    x / height,
    y / height,
    1,
    0,
    0,
    0,
    0,
    1,
  ]);
  solid.delete();
  return leaning;
}

function makeRotation(request: ModuleRequest): Shape | undefined {
  const child = childOf(request, 2);
  if (child === undefined) return undefined;
  const given = numberAt(request, 'angle');
  const angle = Math.max(-360, Math.min(360, given ?? 360));
  const start = numberAt(request, 'start') ?? (given === undefined ? 180 : 0);
  const resolution = resolutionOf(request);
  const { at, run } = request;
  return run.shapes.made(
    {
      name: 'rotate_extrude',
      parameters: JSON.stringify([angle, start, resolution]),
      dimension: 3,
    },
    (kernel, [geometry]) => {
      const outline = outlineOf(geometry);
      const { min, max } = outline.isEmpty() ? { min: [0], max: [0] } : outline.bounds();
      if (min[0]! < -SMALL && max[0]! > SMALL) {
        throw new ModelFault('The shape must lie on one side of the axis, which is x = 0.', at);
      }
      return { dimension: 3, solid: revolve(kernel, outline, { angle, start, resolution }) };
    },
    [child],
  );
}

const SMALL = 1e-9;

function revolve(
  kernel: GeometryKernel,
  outline: ReturnType<typeof outlineOf>,
  { angle, start, resolution }: { angle: number; start: number; resolution: Resolution },
) {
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
  const first = start + (angle < 0 ? angle : 0) + (isLeft ? 180 : 0);
  const placed = turned.rotate([0, 0, first]);
  turned.delete();
  return placed;
}

/** The library takes a number below 3 for none. */
function revolveInFewSteps(
  { Manifold }: GeometryKernel,
  outline: ReturnType<typeof outlineOf>,
  steps: number,
  angle: number,
) {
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

function makeOffset(request: ModuleRequest): Shape | undefined {
  const child = childOf(request, 2);
  if (child === undefined) return undefined;
  const radius = numberAt(request, 'r');
  const distance = radius ?? numberAt(request, 'delta') ?? 1;
  const join = radius !== undefined ? 'Round' : flagAt(request, 'chamfer') ? 'Square' : 'Miter';
  const sides = fragmentsOf(distance, resolutionOf(request));
  return request.run.shapes.made(
    { name: 'offset', parameters: `${distance},${join},${sides}`, dimension: 2 },
    (_kernel, [geometry]) => ({
      dimension: 2,
      outline: outlineOf(geometry).offset(distance, join, SHARPEST_CORNER, sides),
    }),
    [child],
  );
}

const SHARPEST_CORNER = 1e6; // corners stay corners, however far out they move

function fillHoles(kernel: GeometryKernel, geometry: Geometry | undefined): Geometry {
  const outer = outlineOf(geometry).toPolygons().filter(isCounterClockwise);
  return { dimension: 2, outline: createOutline(kernel, outer, 'NonZero') };
}

function isCounterClockwise(path: readonly Point2[]): boolean {
  let area = 0;
  for (const [index, [x, y]] of path.entries()) {
    const [u, v] = path[(index + 1) % path.length]!;
    area += x * v - u * y;
  }
  return area > 0;
}
