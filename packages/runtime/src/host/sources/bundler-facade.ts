/*
 * Bundles a model's files and runs the resulting code, with bundlers that are started on demand.
 * Bundles are kept by entry path in the worker's state, so asking for dependencies and asking for
 * code share one result. When a new bundle has other code than the one it replaces, the started
 * bundlers are told to forget the old execution. Execution goes by code and not by path, and it
 * must prepare the built-ins and chance before the run and look for traces of the model after it.
 */
import { fileNameOf } from '@zorlen/core';
import type {
  BundleResult,
  BundlerFacade,
  ExecuteResult,
  SpanTracer,
} from '../../contracts/kernel-runtime.ts';
import type { RequiredFiles } from '../../contracts/kernel.ts';
import { portableKernelModuleCode } from '../../kernel-services/module-registry.ts';
import { haveBuiltInsChanged, protectBuiltIns } from '../../model-globals/built-ins.ts';
import { beginChance } from '../../model-globals/chance.ts';
import { hasModelTimers } from '../../model-globals/model-timers.ts';
import type { OperationLane } from '../lane/lane.ts';
import type { PluginLoading } from '../parts.ts';
import { withinSpan } from '../spans.ts';
import type { WorkerState } from '../state.ts';

export interface Bundling {
  readonly state: Pick<WorkerState, 'sources' | 'registeredModules'>;
  readonly lane: Pick<OperationLane, 'running'>;
  readonly plugins: Pick<
    PluginLoading,
    'startedBundlers' | 'ensureBundlerForExtension' | 'ensureAnyBundler'
  >;
  readonly tracer: SpanTracer;
  readonly registryScope: string;
  requiredFilesOf(entryPath: string): RequiredFiles | undefined;
}

/** Bundles and offers modules for one operation, which the signal stops. */
export function createBundlerFacade(parts: Bundling, signal: AbortSignal): BundlerFacade {
  const { state, lane, plugins, registryScope } = parts;

  const bundle = async (entryPath: string): Promise<BundleResult> => {
    signal.throwIfAborted();
    // Taken before the wait and stored with the result, so that a failure belongs to the operation
    // that met it.
    const operation = lane.running?.number;
    // A failure met in operation 7 is returned again within 7, but operation 8 bundles anew; a
    // success serves both for as long as it stays in the map.
    const known = state.sources.bundles.get(entryPath);
    // A failure may have other reasons than the files, such as a package that couldn't be fetched.
    if (known && (known.result.success || known.operation === operation)) return known.result;

    // Told when a bundle is really made, and not when a kept one is returned.
    lane.running?.root?.onPhase?.('bundling');
    const result = await makeBundle(parts, entryPath, signal);
    // An abort during the bundling must not leave its result in the map.
    signal.throwIfAborted();
    if (lane.running?.changedPaths.size) return result; // bundled from a mixture: the next operation looks again
    state.sources.bundles.set(entryPath, { result, operation });
    // After a failure the superseded code stays noted, to be compared with the next bundle that
    // succeeds.
    if (result.success) forgetRetiredCode(parts, entryPath, result.code);
    return result;
  };

  return {
    bundle,
    async resolveDependencies(entryPath) {
      const { dependencies, unresolvedPaths } = await bundle(entryPath);
      return { resolved: dependencies, unresolved: unresolvedPaths };
    },
    registryScope,
    // The state keeps the module by name, and a later one of that name replaces it there; bundlers
    // that are running already are handed it directly.
    registerModule(name, module) {
      state.registeredModules.set(name, module);
      for (const { implementation, context } of plugins.startedBundlers) {
        implementation.registerModule({ name, module }, context);
      }
    },
  };
}

async function makeBundle(
  { plugins, tracer, requiredFilesOf }: Bundling,
  entryPath: string,
  signal: AbortSignal,
): Promise<BundleResult> {
  const filename = fileNameOf(entryPath);
  // "part.v2.TS" gives "ts". Without a dot, lastIndexOf returns -1 and the slice begins at 0, so
  // "Makefile" gives "makefile".
  const extension = filename.slice(filename.lastIndexOf('.') + 1).toLowerCase();
  const { id, implementation, context } = await plugins.ensureBundlerForExtension(extension);
  const requiredFiles = requiredFilesOf(entryPath);
  const attributes = { entryPath, phase: 'bundling', 'bundler.id': id };
  return withinSpan(tracer, 'kernel.bundle', attributes, () =>
    implementation.bundle(
      { entryPath, ...(requiredFiles && { requiredFiles }) },
      { signal },
      context,
    ),
  );
}

/** An edit that leaves the code as it was keeps the module that has run. */
function forgetRetiredCode({ state, plugins }: Bundling, entryPath: string, code: string): void {
  const { supersededBundleCode } = state.sources;
  const retired = supersededBundleCode.get(entryPath);
  // Removed whether or not the codes differ, since one comparison settles the matter.
  supersededBundleCode.delete(entryPath);
  if (retired !== undefined && retired !== code) forgetExecution(plugins, retired);
}

function forgetExecution(
  { startedBundlers }: Pick<PluginLoading, 'startedBundlers'>,
  code: string,
): void {
  // All started bundlers are told, because nothing notes which of them ran the code.
  for (const { implementation, context } of startedBundlers) {
    implementation.forgetExecution({ code }, context);
  }
}

/** Runs a bundle's code, which any bundler can. */
export async function executeCode(
  { plugins, tracer, registryScope }: Pick<Bundling, 'plugins' | 'tracer' | 'registryScope'>,
  { code, fresh = false }: { readonly code: string; readonly fresh?: boolean | undefined },
  signal: AbortSignal,
): Promise<ExecuteResult> {
  signal.throwIfAborted();
  const { implementation, context } = await plugins.ensureAnyBundler();
  // This has to come before the run, or a bundler could answer with the module that it kept.
  if (fresh) forgetExecution(plugins, code);
  protectBuiltIns();
  // Given as a function, so the portable code needn't be worked out unless it is asked for.
  beginChance(() => portableKernelModuleCode(code, { registryScope }));
  const result = await withinSpan(tracer, 'kernel.execute', { phase: 'computingGeometry' }, () =>
    implementation.execute({ code }, { signal }, context),
  );
  // The module's functions may need what is put back after this build, or wait for timers that end with it.
  if (haveBuiltInsChanged() || hasModelTimers()) forgetExecution(plugins, code);
  // Checked after the clean-up above, so that a module which changed built-ins is forgotten even
  // if the operation was aborted.
  signal.throwIfAborted();
  return result;
}
