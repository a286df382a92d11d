import { degrees } from '../angles.ts';
import type { BrepId, KernelEdge, Point } from '../records.ts';
import type { Curve } from '../curves/data.ts';
import { derivativesOn, pointOn } from '../curves/evaluate.ts';
import { lengthBetween } from '../curves/length.ts';
import type { Kernel } from '../objects.ts';
import { invalidInput } from '../runtime/failures.ts';
import { evaluateSurface, normalOfSurface, pointOnSurface } from '../surfaces/evaluate.ts';
import { cross, distance, dot, norm, scaled, unit, type Vector } from '../vectors.ts';
import type { BodyData, CoEdge, FaceData } from './data.ts';
import { edgeOf } from './items.ts';

/** How the faces of a body meet in its edges. */
export interface EdgeAngleCalls {
  /** Degrees around the outside at the middle of each edge: above 180 where it is convex, null where none can be told. */
  edge_angles(brep: BrepId, edges: readonly KernelEdge[]): readonly (number | null)[];
  /** The angles of `edge_angles` at several places along each edge; no angles where none can be told. */
  edge_outer_angles(
    brep: BrepId,
    edges: readonly KernelEdge[],
    samples: number,
  ): readonly (readonly number[])[];
  edge_continuity(edge: KernelEdge, samples: number): EdgeContinuityRecord;
}

interface EdgeContinuityRecord {
  readonly gap: number;
  readonly tolerance: number;
  readonly angle: number;
  readonly jump: number;
  readonly curvature: number;
  readonly length: number;
  readonly gap_at: Point;
  readonly angle_at: Point;
  readonly jump_at: Point;
}

export function edgeAngleCalls(kernel: Kernel): EdgeAngleCalls {
  const anglesAt = (body: number, edges: readonly KernelEdge[], samples: number) => {
    const { data } = kernel.bodies.get(body);
    const uses = usesOf(data);
    return edges.map((edge) => {
      const { curve } = edgeOf(kernel, edge);
      const sides = uses[edge.index]!;
      if (sides.length !== 2 || !sides.every(({ isSolid }) => isSolid)) return [];
      return placesOn(curve, samples).map((at) => outerAngle(curve, at, sides[0]!, sides[1]!));
    });
  };
  return {
    edge_angles: (body, edges) => anglesAt(body, edges, 1).map(([angle]) => angle ?? null),
    edge_outer_angles: anglesAt,
    edge_continuity(edge, samples) {
      const { curve, tolerance } = edgeOf(kernel, edge);
      const [one, other] = usesOf(kernel.bodies.get(edge.body).data)[edge.index]!;
      if (!one || !other) throw invalidInput('the edge does not lie between two faces');
      const joints = placesOn(curve, samples).map((at) => jointAt(curve, at, one, other));
      const worst = (measure: 'gap' | 'angle' | 'jump') =>
        joints.reduce((most, joint) => (joint[measure] > most[measure] ? joint : most));
      const [gap, angle, jump] = [worst('gap'), worst('angle'), worst('jump')];
      return {
        gap: gap.gap,
        gap_at: gap.point,
        angle: angle.angle,
        angle_at: angle.point,
        jump: jump.jump,
        jump_at: jump.point,
        curvature: Math.max(...joints.map(({ curvature }) => curvature)),
        tolerance,
        length: lengthBetween(curve, curve.from, curve.to),
      };
    },
  };
}

/** An edge as one face uses it. */
export interface EdgeUse {
  readonly face: FaceData;
  readonly use: CoEdge;
  readonly isSolid: boolean;
}

const known = new WeakMap<BodyData, readonly (readonly EdgeUse[])[]>();

