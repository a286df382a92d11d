import { cross, dot, normalize, scaled, type Vector } from '@zorlen/kinematics/vectors';
import { badRequest } from '../errors.ts';
import { along, subtract, type OfflineFrame } from '../frames.ts';
import type { Face, Native, OpenCascadeInstance } from '../native-types.ts';
import { readCoordinates } from '../native-values.ts';
import { isReversed } from '../sketch/segments.ts';

const MIN_LENGTH = 1e-6;

/** The frame of a flat face's own plane, whose z points out of the solid. Curved faces have none. */
export function planarFaceFrame(oc: OpenCascadeInstance, face: Face): OfflineFrame | undefined {
  const plane = planeOfSurface(oc, new oc.BRepAdaptor_Surface(face, true));
  if (!plane) return undefined;
  const y = scaled(plane.y, isReversed(face) ? -1 : 1);
  return { ...plane, y, z: cross(plane.x, y) };
}

function planeOfSurface(
  oc: OpenCascadeInstance,
  surface: Native<'BRepAdaptor_Surface'>,
): Omit<OfflineFrame, 'z'> | undefined {
  switch (surface.GetType()) {
    case 'GeomAbs_Plane': {
      const position = surface.Plane().Position();
      return {
        origin: readCoordinates(position.Location()),
        x: readCoordinates(position.XDirection()),
        y: readCoordinates(position.YDirection()),
      };
    }
    case 'GeomAbs_BSplineSurface':
      return planeThroughSamples(oc, surface);
    default:
      return undefined;
  }
}

const SAMPLES = [0, 0.3, 0.7, 1];

/** Solids that were scaled by unequal factors have only free-form faces, and many of them are flat. */
function planeThroughSamples(
  oc: OpenCascadeInstance,
  surface: Native<'BRepAdaptor_Surface'>,
): Omit<OfflineFrame, 'z'> | undefined {
  const [uMin, uMax] = [surface.FirstUParameter(), surface.LastUParameter()];
  const [vMin, vMax] = [surface.FirstVParameter(), surface.LastVParameter()];
  const origin = new oc.gp_Pnt();
  const [alongU, alongV] = [new oc.gp_Vec(), new oc.gp_Vec()];
  surface.D1((uMin + uMax) / 2, (vMin + vMax) / 2, origin, alongU, alongV);
  const x = normalize(readCoordinates(alongU));
  const z = normalize(cross(x, readCoordinates(alongV)));
  const center = readCoordinates(origin);
  const isFlat = SAMPLES.every((u) =>
    SAMPLES.every((v) => {
      const point = surface.Value(uMin + (uMax - uMin) * u, vMin + (vMax - vMin) * v);
      return Math.abs(dot(subtract(readCoordinates(point), center), z)) < MIN_LENGTH;
    }),
  );
  return isFlat ? { origin: center, x, y: cross(z, x) } : undefined;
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
