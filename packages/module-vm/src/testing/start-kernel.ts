/*
 * Wraps a plug-in's kernel so that tests can call its operations with little more than a path or a
 * handle. Files in memory become a runtime, the kernel is initialized with it once, and the
 * context from that goes into each later operation until `dispose` gives it back. Bundling and
 * execution go through a real bundler VM, while logging, tracing and compute do nothing. A counter
 * in the module gives each runtime a registry scope of its own.
 */
import type { JsonObject } from '@zorlen/core';
import {
  resolveRuntimePluginDefinition,
  type KernelOperations,
  type KernelRegistration,
  type KernelRuntime,
  type NativeHandleSnapshot,
  type PluginInstance,
  type RuntimeContent,
} from '@zorlen/runtime';
import { realmResources } from '@zorlen/runtime/kernel-services';
import { adaptInlineFileSystem } from '@zorlen/runtime/memory-file-system';
import { projectOf, type ProjectFiles } from '../fixtures/project-of.ts';
import { createBundlerModuleVm } from '../module-vm.ts';

interface Presentation {
  readonly options?: JsonObject;
  readonly content?: RuntimeContent;
}

/**
 * Starts a plug-in's kernel over a project in memory, for tests of the kernel by itself: it has real bundles and
 * runs, but no kernel host, so the caller passes the handles on.
 */
export async function startKernel<Handle>(plugin: PluginInstance, files: ProjectFiles) {
  // Takes the first kernel; others of the same plug-in are left alone.
  const [registration] = plugin.capabilities.kernels as readonly KernelRegistration[];
  if (!registration) throw new Error(`${plugin.meta.name} has no kernel.`);
  const runtime = await createKernelRuntime(files, registration);
  const kernel = await resolveRuntimePluginDefinition<KernelOperations<unknown, Handle>>(
    'kernel',
    registration,
  );
  const context = await kernel.initialize(registration.options, runtime);
  return {
    runtime,
    // Gives `undefined` when the kernel doesn't have this optional operation, as `serialize` and
    // `restore` do.
    resolve: (entryPath: string) => kernel.resolve?.({ entryPath }, runtime, context),
    describe: (entryPath: string) => kernel.describe({ entryPath }, runtime, context),
    // Without a signal of its own, an evaluation gets the runtime's, which nothing aborts. Only
    // the handle comes back; `warningsOf` is the way to the issues.
    async evaluate(
      entryPath: string,
      parameters: JsonObject = {},
      { signal } = runtime,
    ): Promise<Handle> {
      const request = { entryPath, parameters };
      return (await kernel.evaluate(request, { ...runtime, signal }, context)).handle;
    },
    /** What a model is told that is built all the same. */
    async warningsOf(entryPath: string) {
      return (await kernel.evaluate({ entryPath, parameters: {} }, runtime, context)).issues;
    },
    /** The model calls `stop()` to have its own evaluation aborted. */
    async evaluateUntilStopped(entryPath: string): Promise<void> {
      const controller = new AbortController();
      // The model reaches `stop` as a global, and the next call replaces it, so run one such
      // evaluation at a time.
      Object.assign(globalThis, { stop: () => controller.abort() });
      const { signal } = controller;
      // The signal goes into a copy of the runtime, so the shared one stays usable after the
      // abort. An error that the kernel throws reaches the caller.
      await kernel.evaluate({ entryPath, parameters: {} }, { ...runtime, signal }, context);
    },
    render(handle: Handle, { options = {}, content = {} }: Presentation = {}) {
      // Renders the view that the registration lists first. A kernel without views fails here, at
      // the destructuring.
      const [view = '', { optionsSchema }] = Object.entries(registration.views)[0]!;
      // The schema decides what the kernel gets. Without one, the options are dropped: `{ size: 2
      // }` arrives as `{}`.
      const admitted = (optionsSchema?.parse(options) ?? {}) as JsonObject;
      return kernel.render({ handle, view, options: admitted, content }, runtime, context);
    },
    export(exportId: string, handle: Handle, { options = {}, content = {} }: Presentation = {}) {
      // An unknown export isn't refused here. It has no schema, so the kernel gets its name with
      // empty options and has to answer for it.
      const schema = registration.exports[exportId]?.optionsSchema;
      const admitted = (schema?.parse(options) ?? {}) as JsonObject;
      return kernel.export({ exportId, handle, options: admitted, content }, runtime, context);
    },
    serialize: (handle: Handle) => kernel.serializeHandle?.({ handle }, runtime, context),
    restore: (serialized: NativeHandleSnapshot) =>
      kernel.deserializeHandle?.({ serialized }, runtime, context),
    // Being async, it can be awaited even if the kernel has nothing to dispose of.
    dispose: async () => kernel.onDispose?.(context),
  };
}

let runtimes = 0;
const ignore = () => undefined;

async function createKernelRuntime(
  files: ProjectFiles,
  { requiredFiles }: KernelRegistration,
): Promise<KernelRuntime> {
  runtimes += 1;
  // Nobody keeps the controller, so this signal never aborts. Tests of aborting pass their own.
  const { signal } = new AbortController();
  const filesystem = await projectOf(files);
  // Each file is read once, before the kernel starts. `readModelFiles` keeps giving this map, even
  // after a file was written anew.
  const modelFiles = new Map(
    await Promise.all(
      Object.keys(files).map(async (path) => [path, await filesystem.readFile(path)] as const),
    ),
  );
  const vm = createBundlerModuleVm({ filesystem, acquisition: 'locked' });
  // The key is left out, not set to `undefined`, when the registration names no required files.
  const bundle = (entryPath: string) =>
    vm.bundle({ entryPath, ...(requiredFiles && { requiredFiles }) }, signal);
  return {
    signal,
    operationId: 1,
    filesystem: adaptInlineFileSystem(filesystem),
    fileContentCache: new Map(),
    readModelFiles: async () => modelFiles,
    logger: {
      trace: ignore,
      debug: ignore,
      log: ignore,
      warn: ignore,
      error: ignore,
      custom: ignore,
    },
    tracer: { startSpan: () => ({ end: ignore }) },
    bundler: {
      bundle,
      // Makes a whole bundle and keeps just its two lists of paths, so it costs as much as
      // `bundle` and fails where that fails.
      async resolveDependencies(entryPath) {
        const { dependencies, unresolvedPaths } = await bundle(entryPath);
        return { resolved: dependencies, unresolved: unresolvedPaths };
      },
      registryScope: `test-${runtimes}`,
      registerModule: vm.registerModule,
    },
    execute(code, { fresh = false } = {}) {
      // Has to come before `execute`, so that the VM has forgotten the code when it is asked to
      // run it.
      if (fresh) vm.forgetExecution(code);
      return vm.execute(code, signal);
    },
    compute: { status: 'off' },
    getCompiledWasmModule: ignore,
    realm: realmResources,
    printed: () => [],
  };
}
