/*
 * Moves, turns, stretches, mirrors and colours the union of the children. Most modules here build
 * a matrix and pass it to place, which leaves the children alone if it is the shared identity and
 * refuses it if a number isn't finite. A matrix is written by columns: where the x, y and z axes
 * go, then the shift. Resizing is different, since its factors depend on how large the children
 * are, so it works on their geometry once that is computed.
 */
import { normalizeColor } from '@zorlen/gltf';
import { cosDegrees, sinDegrees } from '../geometry/degrees.ts';
import { outlineOf, type Geometry, type Point3 } from '../geometry/kernel.ts';
import { boundsOf, placeMesh } from '../geometry/open-meshes.ts';
import {
  openFaultsOf,
  placement,
  type Color,
  type Matrix,
  type Shape,
} from '../geometry/shapes.ts';
import { axesAt, numberAt, vectorAt, type Axes } from '../values/read-values.ts';
import { isList, isTrue, type Value } from '../values/values.ts';
import type { BuiltInModule, ModuleRequest } from './module-request.ts';

export const placementModules: Readonly<Record<string, BuiltInModule>> = {
  translate: {
    parameters: ['v'],
    make(request) {
      // A list of two moves within the plane, and a v that can't be read moves nothing.
      const [x = 0, y = 0, z = 0] = vectorAt(request, 'v', [2, 3]) ?? [];
      return place(request, placement([1, 0, 0], [0, 1, 0], [0, 0, 1], [x, y, z]));
    },
  },
  scale: {
    parameters: ['v'],
    make(request) {
      const { v } = request.values;
      const [x, y, z] = typeof v === 'number' ? [v, v, v] : axesAt(request, 'v', [1, 1, 1], 1);
      return place(request, placement([x, 0, 0], [0, y, 0], [0, 0, z]));
    },
  },
  rotate: {
    parameters: ['a', 'v'],
    make: (request) => place(request, rotationOf(request)),
  },
  mirror: {
    parameters: ['v'],
    make(request) {
      const [x, y, z] = axesAt(request, 'v', [1, 0, 0], 0);
      // The squared length lets mirrorAcross take a direction of any length. One of length 0 names
      // no plane, so the children stay as they are.
      const square = x * x + y * y + z * z;
      return place(request, square === 0 ? identity : mirrorAcross(x, y, z, square));
    },
  },
  multmatrix: {
    parameters: ['m'],
    make(request) {
      const { m } = request.values;
      if (!isList(m)) {
        request.warn('"m" must be a matrix of three or four rows.');
        return place(request, identity);
      }
      // The last cell divides the others: with 2 there, a shift of 10 becomes 5. With three rows
      // it is missing and counts as 1. A 0 gives cells that aren't finite, which place then
      // refuses.
      const divisor = cellOf(m, 3, 3);
      // Rows 0 to 2 are read, so the rest of a fourth row has no effect.
      const column = (index: number) =>
        [0, 1, 2].map((row) => cellOf(m, row, index) / divisor) as Point3;
      return place(request, placement(column(0), column(1), column(2), column(3)));
    },
  },
  color: { parameters: ['c', 'alpha'], make: makeColored },
  resize: { parameters: ['newsize', 'auto', 'convexity'], make: makeResized },
};

const identity = placement([1, 0, 0], [0, 1, 0], [0, 0, 1]);

/** What is missing of a matrix, or is no number, is as in one that changes nothing. */
function cellOf(matrix: readonly Value[], row: number, column: number): number {
  const cells = matrix[row];
  const cell = isList(cells) ? cells[column] : undefined;
  // The comparison becomes 1 on the diagonal and 0 elsewhere, so [[2]] is enough to double x and
  // leave y and z alone.
  return typeof cell === 'number' ? cell : Number(row === column);
}

