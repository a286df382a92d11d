import { makeCompound } from '@zorlen/opencascade';
import type { OfflineEngine } from '../offline-engine.ts';
import type { OfflineSweep, SolidEntity } from '../entities.ts';
import { fromVector } from '../frames.ts';
import { shapesOf } from '../lookups.ts';
import { helpersFor } from '../native-helpers.ts';
import { perMillimetre } from '../units.ts';
import type { Answer, CommandHandlers } from './command-types.ts';

/** What the library learns of bodies after it has built them. */
export function bodyCommands(engine: OfflineEngine): CommandHandlers {
  const { mint, oc, scene } = engine;

  return {
    solid3d_get_extrusion_face_info(_id, { object_id: objectId, edge_id: edgeId }) {
      const solid = scene.getSolid(objectId);
      const sweep = sweepOf(solid, edgeId);
      if (!sweep) return { faces: [] };
      const { curveIds, sideFaceByCurve, startCapId, endCapId } = sweep;
      const faces: Answer<'solid3d_get_extrusion_face_info'>['faces'] = curveIds.map((curveId) => {
        const faceId = sideFaceByCurve.get(curveId);
        return {
          // The library fails where it finds a curve of a sketch that, as far as it knows, wasn't swept.
          curve_id: scene.isUnswept(curveId) ? mint() : curveId,
          cap: 'none',
          ...(faceId !== undefined && { face_id: faceId }),
        };
      });
      if (startCapId !== undefined) faces.push({ face_id: startCapId, cap: 'bottom' });
      if (endCapId !== undefined) faces.push({ face_id: endCapId, cap: 'top' });
      return { faces };
    },
    // The library draws a graph of the model with these, which nothing here reads.
    solid3d_get_adjacency_info: () => ({ edges: [] }),
    center_of_mass(_id, { entity_ids: ids, output_unit: unit }) {
      const { centerOfMass } = helpersFor(oc);
      const factor = perMillimetre(unit);
      const center = fromVector(centerOfMass(makeCompound(oc, shapesOf(engine, ids))));
      return {
        center_of_mass: { x: center.x * factor, y: center.y * factor, z: center.z * factor },
        output_unit: unit,
      };
    },
  };
}

/** The latest sweep that the curve belongs to, else the latest of all. */
function sweepOf(
  { sweeps }: SolidEntity,
  curveId: string | null | undefined,
): OfflineSweep | undefined {
  return sweeps.findLast(({ curveIds }) => curveIds.includes(curveId ?? '')) ?? sweeps.at(-1);
}
