/*
 * Makes solids from flat shapes, flat shapes from solids, and flat shapes from other flat ones.
 * Each module first asks childOf for the union of its children in the dimension it works on and
 * gives undefined if there is none. It then reads its arguments and hands the shape table a name,
 * a parameter string and a function. That function does the geometry later, once there is a kernel
 * and the geometry of the child. Values that change the result therefore belong in the parameter
 * string as well as in the function.
 */
import type { CrossSection } from 'manifold-3d';
import { extrude, hasFlatSides } from '../geometry/extrude.ts';
import { fragmentsOf, resolutionOf } from '../geometry/fragments.ts';
import {
  createOutline,
  outlineOf,
  solidOf,
  type Geometry,
  type GeometryKernel,
  type Point2,
  type TriangleMesh,
} from '../geometry/kernel.ts';
import { liesOnBothSides, revolve } from '../geometry/revolve.ts';
import { createRoof } from '../geometry/roof.ts';
import type { Dimension, Shape } from '../geometry/shapes.ts';
import { ModelFault } from '../language/model-fault.ts';
import { flagAt, lengthAt, numberAt, textAt, vectorAt, type Axes } from '../values/read-values.ts';
import type { BuiltInModule, ModuleRequest } from './module-request.ts';

/** What changes the dimension of its children, or their outline. */
export const extrusionModules: Readonly<Record<string, BuiltInModule>> = {
  linear_extrude: {
    parameters: ['height', 'v', 'scale', 'center', 'twist', 'slices', 'segments', 'convexity', 'h'],
    make: makeLinearExtrusion,
  },
  rotate_extrude: {
    parameters: ['angle', 'start', 'convexity'],
    make: makeRotation,
  },
  roof: { parameters: ['method', 'convexity'], make: makeRoof },
  projection: {
    parameters: ['cut', 'convexity'],
    make(request) {
      const child = childOf(request, 3);
      if (child === undefined) return undefined;
      const isCut = flagAt(request, 'cut');
      return request.run.shapes.made(
        { name: 'projection', parameters: String(isCut), dimension: 2 },
        (kernel, [geometry]) => {
          // An open mesh may come with an empty solid, whose projection would be empty too, so its
          // shadow is made from the faces themselves. A cut uses the solid even then.
          if (!isCut && geometry?.dimension === 3 && geometry.open) {
            return { dimension: 2, outline: shadowOf(kernel, geometry.open.mesh) };
          }
          const solid = solidOf(geometry);
          // A cut keeps the section at z = 0, while a projection flattens the whole height onto
          // the plane.
          return { dimension: 2, outline: isCut ? solid.slice(0) : solid.project() };
        },
        [child],
      );
    },
  },
  offset: { parameters: ['r', 'delta', 'chamfer'], unnamed: 1, make: makeOffset },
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

/** Faces have a shadow even where they enclose no solid. */
function shadowOf(kernel: GeometryKernel, { positions, triangles }: TriangleMesh): CrossSection {
  // The list of triangles holds indices of corners, three to a face, and the positions hold three
  // coordinates to a corner. Index 4 thus reads positions 12 and 13, and the z at 14 is dropped.
  const corners = Array.from(triangles, (corner): Point2 => [
    positions[corner * 3]!,
    positions[corner * 3 + 1]!,
  ]);
  const shadows = Array.from({ length: corners.length / 3 }, (_, face) => {
    const [a, b, c] = corners.slice(face * 3, face * 3 + 3) as [Point2, Point2, Point2];
    // This is twice the signed area of the flattened face, negative if it runs clockwise: (0,0),
    // (0,1), (1,0) gives 0 - 1 = -1, so b and c are swapped. If directions stayed mixed, an upper
    // face and the lower face beneath it would cancel each other out under the NonZero rule.
    const turn = (b[0] - a[0]) * (c[1] - a[1]) - (b[1] - a[1]) * (c[0] - a[0]);
    return turn < 0 ? [a, c, b] : [a, b, c];
  });
  return createOutline(kernel, shadows, 'NonZero');
}

/**
 * Gives the joined children if they have the wanted dimension. A union of the other dimension is
 * refused with a warning, one without any dimension silently, and callers make nothing in both
 * cases.
 */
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
  const isUpright = request.values['v'] === undefined;
  // An unreadable v falls back to a step of 1 along z. That differs from leaving v out, where the
  // height decides alone.
  const direction = isUpright ? undefined : ((vectorAt(request, 'v', [3, 3]) ?? [0, 0, 1]) as Axes);
  const length = lengthAt(request, 'height') ?? lengthAt(request, 'h');
  const along = directionOf(direction, length);
  const isOneScale = typeof request.values['scale'] === 'number';
  const scale = isOneScale ? numberAt(request, 'scale') : undefined;
  // For a single number the list stays empty, so both axes take their default, which is that
  // number. For a pair such as [2, 1] the number is undefined, and whatever the pair lacks becomes
  // 1.
  const [scaleX = scale ?? 1, scaleY = scale ?? 1] = isOneScale
    ? []
    : (vectorAt(request, 'scale', [2, 2]) ?? []);
  // The direction is split here: its z part is the height, and x and y say how far the top leans
  // sideways. Negative scales are raised to 0.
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
  // With flat sides the resolution is left out of the parameters, so calls that differ in nothing
  // else get the same ones.
  return request.run.shapes.made(
    {
      name: 'linear_extrude',
      parameters: JSON.stringify([extrusion, hasFlatSides(extrusion) ? [] : resolution]),
      dimension: 3,
    },
    (kernel, [geometry]) => ({
      dimension: 3,
      solid: extrude(kernel, outlineOf(geometry), { ...extrusion, resolution }),
    }),
    [child],
  );
}

