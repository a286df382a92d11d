import type { Point, Region } from '../region.ts';

/** The contours of a region as points that stand close together, numbered from one contour to the next. */
export interface Samples {
  /** x and y of each, in micrometres. */
  readonly coords: Float64Array;
  /** The one that follows on the same contour. */
  readonly next: Uint32Array;
  readonly previous: Uint32Array;
}

export function sampleContours(region: Region, spacing: number): Samples {
  const coords: number[] = [];
  const next: number[] = [];
  for (const contour of region) {
    const first = next.length;
    for (const [index, { x, y }] of contour.entries()) {
      const end = contour[(index + 1) % contour.length]!;
      const steps = Math.max(1, Math.ceil(Math.hypot(end.x - x, end.y - y) / spacing));
      for (let step = 0; step < steps; step += 1) {
        const share = step / steps;
        coords.push(x + (end.x - x) * share, y + (end.y - y) * share);
        next.push(next.length + 1);
      }
    }
    if (next.length > first) next[next.length - 1] = first;
  }
  const previous = new Uint32Array(next.length);
  for (const [sample, following] of next.entries()) previous[following] = sample;
  return { coords: Float64Array.from(coords), next: Uint32Array.from(next), previous };
}

export function pointOf({ coords }: Samples, sample: number): Point {
  return { x: coords[sample * 2]!, y: coords[sample * 2 + 1]! };
}
