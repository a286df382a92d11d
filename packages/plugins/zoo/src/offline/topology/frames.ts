import { cross, dot, normalize, scaled, type Vector } from '@zorlen/kinematics/vectors';
import { badRequest } from '../errors.ts';
import { along, type OfflineFrame } from '../frames.ts';
import type { Face, OpenCascadeInstance } from '../native-types.ts';
import { readCoordinates } from '../native-values.ts';
import { isReversed } from '../sketch/segments.ts';

const MIN_LENGTH = 1e-6;

/** The frame of a flat face's own plane, whose z points out of the solid. Curved faces have none. */
export function planarFaceFrame(oc: OpenCascadeInstance, face: Face): OfflineFrame | undefined {
  const surface = new oc.BRepAdaptor_Surface(face, true);
  if (surface.GetType() !== 'GeomAbs_Plane') return undefined;
  const position = surface.Plane().Position();
  const x = readCoordinates(position.XDirection());
  const y = scaled(readCoordinates(position.YDirection()), isReversed(face) ? -1 : 1);
  return { origin: readCoordinates(position.Location()), x, y, z: cross(x, y) };
}

/**
 * The frame in which sketches on a flat face are drawn. Its y runs along the extrusion that made the face, else up;
 * on a face that looks up, x and y are those of the scene.
 */
export function faceSketchFrame(
  oc: OpenCascadeInstance,
  face: Face,
  sweepDirection?: Vector,
): OfflineFrame {
  const plane = planarFaceFrame(oc, face);
  if (!plane) throw badRequest('Cannot sketch on a non-planar face');
  const { z } = plane;
  const origin = scaled(z, dot(plane.origin, z));
  const upwards = sweepDirection && withinPlane(sweepDirection, z);
  if (upwards && Math.hypot(...upwards) > MIN_LENGTH) {
    const y = normalize(upwards);
    return { origin, x: cross(y, z), y, z };
  }
  const horizontal = cross([0, 0, 1], z);
  const isHorizontalFace = Math.hypot(...horizontal) < MIN_LENGTH;
  const x = normalize(withinPlane(isHorizontalFace ? [z[2] > 0 ? 1 : -1, 0, 0] : horizontal, z));
  return { origin, x, y: cross(z, x), z };
}

function withinPlane(direction: Vector, normal: Vector): Vector {
  return along(direction, normal, -dot(direction, normal));
}
