import type { BrepId, CurveId } from '@zorlen/nurbs-kernel';
import { CenterArc, ThreePointArc } from '../curves/arcs.ts';
import { _circleOf } from '../curves/circle-of.ts';
import { _joinedArcs } from '../curves/joined-arcs.ts';
import { Line } from '../curves/lines.ts';
import { attachMethods } from '../values/attach-methods.ts';
import { kernelCall } from '../kernel/calls.ts';
import { KernelError } from '../kernel/errors.ts';
import { BrepHandle, scope } from '../kernel/handles.ts';
import { ext, k } from '../kernel/module.ts';
import { _crashOf, _isCrash } from '../kernel/native-failures.ts';
import { _opts, declareOptions } from '../kernel/options.ts';
import { Rectangle } from '../sketches/primitives.ts';
import { Edge } from '../topology/edge.ts';
import { Face } from '../topology/face.ts';
import { _asPlane } from '../topology/as-plane.ts';
import { type ShapeList, _list } from '../topology/shape-list.ts';
import { Shape } from '../topology/shape.ts';
import { type Axis, Z } from '../values/axis.ts';
import { BoundBox, _disjoint } from '../values/box.ts';
import type { Location } from '../values/location.ts';
import { Plane } from '../values/plane.ts';
import { _typeName } from '../values/text.ts';
import { type PointLike, type Vector, _direction } from '../values/vector.ts';
import { _Body } from '../topology/body.ts';
import { _bodyDistance } from '../bodies/distances.ts';

export interface OutlineOptions {
  /** Whether hidden lines come too, in a list of their own. */
  hidden?: boolean;
  /** Whether edges are drawn where faces run smoothly into each other. */
  tangentEdges?: boolean;
}
declareOptions<OutlineOptions>('_Body.outline', 1, ['hidden', 'tangentEdges']);

declare module '../topology/body.ts' {
  interface _Body {
    /** The curves where its faces meet those of another body, a face or a plane. */
    intersectionCurves(other: _Body | Face | Plane): ShapeList<Edge>;
    /** Where its faces turn away from a viewer, who stands in the given direction. */
    silhouette(direction?: Axis | PointLike): ShapeList<Edge>;
    /** Its lines as seen on a plane, from the tip of the normal; with `hidden`, the visible ones and the hidden ones. */
    outline(
      plane: Plane | Location | Shape | undefined,
      options: OutlineOptions & { hidden: true },
    ): [visible: ShapeList<Edge>, hidden: ShapeList<Edge>];
    outline(plane?: Plane | Location | Shape, options?: OutlineOptions | null): ShapeList<Edge>;
  }
}

attachMethods(_Body, {
  intersectionCurves(other) {
    return scope(() => {
      const own = this._looseBox();
      const tool =
        other instanceof Plane
          ? squareOn(other, own)
          : other instanceof Face
            ? other.toShell()
            : other;
      if (tool === null) return _list<Edge>([]);
      if (!(tool instanceof Shape && tool._isBody())) {
        throw new TypeError(
          `intersectionCurves takes a body (Part, Shell, Sketch), a face or a plane, not a ${_typeName(other)}`,
        );
      }
      const box = tool._looseBox();
      const tolerance = 1e-6 * Math.max(1, own.union(box).diagonal);
      if (_disjoint(own, box, tolerance)) return _list<Edge>([]);
      try {
        const [curves] = kernelCall('intersection curves', () =>
          ext.intersect_breps(this._brep, tool._brep),
        );
        return _distinctCurves(curves, tolerance);
      } catch (error) {
        if (_isCrash(error)) throw _crashOf(error);
        const isApart = error instanceof KernelError && _bodyDistance(this, tool) > tolerance;
        if (isApart) return _list<Edge>([]);
        throw error;
      }
    });
  },

  silhouette(direction = Z) {
    return scope(() => {
      const towardsViewer = _direction(direction, 'silhouette');
      const { body, edges } = _contour(this, towardsViewer.neg(), 'silhouette');
      const curves = edges.map((edge) => Edge._fromCurve(ext.copy_curve(ext.edge_curve(edge))));
      body.dispose();
      return _list(_joinedArcs(curves, 1e-7 * Math.max(1, this._extent())));
    });
  },

  outline(plane: Plane | Location | Shape = Plane.XY, options?: OutlineOptions | null) {
    _opts('_Body.outline', options);
    return scope(() => {
      const { origin, zDir } = _asPlane(plane);
      const view = [this._brep, origin.toArray(), zDir.toArray()] as const;
      const tolerance = 1e-7 * Math.max(1, this.bbox().diagonal);
      const { hidden = false, tangentEdges = false } = options ?? {};
      if (!hidden && !tangentEdges) {
        const curves = kernelCall('outline', () => k.project_brep_onto_plane(...view));
        return _drawn(_distinctCurves(curves, tolerance, 10 * tolerance), tolerance);
      }
      const [visible, behind] = kernelCall('outline', () =>
        ext.hidden_lines(...view, false, tangentEdges),
      ).map((curves) =>
        _drawn(
          curves.map((curve) => Edge._fromCurve(curve)),
          tolerance,
        ),
      );
      return hidden ? [visible, behind] : visible;
    }) as ShapeList<Edge> & [ShapeList<Edge>, ShapeList<Edge>];
  },
});

