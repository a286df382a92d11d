import { cross, dot, norm, scaled, unit, type Vector, add } from '../vectors.ts';
import type { Surface } from './data.ts';
import { evaluateSurface, normalOfSurface } from './evaluate.ts';

export interface SurfaceCurvature {
  readonly point: Vector;
  /** The larger curvature: positive where the surface curves away from the normal. */
  readonly k1: number;
  readonly k2: number;
  readonly d1: Vector;
  readonly d2: Vector;
}

/** How the surface bends as seen from the side of its own normal, or from the other one. */
export function curvatureOf(
  surface: Surface,
  u: number,
  v: number,
  isNatural: boolean,
): SurfaceCurvature {
  const at = evaluateSurface(surface, u, v, 2);
  const own = normalOfSurface(surface, u, v);
  const normal = isNatural ? own : scaled(own, -1);
  // Along two perpendicular tangents, the bends make a symmetric matrix.
  const x = unit(norm(at.u) > 0 ? at.u : at.v);
  const y = cross(normal, x);
  const bend = (a: Vector, b: Vector): number => {
    const [au, av] = inParameters(at, a);
    const [bu, bv] = inParameters(at, b);
    return -(
      au * bu * dot(at.uu, normal) +
      (au * bv + av * bu) * dot(at.uv, normal) +
      av * bv * dot(at.vv, normal)
    );
  };
  const [xx, xy, yy] = [bend(x, x), bend(x, y), bend(y, y)];
  const middle = (xx + yy) / 2;
  const spread = Math.hypot((xx - yy) / 2, xy);
  const angle = Math.atan2(2 * xy, xx - yy) / 2;
  const d1 = add(scaled(x, Math.cos(angle)), scaled(y, Math.sin(angle)));
  return { point: at.point, k1: middle + spread, k2: middle - spread, d1, d2: cross(normal, d1) };
}

/** A tangent as shares of the derivatives by u and by v. */
function inParameters(
  { u, v }: ReturnType<typeof evaluateSurface>,
  tangent: Vector,
): readonly [u: number, v: number] {
  const [e, f, g] = [dot(u, u), dot(u, v), dot(v, v)];
  const [p, q] = [dot(tangent, u), dot(tangent, v)];
  const determinant = e * g - f * f;
  return [(p * g - q * f) / determinant, (q * e - p * f) / determinant];
}
