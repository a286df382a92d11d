import { _crashOf, _isCrash } from '../kernel/native-failures.ts';
import { kernelCall, _traced } from '../kernel/calls.ts';
import { KernelError, ModelingError } from '../kernel/errors.ts';
import { BrepHandle } from '../kernel/handles.ts';
import { ext } from '../kernel/module.ts';
import { Part } from '../bodies/part.ts';
import { _requireSolid } from '../bodies/require-solid.ts';
import type { Sketch } from '../bodies/sketch.ts';
import type { Edge } from '../topology/edge.ts';
import { _fmtPoint, _formatG } from '../values/text.ts';
import { Vector } from '../values/vector.ts';
import type { ScaleLaw } from './laws.ts';
import { _joinedRun, _spansOf, _tangentRuns } from './sweep-path.ts';

const WIDEST_GAP = 1e-4; // of a part's size: a wider one is a defect that no tolerance may hide
const SAMPLES = 16;

/** Calls a step, and answers null where modelling fails. A crash of the kernel is none of its results. */
export function _attempt<Result>(step: () => Result): Result | null {
  try {
    return step();
  } catch (error) {
    if (_isCrash(error)) throw _crashOf(error);
    if (error instanceof ModelingError) return null;
    throw error;
  }
}

/**
 * The piece that a profile sweeps along one chain, if it is what it must be. `isAcross` tells that the profile stands
 * square to the path all the way: around its centre it then sweeps its area times the length, however the path bends.
 */
export function _soundPiece(
  piece: Part,
  local: Sketch,
  chain: Edge,
  isAcross: boolean,
  sizeAt: (share: number) => number,
  hint: string,
): Part {
  _requireSolid(piece, 'sweep', hint);
  if (!isAcross) return piece;
  if (centroidOf(local).length > 1e-6 * local._extent()) return piece;
  const squares = SHARES.map((share) => sizeAt(share) ** 2);
  const expected = (local.area * chain.length * sumOf(squares)) / squares.length;
  const off = Math.abs(piece._quickVolume() / expected - 1);
  if (off <= MAX_VOLUME_ERROR) return piece;
  throw new ModelingError(
    `sweep: the solid is off by ${_formatG(100 * off, 3)} % of the volume that the profile sweeps (${hint})`,
  );
}

const MAX_VOLUME_ERROR = 0.01;
const SHARES = Array.from({ length: 64 }, (_, at) => (at + 0.5) / 64);
const sumOf = (values: readonly number[]) => values.reduce((sum, value) => sum + value, 0);

function centroidOf(local: Sketch): Vector {
  const faces = [...local.faces()];
  return faces
    .reduce((sum, face) => sum.add(face.center().mul(face.area)), new Vector())
    .div(local.area);
}

/**
 * Refuses a path that comes too close to itself for a profile that stands square to it. Nothing may be swept before: its
 * pieces alone would be sound, and joining them takes minutes.
 */
export function _requireApart(local: Sketch, edges: readonly Edge[], scale: ScaleLaw | null): void {
  const radius = clearanceOf(local);
  if (radius === 0) return;
  const runs = _tangentRuns(edges).map(_joinedRun);
  for (const [at, [start, end]] of _spansOf(runs).entries()) {
    const sizes = SHARES.map((share) => scale?.(start + (end - start) * share) ?? 1);
    const clear = radius * Math.min(...sizes);
    const crossing = crossingOf(runs[at]!, clear);
    if (!crossing || runs[at]!._minRadius()[0] < clear) continue; // the kernel refuses tight bends
    throw new ModelingError(
      `sweep: the path comes back to itself at ${_fmtPoint(crossing)}, closer than the profile allows, so the solid would run through itself`,
    );
  }
}

/** The radius of the disc around the path that the profile holds. */
function clearanceOf(local: Sketch): number {
  const origin = new Vector();
  if (local.distanceTo(origin) > 1e-9 * local._extent()) return 0;
  return Math.min(...local.edges().map((edge) => edge.distanceTo(origin)));
}

const MOST_PLACES = 1500;

