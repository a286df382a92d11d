import type { _Body } from '../topology/body.ts';
import { _raycast } from '../bodies/rays.ts';
import { attachMethods } from '../values/attach-methods.ts';
import { _ray } from '../meshes/rays.ts';
import { Edge } from '../topology/edge.ts';
import { Face } from '../topology/face.ts';
import type { Placeable } from '../topology/placeable.ts';
import { ShapeList, _list } from '../topology/shape-list.ts';
import { Shape } from '../topology/shape.ts';
import type { Axis } from '../values/axis.ts';
import { type BoundBox, _disjoint } from '../values/box.ts';
import { _typeName } from '../values/text.ts';
import type { PointLike, Vector } from '../values/vector.ts';
import '../bodies/classify.ts';
import { Part } from '../bodies/part.ts';
import { _isIterable } from '../values/checks.ts';

declare module '../topology/shape-list.ts' {
  interface ShapeList<Member extends Placeable = Shape> {
    /** The faces and bodies that a ray meets, the nearest first. An axis is a ray by itself. */
    hitBy(origin: PointLike | Axis, direction?: PointLike | Axis | null): ShapeList<Member>;
    /** The edges where two bodies, or two lists of bodies, meet: each lies on both surfaces. */
    joining(a: _Body | Iterable<_Body>, b: _Body | Iterable<_Body>): ShapeList<Edge>;
  }
}

attachMethods(ShapeList<Shape>, {
  hitBy(origin, direction = null) {
    const members = [...new Set(this)];
    const stranger = members.findIndex((one) => !(one instanceof Face || one._isBody()));
    if (stranger >= 0) {
      throw new TypeError(`hitBy takes faces and bodies, not a ${_typeName(members[stranger])}`);
    }
    const [start, along] = _ray(origin, direction, 'hitBy');
    const distances = new Map<Shape, number>();
    const faces = members.filter((one) => one instanceof Face);
    if (faces.length > 0) {
      for (const { face, distance } of _raycast(faces, start, along, _list(faces).bbox())) {
        if (face && !distances.has(face)) distances.set(face, distance);
      }
    }
    for (const body of members) {
      const [hit] = body._isBody() ? body.raycast(start, along) : [];
      if (hit) distances.set(body, hit.distance);
    }
    const met = members.filter((one) => distances.has(one));
    return _list(met.toSorted((one, other) => distances.get(one)! - distances.get(other)!));
  },

  joining(a, b) {
    const sides = [_joinedBodies(a), _joinedBodies(b)] as const;
    const stranger = this.findIndex((one: unknown) => !(one instanceof Edge));
    if (stranger >= 0) {
      throw new TypeError(`joining selects edges, not a ${_typeName(this[stranger])}`);
    }
    const boxes = sides.map((bodies) => bodies.map((body) => body._looseBox()));
    const size = Math.max(boxes[0]![0]!.union(boxes[1]!.at(-1)!).diagonal, 1);
    return (this as unknown as ShapeList<Edge>).filter((edge) => {
      const tolerance = Math.max(edge.tolerance, 1e-6 * size);
      const box = edge.bbox();
      const isNear = (one: BoundBox) => !_disjoint(box, one, tolerance);
      if (!boxes.every((ofSide) => ofSide.some(isNear))) return false;
      const points = [0.25, 0.5, 0.75].map((t) => edge.pointAt(t));
      return sides.every((bodies) => _onAny(bodies, points, tolerance));
    });
  },
});

function _joinedBodies(given: unknown): _Body[] {
  const bodies = given instanceof Shape || !_isIterable(given) ? [given] : [...given];
  if (bodies.length > 0 && bodies.every((one) => one instanceof Shape && one._isBody())) {
    return bodies as _Body[];
  }
  throw new TypeError(
    `joining takes bodies (parts, shells, sketches) or lists of them, not a ${_typeName(given)}`,
  );
}

/** Whether each point lies on the surface of one of the bodies. */
function _onAny(bodies: readonly _Body[], points: readonly Vector[], tolerance: number): boolean {
  let left = points;
  for (const body of bodies) {
    if (left.length === 0) break;
    if (body instanceof Part) {
      const places = body._classify(
        left.map((point) => point.toArray()),
        tolerance,
      );
      left = left.filter((_, at) => ['inside', 'outside'].includes(places[at]![0]));
    } else {
      left = left.filter((point) => body.distanceTo(point) > tolerance);
    }
  }
  return left.length === 0;
}
