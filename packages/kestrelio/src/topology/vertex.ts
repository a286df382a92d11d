/*
 * Represents a point as a shape, either as a corner tied to a body and its kernel vertex or
 * standing alone with both of these null. Measuring, boxing and moving work from the stored point
 * alone, while identity depends on which of the two kinds it is.
 */
import type { KernelVertex } from '@zorlen/nurbs-kernel';
import type { _Body } from './body.ts';
import { k } from '../kernel/module.ts';
import { BoundBox } from '../values/box.ts';
import { type PointLike, Vector, _vec } from '../values/vector.ts';
import { _fmtPoint } from '../values/text.ts';
import { type Matrix, mapPoint } from '../values/matrices.ts';
import { Shape } from './shape.ts';

/** A corner of a body, or a point by itself. */
export class Vertex extends Shape {
  readonly point: Vector;
  readonly _owner: _Body | null;
  readonly _v: KernelVertex | null;

  constructor(point: PointLike, owner: _Body | null = null, vertex: KernelVertex | null = null) {
    super();
    this.point = _vec(point);
    this._owner = owner;
    this._v = vertex;
  }

  /** The vertex of a body for one of the kernel's. */
  static _of(owner: _Body, vertex: KernelVertex): Vertex {
    return new Vertex(k.vertex_point(vertex), owner, vertex);
  }

  override center(): Vector {
    return this.point;
  }

  bbox(): BoundBox {
    return new BoundBox(this.point, this.point);
  }

  distanceTo(point: PointLike | Vertex): number {
    return this.point.distanceTo(_point(point));
  }

  override _transformed(matrix: Matrix): this {
    // The result gets no owner and no kernel vertex, so a moved corner becomes a point by itself.
    return new Vertex(mapPoint(matrix, this.point.toArray())) as this;
  }

  _identity(): string {
    const { _v: vertex } = this;
    // A corner never equals a free point at the same coordinates, since the prefixes differ; two
    // free points are equal when their coordinates are.
    return vertex
      ? `vertex ${vertex.body}.${vertex.index}`
      : `point ${this.point.toArray().join()}`;
  }

  _measure(): number {
    return 0;
  }

  override toString(): string {
    return `Vertex${_fmtPoint(this.point)}`;
  }
}

/** The point that a vertex or anything like a point stands for. */
export function _point(value: PointLike | Vertex): Vector {
  return value instanceof Vertex ? value.point : _vec(value);
}
