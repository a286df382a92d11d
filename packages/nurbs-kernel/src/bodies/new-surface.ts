import type { OpenCascadeInstance } from '@zorlen/opencascade';
import type { Curve } from '../curves/data.ts';
import type { Surface } from '../surfaces/data.ts';
import { splineOver } from '../surfaces/rows.ts';
import type { Vector } from '../vectors.ts';
import type { Body } from './body.ts';
import { uvBoxOf } from './boxes.ts';
import { buildBody } from './build.ts';
import type { FaceData } from './data.ts';

/** What becomes of a body's face, and of the edges and corners that move with it, all by their numbers. */
export interface FaceChange {
  readonly face: number;
  /** It has the face's edges at the same u and v as the old one. */
  readonly surface: Surface;
  /** They run over the same parameters as the old ones. */
  readonly curves?: ReadonlyMap<number, Curve>;
  readonly points?: ReadonlyMap<number, Vector>;
}

/** A new body with another surface under one face. Everything else keeps its place, its number and its marks. */
export function withSurface(
  oc: OpenCascadeInstance,
  body: Body,
  { face: changed, surface, curves, points }: FaceChange,
): Body {
  const { data } = body;
  const plan = {
    vertices: data.vertices.map((vertex, at) => ({
      ...vertex,
      point: points?.get(at) ?? vertex.point,
    })),
    edges: data.edges.map((edge, at) => ({ ...edge, curve: curves?.get(at) ?? edge.curve })),
    faces: data.faces.map((face, at) => ({
      ...face,
      surface: at === changed ? surface : writable(face),
    })),
    shells: data.shells,
  };
  return buildBody(oc, plan, { ...body.marks, tags: body.tags });
}

/** The text of a body has no surfaces that go round: those are laid out as far as the face reaches. */
function writable(face: FaceData): Surface {
  const { surface } = face;
  if (surface.kind !== 'bspline' || !(surface.periodicU || surface.periodicV)) return surface;
  const { u, v } = uvBoxOf(face);
  return splineOver(surface, u, v);
}
