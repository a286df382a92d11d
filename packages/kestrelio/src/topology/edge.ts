import type { CurveId, CurveKind, KernelEdge } from '@zorlen/nurbs-kernel';
import type { _Body } from './body.ts';
import { kernelCall } from '../kernel/calls.ts';
import { _disposed } from '../kernel/errors.ts';
import { CurveHandle } from '../kernel/handles.ts';
import { ext, k } from '../kernel/module.ts';
import { BoundBox } from '../values/box.ts';
import { _fmtPoint, _formatG } from '../values/text.ts';
import { type PointLike, Vector, _vec } from '../values/vector.ts';
import { _transformCurve } from './curves.ts';
import type { Matrix } from '../values/matrices.ts';
import { type ShapeList, _list } from './shape-list.ts';
import { Shape } from './shape.ts';
import { Vertex, _point } from './vertex.ts';

/**
 * An edge of a body, or a curve by itself. Places on it are told as fractions of its length, in its
 * own direction, or as points that lie on it.
 */
export class Edge extends Shape {
  /** The body that it belongs to. */
  readonly _owner: _Body | null;
  readonly _e: KernelEdge | null;
  /** The curve of a free edge, shared with the same edge running the other way. */
  readonly _h: CurveHandle | null;
  /** Whether the edge runs against the curve's parameter. */
  readonly _rev: boolean;
  #length: number | undefined;

  private constructor(
    owner: _Body | null,
    edge: KernelEdge | null,
    handle: CurveHandle | null,
    reversed: boolean,
  ) {
    super();
    this._owner = owner;
    this._e = edge;
    this._h = handle;
    this._rev = reversed;
  }

  /** A free edge that takes over a curve. */
  static _fromCurve(curve: CurveId): Edge {
    return new Edge(null, null, new CurveHandle(curve), false);
  }

  /** The edge of a body for one of the kernel's. */
  static _of(owner: _Body, edge: KernelEdge): Edge {
    return new Edge(owner, edge, null, false);
  }

  /** "line", "circle", "ellipse", "bspline" or another kind of curve. */
  get geomType(): CurveKind {
    return ext.curve_kind(this._curve());
  }

