import type { Body } from '../bodies/body.ts';
import { boxOfBody } from '../bodies/boxes.ts';
import { nearestOf } from '../bodies/distance.ts';
import { placeEdges } from '../bodies/loose-edges.ts';
import { stretchesWhere } from '../bodies/projection.ts';
import { Prototype } from '../bodies/prototype.ts';
import type { CurveId, KernelFace, Point } from '../records.ts';
import { boxOfCurve } from '../curves/box.ts';
import { breaksBetween } from '../curves/breaks.ts';
import type { Curve } from '../curves/data.ts';
import { trimmed } from '../curves/ends.ts';
import { derivativesOn, pointOn } from '../curves/evaluate.ts';
import type { Kernel } from '../objects.ts';
import { invalidInput } from '../runtime/failures.ts';
import { distance, dot, norm, scaled, subtract, unit, type Vector } from '../vectors.ts';
import { sectionOf } from './section.ts';

/** Curves that move along a direction until they meet faces. */
export interface ProjectionCalls {
  /** The new curves where a curve that moves along a direction meets faces of a body, each with its face's place in the list. */
  project_curve(
    faces: readonly KernelFace[],
    curve: CurveId,
    direction: Point,
    tolerance: number,
  ): readonly (readonly [curve: CurveId, face: number])[];
}

export function projectionCalls(kernel: Kernel): ProjectionCalls {
  const { bodies, curves } = kernel;
  return {
    project_curve(faces, id, direction, tolerance) {
      const [first] = faces;
      if (!first) return [];
      if (faces.some(({ body }) => body !== first.body)) {
        throw invalidInput('the faces belong to several bodies; project body by body');
      }
      const body = bodies.get(first.body);
      const places = new Map(faces.map(({ index }, place) => [index, place]));
      return oneWayStretches(curves.get(id), unit(direction)).flatMap((stretch) =>
        project(kernel, body, stretch, unit(direction)).flatMap((piece) => {
          const [start, middle, end] = [0, 0.5, 1].map((share) =>
            pointOn(piece, piece.from + share * (piece.to - piece.from)),
          ) as [Vector, Vector, Vector];
          if (distance(start, middle) + distance(middle, end) <= tolerance) return [];
          const place = places.get(nearestOf(body.data, middle).face);
          return place === undefined ? [] : [[curves.add(piece), place] as const];
        }),
      );
    },
  };
}

/** Where the sheet that a curve sweeps meets the faces of a body. */
function project({ oc }: Kernel, body: Body, curve: Curve, direction: Vector): Curve[] {
  const [low, high] = boxOfBody(body.data);
  const [from, to] = boxOfCurve(curve);
  const reach = distance(low, high) + distance(from, to) + distance(low, from) + 1;
  const edge = placeEdges(oc, [curve]);
  try {
    using along = new oc.gp_Vec(...scaled(direction, reach));
    using maker = new oc.BRepPrimAPI_MakePrism(edge.shape, along);
    using sheet = maker.Shape();
    const pieces = new Prototype(oc, sectionOf(oc, body.shape, sheet));
    try {
      return pieces.data.edges.flatMap((piece) => piece.curve ?? []);
    } finally {
      pieces.release();
    }
  } finally {
    edge.release();
  }
}

/**
 * The curve in stretches that sweep a sheet without covering any of it twice: an upright circle does so on its way down
 * and on its way up. A line along the direction sweeps none.
 */
function oneWayStretches(curve: Curve, direction: Vector): Curve[] {
  const across = (t: number) => {
    const along = unit(derivativesOn(curve, t, 1)[1]!);
    return subtract(along, scaled(direction, dot(along, direction)));
  };
  const breaks = breaksBetween(curve, curve.from, curve.to);
  const sides = breaks
    .slice(1)
    .flatMap((to, i) =>
      [0.1, 0.4, 0.7, 0.95].map((share) => breaks[i]! + share * (to - breaks[i]!)),
    )
    .map(across)
    .filter((side) => norm(side) > 1e-9);
  const [first] = sides;
  if (!first) return [];
  const ahead = unit(first);
  const isUpright = sides.every((side) => Math.abs(Math.abs(dot(unit(side), ahead)) - 1) <= 1e-9);
  if (!isUpright) return [curve];
  return [1, -1].flatMap((sign) =>
    stretchesWhere((t) => sign * dot(across(t), ahead) > 0, curve).map(([from, to]) =>
      trimmed(curve, from, to),
    ),
  );
}
