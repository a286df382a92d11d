import type { JsonObject, Unsubscribe } from '@zorlen/core';
import type { ParameterResolution } from '@zorlen/types';
import type { CapabilitiesManifest, CapabilityRoute } from '../contracts/capabilities.ts';
import type {
  DescribeResult,
  ObservationMode,
  SourceSnapshot,
} from '../contracts/document-protocol/calls.ts';
import type { RuntimeState, TelemetryBatch } from '../contracts/document-protocol/notifications.ts';
import type { WorkerLogEntry } from '../contracts/kernel-runtime.ts';
import type { ExportFile, TranscodeResult } from '../contracts/results.ts';
import type { RouteRequest } from './capability-routes.ts';
import type { RuntimeDocument } from './documents/runtime-document.ts';
import type { LateOperationRecord, OperationBegin } from './operations/operation-observer.ts';
import type { ClientOperationRecord } from './operations/operation-record.ts';
import type { FileContent, RuntimeSource } from './runtime-source.ts';
import type { WaitOptions } from './waiting.ts';

/**
 * The client of one kernel host. Everything connects by itself. Once the host is gone, or `terminate` was
 * called, everything fails with the same `RuntimeTerminatedError`: make a new client.
 */
export interface RuntimeClient {
  /** Completes when the host is initialised. After a failure, the next call tries again. */
  connect(): Promise<void>;
  /** What the host can do, once it is connected. */
  readonly capabilities: CapabilitiesManifest | undefined;
  open(input: OpenInput): RuntimeDocument;
  /** The parameters of a model, without evaluating it. */
  describe(input: DescribeInput): Promise<DescribeResult>;
  transcode(input: TranscodeInput): Promise<TranscodeResult>;
  /** The files that a model is made of. */
  snapshotSource(input: SnapshotInput): Promise<SourceSnapshot>;
  /** The best way to a format; none before the host is connected. */
  bestRouteFor(format: string, request?: RouteRequest): CapabilityRoute | undefined;
  on<Name extends keyof RuntimeClientEvents>(
    event: Name,
    handler: (...args: RuntimeClientEvents[Name]) => void,
    settings?: WaitOptions,
  ): Unsubscribe;
  /** Whether the records of later operations tell what the host observed of them. */
  observe(mode: ObservationMode): void;
  /** Milliseconds for an evaluation, a rendering or a description; 0, as it is at first, for no deadline. */
  setOperationTimeout(milliseconds: number): void;
  setTranscodeTimeout(milliseconds: number): void;
  terminate(): Promise<void>;
}

export interface RuntimeClientEvents {
  readonly capabilities: [manifest: CapabilitiesManifest];
  readonly state: [state: RuntimeState['state'], detail: string | undefined];
  readonly log: [entries: readonly WorkerLogEntry[]];
  readonly telemetry: [batch: TelemetryBatch];
  /** The host could not be connected. */
  readonly error: [error: unknown];
  readonly operation: [record: ClientOperationRecord];
  readonly 'operation-late': [record: LateOperationRecord];
  readonly 'operation-begin': [operation: OperationBegin];
}

export interface OpenInput extends WaitOptions {
  readonly source: RuntimeSource;
  /** Further files that the host writes first. */
  readonly stage?: Readonly<Record<string, FileContent>>;
  /**
   * Values by the names of parameters. A model isn't built with what it doesn't take; where `watch` has it follow edits,
   * that is left out instead, since the values may be older than the last edit. Without `watch`, pointers such as "/width"
   * do as well as names.
   */
  readonly parameters?: JsonObject;
  readonly evaluateOptions?: JsonObject;
  /** Evaluates again when the model's files change; so it does unless this is false. */
  readonly watch?: boolean;
}

export interface DescribeInput extends WaitOptions {
  readonly source: RuntimeSource;
  readonly resolution?: ParameterResolution;
}

export interface TranscodeInput extends WaitOptions {
  readonly from: string;
  readonly to: string;
  readonly files: readonly ExportFile[];
  readonly options?: JsonObject;
}

export interface SnapshotInput extends WaitOptions {
  readonly source: RuntimeSource;
  readonly additionalPaths?: readonly string[];
}