/**
 * Without a direction the way goes straight up, by 100 if no length is given. A direction alone
 * brings its own length. With both, the direction is stretched to the length: [3, 0, 4] with 10
 * has the factor 10 / 5 = 2 and gives [6, 0, 8], so the height is 8 and not 10.
 */
function directionOf(direction: Axes | undefined, length: number | undefined): Axes {
  if (direction === undefined) return [0, 0, length ?? 100];
  if (length === undefined) return direction;
  const factor = length / Math.hypot(...direction);
  // A direction of [0, 0, 0] divides by zero and has no way to go, so the extrusion gets no height
  // instead of coordinates that are no numbers.
  return Number.isFinite(factor)
    ? [direction[0] * factor, direction[1] * factor, direction[2] * factor]
    : [0, 0, 0];
}

function makeRotation(request: ModuleRequest): Shape | undefined {
  const child = childOf(request, 2);
  if (child === undefined) return undefined;
  const given = numberAt(request, 'angle');
  // More than a full turn counts as one, in either direction: 400 becomes 360 and -400 becomes
  // -360.
  const angle = Math.max(-360, Math.min(360, given ?? 360));
  // The default start depends on whether an angle was given, not on its size: leaving it out
  // starts at 180 degrees, while an explicit 360 starts at 0.
  const start = numberAt(request, 'start') ?? (given === undefined ? 180 : 0);
  const resolution = resolutionOf(request);
  const { at, entryCall, run } = request;
  return run.shapes.made(
    {
      name: 'rotate_extrude',
      parameters: JSON.stringify([angle, start, resolution]),
      dimension: 3,
    },
    (kernel, [geometry]) => {
      const outline = outlineOf(geometry);
      // Where the outline lies is known only once the child is computed, so this is checked here
      // and thrown as a fault with the position of the call.
      if (liesOnBothSides(outline)) {
        throw new ModelFault('The shape must lie on one side of the axis, which is x = 0.', at, {
          entryCall,
        });
      }
      return { dimension: 3, solid: revolve(kernel, outline, { angle, start, resolution }) };
    },
    [child],
  );
}

function makeRoof(request: ModuleRequest): Shape | undefined {
  const child = childOf(request, 2);
  if (child === undefined) return undefined;
  // Another method is warned about but made in the same way, which is why the method is not part
  // of the parameters below.
  const method = textAt(request, 'method') ?? 'voronoi';
  if (method !== 'voronoi') {
    request.warn(`The method "${method}" isn't there. Corners that point inwards are rounded.`);
  }
  const resolution = resolutionOf(request);
  return request.run.shapes.made(
    { name: 'roof', parameters: JSON.stringify(resolution), dimension: 3 },
    (kernel, [geometry]) => ({
      dimension: 3,
      solid: createRoof(kernel, outlineOf(geometry), (radius) => fragmentsOf(radius, resolution)),
    }),
    [child],
  );
}

function makeOffset(request: ModuleRequest): Shape | undefined {
  const child = childOf(request, 2);
  if (child === undefined) return undefined;
  const radius = numberAt(request, 'r');
  // The radius wins: if r is there, delta is not even read. With neither, the distance is 1.
  const delta = radius === undefined ? numberAt(request, 'delta') : undefined;
  const distance = radius ?? delta ?? 1;
  // Chamfer matters only together with delta. With r, or with no distance at all, corners are
  // round.
  const join = delta === undefined ? 'Round' : flagAt(request, 'chamfer') ? 'Square' : 'Miter';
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

/**
 * Given to offset as its miter limit, a multiple of the distance beyond which the library would
 * cut a pointed corner off.
 */
const SHARPEST_CORNER = 1e6; // corners stay corners, however far out they move

/**
 * Outer paths run counter-clockwise and holes clockwise in what toPolygons gives, so keeping the
 * former fills the holes. An island within a hole is an outer path too, and the NonZero rule
 * merges it into the area around it.
 */
function fillHoles(kernel: GeometryKernel, geometry: Geometry | undefined): Geometry {
  const outer = outlineOf(geometry).toPolygons().filter(isCounterClockwise);
  return { dimension: 2, outline: createOutline(kernel, outer, 'NonZero') };
}

function isCounterClockwise(path: readonly Point2[]): boolean {
  let area = 0;
  for (const [index, [x, y]] of path.entries()) {
    // The remainder leads from the last point back to the first, so the path is closed without
    // repeating a point.
    const [u, v] = path[(index + 1) % path.length]!;
    area += x * v - u * y;
  }
  // The sum is twice the signed area: (0,0), (1,0), (1,1), (0,1) gives 0 + 1 + 1 + 0 = 2, and the
  // same square the other way round gives -2. A path without area is not counted as an outer one.
  return area > 0;
}
