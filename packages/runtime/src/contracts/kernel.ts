import type { JsonObject } from '@zorlen/core';
import type { KernelIssue, ParameterDeclaration } from '@zorlen/types';
import type { z } from 'zod';
import type { RuntimeContent, RuntimeContentDeclaration } from './content/content-request.ts';
import type { KernelRuntime, ResolvedSources, WorkerLogEntry } from './kernel-runtime.ts';
import type { ExportFile, KernelResult } from './results.ts';
import type { TessellationReport } from './tessellation.ts';

type Awaitable<Value> = Value | Promise<Value>;
type Options = Readonly<Record<string, unknown>>;

/**
 * A kernel turns model sources into geometry. What it states of itself is read without running any of
 * its code; its operations are loaded when a model needs them.
 */
export interface KernelDefinition<
  OptionsSchema extends z.ZodType = z.ZodType,
> extends KernelFacts<OptionsSchema> {
  /** May give a module's exports: `() => import('./operations.ts')`. */
  operations(): Promise<KernelOperations<unknown, unknown, z.output<OptionsSchema>>>;
}

export interface KernelFacts<OptionsSchema extends z.ZodType = z.ZodType> {
  /** Unique among the kernels of a runtime. */
  readonly id: string;
  /** File extensions without the leading dot; "*" takes whatever no other kernel handles. */
  readonly extensions: readonly string[];
  /** Part of what names a build: a kernel that builds differently has another version. */
  readonly version: string;
  /** What the kernel itself is configured with. */
  readonly optionsSchema?: OptionsSchema;
  /** The view and export options that shape the built geometry, not only how it is presented. */
  readonly createOptionsSchema?: z.ZodObject;
  /** The views by id. A client that names none sees the first. */
  readonly views: Readonly<Record<string, KernelViewDeclaration>>;
  /** The exports by id. */
  readonly exports: Readonly<Record<string, KernelExportDeclaration>>;
  /**
   * "bundle": the kernel reads its sources only as a bundle. A model then depends on all that its entry imports, and
   * edits that leave the bundle alike change nothing.
   */
  readonly sourceIdentity?: 'bundle';
  /** Files of the project that the kernel's scripts get as more than their content. */
  readonly requiredFiles?: RequiredFiles;
  /** By what the kernel's scripts are known under names that say nothing of a kernel, such as "plate.js". */
  readonly scripts?: KernelScripts;
}

export interface KernelScripts {
  /** The package or the scope of packages that the scripts import. */
  readonly library: string;
  /** Knows scripts that import no kernel's library. */
  recognise?(source: string): boolean;
}

/** Files that `require` gives as what a kernel reads in them. `import` gives their content in any case. */
export interface RequiredFiles {
  /** Without the leading dot. */
  readonly extensions: readonly string[];
  /** The name of a registered module, whose function `read` gets the path and the content of a file. */
  readonly reader: string;
}

export interface KernelViewDeclaration {
  readonly title: string;
  readonly mimeType: string;
  readonly optionsSchema?: z.ZodType;
  /** What the kernel itself supplies. */
  readonly content?: RuntimeContentDeclaration;
  /** The view shows one of several things that an evaluation names. */
  readonly instances?: true;
}

export interface KernelExportDeclaration {
  readonly title: string;
  readonly mimeType: string;
  readonly extension: string;
  readonly optionsSchema?: z.ZodType;
  readonly content?: RuntimeContentDeclaration;
}

/**
 * A kernel's operations. A host runs one at a time, each with the services bound to it and the context
 * that `initialize` gave. They throw a `KernelBuildError` for what is wrong with a model.
 */
export interface KernelOperations<Context = unknown, Handle = unknown, KernelOptions = unknown> {
  /** Runs once before the first other operation, and again when it failed. */
  initialize(options: KernelOptions, runtime: KernelRuntime): Awaitable<Context>;
  /** Tells what else a model depends on than its entry file, unless that is its bundle. */
  resolve?(
    input: KernelSourceRequest,
    runtime: KernelRuntime,
    context: Context,
  ): Awaitable<ResolvedSources>;
  describe(
    input: KernelSourceRequest,
    runtime: KernelRuntime,
    context: Context,
  ): Awaitable<KernelResult<{ readonly parameters: ParameterDeclaration }>>;
  evaluate(
    input: KernelEvaluateRequest,
    runtime: KernelRuntime,
    context: Context,
  ): Awaitable<KernelEvaluateResult<Handle>>;
  render(
    input: KernelRenderRequest<Handle>,
    runtime: KernelRuntime,
    context: Context,
  ): Awaitable<KernelRenderResult>;
  export(
    input: KernelExportRequest<Handle>,
    runtime: KernelRuntime,
    context: Context,
  ): Awaitable<KernelExportResult>;

