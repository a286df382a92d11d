import { constants, Script } from 'node:vm';
import { untilAborted } from '@zorlen/core';
import type { ExecuteResult } from '@zorlen/runtime';
import { modelUrl } from '@zorlen/runtime/kernel-services';
import { runnerStart } from './engine/runner-plugin.ts';
import { failedExecution } from './execute-code.ts';
import { createModelProcess } from './model-process.ts';

type Bundle = (
  process: NodeJS.Process,
) => (meta: { readonly url: string }) => Promise<Readonly<Record<string, unknown>>>;

export function isBundle(code: string): boolean {
  return code.startsWith(runnerStart);
}

/**
 * Runs the model from the start. V8 doesn't read a script again that it knows. Its function has to be taken anew for each
 * run, though: the runs of one function share what V8 learns of their types, and become four times slower by that.
 */
export async function runBundle(code: string, signal: AbortSignal): Promise<ExecuteResult> {
  try {
    signal.throwIfAborted();
    const script = new Script(code, {
      filename: modelUrl,
      importModuleDynamically: constants.USE_MAIN_CONTEXT_DEFAULT_LOADER,
    });
    const bundle = script.runInThisContext() as Bundle;
    const run = bundle(createModelProcess());
    const value = await untilAborted(run({ url: modelUrl }), signal); // a model may wait for what never comes
    signal.throwIfAborted();
    return { success: true, value, entryUrl: modelUrl };
  } catch (error) {
    const failure = failedExecution(error);
    return signal.aborted ? failure : { ...failure, thrown: { error, entryUrl: modelUrl } };
  }
}
