/*
 * Turns the record of a closed transport into the error that callers get. The message, the cause
 * kind and the exit detail all derive from that one record, and its absence stands for an end that
 * the owner asked for.
 */
import { CodedError, messageOf } from '@zorlen/core';
import type { HostExitDetail, RuntimeCloseRecord } from './transports/runtime-transport.ts';

/** The client's host is gone, or its owner ended the client. It stays so: make a new client. */
export class RuntimeTerminatedError extends CodedError {
  readonly causeKind: 'explicit' | 'operation-timeout' | 'transport-closed';
  readonly detail: HostExitDetail | undefined;

  /** Without a record, the client was ended by its owner. */
  constructor(close?: RuntimeCloseRecord) {
    const isWireFailure = close?.cause === 'wire-failure';
    // The original error is chained just for a wire failure, since the other records carry none.
    super(
      'RUNTIME_TERMINATED',
      messageFor(close),
      isWireFailure ? { cause: close.error } : undefined,
    );
    this.causeKind = causeKindOf(close);
    this.detail = close && exitDetailOf(close);
  }

  /** Whether the host ended for want of memory, which its exit code doesn't tell. */
  get lackedMemory(): boolean {
    // Without exit detail both fall back, so the answer is false rather than a failure.
    const { exceeded, stderrTail = '' } = this.detail ?? {};
    return exceeded !== undefined || stderrTail.includes('heap out of memory');
  }
}

export function hostExitMessage({ phase, exitCode, reason, stderrTail }: HostExitDetail): string {
  const code = exitCode ?? 'unknown';
  // During a session neither the reason nor stderr enters the message; they stay readable in
  // `detail`.
  if (phase === 'session') return `The runtime host exited unexpectedly (exit code ${code}).`;
  // An empty reason counts as none, and then the colon is left out too.
  const cause = firstLineOf(stderrTail) ?? reason;
  return `The runtime host failed to start (exit code ${code})${cause ? `: ${cause}` : ''}.`;
}

function messageFor(close: RuntimeCloseRecord | undefined): string {
  switch (close?.cause) {
    case 'host-exit':
      return hostExitMessage(close);
    case 'operation-timeout':
      return 'The isolated runtime host did not recover from an operation timeout and was terminated. Create a new RuntimeClient before issuing more work.';
    case 'wire-failure':
      return `Runtime transport closed: ${messageOf(close.error)}`;
    case undefined:
      return 'RuntimeClient has been terminated.';
  }
}

function causeKindOf(close: RuntimeCloseRecord | undefined): RuntimeTerminatedError['causeKind'] {
  if (!close) return 'explicit';
  // A host exit and a wire failure share `transport-closed`; `detail` is set for the exit alone.
  return close.cause === 'operation-timeout' ? 'operation-timeout' : 'transport-closed';
}

function exitDetailOf({ cause, ...detail }: RuntimeCloseRecord): HostExitDetail | undefined {
  return cause === 'host-exit' ? (detail as HostExitDetail) : undefined;
}

function firstLineOf(text: string | undefined): string | undefined {
  // Missing or wholly blank text gives undefined, not an empty string, so that the caller's `??`
  // moves on to the reason.
  return text
    ?.split('\n')
    .map((line) => line.trim())
    .find((line) => line !== '');
}
