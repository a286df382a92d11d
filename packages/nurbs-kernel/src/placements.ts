import type { Curve } from './curves/data.ts';
import type { Frame, Range, Surface } from './surfaces/data.ts';
import { add, cross, dot, norm, scaled, type Vector } from './vectors.ts';

/** An affine map of space: 16 numbers row by row, with what it shifts by in the fourth column. */
export type Matrix = readonly number[];

export const identity: Matrix = [1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1];

/** The map that does `second` after `first`. */
export function composed(second: Matrix, first: Matrix): Matrix {
  return Array.from({ length: 16 }, (_, at) => {
    const row = at - (at % 4);
    const column = at % 4;
    return (
      second[row]! * first[column]! +
      second[row + 1]! * first[4 + column]! +
      second[row + 2]! * first[8 + column]! +
      second[row + 3]! * first[12 + column]!
    );
  });
}

export function invertedRigid(matrix: Matrix): Matrix {
  const [x, y, z, shift] = columnsOf(matrix);
  return [...x, -dot(x, shift), ...y, -dot(y, shift), ...z, -dot(z, shift), 0, 0, 0, 1];
}

export function movePoint(matrix: Matrix, [x, y, z]: Vector): Vector {
  return [
    matrix[0]! * x + matrix[1]! * y + matrix[2]! * z + matrix[3]!,
    matrix[4]! * x + matrix[5]! * y + matrix[6]! * z + matrix[7]!,
    matrix[8]! * x + matrix[9]! * y + matrix[10]! * z + matrix[11]!,
  ];
}

export function moveVector(matrix: Matrix, [x, y, z]: Vector): Vector {
  return [
    matrix[0]! * x + matrix[1]! * y + matrix[2]! * z,
    matrix[4]! * x + matrix[5]! * y + matrix[6]! * z,
    matrix[8]! * x + matrix[9]! * y + matrix[10]! * z,
  ];
}

/** What the matrix does to lengths where it does the same to all, negative where it mirrors; else nothing. */
export function similarityFactor(matrix: Matrix): number | undefined {
  const [x, y, z] = columnsOf(matrix);
  const factor = norm(x);
  const tolerance = 1e-12 * factor * factor; // far above what composing thousands of turns adds up to
  const isSimilar =
    factor > 0 &&
    [dot(y, y), dot(z, z)].every((square) => Math.abs(square - factor * factor) <= tolerance) &&
    [dot(x, y), dot(y, z), dot(z, x)].every((product) => Math.abs(product) <= tolerance);
  if (!isSimilar) return undefined;
  return dot(cross(x, y), z) < 0 ? -factor : factor;
}

/** What the matrix does to volumes: negative where it mirrors. */
export function determinantOf(matrix: Matrix): number {
  const [x, y, z] = columnsOf(matrix);
  return dot(cross(x, y), z);
}

/** Whether the matrix only turns and shifts. */
export const isRigid = (matrix: Matrix): boolean =>
  Math.abs((similarityFactor(matrix) ?? 0) - 1) <= 1e-12;

function columnsOf(m: Matrix): [x: Vector, y: Vector, z: Vector, shift: Vector] {
  return [
    [m[0]!, m[4]!, m[8]!],
    [m[1]!, m[5]!, m[9]!],
    [m[2]!, m[6]!, m[10]!],
    [m[3]!, m[7]!, m[11]!],
  ];
}

/** The curve moved by a similarity. It keeps its kind, and its parameter save for lines, whose parameter is length. */
export function movedCurve(curve: Curve, matrix: Matrix): Curve {
  const factor = factorOf(matrix);
  const turn = (direction: Vector) => scaled(moveVector(matrix, direction), 1 / factor);
  switch (curve.kind) {
    case 'line':
      return {
        ...curve,
        origin: movePoint(matrix, curve.origin),
        direction: turn(curve.direction),
        from: curve.from * factor,
        to: curve.to * factor,
      };
    case 'circle':
      return {
        ...curve,
        centre: movePoint(matrix, curve.centre),
        x: turn(curve.x),
        y: turn(curve.y),
        radius: curve.radius * factor,
      };
    case 'ellipse':
    case 'hyperbola':
      return {
        ...curve,
        centre: movePoint(matrix, curve.centre),
        x: turn(curve.x),
        y: turn(curve.y),
        major: curve.major * factor,
        minor: curve.minor * factor,
      };
    case 'bspline':
      return { ...curve, poles: curve.poles.map((pole) => movePoint(matrix, pole)) };
  }
}

