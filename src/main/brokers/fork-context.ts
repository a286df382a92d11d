/*
 * Checks the request a page sends for a runtime port, in two steps: the shape and the ID first,
 * while the context passes on unread until `sanitizeForkContext` takes it.
 */
import { isPlainRecord } from '@zorlen/core';
import type { ForkContext } from '@zorlen/types';
import { readTextRecord } from './text-record.ts';

const MAX_REQUEST_ID_CHARACTERS = 128;

export interface RuntimePortRequest {
  readonly requestId: string;
  /** The context as the page sent it: `sanitizeForkContext` reads it. */
  readonly context: unknown;
}

export function readRuntimePortRequest(payload: unknown): RuntimePortRequest {
  if (!isPlainRecord(payload)) {
    throw new Error('registerRuntimeMain: runtime port request must be an object');
  }
  const { requestId, context } = payload;
  // The type is tested first, so `length` is read from a string only. An ID of 128 UTF-16 units
  // passes, one of 129 throws.
  const isValid =
    typeof requestId === 'string' &&
    requestId !== '' &&
    requestId.length <= MAX_REQUEST_ID_CHARACTERS;
  if (!isValid) {
    throw new Error(
      'registerRuntimeMain: runtime port request ID must be a non-empty bounded string',
    );
  }
  // Other fields of the payload are dropped here.
  return { requestId, context };
}

export function sanitizeForkContext(context: unknown): ForkContext {
  return readTextRecord('registerRuntimeMain: fork context', context);
}
