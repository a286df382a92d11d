import type { SpanAttributes } from '../../contracts/kernel-runtime.ts';
import type { SourceRevision } from '../../contracts/results.ts';
import type { OperationNotes } from '../../observation/operation-notes.ts';
import type { FileProbes } from '../sources/bundler-filesystem.ts';
import type { PrintedLines } from './printed-lines.ts';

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
  /** Files that changed on disk while this operation ran: its result may mix old and new text. */
  readonly changedPaths: Set<string>;
  /** A model asked for files that nobody knew of: what was found out before may lack them. */
  hasFoundSources: boolean;
  /** What bundlers looked up since it began, or began anew. */
  probes: FileProbes;
  readonly printed: PrintedLines;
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