/** The surface moved by a similarity. It keeps its kind, and its parameters save for those that are lengths. */
export function movedSurface(surface: Surface, matrix: Matrix): Surface {
  const factor = factorOf(matrix);
  const turn = (direction: Vector) => scaled(moveVector(matrix, direction), 1 / factor);
  const longer = ([from, to]: Range): Range => [from * factor, to * factor];
  const place = ({ origin, x, y, z }: Frame): Frame => ({
    origin: movePoint(matrix, origin),
    x: turn(x),
    y: turn(y),
    z: turn(z),
  });
  const handedness = Math.sign(similarityFactor(matrix) ?? 1); // of what follows from a cross product
  switch (surface.kind) {
    case 'plane':
      return {
        ...surface,
        frame: place(surface.frame),
        u: longer(surface.u),
        v: longer(surface.v),
      };
    case 'cylinder':
    case 'cone':
      return {
        ...surface,
        frame: place(surface.frame),
        radius: surface.radius * factor,
        v: longer(surface.v),
      };
    case 'sphere':
      return { ...surface, frame: place(surface.frame), radius: surface.radius * factor };
    case 'torus':
      return {
        ...surface,
        frame: place(surface.frame),
        major: surface.major * factor,
        minor: surface.minor * factor,
      };
    case 'extrusion':
      return {
        ...surface,
        curve: movedCurve(surface.curve, matrix),
        direction: turn(surface.direction),
        v: longer(surface.v),
      };
    case 'revolution':
      return {
        ...surface,
        curve: movedCurve(surface.curve, matrix),
        origin: movePoint(matrix, surface.origin),
        axis: scaled(turn(surface.axis), handedness),
      };
    case 'bspline':
      return { ...surface, poles: surface.poles.map((pole) => movePoint(matrix, pole)) };
    case 'offset':
      return {
        ...surface,
        basis: movedSurface(surface.basis, matrix),
        distance: surface.distance * factor * handedness,
      };
  }
}

function factorOf(matrix: Matrix): number {
  return norm([matrix[0]!, matrix[4]!, matrix[8]!]);
}

/** The placement of a frame: it takes the world's axes to `x`, `y` and `z` at `origin`. */
export function placementOf({ origin, x, y, z }: Frame): Matrix {
  return [
    x[0],
    y[0],
    z[0],
    origin[0],
    x[1],
    y[1],
    z[1],
    origin[1],
    x[2],
    y[2],
    z[2],
    origin[2],
    0,
    0,
    0,
    1,
  ];
}

/** Takes the frame back to the world's axes. */
export const placementInverse = ({ origin, x, y, z }: Frame): Matrix =>
  invertedRigid(placementOf({ origin, x, y, z }));

/** A turn by radians around an axis, by a unit direction. */
export function turnAround(origin: Vector, axis: Vector, angle: number): Matrix {
  const column = (unitVector: Vector): Vector => {
    const along = scaled(axis, dot(axis, unitVector) * (1 - Math.cos(angle)));
    return add(
      add(scaled(unitVector, Math.cos(angle)), scaled(cross(axis, unitVector), Math.sin(angle))),
      along,
    );
  };
  const frame = {
    origin: [0, 0, 0],
    x: column([1, 0, 0]),
    y: column([0, 1, 0]),
    z: column([0, 0, 1]),
  } as const;
  const turn = placementOf(frame);
  const [x, y, z] = movePoint(turn, origin);
  return placementOf({ ...frame, origin: [origin[0] - x, origin[1] - y, origin[2] - z] });
}
