import type { OpenCascadeInstance } from '@zorlen/opencascade';
import type { Curve } from '../curves/data.ts';
import type { Surface } from '../surfaces/data.ts';
import { splineOver } from '../surfaces/rows.ts';
import type { Vector } from '../vectors.ts';
import type { Body } from './body.ts';
import { uvBoxOf } from './boxes.ts';
import { buildBody } from './build.ts';
import type { FaceData } from './data.ts';
import type { FacePlan } from './text/write-shape.ts';

/** What becomes of a face, and of the edges and corners that move with it, which are told by their numbers. */
export interface FaceChange {
  readonly surface: Surface;
  /** Without new loops, edges have the u and v that they had on the old surface. */
  readonly loops?: FaceData['loops'];
  readonly curves?: ReadonlyMap<number, Curve>;
  readonly points?: ReadonlyMap<number, Vector>;
}

/** A new body with another surface under one face. Everything else keeps its place, its number and its marks. */
export function withSurface(
  oc: OpenCascadeInstance,
  body: Body,
  changed: number,
  { surface, loops, curves, points }: FaceChange,
): Body {
  const { data } = body;
  const plan = {
    vertices: data.vertices.map((vertex, at) => ({
      ...vertex,
      point: points?.get(at) ?? vertex.point,
    })),
    edges: data.edges.map((edge, at) => ({ ...edge, curve: curves?.get(at) ?? edge.curve })),
    faces: data.faces.map((face, at) =>
      at === changed
        ? { ...face, surface, loops: loops ?? face.loops }
        : { ...face, surface: writable(face), loops: withoutOldPlaces(face, curves) },
    ),
    shells: data.shells,
  };
  return buildBody(oc, plan, { ...body.marks, tags: body.tags });
}

/** Edges that have moved lie elsewhere in the u and v of their other faces. Flat ones do without. */
function withoutOldPlaces(
  { surface, loops }: FaceData,
  curves: FaceChange['curves'],
): FacePlan['loops'] {
  if (surface.kind !== 'plane' || !curves) return loops;
  return loops.map((loop) =>
    loop.map((use) => (curves.has(use.edge) ? { edge: use.edge, forward: use.forward } : use)),
  );
}

/** The text of a body has no surfaces that go round: those are laid out as far as the face reaches. */
export function writable(face: FaceData): Surface {
  const { surface } = face;
  if (surface.kind !== 'bspline' || !(surface.periodicU || surface.periodicV)) return surface;
  const { u, v } = uvBoxOf(face);
  return splineOver(surface, u, v);
}