function place({ children, run, warn }: ModuleRequest, matrix: Matrix): Shape | undefined {
  const child = run.shapes.combined('union', children());
  // Compares the object and not its numbers: a matrix that merely equals the identity, such as a
  // move by 0, is still placed.
  if (matrix === identity) return child;
  if (matrix.every(Number.isFinite)) return run.shapes.placed(child, matrix);
  warn('There is nothing to see of it, since it would be infinitely large or far away.');
  return undefined;
}

/**
 * A list turns around the three axes, and v is then not read. Otherwise a is one angle around v,
 * or around z if v is left out.
 */
function rotationOf(request: ModuleRequest): Matrix {
  const { a } = request.values;
  if (isList(a)) {
    if (a.length > 3 || a.some((angle) => typeof angle !== 'number')) {
      request.warn('"a" must be a list of up to 3 numbers.');
    }
    // After the warning the usable angles still count: others become 0, and those after the third
    // are ignored.
    const [x, y, z] = [0, 1, 2].map((axis) => (typeof a[axis] === 'number' ? a[axis] : 0));
    return eulerRotation(x!, y!, z!);
  }
  const angle = numberAt(request, 'a') ?? 0;
  const axis = axesAt(request, 'v', [0, 0, 1], 0);
  // An axis of length 0 would be divided by its length in axisRotation and fill the matrix with
  // NaN.
  return Math.hypot(...axis) > 0 ? axisRotation(angle, axis) : identity;
}

/** The rotation around x first, then y, then z. */
function eulerRotation(x: number, y: number, z: number): Matrix {
  const [sx, cx] = [sinDegrees(x), cosDegrees(x)];
  const [sy, cy] = [sinDegrees(y), cosDegrees(y)];
  const [sz, cz] = [sinDegrees(z), cosDegrees(z)];
  // Each line is a column, the place where one axis ends up. For z = 90 alone the first is [0, 1,
  // 0]: x turns onto y.
  return placement(
    [cy * cz, cy * sz, -sy],
    [cz * sx * sy - cx * sz, cx * cz + sx * sy * sz, cy * sx],
    [cx * cz * sy + sx * sz, cx * sy * sz - cz * sx, cx * cy],
  );
}

function axisRotation(angle: number, axis: Axes): Matrix {
  const length = Math.hypot(...axis);
  // The terms below make a pure rotation only for an axis of length 1. The caller has ruled out a
  // length of 0.
  const [x, y, z] = axis.map((part) => part / length) as Point3;
  const [s, c] = [sinDegrees(angle), cosDegrees(angle)];
  const t = 1 - c;
  // Around [0, 0, 1] by 90 degrees, s is 1, c is 0 and t is 1, so the first column is [0, 1, 0],
  // the same turn as in eulerRotation.
  return placement(
    [t * x * x + c, t * x * y + s * z, t * x * z - s * y],
    [t * x * y - s * z, t * y * y + c, t * y * z + s * x],
    [t * x * z + s * y, t * y * z - s * x, t * z * z + c],
  );
}

function mirrorAcross(x: number, y: number, z: number, square: number): Matrix {
  // Takes twice the part along the direction away from each axis; dividing by the squared length
  // makes up for a direction that isn't of length 1. For [1, 1, 0] the square is 2 and part(x, y)
  // is -1, so the first column is [0, -1, 0]: x goes to -y.
  const part = (one: number, other: number) => (-2 * one * other) / square;
  return placement(
    [1 + part(x, x), part(x, y), part(x, z)],
    [part(x, y), 1 + part(y, y), part(y, z)],
    [part(x, z), part(y, z), 1 + part(z, z)],
  );
}

function makeColored(request: ModuleRequest): Shape {
  const { children, run } = request;
  const child = run.shapes.combined('union', children());
  const color = colorOf(request);
  // Without a usable colour the children are kept as they are, not dropped.
  return color ? run.shapes.colored(child, color, request.at) : child;
}

