import type { JsonObject } from '@zorlen/core';
import type { KernelIssue } from '@zorlen/types';
import type { RuntimeContentRequest } from '../../contracts/content/content-request.ts';
import type { Dependency } from '../../contracts/dependencies.ts';
import type { EvaluatedEvent } from '../../contracts/document-protocol/notifications.ts';
import type { GeometryFile } from '../../contracts/document-protocol/values.ts';
import type { WorkerLogEntry } from '../../contracts/kernel-runtime.ts';
import type { EvaluationOffers, WrittenFile } from '../../contracts/kernel.ts';
import type { EvaluationSlot } from '../builds/evaluation-slot.ts';
import type { FileHashes } from '../sources/source-caches.ts';
import type { Projections } from './projections.ts';

export interface DocumentRecord {
  readonly id: string;
  readonly file: GeometryFile;
  /** The highest intent that was accepted. Only results of this intent are published. */
  intent: number;
  /** The inputs of the latest evaluation that was asked for, and of the latest lasting one. */
  inputs: DocumentInputs;
  committedInputs: DocumentInputs;
  readonly watch: boolean;
  /** Nothing is published to a closed document. */
  closed: boolean;
  readonly views: Map<string, ViewRecord>;
  /** The operations of the document that are queued or running. */
  readonly operations: Set<AbortController>;
  /**
   * The files that its latest evaluation was made from, the entry among them; empty before the first one. When
   * one becomes different on disk, a document that watches is evaluated again.
   */
  watchPaths: FileHashes;
  /** The latest evaluation, and the latest lasting one. */
  current: Evaluation | undefined;
  committed: Evaluation | undefined;
  /** Evaluations that are still to come, until they take the places above. */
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
  /** The files that the evaluation was made from. */
  readonly files: FileHashes;
  /** What the client was told. */
  readonly result: EvaluationResult;
  /** Absent when the evaluation failed. */
  readonly artifact: EvaluationArtifact | undefined;
}

export type EvaluationResult = WithoutDocument<EvaluatedEvent>;
type WithoutDocument<Event> = Event extends unknown ? Omit<Event, 'documentId' | 'intent'> : never;

/** What a successful evaluation left for renders and exports. */
export interface EvaluationArtifact {
  readonly slot: EvaluationSlot;
  readonly offers: EvaluationOffers;
  /** The inputs with all parameters that the model was built with. */
  readonly inputs: DocumentInputs;
  /** What its build told of the model. It may name lines. */
  readonly issues: readonly KernelIssue[];
  /** What the model wrote into its project. */
  readonly writtenFiles: readonly WrittenFile[];
  readonly printed: readonly WorkerLogEntry[];
  /** What its views show. */
  readonly projections: Projections;
  /** The build that a view or an export with other build options last needed. */
  variant: EvaluationSlot | undefined;
}

export interface PendingEvaluation {
  readonly controller: AbortController;
  readonly completion: PromiseWithResolvers<Evaluation>;
  /** The evaluation reads its sources from now on. Until then it will see whatever is changed. */
  hasBegun: boolean;
  /** What the result follows from; absent until it is known, and when something else may have a part in it. */
  sources: readonly Dependency[] | undefined;
  /** The evaluation, once it has come. */
  evaluation: Evaluation | undefined;
  /** How many exports count on the evaluation: it is finished for them when nobody else wants it any more. */
  pins: number;
}
