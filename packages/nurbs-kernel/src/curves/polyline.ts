/*
 * Lays points along a curve by comparing its unit tangents. A circle turns evenly, so equal steps
 * do; other curves are halved between their breaks until the tangents at both ends and the middle
 * agree closely enough. The first point is stored up front and each stretch adds only its end, so
 * none is stored twice.
 */
import { dot, norm, type Vector } from '../vectors.ts';
import { breaksBetween } from './breaks.ts';
import type { Curve } from './data.ts';
import { derivativesOn, pointOn } from './evaluate.ts';

/**
 * Bounds a stretch between two breaks to 1024 pieces; where it is reached, the angle may be
 * exceeded.
 */
const MAX_HALVINGS = 10;

/** Points along the curve, so close that it turns by at most `angle` (radians) from one to the next. */
export function polylineOf(curve: Curve, angle: number): Vector[] {
  const points = [pointOn(curve, curve.from)];
  if (curve.kind === 'circle') {
    const count = Math.max(1, Math.ceil((curve.to - curve.from) / angle - 1e-9));
    const step = (curve.to - curve.from) / count;
    for (let i = 1; i <= count; i += 1) points.push(pointOn(curve, curve.from + i * step));
    return points;
  }
  const least = Math.cos(angle);
  const add = (from: number, before: Vector, to: number, halvings: number): void => {
    const middle = (from + to) / 2;
    const between = tangentAt(curve, middle);
    const after = tangentAt(curve, to - 1e-9 * (to - from)); // a corner at `to` belongs to what follows
    // The middle counts because an S-bend can end in the direction it began with.
    const isFlat =
      dot(before, between) >= least && dot(between, after) >= least && dot(before, after) >= least;
    if (isFlat || halvings === 0) {
      points.push(pointOn(curve, to));
      return;
    }
    add(from, before, middle, halvings - 1);
    add(middle, between, to, halvings - 1);
  };
  const breaks = breaksBetween(curve, curve.from, curve.to);
  for (const [i, to] of breaks.slice(1).entries()) {
    add(breaks[i]!, tangentAt(curve, breaks[i]!), to, curve.kind === 'line' ? 0 : MAX_HALVINGS);
  }
  return points;
}

function tangentAt(curve: Curve, t: number): Vector {
  const along = derivativesOn(curve, t, 1)[1]!;
  // Where the curve stands still the tangent stays zero instead of NaN.
  const speed = norm(along) || 1;
  return [along[0] / speed, along[1] / speed, along[2] / speed];
}
