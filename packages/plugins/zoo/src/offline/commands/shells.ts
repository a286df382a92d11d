/*
 * Hollows a solid into a thin-walled body by way of the geometry kernel, then carries the solid's
 * tables over to the new shape, so that its id stays in use.
 */
import { hollowSolid } from '@zorlen/opencascade';
import type { OfflineEngine } from '../offline-engine.ts';
import { badRequest, OfflineEngineError } from '../errors.ts';
import { rebaseSolid } from '../history.ts';
import { requireFace } from '../lookups.ts';
import { bodyOf } from '../pieces.ts';
import type { CommandHandlers } from './command-types.ts';

/** Thin-walled bodies. */
export function shellCommands(engine: OfflineEngine): CommandHandlers {
  const { oc, scene } = engine;
  return {
    solid3d_shell_face(_id, command) {
      const { object_id: objectId, face_ids: faceIds, shell_thickness: thickness } = command;
      const solid = scene.getSolid(objectId);
      // The test is negated so that NaN is refused too.
      if (!(thickness > 0)) throw badRequest('The thickness of a wall must be greater than 0.');
      // With `hollow` no face is opened and the given face ids aren't looked up.
      const openings = command.hollow ? [] : faceIds.map((faceId) => requireFace(solid, faceId));
      const hollow = hollowSolid(oc, { solid: solid.shape, openings, thickness });
      if (!hollow) {
        const message = `Shell failed. A wall of ${thickness} mm may be too thick for this solid.`;
        throw new OfflineEngineError(message, 'internal_engine');
      }
      // The images of the old faces and edges keep their ids attached to the new shape.
      rebaseSolid(oc, solid, bodyOf(oc, hollow.shape), { modified: hollow.imagesOf });
      scene.claim(solid);
    },
  };
}
