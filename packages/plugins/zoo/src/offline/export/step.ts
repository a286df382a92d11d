import { formatShapeName, uniqueShapeName, type UsedNames } from '@zorlen/gltf';
import { writeStep } from '@zorlen/opencascade';
import type { OpenCascadeInstance } from '../native-types.ts';
import type { ExportSolid } from './coordinates.ts';
import { linearColorOf } from './gltf.ts';

/** Writes solids as STEP, in millimetres and with the names that a picture gives them. */
export function exportStep(
  oc: OpenCascadeInstance,
  solids: readonly ExportSolid[],
  names: ReadonlyMap<string, string> = new Map(),
): Uint8Array {
  const usedNames: UsedNames = new Map();
  const named = solids.map(({ id, shape, look }, index) => ({
    name: uniqueShapeName(names.get(id) ?? formatShapeName(index), usedNames),
    shape,
    ...(look && {
      material: { pbrMetallicRoughness: { baseColorFactor: [...linearColorOf(look)] } },
    }),
  }));
  return writeStep(named, { openCascade: oc });
}
