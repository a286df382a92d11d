import type { Color } from './bitmap-text.ts';
import type { _Canvas } from './canvas.ts';
import type { Triple } from './mesh-cuts.ts';
import { type _Cut, _crossPoint, _loneCorner, _tripleAt } from './mesh-cuts.ts';

/** Triangles of one colour, as they lie in the model. */
export interface TriangleSet {
  /** Nine numbers for each triangle: its corners. */
  readonly tris: Float64Array;
  /** The normals at them. */
  readonly norms: ArrayLike<number>;
  /** A value at each corner, such as a curvature. */
  readonly values?: Float64Array | undefined;
  readonly rgb: Color;
  /** How bright each triangle is. */
  readonly factor?: Float64Array | undefined;
  /** A colour for each triangle, no numbers where it has that of the set. */
  readonly colors?: Float64Array | undefined;
  /** How far they are moved towards the viewer, to be seen in front of faces that they touch. */
  readonly lift?: number | undefined;
}

/** A number for each triangle, positive where the viewer sees its front. */
export function _facing(corners: Float64Array, back: Triple): Float64Array {
  const facing = new Float64Array(corners.length / 9);
  for (let triangle = 0; triangle < facing.length; triangle += 1) {
    const at = 9 * triangle;
    const ux = corners[at + 3]! - corners[at]!;
    const uy = corners[at + 4]! - corners[at + 1]!;
    const uz = corners[at + 5]! - corners[at + 2]!;
    const vx = corners[at + 6]! - corners[at]!;
    const vy = corners[at + 7]! - corners[at + 1]!;
    const vz = corners[at + 8]! - corners[at + 2]!;
    facing[triangle] =
      (uy * vz - uz * vy) * back[0] + (uz * vx - ux * vz) * back[1] + (ux * vy - uy * vx) * back[2];
  }
  return facing;
}

/** The triangles whose value passes the test. */
export function _select(
  set: TriangleSet,
  values: ArrayLike<number>,
  test: (value: number) => boolean,
): TriangleSet {
  const kept: number[] = [];
  for (let at = 0; at < values.length; at += 1) if (test(values[at]!)) kept.push(at);
  if (kept.length === values.length) return set;
  const pick = (numbers: ArrayLike<number>, width: number): Float64Array => {
    const picked = new Float64Array(kept.length * width);
    for (const [to, from] of kept.entries()) {
      for (let part = 0; part < width; part += 1) {
        picked[to * width + part] = numbers[from * width + part]!;
      }
    }
    return picked;
  };
  return {
    tris: pick(set.tris, 9),
    norms: pick(set.norms, 9),
    values: set.values && pick(set.values, 3),
    rgb: set.rgb,
    factor: set.factor && pick(set.factor, 1),
    colors: set.colors && pick(set.colors, 3),
    lift: set.lift,
  };
}

/** What a section leaves of the triangles. Those that it crosses become smaller. */
export function _cutTriangles(set: TriangleSet, cut: _Cut): TriangleSet {
  const count = set.tris.length / 9;
  const beyond = new Uint8Array(count); // how many of its corners are cut away
  for (let corner = 0; corner < 3 * count; corner += 1) {
    if (cut.distance(set.tris, 3 * corner) > 0) beyond[Math.floor(corner / 3)]! += 1;
  }
  const whole = _select(set, beyond, (corners) => corners === 0);
  const crossed = _select(set, beyond, (corners) => corners === 1 || corners === 2);
  const made = { tris: [] as number[], norms: [] as number[], values: [] as number[] };
  const owners: number[] = [];
  for (let triangle = 0; triangle < crossed.tris.length / 9; triangle += 1) {
    for (const corners of remainsOf(crossed, triangle, cut)) {
      owners.push(triangle);
      for (const [point, normal, value] of corners) {
        made.tris.push(...point);
        made.norms.push(...normal);
        made.values.push(value);
      }
    }
  }
  const ofOwners = (numbers: Float64Array, width: number) =>
    owners.flatMap((owner) => [...numbers.subarray(owner * width, (owner + 1) * width)]);
  const both = (first: ArrayLike<number>, second: readonly number[]): Float64Array => {
    const all = new Float64Array(first.length + second.length);
    all.set(first);
    all.set(second, first.length);
    return all;
  };
  return {
    tris: both(whole.tris, made.tris),
    norms: both(whole.norms, made.norms),
    values: whole.values && both(whole.values, made.values),
    rgb: set.rgb,
    factor: whole.factor && both(whole.factor, ofOwners(crossed.factor!, 1)),
    colors: whole.colors && both(whole.colors, ofOwners(crossed.colors!, 3)),
    lift: set.lift,
  };
}

type Corner = readonly [point: Triple, normal: Triple, value: number];

