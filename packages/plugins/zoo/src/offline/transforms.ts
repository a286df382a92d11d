import { cross, dot, normalize, scaled, type Vector } from '@zorlen/kinematics/vectors';
import type {
  CurveEntity,
  IdTable,
  MergedFeature,
  OfflineEntity,
  OfflineSegment,
  OfflineSweep,
  PathEntity,
  RegionEntity,
  SolidEntity,
} from './entities.ts';
import {
  add,
  along,
  globalFrame,
  pointInPlane,
  pointInScene,
  subtract,
  type OfflineFrame,
  type PlanarVector,
} from './frames.ts';
import type { OpenCascadeInstance, Shape, Transformation } from './native-types.ts';
import { moved, toPlace, typed } from './native-values.ts';
import { imagesWithin } from './scaled-images.ts';
import type { ShapeScaler } from './shape-scaler.ts';
import { minus, plus } from './sketch/planar-geometry.ts';

/** What is done to all points, frames and shapes of an entity alike. */
export interface EntityChange {
  point(point: Vector): Vector;
  /** The frame stays right-handed and keeps the length of its axes. */
  frame(frame: OfflineFrame): OfflineFrame;
  shape<Whole extends Shape>(shape: Whole): ChangedShape<Whole>;
}

export interface ChangedShape<Whole extends Shape> {
  readonly shape: Whole;
  /** What a face or an edge of the original has become; nothing when that isn't known. */
  imageOf<Subshape extends Shape>(subshape: Subshape): Subshape | undefined;
}

/** Moves, turns, mirrors, and scales by one factor. */
export function placing(oc: OpenCascadeInstance, transformation: Transformation): EntityChange {
  const point = (at: Vector) => transformPoint(transformation, at);
  const isRigid =
    !transformation.IsNegative() && Math.abs(transformation.ScaleFactor() - 1) < 1e-12;
  // All parts must be moved to one place object, and the copy is then meshed only once.
  const place = isRigid ? toPlace(oc, transformation) : undefined;
  return {
    point,
    frame({ origin, x, z }) {
      const newOrigin = point(origin);
      const carried = (axis: Vector) => normalize(subtract(point(add(origin, axis)), newOrigin));
      // A sketch that is mirrored within its plane is swept to the same side as before.
      const [newX, newZ] = [carried(x), carried(z)];
      return { origin: newOrigin, x: newX, y: cross(newZ, newX), z: newZ };
    },
    shape(shape) {
      if (place) {
        const imageOf = <Part extends Shape>(part: Part) => moved(oc, part, place);
        return { shape: imageOf(shape), imageOf };
      }
      const copy = new oc.BRepBuilderAPI_Transform(shape, transformation, true, false);
      return {
        shape: typed(oc, copy.Shape()) as typeof shape,
        imageOf(part) {
          try {
            return typed(oc, copy.ModifiedShape(part)) as typeof part;
          } catch {
            return undefined; // after a whole turn, a solid has no ends any more
          }
        },
      };
    },
  };
}

export function transformPoint(transformation: Transformation, [x, y, z]: Vector): Vector {
  const { theX, theY, theZ } = transformation.Transforms(x, y, z);
  return [theX, theY, theZ];
}

/** Scales by a factor for each axis of a frame, about its origin. */
export function scalingAlong(
  oc: OpenCascadeInstance,
  scaler: ShapeScaler,
  axes: OfflineFrame,
  factors: Vector,
): EntityChange {
  const stretch = (span: Vector, by: (factor: number) => number) =>
    [axes.x, axes.y, axes.z].reduce<Vector>(
      (sum, axis, index) => along(sum, axis, dot(span, axis) * by(factors[index]!)),
      [0, 0, 0],
    );
  const point = (at: Vector) =>
    add(
      axes.origin,
      stretch(subtract(at, axes.origin), (factor) => factor),
    );
  return {
    point,
    frame({ origin, x, z }) {
      // Planes along the axes keep their own, also where they are mirrored.
      const normal = normalize(stretch(z, (factor) => 1 / factor));
      const newZ = dot(normal, z) < 0 ? scaled(normal, -1) : normal;
      const newX = normalize(along(x, newZ, -dot(x, newZ)));
      return { origin: point(origin), x: newX, y: cross(newZ, newX), z: newZ };
    },
    shape(shape) {
      const origin = point([0, 0, 0]);
      const columns = (
        [
          [1, 0, 0],
          [0, 1, 0],
          [0, 0, 1],
        ] as const
      ).map((unit) => subtract(point(unit), origin));
      const text = scaler(oc.BRepToolsWrapper.Write(shape), [...columns, origin]);
      const result = typed(oc, oc.BRepToolsWrapper.Read(text)) as typeof shape;
      // Curves on surfaces, once scaled, run at another pace than those in space.
      oc.BRepLib.SameParameter(result, 1e-6, true);
      return { shape: result, imageOf: imagesWithin(oc, shape, result, point) };
    },
  };
}

/** Does one change after the other. */
export function inSequence([first, ...others]: readonly EntityChange[]): EntityChange {
  if (!first || others.length === 0) return first ?? noChange;
  const next = inSequence(others);
  return {
    point: (point) => next.point(first.point(point)),
    frame: (frame) => next.frame(first.frame(frame)),
    shape(shape) {
      const before = first.shape(shape);
      const after = next.shape(before.shape);
      return {
        shape: after.shape,
        imageOf(part) {
          const image = before.imageOf(part);
          return image && after.imageOf(image);
        },
      };
    },
  };
}

