// What the parts of the kernel worker share. Each part is a factory that is given this state and the small
// interfaces of the parts that it calls; whatever only one part knows stays in that part.
//
// Everything runs on one thread. Handlers of notifications change records and schedule work; kernels, caches
// and files are touched only inside the lane, one operation at a time.

import type { JsonObject } from '@zorlen/core';
import type { FileStat, KernelIssue } from '@zorlen/types';
import type { ActionDigest } from '../compute/contract.ts';
import type { Dependency } from '../contracts/dependencies.ts';
import type {
  EvaluatedEvent,
  EvaluatingEvent,
  OperationErrorEvent,
  ProgressEvent,
  RenderedEvent,
  RenderingEvent,
  RuntimeState,
  TelemetrySpan,
} from '../contracts/document-protocol/notifications.ts';
import type { GeometryFile } from '../contracts/document-protocol/values.ts';
import type {
  BundleResult,
  RegisteredModule,
  SpanAttributes,
  WorkerLogEntry,
} from '../contracts/kernel-runtime.ts';
import type {
  EvaluationOffers,
  KernelEvaluateRequest,
  KernelOperations,
  NativeHandleSnapshot,
} from '../contracts/kernel.ts';
import type { KernelRegistration } from '../contracts/registrations.ts';
import type { SourceRevision } from '../contracts/results.ts';
import type { Observation } from '../observation/observe-heap.ts';
import type { OperationNotes } from '../observation/operation-notes.ts';
import type { RuntimeContentRequest } from '../plugins/content/content-request.ts';
import type { Projections } from './documents/projections.ts';

export interface WorkerState {
  /** Open documents; a closed one is removed at once. */
  readonly documents: Map<string, DocumentRecord>;
  /** Open views of all documents, by subscription id. */
  readonly documentViews: Map<string, ViewRecord>;
  /** What an "abort" may name: operation ids, and the request ids of renders. */
  readonly documentOperations: Map<string, AbortController>;
  /** Evaluations that running exports read, with the number of those exports. */
  readonly pinnedEvaluations: Map<Evaluation, number>;
  /** The last build, which outlives its document while its result is being stored or is stored. */
  retainedEvaluation: EvaluationSlot | undefined;
  /** Builds whose results are still to be stored, in the order of their evaluations. */
  readonly pendingBuildPublications: Map<ActionDigest, EvaluationSlot[]>;
  readonly sources: SourceCaches;
  /** What kernels offer to model code, by module name. A bundler gets all of it when it starts. */
  readonly registeredModules: Map<string, RegisteredModule>;
}

export function createWorkerState(): WorkerState {
  return {
    documents: new Map(),
    documentViews: new Map(),
    documentOperations: new Map(),
    pinnedEvaluations: new Map(),
    retainedEvaluation: undefined,
    pendingBuildPublications: new Map(),
    sources: {
      fileHashCache: new Map(),
      fileContentCache: new Map(),
      watchedPaths: new Set(),
      confirmedPaths: new Set(),
      bundles: new Map(),
      supersededBundleCode: new Map(),
    },
    registeredModules: new Map(),
  };
}

// Documents

export interface DocumentRecord {
  readonly id: string;
  readonly file: GeometryFile;
  /** The highest that was accepted. Only results of this intent are published. */
  intent: number;
  /** Of the latest evaluation that was asked for, and of the latest lasting one. */
  inputs: DocumentInputs;
  committedInputs: DocumentInputs;
  readonly watch: boolean;
  /** Nothing is published to a closed document. */
  closed: boolean;
  readonly views: Map<string, ViewRecord>;
  /** Of its operations that are queued or running. */
  readonly operations: Set<AbortController>;
  /**
   * The files that its latest evaluation was made from, the entry among them; empty before the first one. When
   * one becomes different on disk, a document that watches is evaluated again.
   */
  watchPaths: FileHashes;
  /** The latest evaluation, and the latest lasting one. */
  current: Evaluation | undefined;
  committed: Evaluation | undefined;
  /** The same while they are still to come. */
  pending: PendingEvaluation | undefined;
  pendingCommitted: PendingEvaluation | undefined;
}

