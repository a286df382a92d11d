// The operations on voxels whose results are kept, and what names one of them.

import { canonicalJson, isPlainRecord, type JsonValue } from '@zorlen/core';
import type { CanonicalAction, ComputeProducer } from '@zorlen/runtime';
import { canonicalizeComputeAction } from '@zorlen/runtime/compute';
import { z } from 'zod';

export const actionNamespace = 'picogk.operation.v1';

/** What results are: voxels, a mesh, an answer, or a mesh as it is drawn. */
export type ResultFamily = 'vdb' | 'mesh' | 'bool' | 'layout';

/** The codec of each family. Its name is part of every action that gives such a result. */
const codecIds: Readonly<Record<ResultFamily, string>> = {
  vdb: 'picogk.vdb',
  mesh: 'picogk.mesh',
  bool: 'picogk.bool',
  layout: 'picogk.layout',
};

interface VoxelOperation {
  readonly family: ResultFamily;
  readonly roles: readonly string[];
  readonly arguments: z.ZodType;
}

const millimeters = z.number();
const size = millimeters.positive();
const point = z.tuple([millimeters, millimeters, millimeters]);
const voxels = { voxelSize: size };
const source = ['source'];
const pair = ['left', 'right'];

const operations = new Map<unknown, VoxelOperation>(
  Object.entries({
    'voxels.empty': { family: 'vdb', roles: [], arguments: z.strictObject(voxels) },
    'voxels.sphere': {
      family: 'vdb',
      roles: [],
      arguments: z.strictObject({ ...voxels, center: point, radius: size }),
    },
    'voxels.capsule': {
      family: 'vdb',
      roles: [],
      arguments: z.strictObject({
        ...voxels,
        start: point,
        end: point,
        startRadius: size,
        endRadius: size,
      }),
    },
    'voxels.union': { family: 'vdb', roles: pair, arguments: z.strictObject({}) },
    'voxels.intersection': { family: 'vdb', roles: pair, arguments: z.strictObject({}) },
    'voxels.difference': { family: 'vdb', roles: pair, arguments: z.strictObject({}) },
    'voxels.sign-equal': { family: 'bool', roles: pair, arguments: z.strictObject({}) },
    'voxels.render-mesh': { family: 'vdb', roles: pair, arguments: z.strictObject({}) },
    'voxels.render-lattice': { family: 'vdb', roles: pair, arguments: z.strictObject({}) },
    'voxels.offset': {
      family: 'vdb',
      roles: source,
      arguments: z.strictObject({ distance: millimeters }),
    },
    'voxels.smooth': {
      family: 'vdb',
      roles: source,
      arguments: z.strictObject({ distance: size }),
    },
    'voxels.mesh': {
      family: 'mesh',
      roles: source,
      arguments: z.strictObject({ adaptivity: z.number().min(0).max(1) }),
    },
    'voxels.layout': {
      family: 'layout',
      roles: source,
      arguments: z.strictObject({ adaptivity: z.number().min(0).max(1) }),
    },
  } satisfies Record<string, VoxelOperation>),
);

/** Refuses what is no action of this kernel, and tells what its result is. */
export function validateComputeAction(action: unknown): ResultFamily {
  if (!isPlainRecord(action) || !Array.isArray(action['inputs'])) {
    throw new TypeError('Invalid compute action.');
  }
  canonicalizeComputeAction(action as unknown as CanonicalAction); // throws for a wrong member
  const { operation: name, arguments: given, inputs, codec } = action as unknown as CanonicalAction;
  const operation = operations.get(name);
  if (!operation) throw new TypeError(`Unknown compute operation "${name}".`);
  const { success } = operation.arguments.safeParse(given);
  if (!success) throw new TypeError(`Invalid arguments of compute operation "${name}".`);
  const { roles, family } = operation;
  if (inputs.length !== roles.length || inputs.some(({ role }, index) => role !== roles[index])) {
    throw new TypeError('Compute ordered operand identity mismatch.');
  }
  if (codec.id !== codecIds[family]) throw new TypeError('Compute operation codec mismatch.');
  return family;
}

export interface CanonicalFragments {
  readonly producerCanonical: string;
  readonly environmentCanonical: string;
}

/** So many files and settings has no kernel. */
const maxFragmentCharacters = 64 * 1024;

/** The parts that all actions of one kernel have in common, as they stand in an action's text. */
export function createCanonicalFragments({
  producer: { id, version, implementationAssets },
  environment,
}: {
  readonly producer: ComputeProducer;
  readonly environment: JsonValue;
}): CanonicalFragments {
  const fragments = {
    producerCanonical: canonicalJson({ id, version, implementationAssets }),
    environmentCanonical: canonicalJson(environment),
  };
  if (Object.values(fragments).some(({ length }) => length > maxFragmentCharacters)) {
    throw new TypeError('A compute producer or environment is too long.');
  }
  return fragments;
}
