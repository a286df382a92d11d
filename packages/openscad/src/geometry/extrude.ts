import type { CrossSection, Manifold } from 'manifold-3d';
import type { Resolution } from '../modules/fragments.ts';
import type { GeometryKernel, Point2 } from './kernel.ts';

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

/** Straight sides become curved ones, so they are divided before they are turned. */
export function extrudeTwisted(
  { Manifold }: GeometryKernel,
  outline: CrossSection,
  { height, isCentered, twist, slices, segments, scale, resolution }: TwistedExtrusion,
): Manifold {
  const paths = outline.toPolygons();
  const radius = Math.max(...paths.flat().map(([x, y]) => Math.hypot(x, y)));
  const layers = slices ?? layersOf(radius, height, twist, resolution);
  const divided = paths.map((path) => divideSides(path, segments, resolution));
  return Manifold.extrude(
    divided,
    height,
    Math.max(1, Math.min(MOST_LAYERS, Math.round(layers))) - 1,
    -twist,
    scale,
    isCentered,
  );
}

const MOST_LAYERS = 100_000;

function layersOf(
  radius: number,
  height: number,
  twist: number,
  { count, angle, length }: Resolution,
): number {
  if (count > 0) return Math.ceil((count * Math.abs(twist)) / 360);
  const way = Math.hypot((2 * Math.PI * radius * twist) / 360, height); // of the outermost point
  return Math.ceil(Math.min(Math.abs(twist) / angle, way / length));
}

function divideSides(
  path: readonly Point2[],
  segments: number | undefined,
  { count, length }: Resolution,
): Point2[] {
  const sides = path.map((start, index) => {
    const end = path[(index + 1) % path.length]!;
    return { start, end, size: Math.hypot(end[0] - start[0], end[1] - start[1]) };
  });
  const around = sides.reduce((sum, { size }) => sum + size, 0);
  const wanted = segments ?? count;
  return sides.flatMap(({ start, end, size }) => {
    const parts = wanted > 0 ? Math.floor((wanted * size) / around) : Math.ceil(size / length);
    return Array.from({ length: Math.max(1, Math.min(MOST_PARTS, parts)) }, (_, part): Point2 => {
      const share = part / Math.max(1, parts);
      return [start[0] + (end[0] - start[0]) * share, start[1] + (end[1] - start[1]) * share];
    });
  });
}

const MOST_PARTS = 10_000;
