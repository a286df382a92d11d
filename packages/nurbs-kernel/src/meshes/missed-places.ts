import type { ShapeFaces } from '@zorlen/opencascade';
import { Triangle, Vector3 } from 'three';
import { uvBoxOf } from '../bodies/boxes.ts';
import type { BodyData, FaceData } from '../bodies/data.ts';
import { regionOf, type UV } from '../bodies/uv-region.ts';
import { surfaceBreaks } from '../surfaces/breaks.ts';
import type { BsplineSurface } from '../surfaces/data.ts';
import { pointOnSurface } from '../surfaces/evaluate.ts';

const FEW_SPANS = 4; // along u and v: whatever is smaller than a quarter of a face has more
const MOST_SPANS = 32;
const FAR = 3; // times the chord height, which meshes exceed a little

/**
 * For each face the places that its triangles leave far aside. OpenCascade drops lines of a spline surface that are
 * straight somewhere, and with them at times a whole bump on an otherwise flat face.
 */
export function missedPlaces(
  { faces }: BodyData,
  mesh: ShapeFaces,
  chordHeight: number,
): ReadonlyMap<number, readonly UV[]> {
  const missed = new Map<number, readonly UV[]>();
  const groups = [...new Map(mesh.faceGroups.map((group) => [group.faceId, group])).values()];
  for (const [at, face] of faces.entries()) {
    const group = groups[at];
    if (face.surface.kind !== 'bspline' || !group) continue;
    const [us, vs] = spanMiddles(face, face.surface);
    if (us.length < FEW_SPANS || vs.length < FEW_SPANS) continue;
    if (group.count / 3 >= 2 * us.length * vs.length) continue; // there are some for each span
    const places = placesOff(face, us, vs, trianglesOf(mesh, group), FAR * chordHeight);
    if (places.length > 0) missed.set(at, places);
  }
  return missed;
}

function spanMiddles(face: FaceData, surface: BsplineSurface): [number[], number[]] {
  const box = uvBoxOf(face);
  const along = (axis: 'u' | 'v') => {
    const breaks = surfaceBreaks(surface, axis, box[axis]);
    const step = Math.ceil((breaks.length - 1) / MOST_SPANS);
    return breaks.slice(1).flatMap((end, i) => (i % step === 0 ? [(breaks[i]! + end) / 2] : []));
  };
  return [along('u'), along('v')];
}

function trianglesOf(
  { vertices, triangles }: ShapeFaces,
  { start, count }: ShapeFaces['faceGroups'][number],
): Triangle[] {
  const corners = Array.from(triangles.subarray(start, start + count), (point) =>
    new Vector3().fromArray(vertices, 3 * point),
  );
  return Array.from(
    { length: count / 3 },
    (_, at) => new Triangle(corners[3 * at], corners[3 * at + 1], corners[3 * at + 2]),
  );
}

function placesOff(
  face: FaceData,
  us: readonly number[],
  vs: readonly number[],
  triangles: readonly Triangle[],
  limit: number,
): UV[] {
  const [point, nearest] = [new Vector3(), new Vector3()];
  const isNear = (triangle: Triangle) =>
    triangle.closestPointToPoint(point, nearest).distanceTo(point) <= limit;
  let last = triangles[0];
  return us.flatMap((u) =>
    vs.flatMap((v): UV[] => {
      point.set(...(pointOnSurface(face.surface, u, v) as [number, number, number]));
      if (last && isNear(last)) return []; // neighbours mostly lie on the same one
      last = triangles.find(isNear);
      return last || regionOf(face).classify(u, v) !== 'inside' ? [] : [[u, v]];
    }),
  );
}