function colorOf(request: ModuleRequest): Color | undefined {
  const { c } = request.values;
  const given = numberAt(request, 'alpha');
  if (typeof c === 'string') {
    try {
      const { color, alpha } = normalizeColor(c);
      // Reads two hexadecimal digits after the leading sign for each channel: "#ff8000" gives 1,
      // 128 / 255 or about 0.5, and 0.
      const [red, green, blue] = [1, 3, 5].map(
        (at) => Number.parseInt(color.slice(at, at + 2), 16) / 255,
      ) as Point3;
      // The alpha argument goes before one contained in the colour, here and for lists below.
      return [red, green, blue, toChannel(given ?? alpha)];
    } catch {
      request.warn(`The colour "${c}" is unknown.`);
      return undefined;
    }
  }
  const channels = vectorAt(request, 'c', [3, 4]);
  if (channels === undefined) return undefined;
  const [red, green, blue, alpha = 1] = channels as readonly [number, number, number, number?];
  return [toChannel(red), toChannel(green), toChannel(blue), toChannel(given ?? alpha)];
}

function toChannel(value: number): number {
  return Math.min(1, Math.max(0, value));
}

/**
 * Stretches the children to a size. One of 0, or none, leaves a direction as it is, or stretches it along with the
 * others.
 */
function makeResized(request: ModuleRequest): Shape | undefined {
  const { children, run, values } = request;
  const child = run.shapes.combined('union', children());
  const { newsize, auto } = values;
  if (newsize !== undefined && !isList(newsize)) {
    request.warn('"newsize" must be a list of 2 or 3 numbers.');
  }
  // Entries that are missing, no numbers or infinite become 0, which means that no size is wanted
  // in that direction.
  const size = [0, 1, 2].map((axis) => {
    const wanted = isList(newsize) ? newsize[axis] : undefined;
    return typeof wanted === 'number' && Number.isFinite(wanted) ? wanted : 0;
  });
  // A single true lets all three directions follow, while a list decides for each one.
  const follows = [0, 1, 2].map((axis) => (isList(auto) ? isTrue(auto[axis]) : auto === true));
  // Without a dimension there is nothing to measure or stretch.
  if (child.dimension === undefined) return child;
  return run.shapes.made(
    {
      name: 'resize',
      parameters: `${size.join()};${follows.join()}`,
      dimension: child.dimension,
      openFaults: openFaultsOf(child),
    },
    (_kernel, [geometry]) => {
      const [x, y, z] = stretchFactors(geometry!, size, follows);
      if (geometry!.dimension === 2) {
        return { dimension: 2, outline: outlineOf(geometry).scale([x, y]) };
      }
      const { solid, open } = geometry!;
      // Open faces get the same factors as the solid beside them, so that the two still match.
      const mesh = open && placeMesh(open.mesh, placement([x, 0, 0], [0, y, 0], [0, 0, z]));
      return {
        dimension: 3,
        solid: solid.scale([x, y, z]),
        ...(mesh && { open: { ...open, mesh } }),
      };
    },
    [child],
  );
}

/**
 * With size [20, 0, 0] and a child of 10 by 5 by 5, the factors are first [2, 0, 0]. The longest
 * size is in x, so directions that follow take 2, giving [2, 2, 2], and without following the
 * result is [2, 1, 1].
 */
function stretchFactors(
  geometry: Geometry,
  size: readonly number[],
  follows: readonly boolean[],
): Point3 {
  const { min, max } = geometry.dimension === 2 ? geometry.outline.bounds() : boundsOf(geometry);
  const factors = [0, 1, 2].map((axis) => {
    const wanted = size[axis] ?? 0;
    // Flat bounds have no z, so its length is 0 here.
    const length = (max[axis as 0] ?? 0) - (min[axis as 0] ?? 0);
    // A 0 marks a direction as undecided until the end, also where the children have no extent and
    // dividing would give infinity.
    return wanted > 0 && length > 0 ? wanted / length : 0;
  });
  // Directions that follow take the factor of the longest size.
  const leading = factors[size.indexOf(Math.max(...size))] || 1;
  return factors.map((factor, axis) => factor || (follows[axis] ? leading : 1)) as Point3;
}