/** A piece of the plane that reaches past everything in the box, or null where the plane misses it. */
function squareOn(plane: Plane, { center, diagonal }: BoundBox): _Body | null {
  const height = plane.distanceTo(center);
  if (Math.abs(height) > diagonal / 2 + 1e-6 * Math.max(1, diagonal)) return null;
  const size = 2 * diagonal + 1;
  return Rectangle(size, size).on(new Plane(plane.project(center), plane.xDir, plane.zDir));
}

/**
 * The edges where a body's faces turn away from somebody who looks along a direction, with a kernel body that carries
 * them, which the caller disposes. Edges that meet share their vertex in it.
 */
export function _contour(body: _Body, direction: Vector, what: string) {
  const contour: BrepId = kernelCall(what, () => ext.contour_brep(body._brep, direction.toArray()));
  return { body: new BrepHandle(contour), edges: k.brep_edges(contour) };
}

/** Projected edges as a drawing has them: exact lines and arcs, nothing too small to see, and no line on a longer one. */
export function _drawn(edges: Iterable<Edge>, tolerance: number): ShapeList<Edge> {
  const kept = [...edges].flatMap((edge) =>
    _speck(edge, 10 * tolerance) ? [] : [exact(edge, tolerance)],
  );
  return _list(_joinedArcs(_uncoveredLines(kept, 10 * tolerance), tolerance));
}

/** The line or the arc that a B-spline follows exactly; other edges as they are. */
function exact(edge: Edge, tolerance: number): Edge {
  if (edge.geomType !== 'bspline') return edge;
  const { start, end } = edge;
  try {
    if (edge._isStraight()) {
      const isOneWay = Math.abs(start.distanceTo(end) - edge.length) <= tolerance;
      return isOneWay ? Line(start, end) : edge;
    }
    const circle = _circleOf(edge);
    if (!circle) return edge;
    const [center, radius, axis] = circle;
    if (!edge.isClosed) return ThreePointArc(start, edge.pointAt(0.5), end);
    return CenterArc([0, 0], radius, 0, 360, new Plane(center, start.sub(center), axis));
  } catch (error) {
    if (error instanceof RangeError) return edge;
    throw error;
  }
}

/** The edges without lines that lie on others which are at least as long. */
export function _uncoveredLines(edges: readonly Edge[], tolerance: number): Edge[] {
  const lines = edges
    .filter((edge) => edge.geomType === 'line')
    .toSorted((one, other) => other.length - one.length);
  const segments: (readonly [start: Vector, end: Vector])[] = [];
  const covered = new Set<Edge>();
  for (const line of lines) {
    const ends = [line.start, line.end] as const;
    const isCovered = segments.some((segment) =>
      ends.every((end) => distanceToSegment(end, segment) <= tolerance),
    );
    if (isCovered) covered.add(line);
    else segments.push(ends);
  }
  return edges.filter((edge) => !covered.has(edge));
}

function distanceToSegment(point: Vector, [start, end]: readonly [Vector, Vector]): number {
  const along = end.sub(start);
  const share = point.sub(start).dot(along) / along.dot(along);
  return point.distanceTo(start.add(along.mul(Math.min(Math.max(share, 0), 1))));
}

/** Whether an edge reads as a point. Measuring such slivers takes long, so their poles are looked at first. */
export function _speck(edge: Edge, size: number): boolean {
  if (edge.geomType === 'bspline') {
    const { poles } = ext.curve_data(edge._curve(), true);
    if (BoundBox.ofPoints(poles).diagonal <= size) return true;
  }
  return edge.bbox().diagonal <= size;
}

/** Edges of new kernel curves, each once, whichever way it runs, and without specks of a size. */
export function _distinctCurves(
  curves: readonly CurveId[],
  tolerance: number,
  speck = 0,
): ShapeList<Edge> {
  const taken: {
    readonly edge: Edge;
    readonly ends: readonly [Vector, Vector];
    readonly middle: Vector;
  }[] = [];
  for (const edge of curves.map((curve) => Edge._fromCurve(curve))) {
    if (speck > 0 && _speck(edge, speck)) continue;
    const ends = [edge.start, edge.end] as const;
    const middle = edge.pointAt(0.5);
    const [a, b] = ends;
    const isKnown = taken.some(({ ends: [start, end], middle: known }) => {
      if (known.distanceTo(middle) > tolerance) return false;
      const apart = Math.min(
        a.distanceTo(start) + b.distanceTo(end),
        a.distanceTo(end) + b.distanceTo(start),
      );
      return apart <= tolerance;
    });
    if (!isKnown) taken.push({ edge, ends, middle });
  }
  return _list(taken.map(({ edge }) => edge));
}
