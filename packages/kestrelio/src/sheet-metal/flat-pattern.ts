/*
 * Turns a bent sheet metal part into a flat one at the origin of the XY plane, with its outline
 * and bend lines. The unfolding is left to _unfold; the code here picks one placement and applies
 * it to part and bends alike, so that lines and outline fit together. The long side, laid along X,
 * is found by trying the edges of a convex hull around points of the part's edges. An outline is
 * accepted only if its area times the thickness gives the volume.
 */
import { Line } from '../curves/lines.ts';
import { ModelingError } from '../kernel/errors.ts';
import { scope } from '../kernel/handles.ts';
import { _opts, declareOptions } from '../kernel/options.ts';
import type { Part } from '../bodies/part.ts';
import type { Sketch } from '../bodies/sketch.ts';
import type { Edge } from '../topology/edge.ts';
import { type ShapeList, _list } from '../topology/shape-list.ts';
import { Location } from '../values/location.ts';
import { Plane } from '../values/plane.ts';
import { _formatG } from '../values/text.ts';
import { Vector } from '../values/vector.ts';
import { Bend } from './bend.ts';
import { _cutContour } from './contour.ts';
import { _samplesOf } from './find-bends.ts';
import { _reported } from './reported.ts';
import { _tol } from './sheet-planes.ts';
import { type UnfoldedBend, type UnfoldOptions, _unfold } from './unfold.ts';

declareOptions<UnfoldOptions>('flatPattern', 1, ['kFactor', 'fixed']);

/** What to cut a sheet metal part from, and where to bend it. */
export class FlatPattern {
  /** The flat part on the XY plane, its length along X. */
  readonly part: Part;
  /** The outline to cut. */
  readonly outline: Sketch;
  readonly bends: readonly Bend[];
  readonly thickness: number;
  /** Null where the bends differ. */
  readonly kFactor: number | null;

  constructor(
    part: Part,
    outline: Sketch,
    bends: readonly Bend[],
    thickness: number,
    kFactor: number | null,
  ) {
    this.part = part;
    this.outline = outline;
    this.bends = bends;
    this.thickness = thickness;
    this.kFactor = kFactor;
  }

  /**
   * A bend without a line adds nothing, so this list can be shorter than `bends`.
   */
  get bendLines(): ShapeList<Edge> {
    return _list(this.bends.flatMap(({ line }) => line ?? []));
  }

  /** Length, width and thickness. */
  get size(): Vector {
    return this.part.edges().bbox().size;
  }

  /**
   * Bends are compared in order and numbers exactly: the same bends in another order make an
   * unequal pattern.
   */
  equals(other: unknown): boolean {
    return (
      other instanceof FlatPattern &&
      this.part.equals(other.part) &&
      this.outline.equals(other.outline) &&
      this.bends.length === other.bends.length &&
      this.bends.every((bend, at) => bend.equals(other.bends[at])) &&
      this.thickness === other.thickness &&
      this.kFactor === other.kFactor
    );
  }

  toString(): string {
    const [length, width, thickness] = [this.size.x, this.size.y, this.thickness].map((one) =>
      _formatG(one),
    );
    const kFactor = this.kFactor === null ? 'per bend' : _formatG(this.kFactor);
    return `FlatPattern(${length} x ${width}, thickness=${thickness}, ${this.bends.length} bends, kFactor=${kFactor})`;
  }

  [Symbol.for('nodejs.util.inspect.custom')](): string {
    return this.toString();
  }
}

/**
 * Unfolds a sheet metal part and lays it on the XY plane, with the outline to cut and the lines to bend along.
 *
 *     const pattern = flatPattern(bracket);
 *     exportFile(pattern.outline, 'bracket.dxf');
 */
export function flatPattern(part: Part, options?: UnfoldOptions | null): FlatPattern {
  _opts('flatPattern', options, arguments.length);
  return scope(() => {
    const unfolded = _unfold(part, options ?? {}, 'flatPattern');
    const { thickness } = unfolded;
    if (thickness === null) {
      throw new ModelingError(
        'flatPattern: the part is not a sheet (no face opposite the largest face)',
      );
    }
    const plane = new Plane(unfolded.fixed.interiorPoint(), null, unfolded.fixed.normalAt());
    // The fixed face's normal is turned to look down, so that this face lands on z = 0 with the
    // thickness above it.
    const laidOut = new Plane(plane.origin, _longSide(unfolded.part, plane), plane.zDir.neg());
    const onXY = laidOut.location.inverse();
    // The lowest corner goes to the origin: a part that begins at (-30, -15, 0) is shifted by (30,
    // 15, 0), after onXY has laid it down.
    const corner = unfolded.part.moved(onXY).edges().bbox().min;
    const placement = new Location(corner.neg()).mul(onXY);
    const laid = unfolded.part.moved(placement);

    const outline = _cutContour(laid, _tol(laid));
    const { volume } = laid._props();
    // A cut goes straight through, so area times thickness must match the volume to one part in a
    // million. For a 60 x 30 x 2 sheet that is 1800 * 2 = 3600, give or take 0.0036.
    if (Math.abs(outline.area * thickness - volume) > 1e-6 * volume) {
      throw new ModelingError(
        `flatPattern: the outline encloses ${_formatG(outline.area, 9)}, the flat part is ${_formatG(volume / thickness, 9)} in area; the part is not a flat sheet`,
      );
    }
    const bends = unfolded.bends.map((bend) => flatBend(bend, placement));
    return new FlatPattern(laid, outline, bends, _reported(thickness), unfolded.kFactor);
  });
}