/** For each edge, all uses of it. */
export function usesOf(data: BodyData): readonly (readonly EdgeUse[])[] {
  return known.getOrInsertComputed(data, () => {
    const inSolids = new Set(
      data.shells.flatMap(({ solid, faces }) => (solid < 0 ? [] : faces.map(({ face }) => face))),
    );
    const uses: EdgeUse[][] = data.edges.map(() => []);
    for (const [index, face] of data.faces.entries()) {
      const isSolid = inSolids.has(index);
      for (const use of face.loops.flat()) uses[use.edge]!.push({ face, use, isSolid });
    }
    return uses;
  });
}

/** Parameters in the middle of equal stretches. */
function placesOn({ from, to }: Curve, samples: number): number[] {
  return Array.from({ length: samples }, (_, at) => from + ((to - from) * (at + 0.5)) / samples);
}

/** The angle around the outside, in degrees: 270 on the edge of a box. */
function outerAngle(curve: Curve, at: number, one: EdgeUse, other: EdgeUse): number {
  const along = unit(derivativesOn(curve, at, 1)[1]!);
  const outward = normalAt(one, at);
  const across = intoFace(other, at, along);
  const inside = Math.atan2(-dot(outward, across), dot(intoFace(one, at, along), across));
  return 360 - degrees(inside < -1e-9 ? inside + 2 * Math.PI : inside);
}

/** The outward unit normal of the face at a parameter of the edge. */
export function normalAt({ face, use }: EdgeUse, at: number): Vector {
  const [u, v] = pointOn(use.uv, at);
  const normal = normalOfSurface(face.surface, u, v);
  return face.natural ? normal : scaled(normal, -1);
}

/** The direction square to the edge and along the face, which lies on the left of its loops. */
function intoFace({ face, use }: EdgeUse, at: number, along: Vector): Vector {
  const [u, v] = pointOn(use.uv, at);
  const left = cross(normalOfSurface(face.surface, u, v), along);
  return unit(use.forward ? left : scaled(left, -1));
}

interface Joint {
  readonly point: Vector;
  readonly gap: number;
  readonly angle: number;
  readonly jump: number;
  readonly curvature: number;
}

function jointAt(curve: Curve, at: number, one: EdgeUse, other: EdgeUse): Joint {
  const [a, b] = [one, other].map((side) => {
    const [u, v] = pointOn(side.use.uv, at);
    const point = pointOnSurface(side.face.surface, u, v);
    return { point, normal: normalAt(side, at), bend: bendAt(side, curve, at) };
  }) as [SideOfJoint, SideOfJoint];
  return {
    point: pointOn(curve, at),
    gap: distance(a.point, b.point),
    angle: degrees(Math.atan2(norm(cross(a.normal, b.normal)), dot(a.normal, b.normal))),
    jump: Math.abs(a.bend - b.bend),
    curvature: Math.max(Math.abs(a.bend), Math.abs(b.bend)),
  };
}

/** How much the face bends across its edge at a parameter: positive where it curves away from its outside. */
export function bendAt(side: EdgeUse, curve: Curve, at: number): number {
  const along = unit(derivativesOn(curve, at, 1)[1]!);
  const [u, v] = pointOn(side.use.uv, at);
  return bendAcross(evaluateSurface(side.face.surface, u, v, 2), normalAt(side, at), along);
}

interface SideOfJoint {
  readonly point: Vector;
  readonly normal: Vector;
  readonly bend: number;
}

/** The curvature of a surface square to an edge: positive where it curves away from the normal. */
function bendAcross(
  place: ReturnType<typeof evaluateSurface>,
  normal: Vector,
  along: Vector,
): number {
  // The direction across the edge in terms of the derivatives by u and v.
  const across = cross(normal, along);
  const [e, f, g] = [dot(place.u, place.u), dot(place.u, place.v), dot(place.v, place.v)];
  const [p, q] = [dot(across, place.u), dot(across, place.v)];
  const determinant = e * g - f * f;
  const a = (p * g - q * f) / determinant;
  const b = (q * e - p * f) / determinant;
  const second =
    a * a * dot(place.uu, normal) +
    2 * a * b * dot(place.uv, normal) +
    b * b * dot(place.vv, normal);
  return -second;
}
