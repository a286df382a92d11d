import type { OfflineEngine } from '../engine.ts';
import type { EntityKind } from '../entities.ts';
import { fromVector } from '../frames.ts';
import { requireEdge, requireFace, shapesOf, solidFor } from '../lookups.ts';
import { helpersFor } from '../native-helpers.ts';
import { makeCompound } from '../native-values.ts';
import { adjacentEdge, edgesBetween, oppositeEdge } from '../topology/lookups.ts';
import { perMillimetre } from '../units.ts';
import { edgeId } from './bodies.ts';
import type { Command, CommandHandlers } from './command-types.ts';

/** Questions about the scene. */
export function queryCommands(engine: OfflineEngine): CommandHandlers {
  const { oc, scene } = engine;

  const adjacent = (
    command: { readonly object_id: string; readonly edge_id: string; readonly face_id: string },
    which: 'next' | 'previous',
  ) => {
    const solid = solidFor(engine, command.object_id, command.edge_id);
    const face = requireFace(solid, command.face_id);
    const edge = adjacentEdge(oc, face, requireEdge(solid, command.edge_id), which);
    return edge ? { edge: edgeId(engine, solid, edge) } : {};
  };

  return {
    solid3d_get_opposite_edge(_id, { object_id: objectId, edge_id: id, face_id: faceId }) {
      const solid = solidFor(engine, objectId, id);
      const edge = oppositeEdge(oc, requireFace(solid, faceId), requireEdge(solid, id));
      return { edge: edgeId(engine, solid, edge) };
    },
    solid3d_get_next_adjacent_edge: (_id, command) => adjacent(command, 'next'),
    solid3d_get_prev_adjacent_edge: (_id, command) => adjacent(command, 'previous'),
    solid3d_get_common_edge(_id, { object_id: objectId, face_ids: faceIds }) {
      const solid = scene.getSolid(objectId);
      const [edge] = edgesBetween(
        oc,
        faceIds.map((faceId) => requireFace(solid, faceId)),
        [],
      );
      return edge ? { edge: edgeId(engine, solid, edge) } : {};
    },
    scene_get_entity_ids(_id, { filter, skip, take }) {
      const ids = scene.entities
        .values()
        .filter((entity) => filter.length === 0 || filter.includes(entityTypes[entity.kind]))
        // The name of a Boolean's variable has that command's id, not the id of the solid that it changed.
        .map((entity) => (entity.kind === 'solid' && entity.knownAs) || entity.id);
      return { entity_ids: [Array.from(ids).slice(skip, skip + take)] };
    },
    bounding_box(_id, { entity_ids: ids, output_unit: unit = 'mm' }) {
      const shapes = shapesOf(engine, ids);
      const bounds =
        shapes.length > 0 ? helpersFor(oc).bounds(makeCompound(oc, shapes)) : undefined;
      const { min, max } = bounds ?? { min: [0, 0, 0], max: [0, 0, 0] };
      const factor = perMillimetre(unit);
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

type EntityType = Command<'scene_get_entity_ids'>['filter'][number];

export const entityTypes: Readonly<Record<EntityKind, EntityType>> = {
  path: 'path',
  region: 'solid2d',
  solid: 'solid3d',
  plane: 'plane',
  curve: 'curve',
};
