import { checkDistance, checkPoint, checkSize, type Point } from './arguments.ts';
import { Body, EVERYWHERE, isEndless, type Bounds } from './body.ts';
import { invalid } from './error.ts';
import { checkBodies } from './shapes.ts';
import { sineOfTurns } from './sine.ts';
import { lengthOf } from './vectors.ts';

/** Three rows of a matrix without shear. */
type Rows = readonly [Point, Point, Point];

const UPRIGHT: Rows = [
  [1, 0, 0],
  [0, 1, 0],
  [0, 0, 1],
];

export function translate(body: Body, by: Point): Body {
  return move('translate', body, UPRIGHT, checkPoint('translate by', by));
}

/** Turns a body counter-clockwise, as seen when the axis points at you. */
export function rotate(
  body: Body,
  degrees: number,
  options: { axis?: Point; centre?: Point } = {},
): Body {
  // A list has no "axis", and the body would silently turn around Z.
  if (Array.isArray(options)) {
    throw invalid('rotate takes its axis by name, as in rotate(body, 90, { axis: [1, 0, 0] }).');
  }
  const { axis = [0, 0, 1], centre = [0, 0, 0] } = options;
  const turns = checkDistance('rotate', degrees, 'degrees') / 360;
  const [x, y, z] = directionOf('rotate axis', axis);
  const [sine, cosine] = [sineOfTurns(turns), sineOfTurns(turns + 0.25)];
  const rest = 1 - cosine;
  const turn: Rows = [
    [x * x * rest + cosine, x * y * rest - z * sine, x * z * rest + y * sine],
    [x * y * rest + z * sine, y * y * rest + cosine, y * z * rest - x * sine],
    [x * z * rest - y * sine, y * z * rest + x * sine, z * z * rest + cosine],
  ];
  const [cx, cy, cz] = checkPoint('rotate centre', centre);
  const [tx, ty, tz] = times(turn, [cx, cy, cz]);
  return move('rotate', body, turn, [cx - tx, cy - ty, cz - tz]);
}

/** Makes a body larger or smaller in all directions, seen from the origin. */
export function scale(body: Body, factor: number): Body {
  return move('scale', body, UPRIGHT, [0, 0, 0], checkSize('scale factor', factor, ''));
}

/** Reflects a body in the plane through the origin to which `normal` stands upright. */
export function mirror(body: Body, normal: Point): Body {
  const n = directionOf('mirror normal', normal);
  const reflection = UPRIGHT.map((row, i) => row.map((one, j) => one - 2 * n[i]! * n[j]!));
  return move('mirror', body, reflection as unknown as Rows, [0, 0, 0]);
}

/**
 * Where a shape stands: a matrix of three rows that leads from the place of a sample to the shape's own space, and how
 * many times as large it is.
 */
export interface Placement {
  readonly inward: readonly number[];
  readonly scale: number;
}

/** A placement within another one. */
export function within(outer: Placement | undefined, { constants }: Body): Placement {
  const inward = constants.slice(0, 12);
  const factor = constants[12]!;
  if (!outer) return { inward, scale: factor };
  const size = outer.scale * factor;
  if (!(size >= 1e-6 && size <= 1e6)) {
    throw invalid(`The body is scaled to ${size} times its size, which is too far.`);
  }
  const joined = [0, 4, 8].flatMap((row) => {
    const [a, b, c, d] = inward.slice(row, row + 4) as [number, number, number, number];
    const column = (at: number) =>
      a * outer.inward[at]! + b * outer.inward[at + 4]! + c * outer.inward[at + 8]!;
    return [column(0), column(1), column(2), column(3) + d];
  });
  return { inward: joined, scale: size };
}

/** Turns or mirrors a body at the origin, scales it and moves it away. */
function move(caller: string, body: Body, turn: Rows, by: Point, factor = 1): Body {
  checkBodies(caller, [body]);
  const inward = [0, 1, 2].flatMap((axis) => {
    const row = [turn[0][axis]!, turn[1][axis]!, turn[2][axis]!].map((one) => one / factor);
    return [...row, -(row[0]! * by[0] + row[1]! * by[1] + row[2]! * by[2])];
  });
  return new Body('move', [...inward, factor], movedBounds(body.bounds, turn, by, factor), [body]);
}

function movedBounds(bounds: Bounds, turn: Rows, by: Point, factor: number): Bounds {
  if (isEndless(bounds)) return EVERYWHERE;
  const { min, max } = bounds;
  const centre = times(turn, min.map((from, axis) => (from + max[axis]!) / 2) as unknown as Point);
  const half = min.map((from, axis) => Math.abs(max[axis]! - from) / 2);
  const reach = turn.map((row) =>
    row.reduce((sum, part, axis) => sum + Math.abs(part) * half[axis]!, 0),
  );
  const side = (sign: number) =>
    by.map((way, axis) =>
      checkDistance('place of the body', way + factor * (centre[axis]! + sign * reach[axis]!)),
    ) as unknown as Point;
  return { min: side(-1), max: side(1) };
}

function directionOf(name: string, value: Point): Point {
  const [x, y, z] = checkPoint(name, value);
  const length = checkSize(`${name} length`, lengthOf(x, y, z));
  return [x / length, y / length, z / length];
}

function times(rows: Rows, [x, y, z]: Point): Point {
  return rows.map((row) => row[0] * x + row[1] * y + row[2] * z) as unknown as Point;
}
