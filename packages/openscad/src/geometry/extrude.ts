import type { CrossSection, Manifold } from 'manifold-3d';
import { cosDegrees, sinDegrees } from './degrees.ts';
import type { Resolution } from './fragments.ts';
import {
  moveEachCorner,
  OUTLINE_NOISE,
  placeSolid,
  withoutNoise,
  type GeometryKernel,
  type Point2,
  type Point3,
} from './kernel.ts';
import { createExactMesh } from './meshes.ts';
import { placement } from './shapes.ts';

export interface Extrusion extends TwistedExtrusion {
  /** How far the top stands beside the bottom. */
  readonly lean: Point2;
}

interface TwistedExtrusion {
  readonly height: number;
  readonly isCentered: boolean;
  /** Degrees, clockwise. */
  readonly twist: number;
  readonly slices: number | undefined;
  readonly segments: number | undefined;
  readonly scale: Point2;
  readonly resolution: Resolution;
}

export function extrude(
  kernel: GeometryKernel,
  outline: CrossSection,
  { lean, ...extrusion }: Extrusion,
): Manifold {
  const { Manifold } = kernel;
  const { height } = extrusion;
  if (!(height > 0) || outline.isEmpty()) return Manifold.union([]);
  const solid = hasFlatSides(extrusion)
    ? extrudeStraight(kernel, outline, extrusion)
    : extrudeTwisted(kernel, outline, extrusion);
  const [x, y] = lean;
  if (x === 0 && y === 0) return solid;
  const leaning = placeSolid(solid, placement([1, 0, 0], [0, 1, 0], [x / height, y / height, 1]));
  solid.delete();
  return leaning;
}

/** Sides are curved where the outline turns on its way, or becomes wider in one direction than in the other. */
export function hasFlatSides({ twist, scale }: Pick<Extrusion, 'twist' | 'scale'>): boolean {
  return twist === 0 && scale[0] === scale[1];
}

function extrudeStraight(
  { Manifold }: GeometryKernel,
  outline: CrossSection,
  { height, isCentered, scale }: TwistedExtrusion,
): Manifold {
  const solid = Manifold.extrude(outline, height, 0, 0, scale, isCentered);
  const middle = isCentered ? 0 : height / 2;
  return moveEachCorner(solid, (corner) => {
    const factor = corner[2] > middle ? scale[0] : 1; // the noise is that of the outline
    if (factor === 0) return; // all corners are one
    corner[0] = withoutNoise(corner[0] / factor, OUTLINE_NOISE) * factor;
    corner[1] = withoutNoise(corner[1] / factor, OUTLINE_NOISE) * factor;
  });
}

const MOST_LAYERS = 10_000; // finer than machines are, and a square then has 240,000 triangles
const MOST_PARTS = 1000;

/**
 * Straight sides become curved ones, so they are divided first. The library could extrude as well, but it divides all
 * squares between the layers the same way, which leaves dents.
 */
function extrudeTwisted(
  kernel: GeometryKernel,
  outline: CrossSection,
  { height, isCentered, twist, slices, segments, scale, resolution }: TwistedExtrusion,
): Manifold {
  const outer = outline.toPolygons();
  const wanted = slices ?? layersOf(outer.flat(), { height, twist, scale, resolution });
  const layers = Math.max(1, Math.min(MOST_LAYERS, Math.trunc(wanted)));
  const paths = outer.map((path) => divideSides(path, { segments, scale, resolution }));
  const points = paths.flat();
  const corners = Array.from({ length: layers + 1 }, (_, layer) => {
    const share = layer / layers;
    const [sine, cosine] = [sinDegrees(-twist * share), cosDegrees(-twist * share)];
    const stretch = scale.map((factor) => 1 + (factor - 1) * share) as Point2;
    const z = height * (isCentered ? share - 0.5 : share);
    return points.map(([px, py]): Point3 => {
      const [x, y] = [px * cosine - py * sine, px * sine + py * cosine];
      return [x * stretch[0], y * stretch[1], z];
    });
  }).flat();
  const top = layers * points.length;
  const caps = kernel
    .triangulate(paths)
    .flatMap(([a, b, c]) => [c, b, a, top + a, top + b, top + c]);
  const sides = sidesBetween(corners, paths, layers, twist);
  return createExactMesh(kernel, corners, [...caps, ...sides]);
}

