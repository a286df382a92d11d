import type { SampleBuffer } from './draw-triangles.ts';
import type { Surfaces } from './scene.ts';
import type { SeenPoints } from './sight.ts';
import { mix } from './tones.ts';

export interface LinePen {
  /** In samples. */
  readonly width: number;
  /** As 0xBBGGRR. */
  readonly color: number;
  readonly opacity: number;
}

// Parts of a line's nearness
const MAX_ALLOWANCE = 0.01; // a surface farther before the line hides it, however steep it is
const ROUNDING = 1e-5;
const LEAD = 0.002; // what is drawn later, and in the same place, leaves the line visible

/**
 * Draws over the surfaces. Lines lie on their edges, so a line shows where it is as near as the surface, give or take
 * what the surface rises within the width of the line.
 */
export function drawLines(
  target: SampleBuffer & { readonly colors: Uint32Array },
  { x, y, nearness }: SeenPoints,
  { width, color, opacity }: LinePen,
  slopeOf: (triangle: number) => number,
): void {
  const { width: columns, height: rows, top, nearness: nearest, triangles, colors } = target;
  const half = width / 2;

  const isHidden = (at: number, near: number) => {
    const distance = nearest[at]! - near;
    if (distance <= 0) return false;
    if (distance > MAX_ALLOWANCE * near || triangles[at] === 0) return true;
    return distance > slopeOf(triangles[at]! - 1) * (half + 1) + ROUNDING * near;
  };

  for (let segment = 0; segment < x.length; segment += 2) {
    const dx = x[segment + 1]! - x[segment]!;
    const dy = y[segment + 1]! - y[segment]!;
    const length = Math.hypot(dx, dy);
    if (!(length > 0)) continue;
    // One step for each sample along the longer direction, and some samples across at each step
    const isSteep = Math.abs(dy) > Math.abs(dx);
    const stepsPerLength = Math.abs(isSteep ? dy : dx) / length;
    const start = (isSteep ? dy : dx) > 0 ? segment : segment + 1;
    const end = start === segment ? segment + 1 : segment;
    const [along, across] = isSteep ? [y, x] : [x, y];
    const [alongTop, acrossTop] = isSteep ? [top, 0] : [0, top];
    const [alongEnd, acrossEnd] = isSteep ? [rows, columns] : [columns, rows];
    const from = along[start]! - alongTop;
    const reach = along[end]! - along[start]!;
    const overlap = half * stepsPerLength; // closes the gap where two segments meet
    const first = Math.max(0, Math.ceil(from - overlap - 0.5));
    const last = Math.min(alongEnd, Math.ceil(from + reach + overlap - 0.5));
    const thickness = half / stepsPerLength;
    for (let step = first; step < last; step += 1) {
      const part = (step + 0.5 - from) / reach;
      const middle = across[start]! - acrossTop + part * (across[end]! - across[start]!);
      const near = nearness[start]! + part * (nearness[end]! - nearness[start]!);
      const low = Math.max(0, Math.ceil(middle - thickness - 0.5));
      const high = Math.min(acrossEnd, Math.ceil(middle + thickness - 0.5));
      for (let sample = low; sample < high; sample += 1) {
        const at = isSteep ? step * columns + sample : sample * columns + step;
        if (isHidden(at, near)) continue;
        colors[at] = opacity === 1 ? color : mix(colors[at]!, color, opacity);
        nearest[at] = Math.max(nearest[at]!, near * (1 + LEAD));
        triangles[at] = 0;
      }
    }
  }
}

/** How much the nearness of a triangle changes from one sample to the next. */
export function createSlopeOf(
  { triangles }: Pick<Surfaces, 'triangles'>,
  { x, y, nearness }: SeenPoints,
): (triangle: number) => number {
  return (triangle) => {
    const a = triangles[triangle * 3]!;
    const b = triangles[triangle * 3 + 1]!;
    const c = triangles[triangle * 3 + 2]!;
    const bx = x[b]! - x[a]!;
    const by = y[b]! - y[a]!;
    const cx = x[c]! - x[a]!;
    const cy = y[c]! - y[a]!;
    const bn = nearness[b]! - nearness[a]!;
    const cn = nearness[c]! - nearness[a]!;
    return (
      (Math.abs(bn * cy - cn * by) + Math.abs(cn * bx - bn * cx)) / Math.abs(bx * cy - cx * by)
    );
  };
}
