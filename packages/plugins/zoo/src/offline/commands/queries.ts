/*
 * Answers questions about what is in the scene: neighbouring edges, ids by number, types, the
 * nearest edge, flat faces and bounding boxes. Most answers about edges and faces find a native
 * shape by its place in the topology and then give its id within the solid. Not all of them leave
 * the scene as it was. Asking for a neighbouring or common edge can record its id in other solids
 * too, and asking whether a face is flat adds a hidden plane.
 */
import { makeCompound } from '@zorlen/opencascade';
import type { OfflineEngine } from '../offline-engine.ts';
import type { EntityKind, SolidEntity } from '../entities.ts';
import { badRequest } from '../errors.ts';
import { fromVector, toVector, type OfflineFrame } from '../frames.ts';
import {
  faceById,
  faceFrame,
  idOf,
  requireEdge,
  requireFace,
  shapesOf,
  solidWith,
  warnOfCopies,
} from '../lookups.ts';
import { helpersFor } from '../native-helpers.ts';
import type { Edge, Shape } from '../native-types.ts';
import { toPoint } from '../native-values.ts';
import { exploredShapes, idLookupFor, subShapes } from '../subshapes.ts';
import { planarFaceFrame } from '../topology/frames.ts';
import { adjacentEdge, edgesBetween, facesOfEdge, oppositeEdge } from '../topology/lookups.ts';
import { perMillimetre } from '../units.ts';
import type { Command, CommandHandlers } from './command-types.ts';

/** Questions about the scene. */
export function queryCommands(engine: OfflineEngine): CommandHandlers {
  const { oc, scene } = engine;

  // The same edge has different neighbours on each of the faces that it bounds, so both ids are
  // needed. Without a neighbour, the answer is empty.
  const adjacent = (
    command: { readonly object_id: string; readonly edge_id: string; readonly face_id: string },
    which: 'next' | 'previous',
  ) => {
    const solid = solidWith(engine, command.object_id, [command.edge_id, command.face_id]);
    const face = requireFace(solid, command.face_id);
    const edge = adjacentEdge(oc, face, requireEdge(solid, command.edge_id), which);
    return edge ? { edge: edgeIdOf(engine, solid, edge) } : {};
  };

  return {
    solid3d_get_opposite_edge(_id, { object_id: objectId, edge_id: id, face_id: faceId }) {
      const solid = solidWith(engine, objectId, [id, faceId]);
      const edge = oppositeEdge(oc, requireFace(solid, faceId), requireEdge(solid, id));
      return { edge: edgeIdOf(engine, solid, edge) };
    },
    solid3d_get_next_adjacent_edge: (_id, command) => adjacent(command, 'next'),
    solid3d_get_prev_adjacent_edge: (_id, command) => adjacent(command, 'previous'),
    solid3d_get_common_edge(_id, { object_id: objectId, face_ids: faceIds }) {
      const solid = solidWith(engine, objectId, faceIds);
      // Faces can have several edges in common, of which the first is given. Without any, the
      // answer is empty.
      const [edge] = edgesBetween(
        oc,
        faceIds.map((faceId) => requireFace(solid, faceId)),
        [],
      );
      return edge ? { edge: edgeIdOf(engine, solid, edge) } : {};
    },
    solid3d_get_edge_uuid: (_id, { object_id: objectId, edge_index: index }) => ({
      edge_id: nthId(engine, objectId, 'edges', index),
    }),
    solid3d_get_face_uuid: (_id, { object_id: objectId, face_index: index }) => ({
      face_id: nthId(engine, objectId, 'faces', index),
    }),
    solid3d_get_body_type(_id, { object_id: objectId }) {
      const { shape } = scene.getSolid(objectId);
      // One solid anywhere in the shape is enough. A shape made of nothing but faces is a surface.
      const isSolid = exploredShapes(oc, shape, 'TopAbs_SOLID').length > 0;
      return { body_type: isSolid ? 'solid' : 'surface' };
    },
    closest_edge(_id, { object_id: objectId, closest_to: point }) {
      // Without an id, only visible solids are searched. One that is named is searched even if it
      // is hidden.
      const solids = objectId ? [scene.getSolid(objectId)] : scene.visibleSolids();
      // Distances are measured between shapes, so the point has to become a vertex.
      const vertex = new oc.BRepBuilderAPI_MakeVertex(toPoint(oc, toVector(point))).Vertex();
      const { distance } = helpersFor(oc);
      // Degenerated edges, such as those at the poles of a sphere, are mere points without a curve
      // in space and can't be an answer. The solid is kept with each edge, since the id is looked
      // up there.
      const edges = solids.flatMap((solid) =>
        subShapes(oc, solid.shape, 'TopAbs_EDGE')
          .filter((edge) => !oc.BRep_Tool.Degenerated(edge))
          .map((edge) => ({ solid, edge, distance: distance(vertex, edge) })),
      );
      // The reduction below has no starting value and would throw on an empty list.
      if (edges.length === 0) return {};
      // Of edges that are equally near, the first one wins.
      const nearest = edges.reduce((best, one) => (one.distance < best.distance ? one : best));
      return { edge_id: idOf(engine, nearest.solid.edges, nearest.edge) };
    },
    face_is_planar(id, { object_id: objectId }) {
      const frame = planeOf(engine, objectId);
      warnOfCopies(engine, id, objectId);
      if (!frame) return {};
      // The plane goes by the command's id, so that later commands can refer to it. It is added
      // only for flat faces and planes.
      scene.add({ kind: 'plane', id, frame, hidden: true });
      return {
        origin: fromVector(frame.origin),
        x_axis: fromVector(frame.x),
        y_axis: fromVector(frame.y),
        z_axis: fromVector(frame.z),
      };
    },
    get_entity_type: (_id, { entity_id: id }) => ({ entity_type: entityTypeOf(engine, id) }),
    scene_get_entity_ids(_id, { filter, skip, take }) {
      // An empty filter lets everything through. The page is cut from the filtered ids: skipping
      // 10 and taking 5 gives the eleventh to the fifteenth.
      const ids = scene.entities
        .values()
        .filter((entity) => filter.length === 0 || filter.includes(entityTypes[entity.kind]))
        .map((entity) => scene.knownIdOf(entity));
      return { entity_ids: [Array.from(ids).slice(skip, skip + take)] };
    },
    bounding_box(_id, { entity_ids: ids, output_unit: unit = 'mm' }) {
      // All the entities share one box, so their shapes are measured as a single compound.
      const shapes = shapesOf(engine, ids);
      const bounds =
        shapes.length > 0 ? helpersFor(oc).bounds(makeCompound(oc, shapes)) : undefined;
      // With nothing to measure, the box has no size and lies at the origin.
      const { min, max } = bounds ?? { min: [0, 0, 0], max: [0, 0, 0] };
      const factor = perMillimetre(unit);
      // From 10 to 40 mm with centimetres as the unit, the factor is 0.1, the center 2.5 and the
      // size 3.
      const center = min.map((least, axis) => ((least + max[axis]!) / 2) * factor);
      const size = min.map((least, axis) => (max[axis]! - least) * factor);
      return {
        center: fromVector(center as never),
        dimensions: fromVector(size as never),
        output_unit: unit,
      };
    },
  };
}

