import { isPlainRecord, untilAborted, type JsonObject } from '@zorlen/core';
import { resolveShapeName, uniqueShapeName, type UsedNames } from '@zorlen/gltf';
import type { ModelExports } from '@zorlen/runtime/kernel-services';
import { Body } from '@zorlen/voxels';

export interface NamedBody {
  /** Unique in the model. */
  readonly name: string;
  readonly body: Body;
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

/** A model returns a body, a record of its `name` and its `shape`, or a list of such. */
export function nameBodies(returned: unknown): NamedBody[] {
  const usedNames: UsedNames = new Map();
  return (Array.isArray(returned) ? returned : [returned]).map((value: unknown, index) => {
    const { name, shape } = isPlainRecord(value) ? value : { name: undefined, shape: value };
    if (!(shape instanceof Body)) {
      throw new TypeError(
        `The model must return bodies, or records { name, shape }; number ${index + 1} is neither.`,
      );
    }
    const authored = typeof name === 'string' ? name : undefined;
    const wanted = resolveShapeName({ index, name: authored, source: 'authored' });
    return { name: uniqueShapeName(wanted, usedNames), body: shape };
  });
}
