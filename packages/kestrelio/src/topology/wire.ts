import type { CurveId } from '@zorlen/nurbs-kernel';
import { kernelCall } from '../kernel/calls.ts';
import { ext, k } from '../kernel/module.ts';
import { _opts, declareOptions } from '../kernel/options.ts';
import { spread } from '../values/_linalg.ts';
import { BoundBox } from '../values/box.ts';
import { Plane } from '../values/plane.ts';
import { _fmtPoint, _formatG, _typeName } from '../values/text.ts';
import { type PointLike, Vector, _vec } from '../values/vector.ts';
import { _freed } from './curves.ts';
import { Edge } from './edge.ts';
import type { Face } from './face.ts';
import type { Matrix } from '../values/matrices.ts';
import { type ShapeList, _list } from './shape-list.ts';
import { Shape } from './shape.ts';
import { Vertex, _point } from './vertex.ts';
import { _isIterable } from '../values/checks.ts';

export interface WireOptions {
  /** Whether the edges are put in order and turned, so that they run end to end. */
  sort?: boolean;
}
declareOptions<WireOptions>('Wire', 1, ['sort']);

/** An edge, a wire, or any nesting of lists of them. */
export type Edges = Edge | Wire | Iterable<Edges>;

/** Edges that run one after the other, such as an outline or a path. */
export class Wire extends Shape {
  readonly _edges: readonly Edge[];

  constructor(edges: Edges, options?: WireOptions | null) {
    super();
    _opts('Wire', options, arguments.length);
    const collected = collectEdges(edges);
    if (collected.length === 0) throw new RangeError('a wire needs at least one edge');
    this._edges = options?.sort === false ? collected : _chain(collected);
  }

  /** A wire of the edges exactly as they are given. */
  static _raw(edges: readonly Edge[]): Wire {
    return new Wire(edges, { sort: false });
  }

  edges(): ShapeList<Edge> {
    return _list(this._edges);
  }

  override faces(): ShapeList<Face> {
    return _list(this._edges.flatMap((edge) => [...edge.faces()]));
  }

  get start(): Vector {
    return this._edges[0]!.start;
  }

  get end(): Vector {
    return this._edges.at(-1)!.end;
  }

  get length(): number {
    return this._edges.reduce((sum, edge) => sum + edge.length, 0);
  }

  /** Whether it ends where it starts. */
  get isClosed(): boolean {
    if (this._edges.length === 1) return this._edges[0]!.isClosed;
    return this.start.distanceTo(this.end) <= 1e-6;
  }

  /** The wire with a line from its end back to its start, or as it is where it ends there. */
  close(): Wire {
    if (this.isClosed) return this;
    const [from, to] = [this.end.toArray(), this.start.toArray()];
    const line = Edge._fromCurve(kernelCall('close', () => k.create_line_segment(from, to)));
    return Wire._raw([...this._edges, line]);
  }

  bbox(): BoundBox {
    return this.edges().bbox();
  }

  /** The point at a fraction of the whole length. */
  pointAt(t = 0.5): Vector {
    const [edge, fraction] = this.#along(t);
    return edge.pointAt(fraction);
  }

  /** The unit direction at a fraction of the whole length. */
  tangentAt(t = 0.5): Vector {
    const [edge, fraction] = this.#along(t);
    return edge.tangentAt(fraction);
  }

  /** The same wire running the other way. */
  reversed(): Wire {
    return Wire._raw(this._edges.toReversed().map((edge) => edge.reversed()));
  }

  /** The plane that it lies in. */
  plane(): Plane {
    const points = [...this._edges.flatMap((edge) => _pointsAlong(edge)), this.end];
    const plane = _fitPlane(points, this.isClosed);
    const size = Math.max(1, this.bbox().diagonal);
    if (points.some((point) => Math.abs(plane.distanceTo(point)) > 1e-6 * size)) {
      throw new RangeError('the wire does not lie in a plane');
    }
    return plane;
  }

  distanceTo(other: PointLike | Shape): number {
    if (other instanceof Shape && other._isBody()) return other.distanceTo(this);
    const point = _point(other as PointLike | Vertex);
    return Math.min(...this._edges.map((edge) => edge.distanceTo(point)));
  }