/**
 * Copies of a body have its faces' ids, so the library asks about any of them and then cuts the others. Edges between the
 * same faces therefore have one id in all copies.
 */
function edgeIdOf(engine: OfflineEngine, solid: SolidEntity, edge: Edge): string {
  const { oc, scene } = engine;
  const id = idOf(engine, solid.edges, edge);
  // Any solid that doesn't know the id yet is a candidate. Whether it is a copy is decided by its
  // faces further down.
  const copies = scene.solids().filter(({ edges }) => !edges.has(id));
  if (copies.length === 0) return id;
  // An edge is described by the ids of the faces beside it, as copies share these but have native
  // shapes of their own.
  const faceIdOf = idLookupFor(oc, solid.faces);
  const sideIds = facesOfEdge(oc, solid.shape, edge).map((face) => faceIdOf(face) ?? '');
  const edgesIn = ({ faces }: SolidEntity) => {
    // A solid that lacks one of the faces isn't a copy, so it gets no edges to choose from.
    const sides = sideIds.flatMap((sideId) => faces.get(sideId) ?? []);
    return sides.length === sideIds.length ? edgesBetween(oc, sides, []) : [];
  };
  // The same faces can meet in several edges, so the edge is told by its number among them. This
  // relies on copies listing their edges in the same order. An edge that isn't found has the
  // number -1, for which no copy has an image.
  const at = edgesIn(solid).findIndex((other) => other.IsSame(edge));
  for (const copy of copies) {
    const image = edgesIn(copy)[at];
    if (image) copy.edges.set(id, image);
  }
  return id;
}

/** The id of a solid's face or edge by its number within the shape. */
function nthId(
  engine: OfflineEngine,
  objectId: string,
  kind: 'faces' | 'edges',
  index: number,
): string {
  const solid = engine.scene.getSolid(objectId);
  const parts = subShapes(engine.oc, solid.shape, kind === 'faces' ? 'TopAbs_FACE' : 'TopAbs_EDGE');
  // Numbers count from 0, so a solid with 6 faces has 0 to 5. Any other number is refused.
  const part = parts[index];
  if (!part) throw badRequest(`The solid has ${parts.length} ${kind}, of which ${index} is none.`);
  return idOf<Shape>(engine, solid[kind], part);
}

/** The frame of a plane or of a flat face. */
function planeOf(engine: OfflineEngine, id: string): OfflineFrame | undefined {
  const entity = engine.scene.find(id);
  if (entity?.kind === 'plane') return entity.frame;
  const { face, owner } = faceById(engine, id);
  // The first call only tests whether the face is flat. The frame that is given comes from the
  // second, which also takes the owner and the id into account.
  return planarFaceFrame(engine.oc, face) && faceFrame(engine, owner, id, face);
}

function entityTypeOf({ scene }: OfflineEngine, id: string): EntityType {
  const entity = scene.find(id);
  if (entity) return entityTypes[entity.kind];
  // An id that isn't an entity may belong to a part of a solid. One that nothing owns gets the
  // general type instead of an error.
  const owner = scene.ownerOf(id);
  if (!owner) return 'entity';
  return owner.faces.has(id) ? 'face' : 'edge';
}

type EntityType = Command<'scene_get_entity_ids'>['filter'][number];

/**
 * Used in both directions of the interface: for naming a type in an answer and for matching the
 * filter. The record has to cover each kind, so a new kind won't compile until it has a name here.
 */
const entityTypes: Readonly<Record<EntityKind, EntityType>> = {
  path: 'path',
  region: 'solid2d',
  solid: 'solid3d',
  plane: 'plane',
  curve: 'curve',
};