/** Two triangles for each square, divided along its shorter diagonal. */
function sidesBetween(
  corners: readonly Point3[],
  paths: readonly (readonly Point2[])[],
  layers: number,
  twist: number,
): number[] {
  const triangles: number[] = [];
  const count = corners.length / (layers + 1);
  for (let layer = 0; layer < layers; layer += 1) {
    let first = layer * count;
    for (const { length } of paths) {
      for (let index = 0; index < length; index += 1) {
        const [a, b] = [first + index, first + ((index + 1) % length)];
        const [c, d] = [b + count, a + count];
        const excess = distance(corners[a]!, corners[c]!) - distance(corners[b]!, corners[d]!);
        // Of equal diagonals, the one that bulges outwards is taken.
        if (Math.abs(excess) < 1e-9 ? twist > 0 : excess < 0) {
          triangles.push(a, b, c, a, c, d);
        } else {
          triangles.push(a, b, d, b, c, d);
        }
      }
      first += length;
    }
  }
  return triangles;
}

function distance([x, y, z]: Point3, [u, v, w]: Point3): number {
  return Math.hypot(x - u, y - v, z - w);
}

function layersOf(
  points: readonly Point2[],
  extrusion: Pick<TwistedExtrusion, 'height' | 'twist' | 'scale' | 'resolution'>,
): number {
  const { height, twist, scale, resolution } = extrusion;
  const { count, angle, length } = resolution;
  const isEven = scale[0] === scale[1];
  const stretched = points.map(([x, y]): Point2 => [x * (scale[0] - 1), y * (scale[1] - 1)]);
  const forScale = isEven ? 0 : count || Math.hypot(farthest(stretched), height) / length;
  if (count > 0) return Math.ceil(Math.max(forScale, (count * Math.abs(twist)) / 360));
  // The outermost point goes along a spiral, whose narrow end counts.
  const share = isEven ? Math.min(scale[0], 1 / scale[0]) : 1;
  const radius = farthest(points);
  const around = (radius * ((1 + share) / 2) * 2 * Math.PI * twist) / 360;
  const way = Math.hypot(around, radius * (1 - share), height);
  return Math.ceil(Math.max(forScale, Math.min(Math.abs(twist) / angle, way / length)));
}

function farthest(points: readonly Point2[]): number {
  return points.reduce((most, [x, y]) => Math.max(most, Math.hypot(x, y)), 0);
}

function divideSides(
  path: readonly Point2[],
  { segments, scale, resolution }: Pick<TwistedExtrusion, 'segments' | 'scale' | 'resolution'>,
): Point2[] {
  const { count, angle, length } = resolution;
  const sizes = path.map(([x, y], index) => {
    const [u, v] = path[(index + 1) % path.length]!;
    // They may be longer at the top.
    return Math.max(Math.hypot(u - x, v - y), Math.hypot((u - x) * scale[0], (v - y) * scale[1]));
  });
  const wanted = segments ?? (count || Math.ceil(360 / angle));
  const isExact = segments !== undefined || count > 0;
  return distributeParts(sizes, Math.min(MOST_PARTS, wanted)).flatMap((most, index) => {
    const parts = isExact ? most : Math.min(most, Math.ceil(sizes[index]! / length));
    const [x, y] = path[index]!;
    const [u, v] = path[(index + 1) % path.length]!;
    return Array.from({ length: Math.max(1, parts) }, (_, part): Point2 => {
      const share = part / parts;
      return [x + (u - x) * share, y + (v - y) * share];
    });
  });
}

/** Divides the sides with the longest parts, all equal ones together, as long as there are no more parts than wanted. */
function distributeParts(sizes: readonly number[], wanted: number): number[] {
  const parts = sizes.map(() => 1);
  for (let total = parts.length; ;) {
    const lengths = sizes.map((size, index) => size / parts[index]!);
    const longest = lengths.reduce((one, other) => Math.max(one, other), 0);
    const divided = [...lengths.keys()].filter((index) => lengths[index]! > longest * (1 - 1e-9));
    total += divided.length;
    if (total > wanted) return parts;
    for (const index of divided) parts[index]! += 1;
  }
}
