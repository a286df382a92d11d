/*
 * Translates a surface into the record that is handed out, case by case by its kind, with an
 * offset's basis translated by the same function. Arrays such as poles and knots are passed on and
 * not copied, so a change to them through the record would reach the surface as well.
 */
import type { Placement, SurfaceRecord } from '../records.ts';
import { recordOf } from '../curves/calls.ts';
import type { Frame, Surface } from './data.ts';

/** The surface as callers see it. */
export function surfaceRecordOf(surface: Surface): SurfaceRecord {
  // Two opposite corners, not one range for each parameter: u from 0 to 6 and v from 1 to 2 give
  // [[0, 1], [6, 2]]. Infinite ends stay infinite here.
  const uv_domain = [
    [surface.u[0], surface.v[0]],
    [surface.u[1], surface.v[1]],
  ] as const;
  switch (surface.kind) {
    case 'plane':
      return { kind: 'plane', uv_domain, placement: placementOf(surface.frame) };
    case 'cylinder':
    case 'sphere': {
      const { kind, frame, radius } = surface;
      return { kind, uv_domain, placement: placementOf(frame), radius };
    }
    case 'cone':
      // Angles are kept in radians inside and leave in degrees: π/6 becomes 30.
      return {
        kind: 'cone',
        uv_domain,
        placement: placementOf(surface.frame),
        radius: surface.radius,
        semi_angle_deg: (surface.halfAngle * 180) / Math.PI,
      };
    case 'torus':
      return {
        kind: 'torus',
        uv_domain,
        placement: placementOf(surface.frame),
        major_radius: surface.major,
        minor_radius: surface.minor,
      };
    // The basis keeps a `uv_domain` of its own, which may differ from the offset's.
    case 'offset': {
      const basis = surfaceRecordOf(surface.basis);
      return { kind: 'offset', uv_domain, basis, extended: null, distance: surface.distance };
    }
    case 'bspline':
      return {
        kind: 'bspline',
        uv_domain,
        u_degree: surface.degreeU,
        v_degree: surface.degreeV,
        u_knots: surface.knotsU,
        v_knots: surface.knotsV,
        poles: surface.poles,
        weights: surface.weights,
      };
    case 'extrusion': {
      const { kind, curve, direction } = surface;
      return { kind, uv_domain, curve: recordOf(curve, false), direction };
    }
    case 'revolution':
      return { kind: 'revolution', uv_domain };
  }
}

const placementOf = ({ origin, x, y, z }: Frame): Placement => ({
  origin,
  x_dir: x,
  y_dir: y,
  z_dir: z,
});
