import { assertRootedPath, type JsonObject } from '@zorlen/core';
import type { BundleResult, ExecuteResult, RegisteredModule, RequiredFiles } from '@zorlen/runtime';
import { provideAssets } from './assets.ts';
import { buildBundle } from './engine/build-bundle.ts';
import { executeCode, failedExecution } from './execute-code.ts';
import { PackageArtifactCache } from './packages/package-artifact-cache.ts';
import { isBundle, runBundle } from './run-bundle.ts';
import { bundleSources } from './source-bundler.ts';
import type { AdmitsOrigin } from './sources/foreign-code.ts';
import { BundlerSourceSession } from './sources/source-session.ts';
import type { VmFileSystem } from './vm-file-system.ts';

export interface ModuleVmOptions {
  readonly filesystem: VmFileSystem;
  /** "locked": packages come from the project's lock file only. */
  readonly acquisition?: 'open' | 'locked' | undefined;
  readonly artifacts?: PackageArtifactCache;
  /** Without it, modules by URL come only from the servers of packages. */
  readonly admitsOrigin?: AdmitsOrigin;
}

/** Bundles a project's scripts and runs the bundles. */
export interface ModuleVm {
  /** Whatever is wrong with the sources is answered; only an abort is thrown. */
  bundle(request: BundleRequest, signal: AbortSignal): Promise<BundleResult>;
  /** The names of the packages and kernel libraries that a model imports, found without downloading any. */
  detectModules(entryPath: string, signal: AbortSignal): Promise<readonly string[]>;
  /** Runs a bundle, or any module. Code that ran before gives the exports it gave then. */
  execute(code: string, signal: AbortSignal): Promise<ExecuteResult>;
  /** The next execution of the code runs it anew. */
  forgetExecution(code: string): void;
  /** Offers a kernel's library to model code. */
  registerModule(name: string, module: RegisteredModule): void;
  dispose(): void;
}

export interface BundleRequest {
  readonly entryPath: string;
  /** Names that the code finds without importing them. */
  readonly globals?: JsonObject;
  readonly requiredFiles?: RequiredFiles;
}

export function createBundlerModuleVm({
  filesystem,
  acquisition = 'open',
  artifacts = new PackageArtifactCache(filesystem),
  admitsOrigin,
}: ModuleVmOptions): ModuleVm {
  const modules = new Map<string, RegisteredModule>();
  const executed = new Map<string, ExecuteResult>();

  return {
    async bundle(model, signal) {
      const locked = acquisition === 'locked';
      const request = { ...model, modules, locked };
      const elsewhere = await filesystem.bundleSources?.(request, signal);
      return elsewhere ?? bundleSources(request, { filesystem, artifacts, admitsOrigin }, signal);
    },

    async detectModules(entry, signal) {
      const entryPath = assertRootedPath(entry);
      const sources = { filesystem, artifacts, modules, locked: true };
      const session = new BundlerSourceSession({ ...sources, entryPath, signal });
      // A model that can't be bundled yet still tells what it imports.
      await buildBundle({ session, modules, detect: true }).catch(() => undefined);
      signal.throwIfAborted();
      return session.complete().detectedModules;
    },

    async execute(code, signal) {
      const known = executed.get(code);
      if (known) return known;
      const result = await provideAssets(code, filesystem).then(
        () => (isBundle(code) ? runBundle(code, signal) : executeCode(code, signal)),
        failedExecution,
      );
      if (result.success) executed.set(code, result);
      return result;
    },

    forgetExecution(code) {
      executed.delete(code);
    },

    registerModule(name, module) {
      modules.set(name, module);
    },

    dispose() {
      artifacts.dispose();
      executed.clear();
    },
  };
}
