/*
 * Describes a model's parameters to the host and settles the voxel size a build uses. The
 * declaration path takes the defaults out of the model's exports, derives a JSON schema from them
 * and enriches its voxelSize entry. The resolving path works on the values themselves and doesn't
 * rely on that schema having been enforced, so both refuse zero and negative sizes on their own.
 */
import { isPlainRecord, type JsonObject } from '@zorlen/core';
import { jsonSchemaFromJson } from '@zorlen/json-schema';
import {
  createKernelParameterDeclaration,
  extractDefaultParameters,
  type ModelExports,
} from '@zorlen/runtime/kernel-services';
import type { ParameterDeclaration } from '@zorlen/types';
import { quantityKinds } from '@zorlen/units';

const identity = { id: 'urn:zorlen:granulith:parameters', name: 'GranulithParameters' };

export async function declareParameters(exports: ModelExports): Promise<ParameterDeclaration> {
  const defaults = extractDefaultParameters(exports);
  const schema = declareVoxelSize(await jsonSchemaFromJson(defaults));
  return createKernelParameterDeclaration(defaults, schema, identity);
}

/** Tells people what the voxel size costs, if the model lets them choose it. */
function declareVoxelSize(schema: JsonObject): JsonObject {
  const { properties } = schema;
  if (!isPlainRecord(properties) || !isPlainRecord(properties['voxelSize'])) return schema;
  // The derived entry is spread first, so its other keywords survive while the ones below win.
  const voxelSize = {
    ...properties['voxelSize'],
    exclusiveMinimum: 0,
    description:
      'Voxel edge length. Cost grows roughly with 1/voxelSize³; start coarse and refine.',
    'x-qiv-unit': 'mm',
    'x-qiv-quantity-kind': quantityKinds.length,
  };
  return { ...schema, properties: { ...properties, voxelSize } } as JsonObject;
}

/** Shows walls of a millimetre, and takes well under a second for what fits into a hand. */
const DEFAULT_VOXEL_SIZE_MM = 0.5;

export function resolveVoxelSize({ voxelSize }: JsonObject): number {
  // Null falls back like undefined, but 0 stays and is refused below.
  const size = voxelSize ?? DEFAULT_VOXEL_SIZE_MM;
  if (typeof size === 'number' && Number.isFinite(size) && size > 0) return size;
  // Numbers are told by value and all else by type: NaN reads "received NaN", the text '1' reads
  // "received string".
  const received = typeof size === 'number' ? size : typeof size;
  throw new TypeError(
    `Granulith voxelSize must be a positive finite number of millimetres; received ${received}.`,
  );
}