/**
 * Both ends take the part's placement and then lose their height, so the line lies on z = 0. A
 * bend is 'up' when the direction to its inside has a positive z once laid out.
 */
function flatBend({ bend, start, direction, inside, kFactor }: UnfoldedBend, placement: Location) {
  const [from, to] = [start, start.add(direction.mul(bend.length))].map((end) => {
    const { x, y } = placement.mul(end);
    return new Vector(x, y, 0);
  });
  return new Bend(
    _reported(bend.angle),
    _reported(bend.radius),
    _reported(bend.thickness),
    kFactor,
    _reported(bend.length),
    null,
    Line(from!, to!),
    placement.rotateVector(inside).z > 0 ? 'up' : 'down',
  );
}

type PointXY = readonly [x: number, y: number];

/** The direction of the longer side of the smallest rectangle around a flat part, in space. */
export function _longSide(part: Part, plane: Plane): Vector {
  const points = part
    .edges()
    .flatMap(_samplesOf)
    .map((point): PointXY => {
      const { x, y } = plane.toLocal(point);
      return [x, y];
    });
  const hull = _convexHull(points);
  let best: { readonly area: number; readonly direction: PointXY } | undefined;
  // The smallest rectangle around a convex outline has a side along one of its edges, so trying
  // these is enough.
  for (const [at, [x, y]] of hull.entries()) {
    const [nextX, nextY] = hull[(at + 1) % hull.length]!;
    const length = Math.hypot(nextX - x, nextY - y);
    // A hull of one point is its own next corner, and dividing by that length would give NaN.
    if (length < 1e-12) continue;
    const u: PointXY = [(nextX - x) / length, (nextY - y) / length];
    const v: PointXY = [-u[1], u[0]];
    const [width, height] = [extentAlong(hull, u), extentAlong(hull, v)];
    const area = width * height;
    // Rounding must not choose between equal rectangles, such as the four of a rectangular sheet,
    // so the first edge stays unless a later one is clearly smaller.
    if (best && area >= 0.999999999 * best.area) continue;
    best = { area, direction: width >= height - 1e-9 * Math.max(width, height) ? u : v };
  }
  const [x, y] = best?.direction ?? [1, 0];
  // Opposite directions give the same rectangle. Making the larger component positive settles it:
  // (-1, 0) becomes (1, 0).
  const sign = (Math.abs(x) >= Math.abs(y) ? x : y) < 0 ? -1 : 1;
  return plane.xDir.mul(sign * x).add(plane.yDir.mul(sign * y));
}

function extentAlong(points: readonly PointXY[], [x, y]: PointXY): number {
  const places = points.map((point) => point[0] * x + point[1] * y);
  return Math.max(...places) - Math.min(...places);
}

/** The corners of the smallest convex outline around points, counterclockwise from the lowest x. */
export function _convexHull(points: readonly PointXY[]): PointXY[] {
  // Sorting puts equal points side by side, where the filter drops the repeats.
  const sorted = points
    .toSorted(([ax, ay], [bx, by]) => ax - bx || ay - by)
    .filter(([x, y], at, all) => at === 0 || x !== all[at - 1]![0] || y !== all[at - 1]![1]);
  if (sorted.length <= 2) return sorted;
  const chain = (ordered: readonly PointXY[]) => {
    const kept: PointXY[] = [];
    for (const point of ordered) {
      // A zero turn pops too, so of (0, 0), (1, 0), (2, 0) the middle point goes.
      while (kept.length >= 2 && turn(kept.at(-2)!, kept.at(-1)!, point) <= 0) kept.pop();
      kept.push(point);
    }
    // The last point begins the other chain and would otherwise appear twice.
    return kept.slice(0, -1);
  };
  return [...chain(sorted), ...chain(sorted.toReversed())];
}

/**
 * Positive for a left turn at b: (0, 0), (1, 0), (1, 1) gives 1 * 1 - 0 * 1 = 1.
 */
const turn = (a: PointXY, b: PointXY, c: PointXY) =>
  (b[0] - a[0]) * (c[1] - a[1]) - (b[1] - a[1]) * (c[0] - a[0]);