export const noChange: EntityChange = {
  point: (point) => point,
  frame: (frame) => frame,
  shape: (shape) => ({ shape, imageOf: (part) => part }),
};

/** Gives the id that a copy knows a child by: a segment, a curve, a face or an edge. */
export type RenameChild = (id: string) => string;

const keepId: RenameChild = (id) => id;

/** A record of the entity at another place or size, under a new id or its own. */
export function transformEntity<Entity extends OfflineEntity>(
  entity: Entity,
  newId: string,
  change: EntityChange,
  renameChild?: RenameChild,
): Entity;
export function transformEntity(
  entity: OfflineEntity,
  newId: string,
  change: EntityChange,
  renameChild = keepId,
): OfflineEntity {
  const place = change.frame(entity.place ?? globalFrame);
  return { ...transformKind(entity, newId, change, renameChild), place };
}

function transformKind(
  entity: OfflineEntity,
  newId: string,
  change: EntityChange,
  renameChild: RenameChild,
): OfflineEntity {
  switch (entity.kind) {
    case 'plane':
      return { ...entity, id: newId, frame: change.frame(entity.frame) };
    case 'curve': {
      const { shape } = change.shape(entity.shape);
      const axis = entity.axis && directionAfter(change, entity.axis);
      return { ...entity, id: newId, shape, ...(axis && { axis }) } satisfies CurveEntity;
    }
    case 'path':
      return transformPath(entity, newId, change, renameChild);
    case 'region': {
      const { shape: face, imageOf } = change.shape(entity.face);
      return {
        ...entity,
        id: newId,
        frame: change.frame(entity.frame),
        face,
        curves: renameTable(entity.curves, renameChild, imageOf),
        firstCurveId: entity.firstCurveId && renameChild(entity.firstCurveId),
      } satisfies RegionEntity;
    }
    case 'solid':
      return transformSolid(entity, newId, change, renameChild);
    default:
      throw new Error(`Cannot transform ${(entity as OfflineEntity).kind}`);
  }
}

function transformPath(
  path: PathEntity,
  newId: string,
  change: EntityChange,
  renameChild: RenameChild,
): PathEntity {
  const frame = change.frame(path.frame);
  const place = planarPlacing(path.frame, frame, change);
  return {
    ...path,
    id: newId,
    frame,
    pen: place.point(path.pen),
    subpathStart: place.point(path.subpathStart),
    segments: path.segments.map((segment) => ({
      id: renameChild(segment.id),
      edge: change.shape(segment.edge).shape,
      ...place.course(segment),
    })),
    holes: path.holes.map((hole) => transformPath(hole, hole.id, change, keepId)),
  };
}

type SegmentCourse = Pick<OfflineSegment, 'start' | 'end' | 'endTangent'>;

/** What a change does to what is drawn in a frame, as drawn in that frame or another one. */
export function planarPlacing(frame: OfflineFrame, newFrame: OfflineFrame, change: EntityChange) {
  const point = (at: PlanarVector) => pointInPlane(newFrame, change.point(pointInScene(frame, at)));
  return {
    point,
    course({ start, end, endTangent }: SegmentCourse): SegmentCourse {
      const newEnd = point(end);
      const { x, y } = minus(point(plus(end, endTangent)), newEnd);
      const length = Math.hypot(x, y);
      return {
        start: point(start),
        end: newEnd,
        endTangent: { x: x / length, y: y / length },
      };
    },
  };
}

function transformSolid(
  solid: SolidEntity,
  newId: string,
  change: EntityChange,
  renameChild = keepId,
): SolidEntity {
  const { shape, imageOf } = change.shape(solid.shape);
  return {
    ...solid,
    id: newId,
    shape,
    faces: renameTable(solid.faces, renameChild, imageOf),
    edges: renameTable(solid.edges, renameChild, imageOf),
    sweeps: solid.sweeps.map((sweep) => renameSweep(sweep, renameChild)),
    ...(solid.frame && { frame: change.frame(solid.frame) }),
    features: solid.features.map((feature): MergedFeature => ({
      ...feature,
      shape: change.shape(feature.shape).shape,
    })),
  };
}

/** The copied sweep has no direction: sketches on the copy's side faces then take their own. */
function renameSweep(
  { curveIds, sideFaceByCurve, startCapId, endCapId }: OfflineSweep,
  rename: RenameChild,
): OfflineSweep {
  return {
    curveIds: curveIds.map(rename),
    sideFaceByCurve: new Map(
      Array.from(sideFaceByCurve, ([curveId, faceId]) => [rename(curveId), rename(faceId)]),
    ),
    startCapId: startCapId && rename(startCapId),
    endCapId: endCapId && rename(endCapId),
  };
}

function renameTable<Subshape extends Shape>(
  table: IdTable<Subshape>,
  rename: RenameChild,
  imageOf: (subshape: Subshape) => Subshape | undefined,
): IdTable<Subshape> {
  const renamed: IdTable<Subshape> = new Map();
  for (const [id, subshape] of table) {
    const image = imageOf(subshape);
    if (image) renamed.set(rename(id), image);
  }
  return renamed;
}

function directionAfter({ point }: EntityChange, direction: Vector): Vector {
  return normalize(subtract(point(direction), point([0, 0, 0])));
}
