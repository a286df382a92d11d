import { type Operation, TOUCH } from './body.ts';
import { distancesTo, type TriangleTree } from './mesh-input/triangle-tree.ts';
import { sineOfTurns } from './sine.ts';
import { lengthOf } from './vectors.ts';

/** A number for each sample; in a grid x runs fastest. */
export type Samples = Float64Array;

/**
 * Where the samples lie. Those of a grid share their coordinates, so that what depends on one axis alone is computed once
 * for each plane of samples.
 */
export interface Places {
  readonly xs: Float64Array;
  readonly ys: Float64Array;
  readonly zs: Float64Array;
  /** For each sample, the place of its coordinate in `xs`, `ys` and `zs`. */
  readonly ofX: Uint16Array;
  readonly ofY: Uint16Array;
  readonly ofZ: Uint16Array;
}

type Shape = (
  out: Samples,
  constants: readonly number[],
  places: Places,
  tree: TriangleTree | undefined,
) => void;

// Only operations that IEEE 754 rounds exactly occur here (no `Math.sin`, `hypot` or `pow`), so that a model has the same
// bytes on every engine and processor.
export const shapes = {
  box(out, constants, { xs, ys, zs, ofX, ofY, ofZ }) {
    const [cx, cy, cz, hx, hy, hz] = constants as Six;
    for (let at = 0; at < out.length; at++) {
      const x = Math.abs(xs[ofX[at]!]! - cx) - hx;
      const y = Math.abs(ys[ofY[at]!]! - cy) - hy;
      const z = Math.abs(zs[ofZ[at]!]! - cz) - hz;
      const largest = x > y ? (x > z ? x : z) : y > z ? y : z;
      out[at] = largest <= 0 ? largest : lengthOf(x > 0 ? x : 0, y > 0 ? y : 0, z > 0 ? z : 0);
    }
  },
  sphere(out, constants, { xs, ys, zs, ofX, ofY, ofZ }) {
    const [cx, cy, cz, radius] = constants as Six;
    for (let at = 0; at < out.length; at++) {
      out[at] = lengthOf(xs[ofX[at]!]! - cx, ys[ofY[at]!]! - cy, zs[ofZ[at]!]! - cz) - radius;
    }
  },
  capsule(out, constants, { xs, ys, zs, ofX, ofY, ofZ }) {
    const [ax, ay, az, dx, dy, dz] = constants as Six;
    const radius = constants[6]!;
    for (let at = 0; at < out.length; at++) {
      const away = toSegment(
        xs[ofX[at]!]! - ax,
        ys[ofY[at]!]! - ay,
        zs[ofZ[at]!]! - az,
        dx,
        dy,
        dz,
      );
      out[at] = away - radius;
    }
  },
  cylinder(out, constants, { xs, ys, zs, ofX, ofY, ofZ }) {
    const [cx, cy, cz, dx, dy, dz] = constants as Six;
    const [halfLength, radius] = [constants[6]!, constants[7]!];
    for (let at = 0; at < out.length; at++) {
      const x = xs[ofX[at]!]! - cx;
      const y = ys[ofY[at]!]! - cy;
      const z = zs[ofZ[at]!]! - cz;
      const along = x * dx + y * dy + z * dz;
      const side = lengthOf(x - along * dx, y - along * dy, z - along * dz) - radius;
      const end = Math.abs(along) - halfLength;
      if (side > 0 && end > 0) out[at] = lengthOf(side, end, 0);
      else out[at] = side > end ? side : end;
    }
  },
  gyroid(out, constants, places) {
    const { sinX, cosX, sinY, cosY, sinZ, cosZ } = wavesOf(places, constants);
    const { ofX, ofY, ofZ } = places;
    for (let at = 0; at < out.length; at++) {
      const x = ofX[at]!;
      const y = ofY[at]!;
      const z = ofZ[at]!;
      out[at] = sinX[x]! * cosY[y]! + sinY[y]! * cosZ[z]! + sinZ[z]! * cosX[x]!;
    }
    toWalls(out, constants);
  },
  diamond(out, constants, places) {
    const { sinX, cosX, sinY, cosY, sinZ, cosZ } = wavesOf(places, constants);
    const { ofX, ofY, ofZ } = places;
    for (let at = 0; at < out.length; at++) {
      const x = ofX[at]!;
      const y = ofY[at]!;
      const z = ofZ[at]!;
      const ofDifference = cosY[y]! * cosZ[z]! + sinY[y]! * sinZ[z]!;
      const ofSum = sinY[y]! * cosZ[z]! + cosY[y]! * sinZ[z]!;
      out[at] = sinX[x]! * ofDifference + cosX[x]! * ofSum;
    }
    toWalls(out, constants);
  },
  primitive(out, constants, places) {
    const { cosX, cosY, cosZ } = wavesOf(places, constants);
    const { ofX, ofY, ofZ } = places;
    for (let at = 0; at < out.length; at++) {
      out[at] = cosX[ofX[at]!]! + cosY[ofY[at]!]! + cosZ[ofZ[at]!]!;
    }
    toWalls(out, constants);
  },
  /**
   * Rods that repeat without end. Each cell is the mirror image of its neighbours and mirrored in itself, so only the rods
   * in an eighth of it are looked at: a way out of it is as long as its mirror image inside.
   */
  rods(out, constants, { xs, ys, zs, ofX, ofY, ofZ }) {
    const [period, radius] = constants as Six;
    const [foldedX, foldedY, foldedZ] = [fold(xs, period), fold(ys, period), fold(zs, period)];
    for (let at = 0; at < out.length; at++) {
      const x = foldedX[ofX[at]!]!;
      const y = foldedY[ofY[at]!]!;
      const z = foldedZ[ofZ[at]!]!;
      let nearest = Infinity;
      for (let rod = 2; rod < constants.length; rod += 6) {
        const away = toSegment(
          x - constants[rod]!,
          y - constants[rod + 1]!,
          z - constants[rod + 2]!,
          constants[rod + 3]!,
          constants[rod + 4]!,
          constants[rod + 5]!,
        );
        if (away < nearest) nearest = away;
      }
      out[at] = nearest - radius;
    }
  },
  triangles(out, _constants, places, tree) {
    distancesTo(tree!, places, out);
  },
} satisfies Partial<Record<Operation, Shape>>;

