import { untilAborted, type JsonObject } from '@zorlen/core';
import { beginChanceOfMain } from '../model-globals/chance.ts';
import type { ModelExports } from './model-exports.ts';

/** Calls the model's function "main", or its default export. An abort ends it when it waits for what never comes. */
export async function runMain(
  exports: ModelExports,
  parameters: JsonObject,
  signal: AbortSignal,
): Promise<unknown> {
  const main = exports['main'] ?? exports['default'];
  if (typeof main !== 'function') {
    throw new TypeError(
      'The model exports no function. Export the one that returns its shapes by default, or as "main".',
    );
  }
  const run = main as (parameters: JsonObject) => unknown;
  return untilAborted(Promise.try(run, beginMain(parameters)), signal);
}

/**
 * Returns the values for a call of the model's function. Models run again, for files and tests, and must find the same ones
 * then although they may change them, and the same chance.
 */
export function beginMain(parameters: JsonObject): JsonObject {
  beginChanceOfMain(parameters);
  return structuredClone(parameters);
}
