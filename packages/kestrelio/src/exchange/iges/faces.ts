import type { CurveData, EdgeData, LoopData, Point, SurfaceData } from '@zorlen/nurbs-kernel';
import { NotImplementedError } from '../../kernel/errors.ts';
import type { Matrix } from '../../values/matrices.ts';
import { _vec } from '../../values/vector.ts';
import type { BodyData } from '../body/record.ts';
import {
  type Run,
  _at,
  _boundary,
  _endOf,
  _lineOnSurface,
  _onSurface,
  _startOf,
  _turned,
} from './boundaries.ts';
import type { Entity } from './file.ts';
import type { _Interp } from './interpreter.ts';
import { type SplineSurface, bsplineSurface, splineSurface, surface } from './surfaces.ts';

/** Edges that are shorter than this are points, such as the pole of a ball. */
const SHORTEST = 1e-6;
/** What files round their numbers to, at most: corners within it are one. */
const WIDEST_CORNER = 1e-3;

/** A gap in a border that is wider than this share of the border's reach is no rounding: a piece is missing. */
const WIDEST_GAP = 0.01;

export interface FaceRecord extends BodyData {
  /** Whether a border comes to its end before it is back at its start. It was closed all the same. */
  readonly isOpen: boolean;
}

/** Reads a trimmed or bounded surface, or one that stands for itself, as a sheet of one face. */
export function readFace(interp: _Interp, entity: Entity, within: Matrix): FaceRecord {
  const m = interp.placed(entity, within);
  const { params } = entity;
  switch (entity.type) {
    case 144: {
      const [hasOuter, count] = interp.ints(entity, 1, 2) as [number, number];
      const { surface: told, sense } = surface(interp, params[0], m);
      const holes = params.slice(4, 4 + count).map((hole) => _onSurface(interp, hole, m, told));
      const outer =
        hasOuter === 1
          ? _onSurface(interp, params[3], m, told)
          : _wholeBorder(..._untrimmed(interp, interp.get(params[0]), m));
      return sheetOf(interp, entity, 4 + count, told, sense, [outer, ...holes]);
    }
    case 143: {
      const [count] = interp.ints(entity, 2, 1) as [number];
      const { surface: told, sense } = surface(interp, params[1], m);
      const loops = params.slice(3, 3 + count).map((loop) => _boundary(interp, loop, m));
      return sheetOf(interp, entity, 3 + count, told, sense, loops);
    }
    default: {
      const [told, range] = _untrimmed(interp, entity, within);
      return sheetOf(interp, entity, null, told, 1, [_wholeBorder(told, range)]);
    }
  }
}

type Range = readonly [u0: number, u1: number, v0: number, v1: number];

/** A spline surface that is a face as it stands, and the part of it that the file uses. */
export function _untrimmed(
  interp: _Interp,
  entity: Entity,
  within: Matrix,
): [surface: SplineSurface, range: Range] {
  const m = interp.placed(entity, within);
  if (entity.type === 114) {
    const told = splineSurface(interp, entity, m);
    return [told, wholeOf(told)];
  }
  if (entity.type !== 128) {
    throw new NotImplementedError(`a face that is the whole of surface entity ${entity.type}`);
  }
  const { surface: told, range } = bsplineSurface(interp, entity, m);
  const [lowU, highU, lowV, highV] = wholeOf(told);
  const overlap = (from: number, to: number, low: number, high: number) => {
    const [a, b] = [Math.max(from, low), Math.min(to, high)];
    return a < b ? ([a, b] as const) : ([low, high] as const);
  };
  const [u0, u1, v0, v1] = range;
  return [told, [...overlap(u0, u1, lowU, highU), ...overlap(v0, v1, lowV, highV)]];
}

const wholeOf = ({ u_degree, v_degree, nu, nv, u_knots, v_knots }: SplineSurface): Range => [
  u_knots[u_degree]!,
  u_knots[nu]!,
  v_knots[v_degree]!,
  v_knots[nv]!,
];

/** The four sides of a part of a surface, counterclockwise in u and v. */
function _wholeBorder(told: SplineSurface, [u0, u1, v0, v1]: Range): Run[] {
  const corners: Point[] = [
    [u0, v0, 0],
    [u1, v0, 0],
    [u1, v1, 0],
    [u0, v1, 0],
  ];
  return corners.map((corner, at) => _lineOnSurface(told, corner, corners[(at + 1) % 4]!));
}

function sheetOf(
  interp: _Interp,
  entity: Entity,
  ownParameters: number | null,
  told: SurfaceData,
  sense: 1 | -1,
  boundaries: readonly (readonly Run[])[],
): FaceRecord {
  const near = Math.min(Math.max(interp.resolution ?? 0, SHORTEST), WIDEST_CORNER);
  const store = new FaceStore(near);
  const loops = boundaries.flatMap((runs, at) => store.loop(runs, at === 0));
  const name = interp.name(entity, ownParameters);
  const color = interp.color(entity);
  return {
    kind: 'sheet',
    name,
    vertices: store.vertices,
    curves: store.curves,
    edges: store.edges,
    surfaces: [told],
    faces: [{ surface: 0, same_sense: sense > 0, loops, name, color }],
    shells: [{ faces: [0], reversed: false, closed: false }],
    color: null,
    product: '',
    entity: `DE ${entity.de}`,
    uncertainty: interp.resolution,
    isOpen: store.isOpen,
  };
}

