import { untilAborted, type JsonObject } from '@zorlen/core';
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
  // A model that changes its parameters must find the same ones when it runs again.
  const run = main as (parameters: JsonObject) => unknown;
  return untilAborted(Promise.try(run, structuredClone(parameters)), signal);
}
