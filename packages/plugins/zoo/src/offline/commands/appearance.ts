import type { OfflineEngine } from '../offline-engine.ts';
import type { CommandHandlers } from './command-types.ts';

/** What is shown, and in which colour. */
export function appearanceCommands({ scene }: OfflineEngine): CommandHandlers {
  return {
    scene_clear_all: () => scene.clear(),
    object_visible(_id, { object_id: id, hidden }) {
      // Grids and other helpers of the picture have ids too.
      const entity = scene.find(id);
      if (entity) entity.hidden = hidden;
    },
    remove_scene_objects(_id, { object_ids: ids }) {
      for (const id of ids) scene.remove(scene.survivorOf(id));
    },
    object_set_material_params_pbr(_id, { object_id: id, color, metalness, roughness }) {
      const entity = scene.get(id);
      if (entity.kind !== 'solid') return;
      const { r, g, b, a: opacity } = color;
      entity.look = { color: { r, g, b }, opacity, metalness, roughness };
    },
  };
}
