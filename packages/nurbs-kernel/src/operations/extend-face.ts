import type { OpenCascadeInstance } from '@zorlen/opencascade';
import type { Body } from '../bodies/body.ts';
import { uvBoxOf } from '../bodies/boxes.ts';
import type { FaceData } from '../bodies/data.ts';
import { descendedMarks } from '../bodies/descent.ts';
import { sidesAlong } from '../bodies/face-sides.ts';
import { flipped } from '../bodies/flip.ts';
import { faceOf } from '../bodies/items.ts';
import { patchOf } from '../bodies/patch.ts';
import type { BrepId, KernelEdge, KernelFace, NurbsSurfaceRecord } from '../records.ts';
import type { Kernel } from '../objects.ts';
import { notSupported } from '../runtime/failures.ts';
import type { BsplineSurface, Range, Surface } from '../surfaces/data.ts';
import { evaluateSurface, pointOnSurface } from '../surfaces/evaluate.ts';
import { extendedSurface } from '../surfaces/extend.ts';
import { nurbsSurfaceOf } from '../surfaces/nurbs-form.ts';
import { periodsOf } from '../surfaces/periods.ts';
import { distance, norm, type Vector } from '../vectors.ts';

/** Making faces larger, and faces from surfaces. */
export interface ExtensionCalls {
  /**
   * A new sheet of the face grown past the sides that the edges lie on, or past every side that can grow. Continuity 0
   * goes on like the surface's own polynomials, 1 straight, 2 with the bend at the side.
   */
  extend_face(
    face: KernelFace,
    distance: number,
    edges: readonly KernelEdge[],
    continuity: number,
  ): BrepId;
  /** A new sheet of the face grown straight past all sides, for cutting tools. */
  extended_sheet(face: KernelFace, distance: number): BrepId;
  /** A new sheet of the same faces with their front behind. */
  flip_faces(brep: BrepId): BrepId;
  /** A new sheet of one whole surface. */
  create_nurbs_surface(surface: NurbsSurfaceRecord): BrepId;
}

export function extensionCalls(kernel: Kernel): ExtensionCalls {
  const { oc, bodies } = kernel;
  return {
    extend_face(id, by, edges, continuity) {
      const face = faceOf(kernel, id);
      const sheet = extend(oc, face, by, sidesOf(face, edges), [Infinity, 1, 2][continuity]!);
      sheet.marks = descendedMarks(sheet.prototype, [
        { body: bodies.get(id.body), faces: () => [id.index], edges: () => [] },
      ]);
      return bodies.add(sheet);
    },
    extended_sheet: (id, by) => bodies.add(extend(oc, faceOf(kernel, id), by, everySide, 1)),
    flip_faces: (id) => bodies.add(flipped(oc, bodies.get(id))),
    create_nurbs_surface({ u_degree, v_degree, u_knots, v_knots, poles, weights }) {
      const surface = splineSurface(u_degree, v_degree, u_knots, v_knots, poles, weights);
      return bodies.add(patchOf(oc, surface, surface.u, surface.v));
    },
  };
}

/** Which of the ends of u and v grow. */
interface Sides {
  readonly u: readonly [low: boolean, high: boolean];
  readonly v: readonly [low: boolean, high: boolean];
}

export const everySide: Sides = { u: [true, true], v: [true, true] };

function sidesOf(face: FaceData, edges: readonly KernelEdge[]): Sides {
  if (edges.length === 0) return everySide;
  const box = uvBoxOf(face);
  const wanted = new Set(edges.map(({ index }) => index));
  const grows = {
    u: [false, false] as [boolean, boolean],
    v: [false, false] as [boolean, boolean],
  };
  for (const { edge, uv } of face.loops.flat()) {
    if (!wanted.has(edge)) continue;
    const sides = sidesAlong(box, uv);
    if (sides.length === 0) {
      throw notSupported(
        'a side that runs across the surface does not grow',
        'extend the face on every side, then trim it',
      );
    }
    for (const { axis, end } of sides) grows[axis][end] = true;
  }
  return grows;
}

/** A sheet of what a face covers and more: it grows by a distance past the sides told, and goes on there as `order` tells. */
export function extend(
  oc: OpenCascadeInstance,
  face: FaceData,
  by: number,
  sides: Sides,
  order: number,
): Body {
  const { surface, ranges } = grownSurface(face, by, sides, order);
  const patch = patchOf(oc, surface, ...ranges);
  if (face.natural) return patch;
  try {
    return flipped(oc, patch);
  } finally {
    patch.release();
  }
}

