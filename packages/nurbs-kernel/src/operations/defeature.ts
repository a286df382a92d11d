import type { OpenCascadeInstance } from '@zorlen/opencascade';
import { messageOf } from '@zorlen/core';
import type { Body, Marks } from '../bodies/body.ts';
import { buildBody } from '../bodies/build.ts';
import type { BodyData } from '../bodies/data.ts';
import { adjacencyOf } from '../bodies/items.ts';
import { isSound } from '../bodies/native-shapes.ts';
import type { BrepId, KernelEdge, KernelFace } from '../records.ts';
import { lengthBetween } from '../curves/length.ts';
import type { Kernel } from '../objects.ts';
import { describeException } from '../runtime/exceptions.ts';
import { blendOf } from './blends.ts';
import { withoutFeatures } from './cells.ts';
import { crossesItself } from './refit/crossings.ts';
import { refit, RefitFailure } from './refit/refit.ts';
import { roughEdit } from './refit/rough-edit.ts';
import { fillsLoops, type Healed, withoutFaces } from './refit/without-faces.ts';

/** Taking holes, bosses and rounds out of bodies. */
export interface DefeatureCalls {
  /** What a face rounds, or null for one that is no round. Faces meet smoothly within `tangency` degrees. */
  blend_info(face: KernelFace, tangency: number): BlendRecord | null;
  /**
   * A new body without groups of faces, or null where the gap doesn't close. The faces around them grow over it, or
   * planes close it. `added` tells whether the faces were taken for a feature at all.
   */
  defeature(
    brep: BrepId,
    groups: readonly (readonly KernelFace[])[],
    rebuild: 'extend' | 'planar_cap',
  ): { readonly brep: BrepId | null; readonly added: boolean };
}

/** A face that rounds an edge or a corner. */
export interface BlendRecord {
  /** The edges where the face runs smoothly into its neighbours, across its bend. */
  readonly rails: readonly KernelEdge[];
  /** The edges where the face meets its neighbours at an angle. */
  readonly sharp: readonly KernelEdge[];
  readonly edges: number;
  readonly radius: number;
  /** Whether the round took material away. */
  readonly convex: boolean;
}

export function defeatureCalls({ oc, bodies }: Kernel): DefeatureCalls {
  return {
    blend_info({ body, index }, tangency) {
      const { data } = bodies.get(body);
      const { edges } = bodies.get(body).itemsOf(body);
      const blend = blendOf(data, index, tangency);
      const itemsAt = (numbers: readonly number[]) => numbers.map((edge) => edges[edge]!);
      return blend && { ...blend, rails: itemsAt(blend.rails), sharp: itemsAt(blend.sharp) };
    },
    defeature(id, groups, rebuild) {
      const body = bodies.get(id);
      const features = groups.map((faces) => new Set(faces.map(({ index }) => index)));
      if (!features.every((feature) => hasRim(body.data, feature))) {
        return { brep: null, added: false };
      }
      const result = orNone(oc, () =>
        rebuild === 'extend'
          ? extendOver(oc, body, features)
          : withoutFeatures(oc, body, features, rebuild),
      );
      return { brep: result && bodies.add(result), added: true };
    },
  };
}

/** A gap that OpenCascade can't close is no failure of the caller's: there may be another way. */
function orNone(oc: OpenCascadeInstance, close: () => Body | null): Body | null {
  try {
    return close();
  } catch (error) {
    const isRefusal = /^SM_ERR_(?:NO_RESULT|NOT_SUPPORTED)/.test(messageOf(error));
    const [kind] = describeException(oc, error) ?? [];
    if (isRefusal || (kind && kind !== 'memory')) return null;
    throw error;
  }
}

type Feature = ReadonlySet<number>;

function hasRim(data: BodyData, feature: Feature): boolean {
  const { facesOfEdge } = adjacencyOf(data);
  return [...feature].some((face) =>
    data.faces[face]!.loops.flat().some(({ edge }) =>
      facesOfEdge[edge]!.some((other) => !feature.has(other)),
    ),
  );
}

const TANGENCY = 1;

/**
 * Most features go without any Boolean: the faces around only have to close their loops, or to meet where a strip between
 * them was. Of two hundred rounded holes each then takes a few milliseconds.
 */
