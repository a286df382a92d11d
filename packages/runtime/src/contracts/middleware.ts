import type { JsonObject } from '@zorlen/core';
import type { KernelIssue, ParameterManifest } from '@zorlen/types';
import type { z } from 'zod';
import type { ComputeCapability } from './compute.ts';
import type { RuntimeContentDeclaration } from './content/content-request.ts';
import type { Dependency } from './dependencies.ts';
import type { KernelLogger, SpanTracer } from './kernel-runtime.ts';
import type {
  KernelEvaluateRequest,
  KernelEvaluateResult,
  KernelExportRequest,
  KernelRenderRequest,
  KernelRenderResult,
  KernelSourceRequest,
  NativeHandleSnapshot,
} from './kernel.ts';
import type { ExportFile, KernelFailure, KernelResult } from './results.ts';
import type { WorkerFileSystem } from './worker-file-system.ts';

/** What a middleware's author declares. */
export interface MiddlewareDefinition<OptionsSchema extends z.ZodType = z.ZodType> extends Omit<
  MiddlewareImplementation<OptionsSchema>,
  'version'
> {
  readonly id: string;
  readonly permissions?: unknown;
  /** "1" when absent. */
  readonly version?: string;
}

/**
 * What a kernel host runs. A wrap hook gets the operation's input and a handler that runs the rest of the
 * chain down to the kernel; it may change the input, the result or both.
 */
export interface MiddlewareImplementation<OptionsSchema extends z.ZodType = z.ZodType> {
  /** Stands in logs and messages. */
  readonly name: string;
  /** Part of what names a build. */
  readonly version: string;
  readonly optionsSchema?: OptionsSchema;
  /** What its hooks may keep in `runtime.state`; each member may be absent. */
  readonly stateSchema?: z.ZodObject;
  /** True when absent. */
  readonly enabled?: boolean;
  /** False: it changes no result, so results don't depend on its files. */
  readonly mutates?: boolean;
  readonly content?: MiddlewareContent;
  /** The files that its results depend on besides the model's own. */
  resolve?(
    input: KernelSourceRequest,
    services: Pick<
      MiddlewareRuntime<z.output<OptionsSchema>>,
      'signal' | 'logger' | 'filesystem' | 'options'
    >,
  ): readonly PathDeclaration[] | Promise<readonly PathDeclaration[]>;

  /**
   * Gives the parameters that a model is built with, from those of the caller. The middleware's files count through
   * these values alone: while they give the same ones, nothing is built anew. Also called beside a running build.
   */
  completeParameters?(
    input: Pick<KernelEvaluateRequest, 'entryPath' | 'parameters'>,
    services: Pick<
      EvaluateMiddlewareRuntime<z.output<OptionsSchema>>,
      'signal' | 'logger' | 'filesystem' | 'options' | 'describe'
    >,
  ): Promise<KernelResult<JsonObject>>;

  wrapDescribe?(
    input: KernelSourceRequest,
    handler: Handler<KernelSourceRequest, DescribeLayerResult>,
    runtime: MiddlewareRuntime<z.output<OptionsSchema>>,
  ): Promise<DescribeLayerResult>;
  wrapEvaluate?(
    input: KernelEvaluateRequest,
    handler: Handler<KernelEvaluateRequest, GeometryResult>,
    runtime: EvaluateMiddlewareRuntime<z.output<OptionsSchema>>,
  ): Promise<GeometryResult>;
  wrapRender?(
    input: KernelRenderRequest,
    handler: Handler<KernelRenderRequest, KernelResult<KernelRenderResult>>,
    runtime: MiddlewareRuntime<z.output<OptionsSchema>>,
  ): Promise<KernelResult<KernelRenderResult>>;
  wrapExport?(
    input: KernelExportRequest,
    handler: Handler<KernelExportRequest, KernelResult<readonly ExportFile[]>>,
    runtime: MiddlewareRuntime<z.output<OptionsSchema>>,
  ): Promise<KernelResult<readonly ExportFile[]>>;
}

/** A middleware with the options that a runtime lists it with. */
export interface ResolvedMiddleware {
  readonly id: string;
  readonly middleware: MiddlewareImplementation;
  readonly options: Readonly<Record<string, unknown>>;
  readonly enabled: boolean;
}

/**
 * What a middleware can add to results. With a declaration it runs only when such content is asked for
 * and the kernel doesn't supply it.
 */
export interface MiddlewareContent {
  /** The content of views, by media type. */
  readonly views?: Readonly<Record<string, RuntimeContentDeclaration>>;
  /** The content of exports, by file extension. */
  readonly exports?: Readonly<Record<string, RuntimeContentDeclaration>>;
}

export interface PathDeclaration {
  readonly path: string;
}

type Handler<Input, Result> = (input: Input) => Promise<Result>;

export type DescribeLayerResult = KernelResult<{ readonly parameters: ParameterManifest }>;

/** A build as the layers above the kernel see it: the live handle stays with the host. */
export type GeometryResult = BuiltGeometry | KernelFailure;

export interface BuiltGeometry extends Omit<KernelEvaluateResult, 'handle' | 'issues'> {
  readonly success: true;
  readonly issues: readonly KernelIssue[];
  /** The handle's snapshot; a result that wasn't built just now always has one. */
  readonly serializedHandle?: NativeHandleSnapshot;
  /** Takes the snapshot when it is wanted, as long as the handle lives. */
  readonly serializeHandleSnapshot?: () => Promise<NativeHandleSnapshot | undefined>;
  /** What the kernel was called with: replaying it gives the same build. */
  readonly nativeBuildInput?: KernelEvaluateRequest;
}

export interface MiddlewareRuntime<Options = unknown> {
  readonly signal: AbortSignal;
  readonly tracer: SpanTracer;
  readonly logger: KernelLogger;
  readonly filesystem: WorkerFileSystem;
  readonly compute: ComputeCapability;
  readonly state: MiddlewareState;
  readonly options: Options;
  /** What the operation's result is made from, and the digest that names it. */
  readonly dependencies: readonly Dependency[];
  readonly dependencyHash: string;
}

export interface EvaluateMiddlewareRuntime<Options = unknown> extends MiddlewareRuntime<Options> {
  /** The parameters of the model that is being built. */
  describe(): Promise<KernelResult<ParameterManifest>>;
}

/** Lives for one operation. */
export interface MiddlewareState {
  readonly value: Readonly<Record<string, unknown>>;
  /** Merges records member by member; lists are replaced. */
  update(partial: Readonly<Record<string, unknown>>): void;
}
