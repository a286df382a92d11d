import { isPlainRecord } from '@zorlen/core';
import type { ForkContext } from '@zorlen/types';

// A page's context names a folder and a few choices.
const MAX_ENTRIES = 16;
const MAX_CHARACTERS = 16 * 1024;
const MAX_REQUEST_ID_CHARACTERS = 128;

/** On a record these would change what it is, not what it holds. */
const refusedKeys: ReadonlySet<string> = new Set(['__proto__', 'constructor', 'prototype']);

export interface RuntimePortRequest {
  readonly requestId: string;
  /** As the page sent it: `sanitizeForkContext` reads it. */
  readonly context: unknown;
}

export function readRuntimePortRequest(payload: unknown): RuntimePortRequest {
  if (!isPlainRecord(payload)) {
    throw new Error('registerRuntimeMain: runtime port request must be an object');
  }
  const { requestId, context } = payload;
  const isValid =
    typeof requestId === 'string' &&
    requestId !== '' &&
    requestId.length <= MAX_REQUEST_ID_CHARACTERS;
  if (!isValid) {
    throw new Error(
      'registerRuntimeMain: runtime port request ID must be a non-empty bounded string',
    );
  }
  return { requestId, context };
}

export function sanitizeForkContext(context: unknown): ForkContext {
  if (context === undefined || context === null) return {};
  if (!isPlainRecord(context)) {
    throw new Error('registerRuntimeMain: fork context must be a string record');
  }
  const entries = Object.entries(context);
  if (entries.length > MAX_ENTRIES) {
    throw new Error(`registerRuntimeMain: fork context exceeds ${MAX_ENTRIES} entries`);
  }
  const sanitized: Record<string, string> = {};
  let characters = 0;
  for (const [key, value] of entries) {
    if (refusedKeys.has(key)) {
      throw new Error(`registerRuntimeMain: fork context key "${key}" is not allowed`);
    }
    if (typeof value !== 'string') {
      throw new Error(`registerRuntimeMain: fork context value for "${key}" is not a string`);
    }
    characters += key.length + value.length;
    if (characters > MAX_CHARACTERS) {
      throw new Error(`registerRuntimeMain: fork context exceeds ${MAX_CHARACTERS} characters`);
    }
    sanitized[key] = value;
  }
  return sanitized;
}
