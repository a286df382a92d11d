import {
  DoubleSide,
  Matrix3,
  Mesh,
  MeshBasicMaterial,
  Vector3,
  type Intersection,
  type Object3D,
  type Plane,
  type Raycaster,
} from 'three';
import { closedSolidsOf } from './closed-solids.ts';
import { isCutAway, type Cut } from './cuts.ts';
import { facesOf } from './section-caps.ts';

/** Where the pointer meets material that a cut has opened. */
export interface CutFaceHit {
  readonly plane: Plane;
  readonly point: Vector3;
  readonly distance: number;
  /** What was cut open. */
  readonly object: Mesh;
}

/**
 * The drawn planes are larger than what they close, so the material is found as the graphics card finds it: by counting, and
 * by that depth behind the planes.
 */
export function hitCutFace(
  raycaster: Raycaster,
  surfaces: readonly Mesh[],
  cuts: readonly Cut[],
  depth: number,
): CutFaceHit | undefined {
  const { ray } = raycaster;
  const faces = cuts
    .flatMap((cut) => facesOf(cut, cuts))
    .flatMap(({ plane, others }) => {
      if (ray.direction.dot(plane.normal) <= 0) return []; // it is seen from what was taken away
      const point = ray.intersectPlane(plane, new Vector3());
      if (!point || isCutAway(point, others)) return [];
      const distance = ray.origin.distanceTo(point);
      const counted = distance + depth / ray.direction.dot(plane.normal);
      return [{ hit: { plane, point, distance }, counted }];
    })
    .toSorted((one, other) => one.hit.distance - other.hit.distance);
  if (faces.length === 0) return undefined;
  const crossings = closedSolidsOf(surfaces).map((solid) => ({
    object: solid[0]!,
    all: solid.flatMap((surface) => crossingsOf(surface, raycaster)),
  }));
  for (const { hit, counted } of faces) {
    const opened = crossings.find(({ all }) => isWithin(counted, all));
    if (opened) return { ...hit, object: opened.object };
  }
  return undefined;
}

interface Crossing {
  readonly distance: number;
  readonly isWayOut: boolean;
}

/** Whoever leaves a solid more often than they enter it behind a point begins within it. */
function isWithin(distance: number, crossings: readonly Crossing[]): boolean {
  const behind = crossings.filter((crossing) => crossing.distance > distance);
  return behind.reduce((depth, { isWayOut }) => depth + (isWayOut ? 1 : -1), 0) > 0;
}

const bothSides = new MeshBasicMaterial({ side: DoubleSide });

/** The inner sides count too, which closed solids don't draw. */
function crossingsOf(surface: Mesh, raycaster: Raycaster): Crossing[] {
  const { material, matrixWorld } = surface;
  const hits: Intersection<Object3D>[] = [];
  surface.material = bothSides;
  surface.raycast(raycaster, hits);
  surface.material = material;
  const turn = new Matrix3().getNormalMatrix(matrixWorld);
  return hits.map(({ distance, face }) => ({
    distance,
    isWayOut: face!.normal.clone().applyNormalMatrix(turn).dot(raycaster.ray.direction) > 0,
  }));
}
