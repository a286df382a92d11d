import type { CoEdge } from '../../bodies/data.ts';
import type { Curve } from '../../curves/data.ts';
import { pointOn } from '../../curves/evaluate.ts';
import { noResult } from '../../runtime/failures.ts';
import { closestOnSurface } from '../../surfaces/closest.ts';
import { evaluateSurface } from '../../surfaces/evaluate.ts';
import { add, cross, dot, norm, scaled, subtract, type Vector } from '../../vectors.ts';
import { curveThrough } from '../refit/recognise.ts';
import type { Reformed } from './sections.ts';

/** A round as an edge lies on it. */
interface RoundSide {
  readonly use: CoEdge;
  readonly form: Reformed;
}

/**
 * The curve where two rounds meet, in place of the old one. It begins where both run smoothly into a third face, so it
 * can't be found by its distance from them. But places as far across the first round as the old ones are known to be on
 * it, and their partners on the other one are near the old partners.
 */
export function mitreBetween(old: Curve, one: RoundSide, other: RoundSide): Curve {
  const pointAt = (t: number): Vector => {
    const [a, b] = [one, other].map(({ use }) => pointOn(use.uv, t).slice(0, 2)) as [UV, UV];
    const [alongA, alongB] = [1 - one.form.across, 1 - other.form.across];
    for (let round = 0; round < MOST_STEPS; round += 1) {
      const [onA, onB] = [derivativesAt(one, a), derivativesAt(other, b)];
      const gap = subtract(onA.point, onB.point);
      if (norm(gap) <= 1e-13 * (1 + norm(onA.point))) break;
      const [byA, byB, acrossB] = solved(gap, [scaled(onA.along, -1), onB.along, onB.across]);
      a[alongA]! += byA;
      b[alongB]! += byB;
      const [low, high] = other.form.range;
      b[other.form.across] = Math.min(high, Math.max(low, b[other.form.across] + acrossB));
    }
    const [onA, onB] = [derivativesAt(one, a).point, derivativesAt(other, b).point];
    return scaled(add(onA, onB), 0.5);
  };
  const places = [0, 0.02, 0.1, 0.5, 0.9, 0.98, 1].map((share) =>
    pointAt(old.from + share * (old.to - old.from)),
  );
  const surfaces = [one, other].map(({ form }) => form.surface);
  const areCommon = places.every((place) =>
    surfaces.every((surface) => closestOnSurface(surface, place).distance <= 1e-7),
  );
  const curve = areCommon ? curveThrough(pointAt, old, 5e-8) : null;
  if (curve) return curve;
  throw noResult('rounds of this section do not meet at a corner');
}

type UV = [u: number, v: number];

function derivativesAt({ form: { surface, across } }: RoundSide, [u, v]: UV) {
  const at = evaluateSurface(surface, u, v, 1);
  return across === 0
    ? { point: at.point, along: at.v, across: at.u }
    : { point: at.point, along: at.u, across: at.v };
}

/** The shares of three directions that make up a way, or of the first two alone where all lie in one plane. */
function solved(way: Vector, [a, b, c]: readonly [Vector, Vector, Vector]): Vector {
  const volume = dot(cross(a, b), c);
  if (Math.abs(volume) > 1e-9 * norm(a) * norm(b) * norm(c)) {
    return [
      dot(cross(way, b), c) / volume,
      dot(cross(a, way), c) / volume,
      dot(cross(a, b), way) / volume,
    ];
  }
  const normal = cross(a, b);
  const size = dot(normal, normal);
  return [dot(cross(way, b), normal) / size, dot(cross(a, way), normal) / size, 0];
}

const MOST_STEPS = 60;