export interface DocumentInputs {
  readonly parameters: JsonObject;
  readonly evaluateOptions: JsonObject;
}

export interface ViewRecord {
  readonly document: DocumentRecord;
  /** The subscription id. */
  readonly id: string;
  /** Renders of an older request are not published. */
  requestId: string;
  readonly view: string | undefined;
  instance: string | undefined;
  options: JsonObject;
  content: RuntimeContentRequest | undefined;
  readonly operations: Set<AbortController>;
}

export interface Evaluation {
  readonly id: string;
  readonly intent: number;
  readonly transient: boolean;
  readonly inputs: DocumentInputs;
  /** What it was made from. */
  readonly files: FileHashes;
  /** What the client was told. */
  readonly result: EvaluationResult;
  /** Absent when it failed. */
  readonly artifact: EvaluationArtifact | undefined;
}

export type EvaluationResult = WithoutDocument<EvaluatedEvent>;
type WithoutDocument<Event> = Event extends unknown ? Omit<Event, 'documentId' | 'intent'> : never;

export interface PendingEvaluation {
  readonly controller: AbortController;
  readonly completion: PromiseWithResolvers<Evaluation>;
  /** It works with its sources as they were then. Until then it will see whatever is changed. */
  hasBegun: boolean;
  /** What its result follows from; absent until it is known, and when something else may have a part in it. */
  sources: readonly Dependency[] | undefined;
  /** Once it has come. */
  evaluation: Evaluation | undefined;
  /** How many exports count on it: it is finished for them when nobody else wants it any more. */
  pins: number;
}

// Builds

/** What a successful evaluation left for renders and exports. */
export interface EvaluationArtifact {
  readonly slot: EvaluationSlot;
  readonly offers: EvaluationOffers;
  /** With all parameters that the model was built with. */
  readonly inputs: DocumentInputs;
  /** What its build told of the model. It may name lines. */
  readonly issues: readonly KernelIssue[];
  /** What its views show. */
  readonly projections: Projections;
  /** The build that a view or an export with other build options last needed. */
  variant: EvaluationSlot | undefined;
}

/** One build of a model. It outlives the kernel's handle, and may get another one. */
export interface EvaluationSlot {
  readonly owner: OperationOwner;
  /** Equal for builds that give the same geometry, whatever is rendered of it. */
  readonly nativeHandleKey: string;
  /** What the build depends on besides the kernel's input. Others may give the same build. */
  sources: readonly Dependency[];
  /** Replaying it builds the geometry again; absent when the kernel's input isn't known exactly. */
  buildInput: KernelEvaluateRequest | undefined;
  /** It succeeded once. */
  wasBuilt: boolean;
  /** In the kernel's memory, from a build or a restore until it is released or found invalid. */
  live: { readonly handle: unknown } | undefined;
  /** Survives the handle. */
  snapshot: HandleSnapshot | undefined;
  /** Whether the result store has the build. While it is still to come, the handle stays. */
  buildPublication: 'pending' | 'stored' | undefined;
  pendingPublications: number;
}

export interface HandleSnapshot {
  /** Takes the snapshot at the first call; nothing when the handle was released before that. */
  read(): Promise<NativeHandleSnapshot | undefined>;
}

/** Whom a kernel is called for. */
export interface OperationOwner {
  readonly kind: 'document' | 'request';
  readonly file: GeometryFile;
  /** Absent when no kernel handles the file, or none could be chosen. */
  readonly binding: KernelBinding | undefined;
}

export interface KernelBinding {
  readonly entryPath: string;
  readonly kernel: LoadedKernel;
}

export interface LoadedKernel {
  readonly entry: KernelRegistration;
  /** Absent until the first use. A start that fails leaves it so, and the next use tries again. */
  started: { readonly operations: KernelOperations; readonly context: unknown } | undefined;
}

// Sources

/** By rooted path: the lower-case hexadecimal SHA-256, or "missing". */
export type FileHashes = ReadonlyMap<string, string>;

