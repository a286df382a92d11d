import { isClosedTriangleMesh } from '@zorlen/gltf';
import type { BRepBuilderAPI_MakeShape, TopoDS_Shape } from 'replicad-opencascadejs';
import { measureVolume } from '../booleans/measures.ts';
import {
  boxSolidsOf,
  countAround,
  nearestPlaceOn,
  placesAlong,
  type Point,
} from '../booleans/places.ts';
import { takeShapes } from '../booleans/steps.ts';
import { roughBoundsOf } from '../exact-bounds.ts';
import type { OpenCascadeInstance } from '../instance.ts';
import { makeCompound } from '../make-compound.ts';
import { extractShapeFaces } from '../shape-faces.ts';
import { analyzerOf } from '../shape-issues.ts';
import { edgesBetween, flatNormalOf, placesOn } from './face-places.ts';
import type { Wall } from './hollow-solid.ts';

export function isSound(oc: OpenCascadeInstance, shape: TopoDS_Shape): boolean {
  if (shape.IsNull() || shape.NbChildren() === 0) return false;
  const analyzer = analyzerOf(oc, shape);
  analyzer.Init(shape, true);
  return analyzer.IsValid();
}

/**
 * Whether the shape's mesh encloses a volume. OpenCascade finds fault with the inner edges of lofts whose corners become
 * wider or narrower, although nothing is wrong with their walls.
 */
export function isClosed(oc: OpenCascadeInstance, shape: TopoDS_Shape): boolean {
  if (shape.IsNull() || shape.NbChildren() === 0) return false;
  const { vertices, triangles } = extractShapeFaces(oc, shape, mediumMesh);
  return isClosedTriangleMesh([{ positions: vertices, indices: triangles }]);
}

const mediumMesh = { linearTolerance: 0.1, angularTolerance: 0.5 };

/** Whether each round face has its wall. Where a wall is thicker than there is room, its inside lies too near. */
export function areInnerFacesApart(
  oc: OpenCascadeInstance,
  { walled, thickness, tolerance }: Wall,
  offset: Pick<BRepBuilderAPI_MakeShape, 'Generated'>,
): boolean {
  return walled
    .filter((face) => !flatNormalOf(oc, face))
    .every((face) =>
      takeShapes(offset.Generated(face)).every((inner) => {
        if (inner.ShapeType() !== 'TopAbs_FACE') return true;
        const nearest = nearestPlaceOn(oc, face, placesOn(oc, inner)[4]!.point);
        return !nearest || nearest.distance > thickness - tolerance;
      }),
    );
}

/**
 * Mostly, each face that gets a wall has another one at its wall's inside. To ask places takes longer. To count faces is
 * not enough: where walls touch, some are divided, which hides that others are missing.
 */
export function hasInnerFaces(
  { walled }: Wall,
  offset: Pick<BRepBuilderAPI_MakeShape, 'Generated'>,
): boolean {
  return walled.every((face) =>
    takeShapes(offset.Generated(face)).some((inner) => inner.ShapeType() === 'TopAbs_FACE'),
  );
}

/**
 * Asks places within the solid whether they are wall. They should be exactly if a face that gets a wall is nearer than
 * the thickness.
 */
export function hasEachWall(oc: OpenCascadeInstance, wall: Wall, result: TopoDS_Shape): boolean {
  const { solid, openings, walled, thickness } = wall;
  const [whole, rest] = [solid, result].map((shape) => measureVolume(oc, shape).size);
  if (rest! > whole! * (1 - 1e-9)) return false; // what doesn't fit is mostly given back as the whole solid
  const [before, after] = [boxSolidsOf(oc, solid), boxSolidsOf(oc, result)];
  const [skin, mouths] = [walled, openings].map((faces) => makeCompound(oc, faces));
  return placesToAsk(oc, wall).every((place) => {
    const inWall = countAround(oc, after, place);
    if (inWall === undefined || countAround(oc, before, place) !== 1) return true;
    const nearest = nearestPlaceOn(oc, skin!, place);
    if (!nearest || Math.abs(nearest.distance - thickness) < 0.02 * thickness) return true;
    if (inWall > 0 === nearest.distance < thickness) return true;
    // Near an opening, a wall goes on as its slanting face would beyond the rim.
    if (openings.length === 0 || nearest.distance > 3 * thickness) return false;
    const rim = nearestPlaceOn(oc, mouths!, nearest.place);
    return rim !== undefined && rim.distance < 1e-6;
  });
}

const RANDOM_PLACES = 30;

function* placesToAsk(
  oc: OpenCascadeInstance,
  { solid, walled, openings, thickness }: Wall,
): Generator<Point> {
  for (const { edge, normals } of edgesBetween(oc, openings)) {
    const middle = placesAlong(oc, edge, 3)[1]!;
    yield normals.reduce((place, normal) => along(place, normal, -thickness / 2), middle);
  }
  for (const face of walled) {
    const { point, normal } = placesOn(oc, face)[4]!;
    for (const share of [0.5, 1.5]) {
      yield along(point, normal, -share * thickness);
    }
  }
  const { min, max } = roughBoundsOf(oc, solid);
  for (let index = 1; index <= RANDOM_PLACES; index += 1) {
    const at = (axis: number, base: number) =>
      min[axis]! + shareOf(index, base) * (max[axis]! - min[axis]!);
    yield [at(0, 2), at(1, 3), at(2, 5)];
  }
}

const along = (place: Point, direction: Point, distance: number): Point => [
  place[0] + distance * direction[0],
  place[1] + distance * direction[1],
  place[2] + distance * direction[2],
];

/** A sequence that spreads evenly between 0 and 1, for each prime number in another way. */
function shareOf(index: number, prime: number): number {
  let [share, fraction] = [0, 1];
  for (let rest = index; rest > 0; rest = Math.floor(rest / prime)) {
    fraction /= prime;
    share += fraction * (rest % prime);
  }
  return share;
}