  /** The wire before a place, and the wire after it. */
  split(at: number | PointLike | Vertex): [before: Wire, after: Wire] {
    const [index, fraction] = this._locate(at, 'split');
    const edge = this._edges[index]!;
    const { length } = edge;
    const least = 1e-9 * Math.max(1, length);
    const before = this._edges.slice(0, index);
    const after = this._edges.slice(index + 1);
    if (fraction * length <= least) {
      after.unshift(edge);
    } else if ((1 - fraction) * length <= least) {
      before.push(edge);
    } else {
      const [first, second] = edge.split(fraction);
      before.push(first);
      after.unshift(second);
    }
    if (before.length === 0 || after.length === 0) {
      throw new RangeError('split: the point is an end of the wire; there is nothing to split');
    }
    return [Wire._raw(before), Wire._raw(after)];
  }

  /** The stretch between two places. */
  trim(start: number | PointLike | Vertex, end: number | PointLike | Vertex): Wire {
    const [first, from] = this._locate(start, 'trim');
    const [last, to] = this._locate(end, 'trim');
    const isShort = (index: number, share: number) => {
      const { length } = this._edges[index]!;
      return share * length <= 1e-9 * Math.max(1, length);
    };
    if (last < first || (last === first && isShort(first, to - from))) {
      throw new RangeError(
        'trim: the start must come before the end along the wire (fractions from 0 at its start to 1 at its end)',
      );
    }
    if (first === last) return Wire._raw([this._edges[first]!.trim(from, to)]);
    const kept = this._edges.slice(first + 1, last);
    if (!isShort(first, 1 - from)) {
      const edge = this._edges[first]!;
      kept.unshift(from === 0 ? edge : edge.trim(from, 1));
    }
    if (!isShort(last, to)) {
      const edge = this._edges[last]!;
      kept.push(to === 1 ? edge : edge.trim(0, to));
    }
    if (kept.length === 0) {
      throw new RangeError(
        'trim: the start and the end are the same point of the wire; there is nothing between',
      );
    }
    return Wire._raw(kept);
  }

  /** The wire as one edge. Its corners stay corners. */
  toEdge(): Edge {
    if (this._edges.length === 1) return this._edges[0]!;
    for (const [index, edge] of this._edges.slice(0, -1).entries()) {
      const gap = edge.end.distanceTo(this._edges[index + 1]!.start);
      if (gap > 1e-6) {
        throw new RangeError(
          `toEdge: the edges do not meet: a gap of ${_formatG(gap)} at ${_fmtPoint(edge.end)}; join only edges that run end to end (Wire sorts them)`,
        );
      }
    }
    return Edge._fromCurve(
      _freed(this._copyCurves(), (curves) => kernelCall('toEdge', () => ext.join_curves(curves))),
    );
  }

  override _transformed(matrix: Matrix): this {
    return Wire._raw(this._edges.map((edge) => edge._transformed(matrix))) as this;
  }

  /** The edge and the fraction of it that a fraction of the wire, or a point on it, falls on. */
  _locate(
    at: number | PointLike | Vertex,
    what: string,
  ): readonly [index: number, fraction: number] {
    if (typeof at === 'number') {
      if (!(at >= 0 && at <= 1)) {
        const given = _formatG(at);
        throw new RangeError(`${what}: a fraction of the wire runs from 0 to 1, got ${given}`);
      }
      const [edge, fraction] = this.#along(at);
      return [this._edges.indexOf(edge), fraction];
    }
    const point = _point(at);
    const distances = this._edges.map((edge) => edge._closest(point)[2]);
    const distance = Math.min(...distances);
    if (distance > 1e-6 * Math.max(1, this.length)) {
      throw new RangeError(
        `${what}: the point ${_fmtPoint(point)} lies ${_formatG(distance)} off the wire; pass a point on the wire or a fraction from 0 to 1`,
      );
    }
    const index = distances.indexOf(distance);
    return [index, this._edges[index]!.paramAtPoint(point)];
  }

