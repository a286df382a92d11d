import { cross, normalize, type Vector } from '@zorlen/kinematics/vectors';
import type {
  CurveEntity,
  IdTable,
  OfflineEntity,
  OfflineSweep,
  PathEntity,
  RegionEntity,
  SolidEntity,
} from './entities.ts';
import { add, subtract, type OfflineFrame } from './frames.ts';
import type { OpenCascadeInstance, Shape, Transformation } from './native-types.ts';
import { moved, toPlace, typed } from './native-values.ts';

/** Gives the id that a copy knows a child by: a segment, a curve, a face or an edge. */
export type RenameChild = (id: string) => string;

const keepId: RenameChild = (id) => id;

/** The frame as it is carried along. It stays right-handed and keeps the length of its axes. */
export function transformFrame(
  _oc: OpenCascadeInstance,
  { origin, x, y }: OfflineFrame,
  transformation: Transformation,
): OfflineFrame {
  const place = (point: Vector) => transformPoint(transformation, point);
  const newOrigin = place(origin);
  const carried = (axis: Vector) => normalize(subtract(place(add(origin, axis)), newOrigin));
  const newX = carried(x);
  const z = normalize(cross(newX, carried(y)));
  return { origin: newOrigin, x: newX, y: cross(z, newX), z };
}

export function transformPoint(transformation: Transformation, [x, y, z]: Vector): Vector {
  const { theX, theY, theZ } = transformation.Transforms(x, y, z);
  return [theX, theY, theZ];
}

/** A record of the entity at another place or size, under a new id or its own. */
export function transformEntity<Entity extends OfflineEntity>(
  oc: OpenCascadeInstance,
  entity: Entity,
  newId: string,
  transformation: Transformation,
  renameChild?: RenameChild,
): Entity;
export function transformEntity(
  oc: OpenCascadeInstance,
  entity: OfflineEntity,
  newId: string,
  transformation: Transformation,
  renameChild = keepId,
): OfflineEntity {
  const frameOf = (frame: OfflineFrame) => transformFrame(oc, frame, transformation);
  switch (entity.kind) {
    case 'plane':
      return { ...entity, id: newId, frame: frameOf(entity.frame) };
    case 'curve': {
      const { shape } = transformShape(oc, entity.shape, transformation);
      const axis = entity.axis && directionOf(transformation, entity.axis);
      return { ...entity, id: newId, shape, ...(axis && { axis }) } satisfies CurveEntity;
    }
    case 'path': {
      const segments = entity.segments.map((segment) => ({
        ...segment,
        id: renameChild(segment.id),
        edge: transformShape(oc, segment.edge, transformation).shape,
      }));
      const holes = [...entity.holes];
      return {
        ...entity,
        id: newId,
        frame: frameOf(entity.frame),
        segments,
        holes,
      } satisfies PathEntity;
    }
    case 'region': {
      const { shape: face, imageOf } = transformShape(oc, entity.face, transformation);
      return {
        ...entity,
        id: newId,
        frame: frameOf(entity.frame),
        face,
        curves: renameTable(entity.curves, renameChild, imageOf),
        firstCurveId: entity.firstCurveId && renameChild(entity.firstCurveId),
      } satisfies RegionEntity;
    }
    case 'solid':
      return transformSolid(oc, entity, newId, transformation, renameChild);
    default:
      throw new Error(`Cannot transform ${(entity as OfflineEntity).kind}`);
  }
}

export function transformSolid(
  oc: OpenCascadeInstance,
  solid: SolidEntity,
  newId: string,
  transformation: Transformation,
  renameChild = keepId,
): SolidEntity {
  const { shape, imageOf } = transformShape(oc, solid.shape, transformation);
  return {
    ...solid,
    id: newId,
    shape,
    faces: renameTable(solid.faces, renameChild, imageOf),
    edges: renameTable(solid.edges, renameChild, imageOf),
    sweeps: solid.sweeps.map((sweep) => renameSweep(sweep, renameChild)),
    ...(solid.frame && { frame: transformFrame(oc, solid.frame, transformation) }),
  };
}

/** Without its direction: sketches on the copy's side faces then take their own. */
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

export function renameTable<Subshape extends Shape>(
  table: IdTable<Subshape>,
  rename: RenameChild,
  imageOf: (subshape: Subshape) => Subshape,
): IdTable<Subshape> {
  return new Map(Array.from(table, ([id, subshape]) => [rename(id), imageOf(subshape)]));
}

interface TransformedShape<Whole extends Shape> {
  readonly shape: Whole;
  /** What a subshape of the original has become. */
  imageOf<Subshape extends Shape>(subshape: Subshape): Subshape;
}

function transformShape<Whole extends Shape>(
  oc: OpenCascadeInstance,
  shape: Whole,
  transformation: Transformation,
): TransformedShape<Whole> {
  const isRigid = !transformation.IsNegative() && isOne(transformation.ScaleFactor());
  if (isRigid) {
    // The copy is the same solid at another place, and is meshed only once.
    const place = toPlace(oc, transformation);
    const imageOf = <Subshape extends Shape>(part: Subshape) => moved(oc, part, place);
    return { shape: imageOf(shape), imageOf };
  }
  const copy = new oc.BRepBuilderAPI_Transform(shape, transformation, true, false);
  return {
    shape: typed(oc, copy.Shape()) as Whole,
    imageOf: <Subshape extends Shape>(part: Subshape) =>
      typed(oc, copy.ModifiedShape(part)) as Subshape,
  };
}

function isOne(factor: number): boolean {
  return Math.abs(factor - 1) < 1e-12;
}

function directionOf(transformation: Transformation, direction: Vector): Vector {
  const origin = transformPoint(transformation, [0, 0, 0]);
  return normalize(subtract(transformPoint(transformation, direction), origin));
}
