import type { OpenCascadeInstance } from '@zorlen/opencascade';
import type { Body } from '../bodies/body.ts';
import type { FaceData } from '../bodies/data.ts';
import { withSurface } from '../bodies/new-surface.ts';
import type { BrepId, KernelFace, Point } from '../records.ts';
import { findSpan } from '../curves/basis.ts';
import { pointOn } from '../curves/evaluate.ts';
import type { Kernel } from '../objects.ts';
import { invalidInput } from '../runtime/failures.ts';
import type { BsplineSurface } from '../surfaces/data.ts';
import { add, dot, scaled, subtract, unit, type Vector } from '../vectors.ts';
import { pushed } from './push.ts';
import { SEAM, seamsOf, withRegionMoved } from './region-moves.ts';
import { seamTurnedAway } from './seam-turned.ts';

/**
 * New bodies with one face moved within a region, while its edges and all other faces stay. `continuity` tells how the
 * region joins what stays: 0 with a crease, 1 in one direction, 2 also with one curvature.
 */
export interface FaceBumpCalls {
  /**
   * Moves the point, and less of the face the farther it lies off, up to the radius. With a normal, the face has that one
   * at the point afterwards. Where edges lie within the radius, it fails, or takes a smaller one with `shrinks`.
   */
  push_face(
    brep: BrepId,
    face: KernelFace,
    at: Point,
    move: Point,
    normal: readonly number[],
    radius: number,
    continuity: number,
    shrinks: boolean,
  ): BrepId;
  /** Regions are given by their corners, x, y and z one after the other. */
  warp_face(
    brep: BrepId,
    face: KernelFace,
    region: readonly number[],
    move: Point,
    continuity: number,
  ): BrepId;
  /** Presses the region onto a plane. */
  flatten_face(
    brep: BrepId,
    face: KernelFace,
    region: readonly number[],
    origin: Point,
    normal: Point,
    continuity: number,
  ): BrepId;
}

/** The face's surface gets more control points within the region, and those whose influence ends there move. */
export function faceBumpCalls({ oc, bodies }: Kernel): FaceBumpCalls {
  const change = (id: number, item: KernelFace, place: Point, to: (face: FaceData) => Bump) => {
    const given = bodies.get(id);
    if (item.body !== id || !given.data.faces[item.index]) {
      throw invalidInput('the face belongs to another body');
    }
    const turned = seamTurnedAway(oc, given, item.index, place);
    try {
      const body = turned ?? given;
      return bodies.add(bumped(oc, body, item.index, to(body.data.faces[item.index]!)));
    } finally {
      turned?.release();
    }
  };
  return {
    push_face: (id, item, at, move, normal, radius, level, shrinks) =>
      change(id, item, at, (face) => {
        for (let reach = radius; ; reach *= 0.9) {
          const bump = pushed(face, at, move, normal, reach, level);
          const moved = movedRim(face, bump);
          if (!moved) return bump;
          if (!shrinks || reach < radius / 4) {
            throw invalidInput(
              `${moved}, which stays where it is, lies within ${radius} of the point`,
            );
          }
        }
      }),
    warp_face: (id, item, region, move, level) =>
      change(id, item, middleOf(region), (face) =>
        withRegionMoved(face, region, level, (pole) => add(pole, move)),
      ),
    flatten_face: (id, item, region, origin, normal, level) =>
      change(id, item, middleOf(region), (face) => {
        const across = unit(normal);
        const ontoPlane = (pole: Vector) =>
          subtract(pole, scaled(across, dot(subtract(pole, origin), across)));
        return withRegionMoved(face, region, level, ontoPlane);
      }),
  };
}

function middleOf(region: readonly number[]): Point {
  const corners = Array.from(
    { length: region.length / 3 },
    (_, at) => region.slice(3 * at, 3 * at + 3) as unknown as Vector,
  );
  return scaled(corners.reduce(add), 1 / corners.length);
}

/** A surface with some of its poles moved, and which ones these are. */
export interface Bump {
  readonly surface: BsplineSurface;
  readonly isMoved: (pole: number) => boolean;
}

function bumped(oc: OpenCascadeInstance, body: Body, face: number, bump: Bump): Body {
  const moved = movedRim(body.data.faces[face]!, bump);
  if (moved) {
    throw invalidInput(`the region reaches ${moved}, which stays where it is`);
  }
  return withSurface(oc, body, face, { surface: bump.surface });
}

const RIM_PLACES = 200; // along each edge

/** The edge of the face that a bump would move, in words, or null. */
function movedRim(face: FaceData, { surface, isMoved }: Bump): string | null {
  const { degreeU, degreeV, knotsU, knotsV } = surface;
  const countV = knotsV.length - degreeV - 1;
  const moved = face.loops.flat().find(({ uv }) =>
    Array.from({ length: RIM_PLACES + 1 }, (_, at) => {
      const [u, v] = pointOn(uv, uv.from + ((uv.to - uv.from) * at) / RIM_PLACES);
      return [findSpan(degreeU, knotsU, u), findSpan(degreeV, knotsV, v)] as const;
    }).some(([spanU, spanV]) => {
      for (let i = spanU - degreeU; i <= spanU; i += 1) {
        for (let j = spanV - degreeV; j <= spanV; j += 1) if (isMoved(i * countV + j)) return true;
      }
      return false;
    }),
  );
  if (!moved) return null;
  return seamsOf(face).has(moved.edge) ? SEAM : 'an edge of the face';
}
