import type { NurbsCurveRecord, Point } from '@zorlen/nurbs-kernel';
import { _circleOf } from '../../curves/circle-of.ts';
import { ext } from '../../kernel/module.ts';
import type { Point2 } from '../../sketches/polygons.ts';
import { _freed } from '../../topology/curves.ts';
import type { Edge } from '../../topology/edge.ts';
import { _turned } from '../../values/angles.ts';
import { type PointLike, type Vector, _vec } from '../../values/vector.ts';

export interface ArcData {
  readonly c: Point2;
  readonly r: number;
  /** Degrees from 0 up to 360. The arc runs counterclockwise from one to the other. */
  readonly a0: number;
  readonly a1: number;
}

/** A flat curve as drawings have it. */
export type DxfEntity =
  | { readonly kind: 'LINE'; readonly data: { readonly a: Point2; readonly b: Point2 } }
  | { readonly kind: 'CIRCLE'; readonly data: { readonly c: Point2; readonly r: number } }
  | { readonly kind: 'ARC'; readonly data: ArcData }
  | {
      readonly kind: 'ELLIPSE';
      readonly data: {
        readonly c: Point2;
        /** The way from the centre to the end of the longer axis. */
        readonly major: Point2;
        /** The ratio of the shorter axis to the longer one. */
        readonly ratio: number;
        /** In radians, from the longer axis on; the end is the larger one. */
        readonly t0: number;
        readonly t1: number;
      };
    }
  | {
      readonly kind: 'SPLINE';
      readonly data: {
        readonly degree: number;
        readonly knots: readonly number[];
        readonly poles: readonly Point2[];
        readonly weights: readonly number[] | null;
      };
    };

/** Leads points from the model to the drawing. */
export type ToDrawing = (point: PointLike) => Point2;

/**
 * The simplest entity that is exactly the edge. `n` is the normal of the drawing, and `f` how many of its units are in a
 * millimetre.
 */
export function _entity(e: Edge, local: ToDrawing, n: Point | Vector, f: number): DxfEntity {
  const kind = e.geomType;
  const line = (): DxfEntity => ({ kind: 'LINE', data: { a: local(e.start), b: local(e.end) } });
  if (kind === 'line') return line();
  if (kind === 'circle') return _arc(e, [e.arcCenter, e.radius, e.normal], local, n, f);
  if (kind === 'ellipse') return _ellipse(e, local, n);
  const circle = _circleOf(e);
  if (circle) return _arc(e, circle, local, n, f);
  const curve = _freed([e._copyCurve()], ([copy]) => ext.curve_data(copy!, true));
  return _straight(curve.poles) ? line() : splineEntity(curve, local);
}

const FINE = 0.01; // of the tolerance: such drawings are also read back

/**
 * The entity, or in place of a spline with weights or of a degree above 3 a plain cubic one within the tolerance: common
 * programs draw no others, or draw them wrongly.
 */
export function _plainEntity(
  entity: DxfEntity,
  e: Edge,
  local: ToDrawing,
  tolerance: number,
): DxfEntity {
  if (entity.kind !== 'SPLINE') return entity;
  if (entity.data.degree <= 3 && !entity.data.weights) return entity;
  return _freed([e._copyCurve()], ([copy]) =>
    _freed([ext.cubic_curve(copy!, FINE * tolerance)], ([cubic]) =>
      splineEntity(ext.curve_data(cubic!, true), local),
    ),
  );
}

function splineEntity(
  { degree, knots, poles, weights }: NurbsCurveRecord,
  local: ToDrawing,
): DxfEntity {
  const data = { degree: Math.trunc(degree), knots, poles: poles.map(local), weights };
  return { kind: 'SPLINE', data };
}

/** The edge runs counterclockwise about the axis of its circle. */
function _arc(
  e: Edge,
  [center, radius, axis]: readonly [Vector, number, Vector],
  local: ToDrawing,
  n: Point | Vector,
  f: number,
): DxfEntity {
  const c = local(center);
  const r = radius * f;
  if (e.isClosed) return { kind: 'CIRCLE', data: { c, r } };
  const ends = [e.start, e.end].map(local);
  if (!(axis.dot(n) > 0)) ends.reverse();
  const [a0, a1] = ends.map(([x, y]) => {
    const angle = (Math.atan2(y - c[1], x - c[0]) * 180) / Math.PI;
    return _turned(angle, 360);
  }) as [number, number];
  return { kind: 'ARC', data: { c, r, a0, a1 } };
}

function _ellipse(e: Edge, local: ToDrawing, n: Point | Vector): DxfEntity {
  const curve = ext.curve_data(e._curve());
  if (curve.kind !== 'ellipse') throw new Error(`a ${curve.kind} is no ellipse`);
  const { origin, x_dir, y_dir } = curve.placement;
  const [center, x, y] = [_vec(origin), _vec(x_dir), _vec(y_dir)];
  const { radius1, radius2 } = curve;
  const isAlongX = radius1 >= radius2;
  const longer = isAlongX ? x.mul(radius1) : y.mul(radius2);
  const ratio = isAlongX ? radius2 / radius1 : radius1 / radius2;
  const c = local(center);
  const tip = local(center.add(longer));
  const major: Point2 = [tip[0] - c[0], tip[1] - c[1]];
  const whole = 2 * Math.PI;
  if (e.isClosed) return { kind: 'ELLIPSE', data: { c, major, ratio, t0: 0, t1: whole } };
  const square = major[0] ** 2 + major[1] ** 2;
  const parameterOf = (point: Vector) => {
    const [dx, dy] = local(point).map((part, axis) => part - c[axis]!) as [number, number];
    const along = (dx * major[0] + dy * major[1]) / square;
    const across = (dy * major[0] - dx * major[1]) / (square * ratio);
    return _turned(Math.atan2(across, along), whole);
  };
  const parameters = [e.start, e.end].map(parameterOf);
  const isReversed = e._rev !== !(x.cross(y).dot(n) > 0);
  if (isReversed) parameters.reverse();
  const [t0, t1] = parameters as [number, number];
  return { kind: 'ELLIPSE', data: { c, major, ratio, t0, t1: t1 > t0 ? t1 : t1 + whole } };
}

/** Whether a curve with these control points runs straight from the first to the last. */
export function _straight(poles: readonly Point[]): boolean {
  const [first, ...others] = poles.map(_vec);
  if (!first || others.length === 0) return false;
  const chord = others.at(-1)!.sub(first);
  const length = chord.length;
  if (!(length > 0)) return false;
  let reached = 0;
  return others.every((pole) => {
    const offset = pole.sub(first);
    const place = offset.dot(chord) / length;
    const goesOn = place >= reached - 1e-12 * length;
    reached = place;
    return goesOn && offset.cross(chord).length <= 1e-12 * length * length;
  });
}