function extendOver(
  oc: OpenCascadeInstance,
  body: Body,
  features: readonly Feature[],
): Body | null {
  const { data } = body;
  const filling = new Set<number>();
  const strips = new Map<number, readonly [number, number]>();
  const others = features.filter((feature) => {
    if (fillsLoops(data, feature)) {
      for (const face of feature) filling.add(face);
      return false;
    }
    const found = stripsIn(data, feature);
    for (const [face, rails] of found ?? []) strips.set(face, rails);
    return !found;
  });
  const simple = features.filter((feature) => !others.includes(feature));
  if (simple.length === 0) return withoutFeatures(oc, body, others, 'extend');
  const removed = new Set(simple.flatMap((feature) => [...feature]));
  const healed = withoutFaces(data, removed, strips, filling);
  const closed = healed && settled(oc, body, healed);
  if (!closed) return withoutFeatures(oc, body, features, 'extend');
  if (others.length === 0) return closed;
  try {
    const left = others.map(
      (feature) => new Set([...feature].map((face) => healed.faces.indexOf(face))),
    );
    return withoutFeatures(oc, closed, left, 'extend');
  } finally {
    closed.release();
  }
}

function settled(oc: OpenCascadeInstance, body: Body, healed: Healed): Body | null {
  const { data, looseEdges, looseVertices, reach } = healed;
  const rough = roughEdit(data, new Map(), TANGENCY, {
    edges: looseEdges,
    vertices: looseVertices,
    reach,
  });
  if ('torn' in rough) return null;
  try {
    const built = buildBody(oc, refit(rough), marksAfter(body, healed));
    const grown = new Set(
      data.faces.flatMap(({ loops }, face) =>
        loops.flat().some(({ edge }) => looseEdges.has(edge)) ? [face] : [],
      ),
    );
    if (isSound(oc, built.shape) && !crossesItself(built.data, grown)) return built;
    built.release();
    return null;
  } catch (error) {
    if (error instanceof RefitFailure) return null;
    throw error;
  }
}

/** Where a strip was, the edge is new. */
function marksAfter(body: Body, { faces, edges, looseEdges }: Healed): Marks {
  const { attributes } = body.marks;
  return {
    tags: {
      faces: faces.map((face) => body.tags.faces[face]!),
      edges: edges.map((edge, at) => (looseEdges.has(at) ? [] : (body.tags.edges[edge] ?? []))),
    },
    attributes: attributes && faces.map((face) => attributes[face]!),
  };
}

/** The strips of a feature that consists of rounds or bevels, with the edges along them, or null for another one. */
function stripsIn(data: BodyData, feature: Feature): Map<number, readonly [number, number]> | null {
  const { facesOfEdge, seams } = adjacencyOf(data);
  const strips = new Map<number, readonly [number, number]>();
  for (const face of feature) {
    const edges = data.faces[face]!.loops.flat().map(({ edge }) => edge);
    const isRim = (edge: number) => facesOfEdge[edge]!.some((other) => !feature.has(other));
    const rails = railsOf(
      data,
      face,
      edges.filter((edge) => !seams.includes(edge)),
    );
    const [one, other, ...more] = rails.filter(isRim);
    if (one === undefined) continue; // a corner between strips
    const wallAt = (edge: number) => facesOfEdge[edge]!.find((wall) => !feature.has(wall))!;
    if (other === undefined || more.length > 0 || wallAt(one) === wallAt(other)) return null;
    strips.set(face, [one, other]);
  }
  return strips.size > 0 ? strips : null;
}

/** The edges along a round, or along a bevel: its two rims, or the longer two of its four sides. */
function railsOf(data: BodyData, face: number, edges: readonly number[]): readonly number[] {
  const blend = blendOf(data, face, TANGENCY);
  if (blend) return blend.rails;
  if (edges.length !== 4) return edges;
  const lengthOf = (edge: number | undefined) => {
    const curve = data.edges[edge!]!.curve;
    return curve ? lengthBetween(curve, curve.from, curve.to) : 0;
  };
  const pairs = [0, 1].map((at) => [edges[at]!, edges[at + 2]!]);
  return pairs.toSorted(
    ([a, b], [c, d]) => lengthOf(c) + lengthOf(d) - lengthOf(a) - lengthOf(b),
  )[0]!;
}