  get length(): number {
    return (this.#length ??= this._length());
  }

  get start(): Vector {
    return this.pointAt(0);
  }

  get end(): Vector {
    return this.pointAt(1);
  }

  /** Whether it ends where it starts. */
  get isClosed(): boolean {
    // A tiny edge has its ends close together too.
    return this.start.distanceTo(this.end) <= Math.min(1e-6, this.length / 1000);
  }

  /** The direction of a line. */
  get direction(): Vector {
    if (this.geomType !== 'line') throw this.#lacks('direction');
    return this.tangentAt(0);
  }

  /** The radius of a circle or an arc. */
  get radius(): number {
    return this.#circle('radius').radius;
  }

  /** The centre of a circle or an arc. */
  get arcCenter(): Vector {
    return _vec(this.#circle('arcCenter').placement.origin);
  }

  /** The axis about which a circle or an arc runs counterclockwise. */
  get normal(): Vector {
    const { x_dir, y_dir } = this.#circle('normal').placement;
    const axis = _vec(x_dir).cross(_vec(y_dir));
    return this._rev ? axis.neg() : axis;
  }

  /** How far the kernel lets the edge of a body lie off its faces. */
  get tolerance(): number {
    return this._e ? k.edge_tolerance(this._e) : 0;
  }

  /** Whether a closed surface, such as a cylinder's, meets itself here. */
  get isSeam(): boolean {
    const { _owner: owner, _e: edge } = this;
    return owner !== null && edge !== null && ext.seam_edges(owner._brep).includes(edge.index);
  }

  /** The point at a fraction of the length. */
  pointAt(t = 0.5): Vector {
    return _vec(k.curve_evaluate(this._curve(), this._param(t)));
  }

  /** The unit direction at a fraction of the length. */
  tangentAt(t = 0.5): Vector {
    const [, derivative] = ext.curve_eval(this._curve(), this._param(t), 1);
    const tangent = _vec(derivative!).normalized();
    return this._rev ? tangent.neg() : tangent;
  }

  /** The fraction of the length at the edge's nearest point to `point`. */
  paramAtPoint(point: PointLike | Vertex): number {
    return this._fraction(this._closest(_point(point))[1]);
  }

  override center(): Vector {
    return this.pointAt(0.5);
  }

  bbox(): BoundBox {
    const box = ext.curve_box(this._curve(), ...this._range());
    return new BoundBox(box.slice(0, 3) as Triple, box.slice(3) as Triple);
  }

  edges(): ShapeList<Edge> {
    return _list([this]);
  }

  /** Its start and its end. */
  vertices(): ShapeList<Vertex> {
    const { _owner: owner, _e: edge } = this;
    if (!owner || !edge) return _list([new Vertex(this.start), new Vertex(this.end)]);
    const ends = k.edge_vertices(edge).map((vertex) => Vertex._of(owner, vertex));
    return _list(this._rev ? ends.toReversed() : ends);
  }

  /** The same edge running the other way. */
  reversed(): Edge {
    return new Edge(this._owner, this._e, this._h, !this._rev);
  }

  distanceTo(other: PointLike | Shape): number {
    if (other instanceof Shape && other._isBody()) return other.distanceTo(this);
    const point = _point(other as PointLike | Vertex);
    const hint = 'the kernel finds no closest point on this edge';
    return kernelCall('distance', () => this._closest(point), hint)[2];
  }

  override _transformed(matrix: Matrix): this {
    return Edge._fromCurve(_transformCurve(this._copyCurve(), matrix)) as this;
  }

  /** The kernel's curve. It belongs to the edge or its body. */
  _curve(): CurveId {
    if (this._h) {
      if (!this._h.alive) throw _disposed('edge');
      return this._h.pointer;
    }
    void this._owner!._brep; // refuses a disposed body
    return k.edge_curve(this._e!);
  }

  /** The stretch of the curve's parameter, the lower end first. */
  _range(): readonly [number, number] {
    return this._e ? k.edge_parameter_range(this._e) : k.curve_parameter_range(this._curve());
  }

  _length(): number {
    return ext.curve_length(this._curve(), ...this._range());
  }

  /** The curve's parameter at a fraction of the length. */
  _param(t: number): number {
    const [from, to] = this._range();
    const fraction = this._rev ? 1 - t : t;
    if (fraction <= 0) return from;
    if (fraction >= 1) return to;
    if (this.geomType === 'line') return from + (to - from) * fraction;
    const along = fraction * this.length;
    return clamp(ext.curve_parameter_at_length(this._curve(), from, along)[0], from, to);
  }

  /** The fraction of the length at a parameter of the curve. */
  _fraction(parameter: number): number {
    const fraction = this.#forwardFraction(parameter);
    return this._rev ? 1 - fraction : fraction;
  }

  #forwardFraction(parameter: number): number {
    const [from, to] = this._range();
    if (parameter <= from || to <= from) return 0;
    if (parameter >= to) return 1;
    if (this.geomType === 'line') return (parameter - from) / (to - from);
    const { length } = this;
    return length > 0 ? clamp(ext.curve_length(this._curve(), from, parameter) / length, 0, 1) : 0;
  }

  /** The curve's parameter at a fraction of the length or at a point on the edge. */
  _at(at: number | PointLike | Vertex, what: string): number {
    if (typeof at === 'number') {
      if (at >= 0 && at <= 1) return this._param(at);
      const given = _formatG(at);
      throw new RangeError(`${what}: a fraction of the edge runs from 0 to 1, got ${given}`);
    }
    const point = _point(at);
    const [nearest, parameter, distance] = this._closest(point);
    if (distance <= 1e-6 * Math.max(1, this.length)) return parameter;
    throw new RangeError(
      `${what}: the point ${_fmtPoint(point)} lies ${_formatG(distance)} off the edge (the nearest point of the edge is ${_fmtPoint(nearest)}); pass a point on the edge or a fraction from 0 to 1`,
    );
  }

  _closest(point: Vector): readonly [nearest: Vector, parameter: number, distance: number] {
    const target = point.toArray();
    const [nearest, parameter, distance] = this._e
      ? k.edge_closest_point(this._e, target)
      : k.curve_closest_point(this._curve(), target);
    return [_vec(nearest), clamp(parameter, ...this._range()), distance];
  }

  /** A new curve of the edge's stretch, running in the edge's direction. The caller frees it. */
  _copyCurve(): CurveId {
    const curve = ext.trimmed_curve(this._curve(), ...this._range());
    if (this._rev) ext.reverse_curve(curve);
    return curve;
  }

  /** A free edge between two parameters of the curve, of the same kind and direction. */
  _piece(low: number, high: number, what: string): Edge {
    const curve = kernelCall(what, () => ext.trimmed_curve(this._curve(), low, high));
    return new Edge(null, null, new CurveHandle(curve), this._rev);
  }

  /** Whether a curve of another kind than a line runs straight. */
  _isStraight(): boolean {
    if (this.geomType !== 'bspline') return false;
    const { start, end } = this;
    const { poles } = ext.curve_data(this._curve(), true);
    const chord = end.sub(start);
    const length = chord.length;
    return (
      length > 0 &&
      poles.every((pole) => {
        const offset = _vec(pole).sub(start);
        return offset.cross(chord).length <= 1e-9 * length * Math.max(1, length);
      })
    );
  }

  _identity(): string {
    const { _e: edge } = this;
    return edge ? `edge ${edge.body}.${edge.index}` : `curve ${this._h!.id}`;
  }

  _measure(): number {
    return this.length;
  }

  override toString(): string {
    const length = _formatG(this.length);
    return `Edge(${this.geomType}, length=${length}, center=${_fmtPoint(this.center())})`;
  }

  #circle(wanted: string) {
    const data = ext.curve_data(this._curve());
    if (data.kind !== 'circle') throw this.#lacks(wanted);
    return data;
  }

  #lacks(wanted: string): RangeError {
    return new RangeError(`${wanted}: a ${this.geomType} edge has none`);
  }
}

type Triple = [number, number, number];

const clamp = (value: number, low: number, high: number) => Math.min(Math.max(value, low), high);