type Six = readonly [number, number, number, number, number, number];

/** The distance from a point to a line between the origin and another point. */
function toSegment(x: number, y: number, z: number, dx: number, dy: number, dz: number): number {
  const square = dx * dx + dy * dy + dz * dz || 1; // both ends may be one point
  const along = (x * dx + y * dy + z * dz) / square;
  const part = along < 0 ? 0 : along > 1 ? 1 : along;
  return lengthOf(x - part * dx, y - part * dy, z - part * dz);
}

function wavesOf({ xs, ys, zs }: Places, constants: readonly number[]) {
  const period = constants[0]!;
  const sines = (values: Float64Array) => values.map((value) => sineOfTurns(value / period));
  const cosines = (values: Float64Array) =>
    values.map((value) => sineOfTurns(value / period + 0.25));
  return {
    sinX: sines(xs),
    cosX: cosines(xs),
    sinY: sines(ys),
    cosY: cosines(ys),
    sinZ: sines(zs),
    cosZ: cosines(zs),
  };
}

/** Makes walls around the surface where the waves add up to 0. None of the sums rises faster than √3 for each radian. */
function toWalls(out: Samples, constants: readonly number[]): void {
  const [period, halfWall] = [constants[0]!, constants[1]!];
  const scale = period / (6.283185307179586 * Math.sqrt(3));
  for (let at = 0; at < out.length; at++) out[at] = Math.abs(out[at]!) * scale - halfWall;
}

/** How far each value lies from the nearest multiple of the period. */
function fold(values: Float64Array, period: number): Float64Array {
  return values.map((value) => Math.abs(value - period * Math.floor(value / period + 0.5)));
}

/** What an operation does to one field. */
export const changes = {
  inverse(samples: Samples) {
    for (let at = 0; at < samples.length; at++) samples[at] = 1.5 * TOUCH - samples[at]!;
  },
  offset(samples: Samples, constants: readonly number[]) {
    const distance = constants[0]!;
    for (let at = 0; at < samples.length; at++) samples[at]! -= distance;
  },
};

/** What an operation makes of several fields, in the place of the first. */
export const joins = {
  nearest([into, other]) {
    for (let at = 0; at < into.length; at++) if (other![at]! < into[at]!) into[at] = other![at]!;
  },
  farthest([into, other]) {
    for (let at = 0; at < into.length; at++) if (other![at]! > into[at]!) into[at] = other![at]!;
  },
  /**
   * The smallest, lowered by a parabola where the next one is nearly equal. Only these two count: if each body added to the
   * filling, a hub would swell with the number of its spokes.
   */
  blend(fields, constants) {
    const [into] = fields;
    const radius = constants[0]!;
    for (let at = 0; at < into.length; at++) {
      let least = into[at]!;
      let next = Infinity;
      for (let field = 1; field < fields.length; field++) {
        const value = fields[field]![at]!;
        if (value < least) {
          next = least;
          least = value;
        } else if (value < next) {
          next = value;
        }
      }
      const overlap = radius - (next - least);
      into[at] = overlap > 0 ? least - (overlap * overlap) / (4 * radius) : least;
    }
  },
} satisfies Partial<Record<Operation, Join>>;

type Join = (fields: readonly [Samples, ...Samples[]], constants: readonly number[]) => void;