/** A surface that reaches so far past the sides of a face, and the ranges of u and v up to there. */
export function grownSurface(
  face: Pick<FaceData, 'surface' | 'loops'>,
  by: number,
  sides: Sides,
  order: number,
): { readonly surface: Surface; readonly ranges: readonly [u: Range, v: Range] } {
  const surface = growable(face.surface);
  const box = uvBoxOf(face);
  const periods = periodsOf(surface);
  let grown = surface;
  const ranges = (['u', 'v'] as const).map((axis, at): Range => {
    const [low, high] = box[axis];
    const other = axis === 'u' ? box.v : box.u;
    const period = periods[at];
    if (isClosed(surface, axis, box[axis], other)) return [low, high];
    const stepAt = (from: number) => by / slowestAlong(surface, axis, from, other);
    const before = sides[axis][0] ? stepAt(low) : 0;
    const after = sides[axis][1] ? stepAt(high) : 0;
    const wanted: Range = [low - before, high + after];
    if (period !== null && period !== undefined) {
      return wanted[1] - wanted[0] >= period ? [low, low + period] : wanted;
    }
    if (grown.kind !== 'bspline') return withinTips(surface, axis, wanted);
    const knots = axis === 'u' ? grown.knotsU : grown.knotsV;
    const missing: Range = [
      Math.max(0, knots[0]! - wanted[0]),
      Math.max(0, wanted[1] - knots.at(-1)!),
    ];
    grown = extendedSurface(grown, axis === 'u', missing, order);
    return wanted;
  });
  return { surface: grown, ranges: [ranges[0]!, ranges[1]!] };
}

/** Free-form surfaces and those that a curve makes grow as splines. */
function growable(surface: Surface): Surface {
  if ('frame' in surface || surface.kind === 'bspline') return surface;
  const form = nurbsSurfaceOf(surface);
  if (!form) {
    throw notSupported('a surface without a NURBS form does not grow', 'build the face larger');
  }
  const { u_degree, v_degree, u_knots, v_knots, poles, weights } = form;
  return splineSurface(u_degree, v_degree, u_knots, v_knots, poles, weights);
}

function splineSurface(
  degreeU: number,
  degreeV: number,
  knotsU: readonly number[],
  knotsV: readonly number[],
  poles: readonly Vector[],
  weights: readonly number[] | null,
): BsplineSurface {
  return {
    kind: 'bspline',
    degreeU,
    degreeV,
    knotsU,
    knotsV,
    poles,
    weights,
    periodicU: false,
    periodicV: false,
    u: [knotsU[degreeU]!, knotsU.at(-degreeU - 1)!],
    v: [knotsV[degreeV]!, knotsV.at(-degreeV - 1)!],
  };
}

const SAMPLES = [0, 0.25, 0.5, 0.75, 1];

/** Whether the ends of a range are the same curve, or points: nothing can grow there. */
function isClosed(surface: Surface, axis: 'u' | 'v', [low, high]: Range, other: Range): boolean {
  const at = (along: number, across: number) =>
    axis === 'u' ? pointOnSurface(surface, along, across) : pointOnSurface(surface, across, along);
  return SAMPLES.every((share) => {
    const across = other[0] + share * (other[1] - other[0]);
    return distance(at(low, across), at(high, across)) <= 1e-7;
  });
}

/** The least length that a step along the axis covers, per parameter, among places on a border. */
function slowestAlong(surface: Surface, axis: 'u' | 'v', from: number, other: Range): number {
  const speeds = SAMPLES.map((share) => {
    const across = other[0] + share * (other[1] - other[0]);
    const [u, v] = axis === 'u' ? [from, across] : [across, from];
    return norm(evaluateSurface(surface, u, v, 1)[axis]);
  });
  const least = Math.min(...speeds.filter((speed) => speed > 1e-9));
  if (!Number.isFinite(least))
    throw notSupported('a side without length does not grow', 'name others');
  return least;
}

/** Balls end at their poles, and cones at their tips. */
function withinTips(surface: Surface, axis: 'u' | 'v', [low, high]: Range): Range {
  if (axis === 'u') return [low, high];
  if (surface.kind === 'sphere') {
    return [Math.max(low, -Math.PI / 2), Math.min(high, Math.PI / 2)];
  }
  if (surface.kind !== 'cone') return [low, high];
  const tip = -surface.radius / Math.sin(surface.halfAngle);
  return surface.halfAngle > 0 ? [Math.max(low, tip), high] : [low, Math.min(high, tip)];
}
