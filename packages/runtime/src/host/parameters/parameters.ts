/*
 * Compiles what a kernel declares into a manifest, passes it out through the middleware chain, and
 * admits the outcome only against a context that was worked out before anybody was asked. That
 * context also serves as the key of the one stored result, so asking again with unchanged sources
 * skips the kernel. Extraction has to run inside an operation of the lane, whose changed paths
 * decide whether the files that were read still belong to the key.
 */
import { canonicalJson, recordDigestOf, type JsonObject } from '@zorlen/core';
import type { ManifestExpectation } from '@zorlen/parameters';
import type { ParameterDeclaration, ParameterManifest, ParameterResolution } from '@zorlen/types';
import type { KernelRuntime } from '../../contracts/kernel-runtime.ts';
import type { KernelSourceRequest } from '../../contracts/kernel.ts';
import type { DescribeLayerResult } from '../../contracts/middleware.ts';
import {
  createKernelSuccess,
  type KernelResult,
  type KernelSuccess,
} from '../../contracts/results.ts';
import { KernelBuildError } from '../../kernel-services/kernel-issues.ts';
import { type MiddlewareChain, wrapWithMiddleware } from '../../middleware/chain.ts';
import { discoverMiddlewarePaths } from '../../middleware/middleware-paths.ts';
import { computeDependencyHash, sourceRevisionOf } from '../builds/build-identity.ts';
import type { OperationLane } from '../lane/lane.ts';
import { createChain } from '../middleware-chain.ts';
import type {
  DependencyDiscovery,
  KernelRegistry,
  ParameterExtraction,
  PluginLoading,
  RuntimeServices,
} from '../parts.ts';
import type { KernelBinding, OperationOwner } from '../plugins/kernel-binding.ts';
import { withModelFaults } from '../runtime-issues.ts';
import { entryPathOf } from '../sources/geometry-file.ts';
import { mixedSources } from '../sources/mixed-sources.ts';
import { noteModelReads } from '../sources/model-reads.ts';
import type { SourceCaches } from '../sources/source-caches.ts';
import { withinSpan } from '../spans.ts';

export interface ParameterParts {
  readonly state: { readonly sources: Pick<SourceCaches, 'modelReads'> };
  readonly services: RuntimeServices;
  readonly lane: Pick<OperationLane, 'running'>;
  readonly registry: KernelRegistry;
  readonly plugins: Pick<PluginLoading, 'middleware'>;
  readonly dependencies: DependencyDiscovery;
}

/**
 * Describes the parameters of models. The kernel declares them; middleware may add to what it said, but
 * neither replace it nor claim that it was made from something else.
 */
export function createParameterExtraction(parts: ParameterParts): ParameterExtraction {
  // `plugins.middleware` and `registry.kernels` are read at each call and not here, so what is
  // loaded later counts too.
  const { services, registry, plugins } = parts;
  /** Each evaluation may ask for it, and mostly the model is the one from before. */
  let latest:
    | { readonly key: string; readonly result: KernelSuccess<ParameterManifest> }
    | undefined;

  const extract = async (
    owner: OperationOwner,
    resolution: ParameterResolution,
  ): Promise<KernelResult<ParameterManifest>> => {
    const runtime = services.createRuntime();
    // With the hook's name, the dependencies include what middleware adds for descriptions, so a
    // change there leads to another key.
    const sources = await parts.dependencies.sourceDependencies(owner, runtime, 'wrapDescribe');
    // A file changed while the dependencies were gathered, so they may mix two states of the
    // project. The attempt ends before the kernel is asked.
    if (parts.lane.running!.changedPaths.size > 0) return mixedSources;
    const middleware = plugins.middleware.filter(
      (entry) => entry.enabled && entry.middleware.wrapDescribe,
    );
    const chain = createChain(parts, middleware, runtime, sources);
    const binding = owner.binding!; // without one there were no sources
    const context = trustedContext(binding, chain, resolution);
    const key = canonicalJson(context);
    // Only one result is kept: describing model A, then B, then A again asks a kernel three times.
    if (latest?.key === key) return latest.result;

    // Set by the innermost handler, past all middleware, so that the outcome can be compared with
    // the kernel's own words. If middleware calls its handler twice, the last declaration counts.
    let declared: ParameterManifest | undefined;
    // Faults are caught in here as well as around the whole attempt, so middleware receives a
    // declaration that doesn't compile as a failed result and not as an exception.
    const describeByKernel = (input: KernelSourceRequest): Promise<DescribeLayerResult> =>
      withModelFaults(async () => {
        const described = await callKernel(parts, owner, input, runtime);
        if (!described.success) return described;
        const { tellUnitsOfSource } = await loadParameterContracts();
        // The model's text is passed as a function, so the file needn't be read where the
        // declaration alone is enough.
        const declaration = await tellUnitsOfSource(
          described.data.parameters,
          binding.entryPath,
          () => runtime.filesystem.readFile(binding.entryPath, 'utf8'),
        );
        declared = await compileDeclaration(declaration, context);
        return createKernelSuccess({ parameters: declared }, described.issues);
      });
    const describe = wrapWithMiddleware('wrapDescribe', describeByKernel, chain);
    const result = await describe({ entryPath: binding.entryPath });
    // Failures are not stored, so the next call asks the kernel again.
    if (!result.success) return result;
    // This also happens when the kernel failed and middleware answered with a success all the
    // same, since nothing was compiled then.
    if (!declared) throw new Error('Middleware described a model without asking its kernel.');
    const { schema, resources, defaults, bindingDeclarations: bindings } = declared;
    const { admitParameterManifest } = await loadParameterContracts();
    // Additions such as a unit for /scale pass; a default of 2 where the kernel declared 1 makes
    // this throw.
    const manifest = await admitParameterManifest(result.data.parameters, {
      ...context,
      producerDeclaration: { schema, resources, defaults, bindings },
    });
    const admitted = createKernelSuccess(manifest, result.issues);
    // Otherwise the kernel may have read other files than those that the key names.
    if (parts.lane.running?.changedPaths.size === 0) latest = { key, result: admitted };
    // Returned in either case: a file that changed meanwhile just keeps the result from being
    // stored.
    return admitted;
  };

  return {
    async getParametersInLane(owner, resolution = {}) {
      const entryPath = entryPathOf(owner.file);
      let result: KernelResult<ParameterManifest>;
      // A success ends the loop at once. A failure is tried again for as long as `noteModelReads`
      // returns true for it, so the loop relies on that function to return false in the end.
      do result = await withModelFaults(() => extract(owner, resolution));
      while (!result.success && noteModelReads(parts.state.sources, parts.lane, entryPath, result));
      // Logged only where no kernel was bound; the ids of the loaded kernels then show what there
      // was to choose from.
      if (!owner.binding && !result.success) {
        const loadedKernels = registry.kernels.map(({ id }) => id);
        services.logger.warn(`getParameters failed: ${result.issues[0]?.message}`, {
          data: { entryPath, loadedKernels },
        });
      }
      return result;
    },

    // A getter, because `latest` is replaced over time. It is undefined before the first stored
    // result, and a later failure leaves the former manifest in place.
    get latestManifest() {
      return latest?.result.data;
    },

    discoverSnapshotMiddlewarePaths: ({ file }) =>
      discoverMiddlewarePaths(
        { entryPath: entryPathOf(file) },
        plugins.middleware,
        services.createRuntime(),
        services.getMiddlewareLogger,
      ),
  };
}

