import type { Point } from '@zorlen/nurbs-kernel';
import { type Vector, _vec } from '../../values/vector.ts';
import { type Piece, _pointAndTangent } from './curves.ts';
import type { SidedSurface } from './surfaces.ts';

/** The rounding of files, as a share of the lengths concerned: they round their numbers to seven digits or more. */
const ROUNDING = 1e-7;

/**
 * The plane, cylinder, cone, sphere or torus that a line or a circle sweeps around an axis, or null for any other
 * surface. Many programs write all of them as surfaces of revolution.
 */
export function revolved(generator: Piece, onAxis: Point, axis: Vector): SidedSurface | null {
  const { curve, p0, p1 } = generator;
  const heightOf = (point: Point) => _vec(point).sub(onAxis).dot(axis);
  const footOf = (point: Point) => _vec(onAxis).add(axis.mul(heightOf(point)));
  const awayFrom = (point: Point) => _vec(point).sub(footOf(point));
  const [middle, along] = _pointAndTangent(generator);
  const sided = (surface: SidedSurface['surface'], normal: Vector): SidedSurface => {
    const told = along.cross(axis.cross(awayFrom(middle)));
    return { surface, sense: told.dot(normal) >= 0 ? 1 : -1 };
  };

  if (curve.kind === 'line') {
    const [a, b] = [awayFrom(p0), awayFrom(p1)];
    const size = Math.max(a.length, b.length, _vec(p0).distanceTo(p1));
    const small = ROUNDING * size;
    // The line must lie in one plane with the axis, and on one side of it.
    if (a.cross(b).length > small * size || a.dot(b) < -small * size) return null;
    const rise = heightOf(p1) - heightOf(p0);
    const spread = b.length - a.length;
    const outward = (a.length > b.length ? a : b).normalized();
    const x = outward.toArray();
    if (Math.abs(rise) <= small) {
      const z = axis.toArray();
      return sided({ kind: 'plane', origin: footOf(p0).toArray(), z, x }, axis);
    }
    const origin = footOf(p0).toArray();
    if (Math.abs(spread) <= small) {
      const surface = { kind: 'cylinder', origin, z: axis.toArray(), x, radius: a.length } as const;
      return sided(surface, outward);
    }
    // Cones widen along their axis.
    const z = axis.mul(Math.sign(rise * spread));
    const semi_angle = Math.atan(Math.abs(spread / rise));
    const normal = outward.mul(Math.abs(rise)).sub(z.mul(Math.abs(spread)));
    const cone = { kind: 'cone', origin, z: z.toArray(), x, radius: a.length, semi_angle } as const;
    return sided(cone, normal);
  }

  if (curve.kind !== 'circle') return null;
  const { origin, radius } = curve;
  const side = _vec(curve.z);
  const centre = awayFrom(origin);
  const isFlat =
    Math.abs(side.dot(axis)) <= ROUNDING && Math.abs(centre.dot(side)) <= ROUNDING * radius;
  if (!isFlat) return null;
  const outward = _vec(middle).sub(origin);
  const z = axis.toArray();
  const major = centre.length;
  if (major <= ROUNDING * radius) {
    // Where the face meets itself, it does so along the circle.
    const x = awayFrom(middle).normalized().toArray();
    return sided({ kind: 'sphere', origin: footOf(origin).toArray(), z, x, radius }, outward);
  }
  if (major <= radius) return null;
  const x = centre.normalized().toArray();
  const torus = { kind: 'torus', origin: footOf(origin).toArray(), z, x, major, minor: radius };
  return sided(torus as SidedSurface['surface'], outward);
}
