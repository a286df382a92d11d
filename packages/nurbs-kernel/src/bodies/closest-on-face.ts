/*
 * Finds the point of a trimmed face that is nearest to a target, with its surface parameters and
 * its distance. The nearest point of the untrimmed surface is tried first, then the rim, and on
 * free-form surfaces also a search that starts from sampled places within the face. Those samples
 * are kept for each face object, so its surface and loops must not change afterwards.
 */
import { closestOnCurve } from '../curves/closest.ts';
import { pointOn } from '../curves/evaluate.ts';
import { closestOnSurface, refineOnSurface, type PointOfSurface } from '../surfaces/closest.ts';
import { pointOnSurface } from '../surfaces/evaluate.ts';
import type { Vector } from '../vectors.ts';
import type { BodyData, FaceData } from './data.ts';
import { regionOf } from './uv-region.ts';

/** The nearest point of a face, its rim included. */
export function closestOnFace(data: BodyData, face: FaceData, target: Vector): PointOfSurface {
  const { surface } = face;
  const region = regionOf(face);
  const isOn = ({ u, v }: PointOfSurface) => region.classify(u, v) !== 'outside';
  const onSurface = closestOnSurface(surface, target);
  // No point of the face can be nearer than the nearest one of its whole surface, so the rim need
  // not be searched.
  if (isOn(onSurface)) return onSurface;
  const onRim = closestOnRim(data, face, target);
  // A free-form surface may come near again elsewhere, and there within the face.
  if (surface.kind !== 'bspline' && surface.kind !== 'offset' && surface.kind !== 'revolution') {
    return onRim;
  }
  const inside = refineOnSurface(surface, target, ...nearestPlace(face, target));
  // The refinement knows nothing of the loops and may slide out of the face, so its result has to
  // pass the region again.
  return inside.distance < onRim.distance && isOn(inside) ? inside : onRim;
}

function closestOnRim(data: BodyData, { loops }: FaceData, target: Vector): PointOfSurface {
  // If no edge has a curve, this comes back as it is: infinitely far, and so within no tolerance.
  let best: PointOfSurface = { point: target, u: 0, v: 0, distance: Infinity };
  for (const { edge, uv } of loops.flat()) {
    const { curve } = data.edges[edge]!;
    if (!curve) continue;
    const found = closestOnCurve(curve, target);
    if (found.distance >= best.distance) continue;
    // The edge's parameter also serves for its image on the surface, which saves a second search
    // there.
    const [u, v] = pointOn(uv, found.t);
    best = { point: found.point, u, v, distance: found.distance };
  }
  return best;
}

const GRID = 8;

const grids = new WeakMap<FaceData, readonly (readonly [u: number, v: number])[]>();

/** The nearest of some places all over the face. */
function nearestPlace(face: FaceData, target: Vector): readonly [u: number, v: number] {
  const places = grids.getOrInsertComputed(face, () => {
    const region = regionOf(face);
    const { u, v } = region.box;
    // The half step keeps the samples off the border of the box: from 0 to 8 they are 0.5, 1.5 and
    // so on up to 7.5.
    const along = ([from, to]: readonly [number, number]) =>
      Array.from({ length: GRID }, (_, at) => from + ((to - from) * (at + 0.5)) / GRID);
    const all = along(u).flatMap((atU) => along(v).map((atV) => [atU, atV] as const));
    // The region's middle comes first and unchecked, so there is a place to start from even where
    // a narrow face slips between all 64 samples.
    return [region.middle, ...all.filter((place) => region.classify(...place) === 'inside')];
  });
  const distanceAt = ([u, v]: readonly [number, number]) => {
    const [x, y, z] = pointOnSurface(face.surface, u, v);
    return (x - target[0]) ** 2 + (y - target[1]) ** 2 + (z - target[2]) ** 2;
  };
  let nearest = { place: places[0]!, distance: Infinity };
  for (const place of places) {
    const distance = distanceAt(place);
    if (distance < nearest.distance) nearest = { place, distance };
  }
  return nearest.place;
}
