import { CodedError, codeOf } from '@zorlen/core';
import { documentAbortReason } from '../contracts/document-abort.ts';

/** Native work was left because nobody wants its result any more. */
export class RenderAbortedError extends CodedError {
  constructor() {
    super('RENDER_ABORTED', 'The model was stopped before it was done.');
  }
}

export function isRenderAbortedError(error: unknown): boolean {
  return codeOf(error) === 'RENDER_ABORTED';
}

/** How the running native operation learns that it shall stop. */
export interface AbortContext {
  readonly signal: AbortSignal;
  /** The document abort word, where client and host share memory, and what it read when it was taken. */
  readonly documentSignalView?: Int32Array;
  readonly documentSignalState?: number;
  /** Hears the reason that the client wrote. */
  onSharedAbort?(reason: number): void;
}

let context: AbortContext | undefined; // one native operation runs at a time

export function setAbortContext(abortContext: AbortContext): void {
  context = abortContext;
}

export function clearAbortContext(): void {
  context = undefined;
}

/** Throws a `RenderAbortedError` when the running operation shall stop. Called before each native call. */
export function checkAbort(): void {
  if (context === undefined) return;
  const { signal, documentSignalView: word, documentSignalState: taken } = context;
  if (signal.aborted) {
    throw isRenderAbortedError(signal.reason) ? signal.reason : new RenderAbortedError();
  }
  if (word === undefined || taken === undefined) return;
  const state = Atomics.load(word, 0);
  if (state === taken) return;
  context.onSharedAbort?.(documentAbortReason(state));
  throw new RenderAbortedError();
}