  /** Without snapshots a build can't be reused, and an export after its release builds again. */
  serializeHandle?(
    input: { readonly handle: Handle },
    runtime: KernelRuntime,
    context: Context,
  ): Awaitable<NativeHandleSnapshot | undefined>;
  /** Answers nothing for a snapshot that can't be restored, and throws for a value that is none. */
  deserializeHandle?(
    input: { readonly serialized: NativeHandleSnapshot },
    runtime: KernelRuntime,
    context: Context,
  ): Awaitable<Handle | null | undefined>;
  /** False when the handle's native side is gone, for example with a worker process. */
  isHandleValid?(
    input: { readonly handle: Handle },
    runtime: KernelRuntime,
    context: Context,
  ): Awaitable<boolean | undefined>;
  /** Frees what the handle holds; it is never used again. */
  disposeHandle?(
    input: { readonly handle: Handle },
    runtime: KernelRuntime,
    context: Context,
  ): Awaitable<void>;
  onDispose?(context: Context): Awaitable<void>;

  /** Heap samplers, in bytes: as last observed, as measured now, and that of a child process. */
  observedHeapBytes?(context: Context): number | undefined;
  heapBytes?(context: Context): number | undefined;
  observedChildResidentBytes?(context: Context): Awaitable<number | undefined>;
}

/** A kernel in use, with the context that its operations are given. */
export interface StartedKernel {
  readonly operations: KernelOperations;
  readonly context: unknown;
}

export interface KernelSourceRequest {
  readonly entryPath: string;
}

export interface KernelEvaluateRequest extends KernelSourceRequest {
  readonly parameters: JsonObject;
  /** Present when the kernel declares create options. */
  readonly options?: Options;
}

export interface KernelEvaluateResult<Handle = unknown> extends EvaluationOffers {
  /** The built geometry in the kernel's own memory, for renders and exports. */
  readonly handle: Handle;
  readonly issues?: readonly KernelIssue[];
  /** What the kernel itself reused of earlier builds. */
  readonly build?: JsonObject;
  /** What the model wrote. It goes into the project once the build is to last, not while a slider moves. */
  readonly writtenFiles?: readonly WrittenFile[];
  /** What the model printed. Needed only of a kernel that answers without running it. */
  readonly printed?: readonly WorkerLogEntry[];
}

export interface WrittenFile {
  /** Rooted. */
  readonly path: string;
  readonly content: Uint8Array;
}

/** What one evaluation can be looked at and exported as; what is absent is everything declared. */
export interface EvaluationOffers {
  /** View ids, the preferred one first. */
  readonly views?: readonly string[];
  readonly exports?: readonly string[];
  /** What each view can show, by the view's id. */
  readonly instances?: Readonly<Record<string, readonly ViewInstance[]>>;
}

export interface ViewInstance {
  readonly id: string;
  readonly title: string;
}

export interface KernelRenderRequest<Handle = unknown> {
  readonly handle: Handle;
  readonly view: string;
  readonly instance?: string;
  /** Admitted by the view's options schema. */
  readonly options: Options;
  readonly content?: RuntimeContent;
}

export interface KernelRenderResult {
  /** Text for SVG, bytes for GLB. */
  readonly content: string | Uint8Array;
  readonly tessellation?: TessellationReport;
  readonly issues?: readonly KernelIssue[];
}

export interface KernelExportRequest<Handle = unknown> {
  readonly exportId: string;
  readonly handle: Handle;
  /** Admitted by the export's options schema. */
  readonly options: Options;
  readonly content?: RuntimeContent;
}

export interface KernelExportResult {
  readonly files: readonly ExportFile[];
  readonly issues?: readonly KernelIssue[];
}

/**
 * A handle written out. It stands on its own: it may be read after the handle was freed, in another
 * process, and after a restart.
 */
export type NativeHandleSnapshot =
  | null
  | boolean
  | number
  | string
  | Uint8Array
  | readonly NativeHandleSnapshot[]
  | { readonly [key: string]: NativeHandleSnapshot };
