import type { JsonObject, Unsubscribe } from '@zorlen/core';
import type { RuntimeContentRequest } from '../../contracts/content/content-request.ts';
import type {
  DescribeResult,
  DocumentExportResult,
} from '../../contracts/document-protocol/calls.ts';
import type { EvaluatedEvent } from '../../contracts/document-protocol/notifications.ts';
import type { SourceRevision } from '../../contracts/results.ts';
import type { FileContent } from '../runtime-source.ts';
import type { WaitOptions } from '../waiting.ts';
import type { RuntimeDocumentView, ViewRequest } from './runtime-document-view.ts';

/** A model file that a host evaluates, again whenever its inputs or its files change. */
export interface RuntimeDocument {
  /** The handler also gets the value of this moment, right after the call. */
  on<Name extends keyof DocumentEvents>(
    event: Name,
    handler: (value: DocumentEvents[Name]) => void,
    options?: WaitOptions,
  ): Unsubscribe;
  /** The current evaluation, or the next one. A model that fails gives an evaluation too. */
  evaluation(options?: WaitOptions): Promise<EvaluationOutcome>;
  /** Evaluates with other inputs, and settles with that evaluation. */
  update(change: DocumentChange): Promise<EvaluationOutcome>;
  /** Renders this and every later evaluation; without a request, in the view that the model prefers. */
  view(request?: ViewRequest): RuntimeDocumentView;
  /** Takes the id of an export that the evaluation offers, or a format. */
  export(target: string, options?: ExportOptions): Promise<DocumentExportResult>;
  close(): void;
}

export interface DocumentEvents {
  readonly status: DocumentStatus;
  readonly evaluated: EvaluatedEvent;
  /** What the model is made from. It is there before its code runs, which may never end. */
  readonly sources: SourceRevision;
  /** The model's parameters. They are only described while somebody listens. */
  readonly described: DescribeResult;
}

export type DocumentStatus = 'evaluating' | 'ready' | 'error' | 'closed';

export type EvaluationOutcome = CurrentEvaluation | Superseded;

export interface CurrentEvaluation {
  readonly superseded: false;
  readonly evaluation: EvaluatedEvent;
}

/** What was waited for won't come, because something newer took its place. */
export interface Superseded {
  readonly superseded: true;
}

/** What is absent stays as it was. */
export interface DocumentChange {
  readonly parameters?: JsonObject;
  readonly evaluateOptions?: JsonObject;
  /** A look at other values, as while a slider moves. The next lasting change starts without them. */
  readonly transient?: boolean;
  /** Files, by rooted path, that the host writes first. */
  readonly stage?: Readonly<Record<string, FileContent>>;
}

export interface ExportOptions extends WaitOptions {
  readonly options?: JsonObject;
  readonly content?: RuntimeContentRequest;
}
