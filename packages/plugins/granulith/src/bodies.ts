import { isPlainRecord, untilAborted, type JsonObject, type PlainRecord } from '@zorlen/core';
import { resolveShapeName, uniqueShapeName, type UsedNames } from '@zorlen/gltf';
import type { ModelExports } from '@zorlen/runtime/kernel-services';
import { Body } from '@zorlen/voxels';
import { snapshotMaterial, type Material } from './materials.ts';

export interface NamedBody {
  /** Unique in the model. */
  readonly name: string;
  readonly body: Body;
  readonly material?: Material;
}

/** Calls the model's function "main", or its default export. An abort ends it when it waits for what never comes. */
export async function runMain(
  exports: ModelExports,
  parameters: JsonObject,
  signal: AbortSignal,
): Promise<unknown> {
  const main = exports['main'] ?? exports['default'];
  if (typeof main !== 'function') {
    throw new TypeError(
      'The model exports no function. Export the one that returns its bodies by default, or as "main".',
    );
  }
  return untilAborted(
    Promise.try(main as (parameters: JsonObject) => unknown, structuredClone(parameters)),
    signal,
  );
}

/** A model returns a body, a record of such a `shape` with its `name` and its glTF `material`, or a list of these. */
export function nameBodies(returned: unknown): NamedBody[] {
  const usedNames: UsedNames = new Map();
  return (Array.isArray(returned) ? returned : [returned]).map((value: unknown, index) => {
    const { name, shape, material }: PlainRecord = isPlainRecord(value) ? value : { shape: value };
    if (!(shape instanceof Body)) {
      throw new TypeError(
        `The model must return bodies, or records { name, shape }; number ${index + 1} is neither.`,
      );
    }
    const authored = typeof name === 'string' ? name : undefined;
    const wanted = resolveShapeName({ index, name: authored, source: 'authored' });
    const looks = snapshotMaterial(material, `material of shape ${index + 1}`);
    return {
      name: uniqueShapeName(wanted, usedNames),
      body: shape,
      ...(looks && { material: looks }),
    };
  });
}
