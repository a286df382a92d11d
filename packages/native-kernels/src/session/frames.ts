// What a worker and its session tell each other: one JSON object a line. The wording of the ready line and of responses
// belongs to each kind of worker.

import { isPlainRecord } from '@zorlen/core';

export interface NativeRequestFrame {
  readonly protocolVersion: number;
  readonly requestId: string;
  readonly method: string;
  readonly params: unknown;
}

/** Asks for the end of a request, which is still answered. */
export interface NativeCancelFrame {
  readonly protocolVersion: number;
  readonly method: string;
  readonly requestId: string;
}

export interface NativeEventFrame {
  readonly protocolVersion: number;
  readonly type: 'event';
  readonly requestId: string;
  /** Grows from event to event of one request. */
  readonly sequence: number;
  readonly event: unknown;
}

/** A response as the session has it: a result, or what is wrong with the model. */
export type NativeResponse = { readonly requestId: string } & (
  | { readonly result: unknown }
  | { readonly issues: readonly unknown[] }
);

export function isEventFrame(line: unknown): boolean {
  return isPlainRecord(line) && line['type'] === 'event';
}

export function parseEventFrame(line: unknown, protocolVersion: number): NativeEventFrame {
  const frame = line as Partial<NativeEventFrame>;
  const { requestId, sequence } = frame;
  const matches =
    isEventFrame(line) &&
    frame.protocolVersion === protocolVersion &&
    typeof requestId === 'string' &&
    requestId !== '' &&
    Number.isSafeInteger(sequence) &&
    sequence! >= 1 &&
    Object.hasOwn(frame, 'event');
  if (!matches) throw new Error('event frame does not match the native event envelope');
  return frame as NativeEventFrame;
}

/** Turns a response that has passed its worker's schema into that of the session. */
export function responseOf({
  requestId,
  result,
  error,
}: {
  readonly requestId: string;
  readonly result?: unknown;
  readonly error?: { readonly issues: readonly unknown[] } | undefined;
}): NativeResponse {
  if ((result === undefined) === (error === undefined)) {
    throw new Error('Expected exactly one of result or error.');
  }
  return error === undefined ? { requestId, result } : { requestId, issues: error.issues };
}