/** Where discs of a radius that travel along a path meet, although much of the path lies between them. */
function crossingOf(chain: Edge, radius: number): Vector | null {
  const { length } = chain;
  const step = Math.max(radius / 2, length / MOST_PLACES);
  const places = Array.from({ length: Math.floor(length / step) + 1 }, (_, at) =>
    chain.pointAt((at * step) / length),
  );
  const isClosed = chain.isClosed;
  const reach = 2 * radius * 0.99;
  const apart = Math.PI * radius + step; // along the tightest bend that the disc can take
  const [first, last] = isClosed ? [0, places.length] : [2, places.length - 2]; // the ends are flat
  for (let one = first; one < last; one += 1) {
    for (let other = one + Math.ceil(apart / step); other < last; other += 1) {
      const back = length - (other - one) * step;
      if (isClosed && back < apart) break;
      if (places[one]!.distanceTo(places[other]!) < reach) return places[one]!;
    }
  }
  return null;
}

/**
 * A solid that was joined of pieces, if nothing is wrong with it. What sewing left open is measured with `gaps`; those of
 * a fused one are known, and measuring its trimmed walls again would take longer than the sweep.
 */
export function _soundSolid(part: Part, hint: string, gaps: boolean): Part {
  const solid = _tolerant(part);
  const problem = solid._solidProblem(null, gaps);
  if (problem === null) return solid;
  throw new ModelingError(`sweep: the result is ${problem} (${hint})`);
}

/** The part, or where joining left small gaps, a copy whose tolerances cover them. */
export function _tolerant(part: Part): Part {
  return (
    _attempt(() => {
      const gaps = gapsOf(part._brep);
      const widest = Math.max(gaps.edge_face, gaps.vertex_edge, gaps.vertex_face);
      if (!gaps.violated || widest > WIDEST_GAP * part._extent()) return part;
      using copy = new BrepHandle(part._copyBrep());
      kernelCall('sweep', () => ext.update_tolerances(copy.brep));
      return gapsOf(copy.brep).violated ? part : part._like(copy.release());
    }) ?? part
  );
}

const gapsOf = (brep: number) => kernelCall('sweep', () => ext.tolerance_gaps(brep));

/** How far a profile in its own frame reaches from the path. */
export function _reachOf(local: Sketch): number {
  const distances = local
    .edges()
    .flatMap((edge) =>
      Array.from({ length: SAMPLES + 1 }, (_, at) => edge.pointAt(at / SAMPLES).length),
    );
  return Math.max(...distances);
}

/** The error with the path's tightest bend, where the profile may be too large for it. */
export function _bendError(
  error: unknown,
  local: Sketch,
  edges: readonly Edge[],
  hint: string,
): unknown {
  if (!(error instanceof Error) || !error.message.includes(hint)) return error;
  const detail = bendOf(local, edges);
  if (detail === null) return error;
  if (!(error instanceof KernelError)) return new ModelingError(`${error.message}: ${detail}`);
  const { operation, detail: failure, status, trace } = error;
  const told = error.hint ? `${error.hint}: ${detail}` : detail;
  return _traced(new KernelError(operation, failure, status, told), trace);
}

function bendOf(local: Sketch, edges: readonly Edge[]): string | null {
  try {
    let tightest = { radius: Infinity, at: edges[0]!.start };
    for (const edge of edges) {
      const [radius, fraction] = edge._minRadius();
      if (radius < tightest.radius) tightest = { radius, at: edge.pointAt(fraction) };
    }
    const { radius, at } = tightest;
    if (radius === Infinity) return null;
    const place = Array.from(at, (coordinate) => _formatG(coordinate, 4)).join(', ');
    return `the path bends with a radius of ${_formatG(radius, 4)} at (${place}) (Edge.minRadius), and the profile reaches ${_formatG(_reachOf(local), 4)} from the path`;
  } catch (error) {
    if (_isCrash(error)) throw _crashOf(error);
    if (error instanceof ModelingError || error instanceof RangeError) return null;
    throw error;
  }
}
