import { ModelingError } from '../kernel/errors.ts';
import { _orElse } from '../kernel/fallback.ts';
import type { Edge } from '../topology/edge.ts';
import type { Face } from '../topology/face.ts';
import type { BoundBox } from '../values/box.ts';
import { _formatG } from '../values/text.ts';

/** How far from its edge a round or bevel leaves a face: the same on both faces, or by the face's identity. */
export type SetBack = number | ReadonlyMap<string, number>;

/** From this share of the room on, the result of a round is looked at more closely. */
export const _NEAR_LIMIT = 0.9;

const SAMPLES = 9;

export interface RoomTaken {
  /** The largest share of the room that rounds take where neighbours come closest, or 0 where it is below `_NEAR_LIMIT`. */
  readonly share: number;
  /** The width of the narrowest strip that they leave of a face, or Infinity where the share is 0. */
  readonly left: number;
}

/** Refuses rounds that would overlap on a face. */
export function _checkRoundSizes(
  edges: readonly Edge[],
  setbacks: readonly SetBack[],
  what: string,
  sizeName: string,
): RoomTaken {
  const selected = new Map(edges.map((edge, at) => [edge._identity(), setbacks[at]!]));
  const neighbours = new Map<string, readonly Neighbour[]>();
  let [share, left] = [0, Infinity];
  for (const [at, edge] of edges.entries()) {
    const own = neighbourOf(edge);
    for (const face of edge.faces()) {
      const around = neighbours.getOrInsertComputed(face._identity(), () =>
        face.edges().map(neighbourOf),
      );
      for (const other of around) {
        if (other.id === own.id || other.vertices.some((id) => own.vertices.includes(id))) continue;
        const theirs = selected.get(other.id);
        const needed =
          _setBackOn(face, setbacks[at]!) + (theirs === undefined ? 0 : _setBackOn(face, theirs));
        // A part may have hundreds of edges around a face: most are too far away to be measured.
        if (needed < _NEAR_LIMIT * distanceBetween(own.box, other.box)) continue;
        const distances = _orElse(null, () =>
          samplesOf(edge).map((point) => other.edge.distanceTo(point)),
        );
        if (!distances) continue;
        const near = Math.min(...distances);
        const room = Math.max(near, 1e-12);
        if (Math.max(...distances) > 1.5 * room) continue; // it doesn't run alongside
        share = Math.max(share, needed / room);
        left = Math.min(left, room - needed);
        if (near >= needed - 1e-9) continue;
        const limit = theirs === undefined ? near : near / 2;
        throw new ModelingError(
          `${what}: the ${sizeName} is too large; the rounds on edges ${_formatG(near, 4)} apart would overlap (largest possible setback here: ${_formatG(limit, 4)})`,
        );
      }
    }
  }
  return { share, left };
}

interface Neighbour {
  readonly edge: Edge;
  readonly id: string;
  readonly vertices: readonly string[];
  readonly box: BoundBox;
}

function neighbourOf(edge: Edge): Neighbour {
  return {
    edge,
    id: edge._identity(),
    vertices: edge.vertices().map((vertex) => vertex._identity()),
    box: edge.bbox(),
  };
}

/** The set-back on one face, or the largest where nothing is told for that one. */
export function _setBackOn(face: Face, setback: SetBack): number {
  if (typeof setback === 'number') return setback;
  return setback.get(face._identity()) ?? Math.max(...setback.values());
}

const samplesOf = (edge: Edge) =>
  Array.from({ length: SAMPLES }, (_, at) => edge.pointAt(at / (SAMPLES - 1)));

/** No point of one box is nearer to the other. */
function distanceBetween(one: BoundBox, other: BoundBox): number {
  const [a, b, c, d] = [one.min, one.max, other.min, other.max].map((corner) => corner.toArray());
  return Math.hypot(
    ...[0, 1, 2].map((axis) => Math.max(0, c![axis]! - b![axis]!, a![axis]! - d![axis]!)),
  );
}