/**
 * The producer's declaration is left out because it exists only after the kernel has answered;
 * `extract` adds it for the admission.
 */
type TrustedContext = Omit<ManifestExpectation, 'producerDeclaration'>;

/** Known before anybody describes the model: nobody who does can choose it. */
function trustedContext(
  { entryPath, kernel }: KernelBinding,
  { runtime, dependencies }: MiddlewareChain,
  resolution: ParameterResolution,
): TrustedContext {
  const { id, version } = kernel.entry;
  // `as const` keeps the type of a text that starts with "sha256:", which would otherwise widen to
  // a plain string.
  const dependency = `sha256:${computeDependencyHash(dependencies, 'source')}` as const;
  // All of this goes into the key. Another resolution therefore gives another key even if no file
  // differs, and so does the same path in a file system with another id.
  return {
    scope: { kind: 'source', authority: runtime.filesystem.id, root: '', entry: entryPath },
    source: { id, version, revision: dependency, capability: 'json-structure' },
    identity: {
      dependency,
      middleware: recordDigestOf(dependencies.filter(({ type }) => type === 'middleware')),
      resolution,
      sourceFiles: sourceRevisionOf(entryPath, dependencies).files,
    },
  };
}

function callKernel(
  { services, registry }: ParameterParts,
  owner: OperationOwner,
  input: KernelSourceRequest,
  runtime: KernelRuntime,
): Promise<KernelResult<{ readonly parameters: ParameterDeclaration }>> {
  const attributes = { phase: 'extractingParams' };
  // The kernel is started within the span, so the first call for a kernel also measures its start.
  return withinSpan(services.tracer, 'kernel.extract-params', attributes, async () => {
    const { operations, context } = await registry.startedKernel(owner, runtime);
    return operations.describe(input, runtime, context);
  });
}

/** A host that only shows geometry starts without its tables of units. */
const loadParameterContracts = () => import('@zorlen/parameters');

async function compileDeclaration(
  declaration: ParameterDeclaration,
  { scope, source, identity }: TrustedContext,
): Promise<ParameterManifest> {
  const { compileParameterManifest, ParameterAdmissionError } = await loadParameterContracts();
  try {
    // The `await` matters: without it a rejected promise would leave the function past the
    // `catch`.
    return await compileParameterManifest({ declaration, scope, source, ...identity });
  } catch (error) {
    const message =
      error instanceof Error ? error.message : 'Parameter declaration admission failed';
    // For other errors this is false, and spreading false into the issue adds no `details`.
    const details = error instanceof ParameterAdmissionError && {
      details: { diagnostics: error.diagnostics as unknown as JsonObject[] },
    };
    throw new KernelBuildError(
      [{ message, code: 'RUNTIME', type: 'kernel', severity: 'error', ...details }],
      { cause: error },
    );
  }
}