/** One or two triangles, which face the same way. */
function remainsOf(
  { tris, norms, values }: TriangleSet,
  triangle: number,
  cut: _Cut,
): readonly (readonly Corner[])[] {
  const corners = [0, 1, 2].map((corner): Corner => {
    const at = 9 * triangle + 3 * corner;
    return [_tripleAt(tris, at), _tripleAt(norms, at), values?.[3 * triangle + corner] ?? 0];
  });
  const away = corners.map(([point]) => cut.distance(point));
  const lone = _loneCorner(away);
  const [a, b, c] = [lone, (lone + 1) % 3, (lone + 2) % 3] as const;
  const crossing = (to: number): Corner => {
    const [from, end] = [corners[a]!, corners[to]!];
    return _crossPoint(from[0], end[0], from[1], end[1], from[2], end[2], away[a]!, away[to]!);
  };
  const [toB, toC] = [crossing(b), crossing(c)];
  if (away[a]! <= 0) return [[corners[a]!, toB, toC]];
  return [
    [toB, corners[b]!, corners[c]!],
    [toB, corners[c]!, toC],
  ];
}

/**
 * Triangles on a canvas. What varies over a triangle is linear in the canvas point (x, y): the depth is
 * zx × x + zy × y + z0, and so on for the normal in the camera's directions and for the value.
 */
export class _Triangles {
  readonly n: number;
  /** Triangles from this number on are highlights. */
  readonly nBody: number;
  /** x and y of the three corners. */
  readonly corners: Float64Array;
  readonly zx: Float64Array;
  readonly zy: Float64Array;
  readonly z0: Float64Array;
  readonly nx: Float64Array;
  readonly ny: Float64Array;
  readonly n0: Float64Array;
  readonly vx: Float64Array;
  readonly vy: Float64Array;
  readonly v0: Float64Array;
  readonly factor: Float64Array;
  readonly rgb: Float64Array;

  constructor(canvas: _Canvas, bodies: readonly TriangleSet[], highlights: readonly TriangleSet[]) {
    const countOf = (sets: readonly TriangleSet[]) =>
      sets.reduce((sum, { tris }) => sum + tris.length / 9, 0);
    this.nBody = countOf(bodies);
    this.n = this.nBody + countOf(highlights);
    const numbers = (width: number) => new Float64Array(width * this.n);
    this.corners = numbers(6);
    [this.zx, this.zy, this.z0] = [numbers(1), numbers(1), numbers(1)];
    [this.nx, this.ny, this.n0] = [numbers(3), numbers(3), numbers(3)];
    [this.vx, this.vy, this.v0] = [numbers(1), numbers(1), numbers(1)];
    this.factor = numbers(1);
    this.rgb = numbers(3);
    let first = 0;
    for (const set of [...bodies, ...highlights]) {
      this.#add(canvas, set, first);
      first += set.tris.length / 9;
    }
  }

  #add(canvas: _Canvas, set: TriangleSet, first: number): void {
    const { right, up, back } = canvas.cam;
    const { lift = 0 } = set;
    const [xs, ys, depths] = canvas.screen(set.tris);
    for (let at = 0; at < set.tris.length / 9; at += 1) {
      const t = first + at;
      const a = 3 * at;
      const [x0, y0] = [xs[a]!, ys[a]!];
      const [x1, y1] = [xs[a + 1]! - x0, ys[a + 1]! - y0];
      const [x2, y2] = [xs[a + 2]! - x0, ys[a + 2]! - y0];
      const area = x1 * y2 - x2 * y1;
      const scale = area === 0 ? 0 : 1 / area; // seen edge-on it covers no pixel
      const enter = (
        onX: Float64Array,
        onY: Float64Array,
        constant: Float64Array,
        to: number,
        v0: number,
        v1: number,
        v2: number,
      ): void => {
        const perX = ((v1 - v0) * y2 - (v2 - v0) * y1) * scale;
        const perY = ((v2 - v0) * x1 - (v1 - v0) * x2) * scale;
        onX[to] = perX;
        onY[to] = perY;
        constant[to] = v0 - perX * x0 - perY * y0;
      };
      this.corners.set([x0, y0, xs[a + 1]!, ys[a + 1]!, xs[a + 2]!, ys[a + 2]!], 6 * t);
      enter(
        this.zx,
        this.zy,
        this.z0,
        t,
        depths[a]! + lift,
        depths[a + 1]! + lift,
        depths[a + 2]! + lift,
      );
      for (let part = 0; part < 3; part += 1) {
        const axis = part === 0 ? right : part === 1 ? up : back;
        const along = (corner: number) => {
          const from = 3 * (a + corner);
          return (
            set.norms[from]! * axis[0] +
            set.norms[from + 1]! * axis[1] +
            set.norms[from + 2]! * axis[2]
          );
        };
        enter(this.nx, this.ny, this.n0, 3 * t + part, along(0), along(1), along(2));
      }
      if (set.values) {
        const { values } = set;
        enter(this.vx, this.vy, this.v0, t, values[a]!, values[a + 1]!, values[a + 2]!);
      }
      this.factor[t] = set.factor?.[at] ?? 1;
      for (let part = 0; part < 3; part += 1) {
        const own = set.colors?.[a + part] ?? Number.NaN;
        this.rgb[3 * t + part] = Number.isNaN(own) ? set.rgb[part]! : own;
      }
    }
  }
}