/** Corners and edges of one face. */
class FaceStore {
  readonly vertices: Point[] = [];
  readonly curves: CurveData[] = [];
  readonly edges: EdgeData[] = [];
  isOpen = false;
  readonly #runs: Run[] = [];
  readonly #near: number;

  constructor(near: number) {
    this.#near = near;
  }

  loop(boundary: readonly Run[], outer: boolean): LoopData[] {
    const runs = inLine(boundary.filter((run) => !isPoint(run)));
    if (runs.length === 0) return [];
    this.isOpen ||= hasGap(runs);
    const edges = runs.flatMap((run, at): (readonly [edge: number, forward: boolean])[] => {
      const seam = this.#runs.findIndex((other) => isSeam(run, other, this.#near));
      if (seam >= 0) return [[seam, !this.#runs[seam]!.forward]];
      // Neighbours meet in one corner, however far the file has them apart.
      const [start, end] = [at, at + 1].map((place) => this.#vertex(cornerBefore(runs, place))) as [
        number,
        number,
      ];
      if (start === end && run.piece.curve.kind === 'line') return [];
      this.#runs.push(run);
      const edge = this.edges.push({
        curve: this.curves.push(run.piece.curve) - 1,
        v0: run.forward ? start : end,
        v1: run.forward ? end : start,
        same_sense: true,
      });
      return [[edge - 1, run.forward]];
    });
    return edges.length > 0 ? [{ edges, outer }] : [];
  }

  #vertex(point: Point): number {
    const known = this.vertices.findIndex((vertex) => _vec(vertex).distanceTo(point) <= this.#near);
    return known >= 0 ? known : this.vertices.push(point) - 1;
  }
}

function hasGap(runs: readonly Run[]): boolean {
  const places = runs.flatMap((run) => [_startOf(run), _at(run, 0.5)]);
  const reach = Math.max(...places.map((place) => _vec(place).distanceTo(places[0]!)));
  return runs.some((run, at) => {
    const next = runs[(at + 1) % runs.length]!;
    if (isClosed(run) || isClosed(next)) return false;
    return _vec(_endOf(run)).distanceTo(_startOf(next)) > WIDEST_GAP * reach;
  });
}

/** The corner where a run starts. Some files tell closed curves from another place than where the neighbours meet them. */
function cornerBefore(runs: readonly Run[], at: number): Point {
  const run = runs[at % runs.length]!;
  const next = runs[(at + 1) % runs.length]!;
  return _startOf(isClosed(run) && !isClosed(next) ? next : run);
}

const isClosed = (run: Run): boolean => _vec(_startOf(run)).distanceTo(_endOf(run)) <= SHORTEST;

function isPoint(run: Run): boolean {
  return [0.25, 0.5, 1].every((at) => _vec(_startOf(run)).distanceTo(_at(run, at)) <= SHORTEST);
}

/** Whether two runs go along the same place in opposite directions: there a closed surface meets itself. */
function isSeam(run: Run, other: Run, near: number): boolean {
  return [0, 0.25, 0.5, 1].every((at) => _vec(_at(run, at)).distanceTo(_at(other, 1 - at)) <= near);
}

/** Runs that follow each other. Some files have a piece among them that runs the wrong way. */
function inLine(runs: readonly Run[]): readonly Run[] {
  const result: Run[] = [];
  for (const [at, run] of runs.entries()) {
    const before = result.at(-1);
    const next = runs[at + 1];
    const place = before ? _endOf(before) : next && nearer(_startOf(next), _endOf(next), run);
    result.push(place && isBackwards(run, place, before !== undefined) ? _turned(run) : run);
  }
  return result;
}

/** Whether a run goes the wrong way, of which a neighbour lies at its start or at its end. */
function isBackwards(run: Run, neighbour: Point, isAtStart: boolean): boolean {
  if (isClosed(run)) return false; // both ends are as near, and a rounding error would decide
  const [start, end] = [_vec(_startOf(run)), _vec(_endOf(run))];
  const isNearerToStart = start.distanceTo(neighbour) < end.distanceTo(neighbour);
  const isNearerToEnd = end.distanceTo(neighbour) < start.distanceTo(neighbour);
  return isAtStart ? isNearerToEnd : isNearerToStart;
}

/** The one of two places that is nearer to an end of the run. The first one where both lie at an end, as on a seam. */
function nearer(a: Point, b: Point, run: Run): Point {
  const reach = (place: Point) =>
    Math.min(_vec(place).distanceTo(_startOf(run)), _vec(place).distanceTo(_endOf(run)));
  return reach(b) < reach(a) - WIDEST_CORNER ? b : a;
}
