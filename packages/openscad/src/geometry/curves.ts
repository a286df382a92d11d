import type { Point2 } from './kernel.ts';

/** Points on a Bézier curve behind its first one, given the ends and what lies between them. */
export function curvePoints(controls: readonly Point2[], steps: number): Point2[] {
  return Array.from({ length: steps }, (_, step) => pointAt(controls, (step + 1) / steps));
}

function pointAt(controls: readonly Point2[], share: number): Point2 {
  if (controls.length === 1) return controls[0]!;
  const nearer = controls.slice(1).map(([x, y], index): Point2 => {
    const [u, v] = controls[index]!;
    return [u + (x - u) * share, v + (y - v) * share];
  });
  return pointAt(nearer, share);
}
