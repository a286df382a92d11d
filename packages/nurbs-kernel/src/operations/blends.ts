import type { BodyData, FaceData } from '../bodies/data.ts';
import { normalAt, usesOf } from '../bodies/edge-angles.ts';
import { regionOf } from '../bodies/uv-region.ts';
import type { Curve } from '../curves/data.ts';
import { derivativesOn, pointOn } from '../curves/evaluate.ts';
import { curvatureOf } from '../surfaces/curvature.ts';
import { evaluateSurface } from '../surfaces/evaluate.ts';
import { cross, dot, unit, type Vector } from '../vectors.ts';
import { isSmooth } from './refit/rough-edit.ts';

/** A face that rounds an edge or a corner, by the numbers of its edges. */
export interface Blend {
  /** The edges where the face runs smoothly into its neighbours, across its bend. */
  readonly rails: readonly number[];
  readonly sharp: readonly number[];
  readonly edges: number;
  readonly radius: number;
  readonly convex: boolean;
}

/** What a face rounds, or null for one that is no round: it is flat, or no neighbour runs smoothly into it. */
export function blendOf(data: BodyData, index: number, tangency: number): Blend | null {
  const face = data.faces[index]!;
  if (face.surface.kind === 'plane') return null;
  const uses = usesOf(data);
  const own = face.loops
    .flat()
    .filter(({ edge }) => data.edges[edge]!.curve && uses[edge]!.some((use) => use.face !== face));
  const smooth = own.filter(({ edge }) =>
    isSmooth(uses[edge]!, data.edges[edge]!.curve!, tangency),
  );
  if (smooth.length === 0) return null;
  const rails = smooth.filter(({ edge, uv }) => isAcrossBend(face, data.edges[edge]!.curve!, uv));
  const normals = rails.map(({ edge, uv }) =>
    normalAt(
      uses[edge]!.find(({ face: one }) => one === face)!,
      (uv.from + uv.to) / 2,
    ),
  );
  const [one, other] = normals;
  // The end of a slot runs into walls that never meet: there is no edge that it could have rounded.
  if (normals.length === 2 && dot(one!, other!) < OPPOSITE) return null;
  const bend = mainBend(face);
  if (Math.abs(bend) < 1e-9) return null;
  return {
    rails: rails.map(({ edge }) => edge),
    sharp: own.filter((use) => !smooth.includes(use)).map(({ edge }) => edge),
    edges: own.length,
    radius: 1 / Math.abs(bend),
    convex: bend > 0,
  };
}

const OPPOSITE = -0.9999;

/** Whether the face bends more square to an edge than along it. */
function isAcrossBend(face: FaceData, curve: Curve, uv: Curve): boolean {
  const at = (curve.from + curve.to) / 2;
  const place = pointOn(uv, at);
  if (face.surface.kind === 'torus') {
    // Around a narrow hole a ring may bend more than its tube does.
    const [alongU, alongV] = derivativesOn(uv, at, 1)[1]!;
    return Math.abs(alongU) > Math.abs(alongV);
  }
  const along = unit(derivativesOn(curve, at, 1)[1]!);
  const bends = bendsAt(face, place[0], place[1]);
  const [own, across] = [bends.along(along), bends.along(cross(bends.normal, along))].map(Math.abs);
  return across! > 0 && across! >= own! * (1 - 1e-6);
}

/** How the face bends most: positive where it rounds an edge off, negative where it fills one in. */
function mainBend(face: FaceData): number {
  const { surface } = face;
  const [u, v] = regionOf(face).middle;
  const bends = bendsAt(face, u, v);
  if (surface.kind === 'torus') return bends.along(unit(evaluateSurface(surface, u, v, 1).v));
  return Math.abs(bends.k1) >= Math.abs(bends.k2) ? bends.k1 : bends.k2;
}

function bendsAt({ surface, natural }: FaceData, u: number, v: number) {
  const { k1, k2, d1, d2 } = curvatureOf(surface, u, v, natural);
  return {
    k1,
    k2,
    normal: cross(d1, d2),
    along: (direction: Vector) => k1 * dot(direction, d1) ** 2 + k2 * dot(direction, d2) ** 2,
  };
}
