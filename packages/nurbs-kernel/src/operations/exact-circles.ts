import { buildBody, type BodyPlan } from '../bodies/build.ts';
import type { BodyData } from '../bodies/data.ts';
import { adjacencyOf } from '../bodies/items.ts';
import { isSound } from '../bodies/native-shapes.ts';
import type { BrepId } from '../records.ts';
import type { Circle, Curve, Line } from '../curves/data.ts';
import { pointOn } from '../curves/evaluate.ts';
import type { Kernel } from '../objects.ts';
import type { Cone, Cylinder, Surface } from '../surfaces/data.ts';
import { combine, cross, distance, dot, scaled, subtract, unit, type Vector } from '../vectors.ts';

/** Where two cones on one axis meet, OpenCascade may give a spline that runs along the circle. */
export interface CircleCalls {
  /**
   * A new body whose edges between cylinders and cones are circles where they only ran along one, or null where there is
   * nothing to change.
   */
  exact_circles(brep: BrepId): BrepId | null;
}

export function circleCalls({ oc, bodies }: Kernel): CircleCalls {
  return {
    exact_circles(id) {
      const body = bodies.get(id);
      const plan = planWithCircles(body.data);
      if (!plan) return null;
      const built = buildBody(oc, plan, { ...body.marks, tags: body.tags });
      if (isSound(oc, built.shape)) return bodies.add(built);
      built.release();
      return null;
    },
  };
}

/** The body with circles in place of splines that follow one, or nothing where it has none. */
function planWithCircles(data: BodyData): BodyPlan | undefined {
  const { facesOfEdge } = adjacencyOf(data);
  const circles = data.edges.map(({ curve }, edge) => {
    const surfaces = (curve ? facesOfEdge[edge]! : []).map((face) => data.faces[face]!.surface);
    return curve?.kind === 'bspline' && surfaces.length > 0 && surfaces.every(isRound)
      ? circleAlong(curve, surfaces[0]!)
      : undefined;
  });
  if (!circles.some((circle) => circle)) return undefined;
  return {
    ...data,
    edges: data.edges.map((edge, index) => ({ ...edge, curve: circles[index] ?? edge.curve })),
    faces: data.faces.map((face) => ({
      ...face,
      loops: face.loops.map((loop) =>
        loop.map((use) => (circles[use.edge] ? { ...use, uv: aroundAxis(use.uv) } : use)),
      ),
    })),
  };
}

const isRound = (surface: Surface): surface is Cylinder | Cone =>
  surface.kind === 'cylinder' || surface.kind === 'cone';

/**
 * How far a spline may lie off its circle: coarser than what such splines are off by, and finer than anybody measures.
 */
const NEAR = 1e-6;
const STEPS = 16;

/** The circle about a surface's axis that a closed spline follows, from the same start and the same way round. */
function circleAlong(curve: Curve, { frame: { origin, z } }: Cylinder | Cone): Circle | undefined {
  const points = Array.from({ length: STEPS + 1 }, (_, step) =>
    pointOn(curve, curve.from + ((curve.to - curve.from) * step) / STEPS),
  );
  const [start, next] = points as [Vector, Vector];
  const centre = combine(origin, dot(subtract(start, origin), z), z, 0, z);
  const radius = distance(start, centre);
  const x = unit(subtract(start, centre));
  const across = cross(z, x);
  const y = dot(subtract(next, start), across) > 0 ? across : scaled(across, -1);
  const isAlong = points.every(
    (point) =>
      Math.abs(dot(subtract(point, centre), z)) <= NEAR &&
      Math.abs(distance(point, centre) - radius) <= NEAR,
  );
  if (!isAlong || distance(start, points.at(-1)!) > NEAR) return undefined;
  return { kind: 'circle', centre, x, y, radius, from: 0, to: 2 * Math.PI };
}

/** The circle in u and v, where the spline begins and ends on the same sides of the seam. */
function aroundAxis(uv: Curve): Line {
  const [start, end] = [pointOn(uv, uv.from), pointOn(uv, uv.to)];
  const direction: Vector = [Math.sign(end[0] - start[0]), 0, 0];
  return { kind: 'line', origin: start, direction, from: 0, to: 2 * Math.PI };
}
