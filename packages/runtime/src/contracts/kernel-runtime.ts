import type { ContentDigest, JsonObject } from '@zorlen/core';
import type { KernelIssue } from '@zorlen/types';
import type { ComputeCapability } from './compute.ts';
import type { WorkerFileSystem } from './worker-file-system.ts';

/**
 * The services that every kernel operation receives, bound to that operation. Kernels are written
 * against this record alone.
 */
export interface KernelRuntime {
  /** Aborts when nobody wants the operation's result any more. */
  readonly signal: AbortSignal;
  /** Grows with each operation: what a kernel keeps for one operation is keyed by it. */
  readonly operationId: number;
  readonly filesystem: WorkerFileSystem;
  /** What the host last read of each rooted path, which may save reading it from `filesystem`. */
  readonly fileContentCache: ReadonlyMap<string, Uint8Array>;
  /**
   * The files that the model reads by path while it runs, as far as earlier runs asked for them, or why they can't be
   * read. Models can't wait for files: when one asks for another file, its kernel throws a `FilesWantedError`.
   */
  readModelFiles(entryPath: string): Promise<ModelFiles>;
  readonly logger: KernelLogger;
  readonly tracer: SpanTracer;
  readonly bundler: BundlerFacade;
  /** Runs a bundle's code. `fresh` makes the module run again, where the same code ran before. */
  execute(code: string, options?: { readonly fresh?: boolean }): Promise<ExecuteResult>;
  readonly compute: ComputeCapability;
  /** The module that the host has compiled for an asset's URL; without one the kernel compiles its own. */
  getCompiledWasmModule(url: string): WebAssembly.Module | undefined;
  readonly realm: RealmResources;
  /** What the model has printed while it was evaluated. A kernel that later answers without running it tells it again. */
  printed(): readonly WorkerLogEntry[];
}

/** Files by rooted path, or why they can't be read. */
export type ModelFiles = ReadonlyMap<string, Uint8Array | Error>;

export type LogLevel = 'trace' | 'debug' | 'info' | 'warn' | 'error';
type Log = (message: string, options?: { readonly data?: unknown }) => void;

export interface KernelLogger {
  readonly trace: Log;
  readonly debug: Log;
  /** Logs at the level "info". */
  readonly log: Log;
  readonly warn: Log;
  readonly error: Log;
  custom(level: LogLevel, ...message: Parameters<Log>): void;
}

export interface WorkerLogEntry {
  readonly level: LogLevel;
  readonly message: string;
  readonly origin: { readonly component?: string };
  readonly data?: unknown;
}

export interface SpanTracer {
  /** Span names are dotted: "kernel.bundle". */
  startSpan(name: string, attributes?: SpanAttributes): Span;
}

export interface Span {
  end(attributes?: SpanAttributes): void;
}

export type SpanAttributes = Readonly<Record<string, string | number | boolean>>;

/** Bundles model code and offers kernel libraries to it. */
export interface BundlerFacade {
  /** Takes a rooted path. The result is kept until one of the files that it read changes. */
  bundle(entryPath: string): Promise<BundleResult>;
  resolveDependencies(entryPath: string): Promise<ResolvedSources>;
  /** Keeps apart what several workers of one process register under one module name. */
  readonly registryScope: string;
  registerModule(name: string, module: RegisteredModule): void;
}

export type BundleResult = (
  | {
      readonly success: true;
      readonly code: string;
      /** Source map, version 3, as JSON text. */
      readonly sourceMap?: string;
    }
  | { readonly success: false }
) & {
  /** The rooted paths that the bundle read; a failed one has them too. */
  readonly dependencies: readonly string[];
  /** The paths that it looked for in vain: creating one may change the bundle. */
  readonly unresolvedPaths: readonly string[];
  readonly issues: readonly KernelIssue[];
};

/** The files that a model is made from, and those that it looked for in vain. */
export interface ResolvedSources {
  readonly resolved: readonly string[];
  readonly unresolved: readonly string[];
  /** Programs of the kernel's own that build the model. Another version of them may build it otherwise. */
  readonly implementationAssets?: readonly ContentDigest[];
  /** The answer holds until one of these files changes. Otherwise the kernel is asked each time. */
  readonly holdsWhileUnchanged?: true;
}

export type ExecuteResult =
  | {
      readonly success: true;
      /** The module's exports. */
      readonly value: Readonly<Record<string, unknown>>;
      /** The name that stack frames of this run carry. */
      readonly entryUrl: string;
    }
  | {
      readonly success: false;
      readonly issues: readonly KernelIssue[];
      /** What the code itself threw. */
      readonly thrown?: { readonly error: unknown; readonly entryUrl: string };
    };

/** A library that model code imports by name. */
export interface RegisteredModule {
  /** The text of a module that exports the registered library. */
  readonly code: string;
  /** The name under which code without imports finds the library. */
  readonly globalName?: string;
  /** Members of the library that code without imports finds by their own names. */
  readonly globalMembers?: readonly string[];
  /** Yields the library when model code runs. */
  readonly registryExpression?: string;
  readonly version?: string;
  /** The library's package, as package resolution knows it. */
  readonly package?: JsonObject;
}

/** Heavy things that all workers of one process share, such as an engine's instance. */
export interface RealmResources {
  /**
   * Waits for the group's resource, which `create` makes when nobody holds it yet. A group holds one
   * key at a time: another one is refused until every holder has let go.
   */
  hold<Resource>(request: RealmHoldRequest<Resource>): Promise<RealmHold<Resource>>;
}

export interface RealmHoldRequest<Resource> {
  readonly group: RealmGroup;
  /** Tells incompatible variants of the resource apart. */
  readonly key: string;
  create(): Resource | Promise<Resource>;
  dispose?(resource: Resource): void;
}

/** A kind of resource, declared once. */
export interface RealmGroup {
  readonly name: string;
}

export interface RealmHold<Resource> {
  readonly value: Resource;
  /** Safe to call twice. The last holder's release disposes of the resource. */
  release(): void;
}
