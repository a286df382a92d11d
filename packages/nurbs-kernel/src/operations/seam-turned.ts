import type { OpenCascadeInstance } from '@zorlen/opencascade';
import type { Body } from '../bodies/body.ts';
import type { BodyData } from '../bodies/data.ts';
import { withSurface } from '../bodies/new-surface.ts';
import { movedCurve, movedSurface, movePoint, turnAround, type Matrix } from '../placements.ts';
import type { Surface } from '../surfaces/data.ts';
import { cross, distance, dot, norm, scaled, subtract, unit, type Vector } from '../vectors.ts';

const FAR_ENOUGH = -0.5; // the cosine of the way around from the seam

/**
 * A copy whose round face has its seam on the far side of a place, as it may lie anywhere. Null where it lies far enough
 * already, or where more than the flat ends of the face hold on to it.
 */
export function seamTurnedAway(
  oc: OpenCascadeInstance,
  body: Body,
  index: number,
  place: Vector,
): Body | null {
  return withSeamMoved(oc, body, index, (surface, isWhole) => motionAway(surface, isWhole, place));
}

/** A copy whose round faces have their seams elsewhere, by an angle about their axes, wherever they are free to turn. */
export function withSeamsTurned(oc: OpenCascadeInstance, body: Body, angle: number): Body {
  let result = body.duplicate();
  for (const [index, { surface }] of body.data.faces.entries()) {
    if (!('frame' in surface) || surface.kind === 'plane') continue;
    const { origin, z } = surface.frame;
    const turned = withSeamMoved(oc, result, index, () => turnAround(origin, z, angle));
    if (!turned) continue;
    result.release();
    result = turned;
  }
  return result;
}

function withSeamMoved(
  oc: OpenCascadeInstance,
  body: Body,
  index: number,
  motionOf: (surface: Surface, isWhole: boolean) => Matrix | null,
): Body | null {
  const { data } = body;
  const { surface, loops } = data.faces[index]!;
  const own = loops.flat().map(({ edge }) => edge);
  const rims = own.filter(
    (edge) => data.edges[edge]!.curve && own.indexOf(edge) === own.lastIndexOf(edge),
  );
  if (rims.length === own.length || !isFreeToTurn(data, index, own, rims)) return null;
  const motion = motionOf(surface, rims.length === 0);
  if (!motion || !rims.every((edge) => keepsPlace(data, edge, motion))) return null;
  const vertices = own.flatMap((edge) => [data.edges[edge]!.start, data.edges[edge]!.end]);
  return withSurface(oc, body, index, {
    surface: movedSurface(surface, motion),
    curves: new Map(
      own.flatMap((edge) => {
        const { curve } = data.edges[edge]!;
        return curve ? [[edge, movedCurve(curve, motion)]] : [];
      }),
    ),
    points: new Map(
      vertices.map((vertex) => [vertex, movePoint(motion, data.vertices[vertex]!.point)]),
    ),
  });
}

/** Whether nothing but flat faces and the face's own edges meet its edges and corners. */
function isFreeToTurn(
  { edges, faces }: BodyData,
  index: number,
  own: readonly number[],
  rims: readonly number[],
): boolean {
  const corners = new Set(own.flatMap((edge) => [edges[edge]!.start, edges[edge]!.end]));
  return (
    edges.every(
      ({ start, end }, edge) => own.includes(edge) || !(corners.has(start) || corners.has(end)),
    ) &&
    faces.every(
      ({ surface, loops }, face) =>
        face === index ||
        surface.kind === 'plane' ||
        !loops.flat().some(({ edge }) => rims.includes(edge)),
    )
  );
}

/** A turn about the axis of the surface or, for a whole ball, about its centre. */
function motionAway(surface: Surface, isWhole: boolean, place: Vector): Matrix | null {
  if (!('frame' in surface) || surface.kind === 'plane') return null;
  const { origin, x, z } = surface.frame;
  const offset = subtract(place, origin);
  const isBall = surface.kind === 'sphere' && isWhole;
  const out = isBall ? offset : subtract(offset, scaled(z, dot(offset, z)));
  if (!(norm(out) > 0) || dot(unit(out), x) < FAR_ENOUGH) return null;
  const target = scaled(unit(out), -1);
  const axis = cross(x, target);
  const angle = Math.atan2(norm(axis), dot(x, target));
  return turnAround(origin, norm(axis) > 1e-9 ? unit(axis) : z, angle);
}

/** Whether an edge is a whole circle that turns within itself. */
function keepsPlace({ edges }: BodyData, edge: number, motion: Matrix): boolean {
  const { curve, start, end } = edges[edge]!;
  if (curve?.kind !== 'circle' || start !== end) return false;
  const turned = movedCurve(curve, motion);
  if (turned.kind !== 'circle') return false;
  const normals = [curve, turned].map(({ x, y }) => cross(x, y)) as [Vector, Vector];
  return (
    distance(curve.centre, turned.centre) <= 1e-9 * Math.max(1, curve.radius) &&
    distance(...normals) <= 1e-9
  );
}