  /** A new curve for each edge, in order and running the wire's way. The caller frees them. */
  _copyCurves(): CurveId[] {
    return this._edges.map((edge) => edge._copyCurve());
  }

  _identity(): string {
    return `wire ${this._edges.map((edge) => edge._identity()).join(' ')}`;
  }

  _measure(): number {
    return this.length;
  }

  override toString(): string {
    return `Wire(${this._edges.length} edges, length=${_formatG(this.length)})`;
  }

  #along(t: number): readonly [edge: Edge, fraction: number] {
    let rest = Math.min(Math.max(t, 0), 1) * this.length;
    for (const edge of this._edges.slice(0, -1)) {
      const { length } = edge;
      if (length >= rest) return [edge, length > 0 ? rest / length : 0];
      rest -= length;
    }
    const last = this._edges.at(-1)!;
    return [last, last.length > 0 ? Math.min(rest / last.length, 1) : 0];
  }
}

function collectEdges(edges: unknown): Edge[] {
  if (edges instanceof Edge) return [edges];
  if (edges instanceof Wire) return [...edges._edges];
  if (_isIterable(edges)) {
    return [...(edges as Iterable<unknown>)].flatMap(collectEdges);
  }
  throw new TypeError(`a wire is made of edges, got ${_typeName(edges)}`);
}

/** The edges in an order, and turned, so that they run end to end; as given where they can't. */
export function _chain(edges: readonly Edge[], tolerance = 1e-6): readonly Edge[] {
  if (edges.length < 2) return edges;
  const ends = new Map(edges.map((edge) => [edge, [edge.start, edge.end] as const]));
  const [first, ...rest] = edges;
  const chain = [first!];
  let [chainStart, chainEnd] = ends.get(first!)!;
  while (rest.length > 0) {
    const fits = rest.findIndex((edge) =>
      ends
        .get(edge)!
        .some((point) => [chainStart, chainEnd].some((end) => point.isClose(end, tolerance))),
    );
    if (fits < 0) return edges;
    const [edge] = rest.splice(fits, 1) as [Edge];
    const [start, end] = ends.get(edge)!;
    if (start.isClose(chainEnd, tolerance)) {
      chain.push(edge);
      chainEnd = end;
    } else if (end.isClose(chainEnd, tolerance)) {
      chain.push(edge.reversed());
      chainEnd = start;
    } else if (end.isClose(chainStart, tolerance)) {
      chain.unshift(edge);
      chainStart = start;
    } else {
      chain.unshift(edge.reversed());
      chainStart = end;
    }
  }
  return chain;
}

/** The area that a flat closed wire encloses: exact for lines, from `samples` points on others. */
export function _loopArea(wire: Wire, samples = 24): number {
  const points = wire._edges.flatMap((edge) => _pointsAlong(edge, samples));
  return enclosedBy(points).length / 2;
}

/** Points along an edge, without its end. */
export function _pointsAlong(edge: Edge, samples = 24): Vector[] {
  if (edge.geomType === 'line') return [edge.start];
  return Array.from({ length: samples }, (_, at) => edge.pointAt(at / samples));
}

/** The plane that fits a ring of points, or a row of them, best. */
export function _fitPlane(points: readonly Vector[], closed = true): Plane {
  const origin = meanOf(points);
  const normal = closed ? enclosedBy(points) : new Vector();
  if (normal.length >= 1e-12) return new Plane(origin, null, normal.normalized());
  const { directions } = spread(points.map((point) => point.toArray()));
  return new Plane(origin, null, _vec(directions[2]!));
}

/** The sum of the cross products of consecutive offsets from the mean: twice the area, as a normal. */
function enclosedBy(points: readonly Vector[]): Vector {
  const mean = meanOf(points);
  const offsets = points.map((point) => point.sub(mean));
  return offsets.reduce(
    (sum, offset, at) => sum.add(offset.cross(offsets[(at + 1) % offsets.length]!)),
    new Vector(),
  );
}

const meanOf = (points: readonly Vector[]) =>
  points.reduce((sum, point) => sum.add(point), new Vector()).div(points.length);
