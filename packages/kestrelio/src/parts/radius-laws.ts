/*
 * Turns a radius law given by a caller into sorted positions and radii that cover a run from 0 to
 * 1, and refuses edges along which a radius can't vary. The two exported functions share no state:
 * one looks only at the numbers, the other only at the edges and how they are chained.
 */
import type { RadiusLaw } from '@zorlen/nurbs-kernel';
import type { Edge } from '../topology/edge.ts';
import { _fmtPoint, _formatG } from '../values/text.ts';
import type { Vector } from '../values/vector.ts';
import { _FILLET_TANGENT_DEG, _betweenLines } from './tangent-edges.ts';

/** Radii by their places along a run of edges, from 0 at its start to 1 at its end. */
export type RadiiByPlace = ReadonlyMap<number, number> | Readonly<Record<number, number>>;

/** The law with a radius at both ends, in order. */
export function _radiusLaw(law: unknown, closed = false): Pick<RadiusLaw, 'at' | 'radii'> {
  const entries = entriesOf(law);
  if (entries.length === 0) {
    throw new RangeError('fillet: a {position: radius} law needs at least one radius');
  }
  // A radius of NaN passes the type check and is refused by the last one, since it isn't above 0.
  for (const [place, radius] of entries) {
    if (typeof place !== 'number' || typeof radius !== 'number' || Number.isNaN(place)) {
      throw new TypeError(
        'fillet: a radius law maps positions along the run (0 to 1) to radii, both numbers',
      );
    }
    if (!(place >= 0 && place <= 1)) {
      throw new RangeError(
        `fillet: a position along the run lies from 0 (its start) to 1 (its end), not ${_formatG(place)}`,
      );
    }
    if (!(radius > 0 && Number.isFinite(radius))) {
      throw new RangeError('fillet: the radius must be positive');
    }
  }
  // Equal positions can occur, as the keys '0.5' and '0.50' of an object are the same number. The
  // smaller radius then comes first, whatever order they were given in.
  const sorted = (entries as [number, number][]).toSorted((a, b) => a[0] - b[0] || a[1] - b[1]);
  const [first, last] = [sorted[0]!, sorted.at(-1)!];
  // Ends without a radius take that of the nearest position, so {0.5: 2} becomes radius 2 at 0,
  // 0.5 and 1.
  let [start, end] = [first[1], last[1]];
  if (closed) {
    const given = sorted.find(([place]) => place === 0 || place === 1);
    // Both ends of a closed run are the same point and need one radius. One given at 0 goes before
    // one at 1; failing both, the position closest to the seam decides. With {0.2: 1, 0.9: 3} the
    // distances are 0.2 and 0.1, so both ends get 3.
    start = end = (given ?? (first[0] <= 1 - last[0] ? first : last))[1];
  }
  const between = sorted.filter(([place]) => place > 0 && place < 1);
  const whole = [[0, start], ...between, [1, end]] as const;
  return { at: whole.map(([place]) => place!), radii: whole.map(([, radius]) => radius!) };
}

/**
 * Object keys are strings, and Number('') is 0, so a blank key would pass for the start of the
 * run. As NaN it is refused with the other keys that aren't numbers.
 */
function entriesOf(law: unknown): (readonly [unknown, unknown])[] {
  if (law instanceof Map) return [...law.entries()];
  return Object.entries(law as object).map(([place, radius]) => [
    place.trim() === '' ? Number.NaN : Number(place),
    radius as unknown,
  ]);
}

/** Refuses runs along which a radius can't change. `chains` are places in the list of edges. */
export function _checkRadiusLaw(
  edges: readonly Edge[],
  chains: readonly (readonly number[])[],
  varies: boolean,
): void {
  if (!varies) return;
  for (const chain of chains) {
    if (!isClosedRun(chain.map((at) => edges[at]!))) continue;
    const start = _fmtPoint(edges[chain[0]!]!.start);
    throw new RangeError(
      `fillet: a radius that varies around a closed run of ${chain.length} edges (through ${start}) is not possible: the kernel builds broken rounds there; vary it along an open run or around a single closed edge, or give a constant radius`,
    );
  }
  // For each vertex, the directions of the edge ends seen there so far, with the run they belong
  // to.
  const met = new Map<string, { chain: number; direction: Vector }[]>();
  for (const [number, chain] of chains.entries()) {
    for (const edge of chain.map((at) => edges[at]!).filter(({ isClosed }) => !isClosed)) {
      for (const vertex of edge.vertices()) {
        const { point } = vertex;
        // The vertex doesn't tell which end of the edge it is, so the nearer end decides where the
        // tangent is taken.
        const isStart = point.distanceTo(edge.start) <= point.distanceTo(edge.end);
        const direction = edge.tangentAt(isStart ? 0 : 1);
        const others = met.getOrInsertComputed(vertex._identity(), () => []);
        const isContinued = others.some(
          (other) =>
            other.chain !== number &&
            _betweenLines(other.direction, direction) < _FILLET_TANGENT_DEG,
        );
        if (isContinued) {
          throw new RangeError(
            `fillet: a varying radius runs along each run of edges that meet tangentially, and two selected edges of different runs meet tangentially at ${_fmtPoint(point)}, where the kernel would bend both laws to one radius; give a constant radius there`,
          );
        }
        // Added only after the check, so an end is compared with earlier ones and never with
        // itself.
        others.push({ chain: number, direction });
      }
    }
  }
}

/** Whether several edges end where they begin. */
function isClosedRun(run: readonly Edge[]): boolean {
  // A loop of three edges has three distinct vertices, an open run of three has four. A single
  // closed edge doesn't count, as a radius may vary around it.
  const ends = run.flatMap((edge) => edge.vertices().map((vertex) => vertex._identity()));
  return run.length > 1 && new Set(ends).size === run.length;
}
