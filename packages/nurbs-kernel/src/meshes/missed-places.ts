import type { ShapeFaces } from '@zorlen/opencascade';
import { Vector3 } from 'three';
import type { MeshBVH } from 'three-mesh-bvh';
import { boxOfFace, uvBoxOf } from '../bodies/boxes.ts';
import type { BodyData, FaceData } from '../bodies/data.ts';
import { integrateFace } from '../bodies/face-integral.ts';
import { regionOf, type UV } from '../bodies/uv-region.ts';
import { noResult } from '../runtime/failures.ts';
import { surfaceBreaks } from '../surfaces/breaks.ts';
import type { BsplineSurface } from '../surfaces/data.ts';
import { pointOnSurface } from '../surfaces/evaluate.ts';
import { distance, norm } from '../vectors.ts';
import { createTree } from './bvh.ts';
import { crossOf } from './triangles.ts';

// Along u and v each: the triangles of a spring's one long face may leave out any stretch of it.
const LEAST_PLACES = 8;
const MOST_PLACES = 32;
const FAR = 3; // times the chord height, which meshes exceed a little

/**
 * For each face the places that its triangles leave far aside. OpenCascade drops lines of a spline surface that are
 * straight somewhere, and with them at times a whole bump on an otherwise flat face, or long stretches of a spring.
 */
export function missedPlaces(
  data: BodyData,
  mesh: ShapeFaces,
  chordHeight: number,
): ReadonlyMap<number, readonly UV[]> {
  const missed = new Map<number, readonly UV[]>();
  const corners = cornersByFace(mesh);
  for (const [at, face] of data.faces.entries()) {
    if (face.surface.kind !== 'bspline') continue;
    const own = corners[at]!;
    if (own.length === 0 && isSliver(data, at, chordHeight)) continue;
    const tree = own.length > 0 ? createTree(mesh.vertices, own) : null;
    const places = placesOff(face, face.surface, tree, FAR * chordHeight);
    if (places.length > 0) missed.set(at, places);
  }
  return missed;
}

/** Whether a face is narrower than what meshes may leave out. */
const isSliver = (data: BodyData, face: number, chordHeight: number): boolean =>
  areaOf(data.faces[face]!) <= chordHeight * distance(...boxOfFace(data, face));

const areaOf = (face: FaceData): number => integrateFace(face, [0, 0, 0], () => true).sums[0]!;

const cornersByFace = ({ faceGroups, triangles }: ShapeFaces): Uint32Array[] =>
  faceGroups.map(({ start, count }) => triangles.subarray(start, start + count));

function placesOff(
  face: FaceData,
  surface: BsplineSurface,
  tree: MeshBVH | null,
  limit: number,
): UV[] {
  const point = new Vector3();
  const nearest = { point: new Vector3(), distance: 0, faceIndex: 0 };
  const isNear = () => {
    const found = tree?.closestPointToPoint(point, nearest, limit, limit);
    return found ? found.distance <= limit : false;
  };
  const box = uvBoxOf(face);
  const vs = placesAlong(surfaceBreaks(surface, 'v', box.v));
  return placesAlong(surfaceBreaks(surface, 'u', box.u)).flatMap((u) =>
    vs.flatMap((v): UV[] => {
      point.set(...(pointOnSurface(surface, u, v) as [number, number, number]));
      return isNear() || regionOf(face).classify(u, v) !== 'inside' ? [] : [[u, v]];
    }),
  );
}

/** Places in the middle of spans, or of parts of them where there are few. */
function placesAlong(breaks: readonly number[]): number[] {
  const spans = breaks.length - 1;
  const step = Math.ceil(spans / MOST_PLACES);
  const parts = Math.ceil(LEAST_PLACES / spans);
  return breaks.slice(1).flatMap((end, span) => {
    const start = breaks[span]!;
    const isSkipped = span % step !== 0;
    return Array.from(
      { length: isSkipped ? 0 : parts },
      (_, part) => start + ((end - start) * (part + 0.5)) / parts,
    );
  });
}

const MOST_OFF = 0.25; // the few triangles around a thin wire have a tenth less area than its skin

/** Refuses a mesh that leaves out much of one of these faces, or has spikes there. */
export function checkAreas({ faces }: BodyData, mesh: ShapeFaces, checked: Iterable<number>): void {
  const corners = cornersByFace(mesh);
  const vertices = Float64Array.from(mesh.vertices);
  for (const at of checked) {
    const own = corners[at]!;
    let area = 0;
    for (let triangle = 0; triangle < own.length / 3; triangle += 1) {
      area += norm(crossOf(vertices, own, triangle)) / 2;
    }
    if (Math.abs(area / areaOf(faces[at]!) - 1) <= MOST_OFF) continue;
    throw noResult(`the mesh leaves out much of face ${at}, or has spikes; try another tolerance`);
  }
}
