import { untilAborted } from '@zorlen/core';
import type { ExecuteResult } from '@zorlen/runtime';
import { runnerName } from './engine/runner-plugin.ts';
import { executeCode, failedExecution } from './execute-code.ts';

interface LoadedBundle {
  readonly run: () => Promise<Readonly<Record<string, unknown>>>;
  readonly entryUrl: string;
}

/** For the models that are open, and for edits that are undone. More would keep the code of all edits in memory. */
const MAX_LOADED_BUNDLES = 32;

/** Runs bundles, each time anew, and loads each of them once. */
export class BundleRunner {
  /** By their code, the oldest first. */
  readonly #bundles = new Map<string, LoadedBundle>();

  /** Code that is no bundle runs as a module of its own. */
  async run(code: string, signal: AbortSignal): Promise<ExecuteResult> {
    const known = this.#bundles.get(code);
    if (known) return runBundle(known, signal);
    const module = await executeCode(code, signal);
    if (!module.success) return module;
    const run = module.value[runnerName];
    if (typeof run !== 'function') return module;
    const bundle = { run: run as LoadedBundle['run'], entryUrl: module.entryUrl };
    this.#bundles.set(code, bundle);
    const [oldest = code] = this.#bundles.keys();
    if (this.#bundles.size > MAX_LOADED_BUNDLES) this.#bundles.delete(oldest);
    return runBundle(bundle, signal);
  }
}

async function runBundle(
  { run, entryUrl }: LoadedBundle,
  signal: AbortSignal,
): Promise<ExecuteResult> {
  try {
    signal.throwIfAborted();
    const value = await untilAborted(run(), signal); // a model may wait for what never comes
    signal.throwIfAborted();
    return { success: true, value, entryUrl };
  } catch (error) {
    const failure = failedExecution(error);
    return signal.aborted ? failure : { ...failure, thrown: { error, entryUrl } };
  }
}
