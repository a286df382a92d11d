import type { BrepId } from '@zorlen/nurbs-kernel';
import { kernelCall } from '../kernel/calls.ts';
import { ext } from '../kernel/module.ts';
import { Edge } from '../topology/edge.ts';
import type { Face } from '../topology/face.ts';
import { _isPositive } from '../values/checks.ts';

const LEVELS = ['natural', 'G1', 'G2'] as const;

/** How a grown face goes on: like its own surface, straight, or with the bend at its side. */
export type FaceContinuity = (typeof LEVELS)[number];

/** A new kernel body of a face grown past some of its sides, or past all that can grow. */
export function _extendedFace(
  face: Face,
  distance: number,
  sides: Edge | Iterable<Edge> | null,
  continuity: FaceContinuity,
  what: string,
): BrepId {
  if (!_isPositive(distance)) {
    throw new RangeError(`${what}: the distance must be positive, got ${distance}`);
  }
  const level = LEVELS.findIndex((name) => name.toLowerCase() === String(continuity).toLowerCase());
  if (level < 0) {
    throw new RangeError(
      `${what}: continuity is "natural", "G1" or "G2", got '${String(continuity)}'`,
    );
  }
  const edges = sides === null ? [] : boundingEdges(face, sides, what);
  try {
    const hint = 'try a shorter distance, or continuity G1';
    return kernelCall(what, () => ext.extend_face(face._f, distance, edges, level), hint);
  } catch (error) {
    if (!(error instanceof RangeError)) throw error;
    throw new RangeError(error.message.replace('extend_face:', `${what}:`), { cause: error });
  }
}

function boundingEdges(face: Face, sides: Edge | Iterable<Edge>, what: string) {
  const edges = sides instanceof Edge ? [sides] : toList(sides);
  if (edges.length === 0 || !edges.every((edge) => edge instanceof Edge)) {
    throw new TypeError(`${what}: sides are edges of the face`);
  }
  const own = new Set([...face.edges({ seams: true })].map(({ _e }) => _e));
  return edges.map(({ _e: edge }) => {
    if (edge && own.has(edge)) return edge;
    throw new RangeError(`${what}: an edge in sides does not bound the face`);
  });
}

function toList(value: unknown): unknown[] {
  const isList = typeof value === 'object' && value !== null && Symbol.iterator in value;
  return isList ? [...(value as Iterable<unknown>)] : [];
}