/** What the worker read, by rooted path. A path counts as observed when it has a hash. */
export interface SourceCaches {
  readonly fileHashCache: Map<string, string>;
  readonly fileContentCache: Map<string, Uint8Array>;
  /** The files whose changes are heard of. */
  watchedPaths: ReadonlySet<string>;
  /** Those of them whose hash was right when they were last read, and of which nothing was heard since. */
  readonly confirmedPaths: Set<string>;
  /** The last bundle of each entry. */
  readonly bundles: Map<string, CachedBundle>;
  /** Of bundles that a change retired: their executed module stays until the next one differs. */
  readonly supersededBundleCode: Map<string, string>;
}

export interface CachedBundle {
  readonly result: BundleResult;
  /** The number of the operation that made it. */
  readonly operation: number | undefined;
}

// What the worker tells; the dispatcher turns it into messages for the client

export interface WorkerEvents {
  onEvaluating(event: EvaluatingEvent): void;
  onEvaluated(event: EvaluatedEvent): void;
  onRendering(event: RenderingEvent): void;
  onRendered(event: RenderedEvent): void;
  onDocumentProgressUpdate(event: ProgressEvent): void;
  onDocumentError(event: OperationErrorEvent): void;
  onDocumentStateChanged(state: RuntimeState): void;
  /** The observation is there when operations are observed; it follows the operation's answer. */
  onOperationSettled(settlement: OperationSettlement, observation?: Observation): void;
  onLog(entry: WorkerLogEntry): void;
  onTelemetry(spans: readonly TelemetrySpan[]): void;
}

// The lane

/** Runs whatever touches kernels, caches or files, one after the other in the order of admission. */
export interface OperationLane {
  /**
   * Only an operation with a root is observed and reported as settled. A failure reaches the caller and
   * doesn't stop the next operation.
   */
  enqueueOperation<Value>(
    operation: () => Promise<Value>,
    signal?: AbortSignal,
    root?: OperationRoot,
  ): Promise<Value>;
  /** The operation that runs now. */
  readonly running: RunningOperation | undefined;
  /** Also for what runs outside an operation and needs a number of its own. */
  nextOperationNumber(): number;
  /** No operation runs or waits. */
  readonly isIdle: boolean;
  /** Does what follows each operation once more, in its turn: there is something to let go of. */
  tidy(): Promise<void>;
  /** Later operations fail. Settles when those that were admitted have ended. */
  close(): Promise<void>;
}

export interface OperationRoot {
  readonly operation: 'describe' | 'evaluate' | 'render' | 'export' | 'transcode';
  readonly operationId: string;
  readonly attributes?: SpanAttributes;
  /** Its inputs still change, as while a slider moves: its results are the first that aren't stored. */
  readonly transient?: boolean;
  /** Hears what the operation is doing now, and with which files. */
  readonly onPhase?: (phase: string, sourceRevision?: SourceRevision) => void;
}

export interface RunningOperation {
  readonly number: number;
  readonly signal: AbortSignal;
  readonly root: ActiveRoot | undefined;
  /** The files that were read in it, or looked for in vain. */
  readonly readPaths: Set<string>;
  /** Those that weren't as they were known: what it makes may be a mixture. */
  readonly changedPaths: Set<string>;
  /** What bundlers looked up since it began, or began anew. */
  probes: FileProbes;
}

/** By path. */
export interface FileProbes {
  readonly exists: Map<string, Promise<boolean>>;
  readonly stats: Map<string, Promise<FileStat>>;
}

/** An operation may note here what its settlement and its span shall tell. */
export interface ActiveRoot extends OperationRoot {
  endAttributes?: SpanAttributes;
  /** A kernel had to be started for it. */
  startedKernel?: true;
  /** Whether results were found or had to be computed; "computed" once one had to be. */
  reuse?: 'cache' | 'computed';
  /** Present when the operation is observed. */
  readonly notes?: OperationNotes;
}

/** How an operation with a root ended. */
export interface OperationSettlement {
  readonly operation: OperationRoot['operation'];
  readonly operationId: string;
  readonly outcome: 'succeeded' | 'issue' | 'failed' | 'cancelled' | 'timed-out';
  /** The first error issue's code, or the stable code of what was thrown. */
  readonly errorType?: string;
}
