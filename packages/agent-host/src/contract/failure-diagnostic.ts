// A failed model call as it is kept with its answer, so that the run's failure can be told long afterwards.

import { codeOf, isJsonObject, isPlainRecord, messageOf, type JsonObject } from '@zorlen/core';
import type { History } from './history.ts';
import type { Diagnostic, ProviderMessage } from './messages.ts';
import type { ChatLogRow, OpaqueRow } from './rows.ts';

/**
 * Marks a diagnostic as a failed model call. `failureOf` passes over diagnostics with any other
 * type, so stored ones are found by exactly this text.
 */
export const transportFailureType = 'qiv.model-transport-failure';
const CAUSE_DEPTH = 5; // further causes say nothing new

export interface TransportFailureDiagnostic extends Diagnostic {
  readonly type: typeof transportFailureType;
  readonly timestamp: number;
  readonly error: { readonly name: string; readonly message: string; readonly code: string };
  readonly details?: {
    readonly status?: number;
    /** What the gateway told of its refusal. */
    readonly refusal?: JsonObject;
    readonly causes?: readonly Cause[];
  };
}

/**
 * What is kept of one error in the chain. The members of `errors` come from `factsOf` alone, so
 * they have no `errors` of their own.
 */
interface Cause {
  readonly name?: string;
  readonly code?: string;
  readonly syscall?: string;
  readonly errors?: readonly Cause[];
}

export interface RunFailure {
  readonly code: string;
  readonly message: string;
  readonly status?: number;
  readonly details?: JsonObject;
}

/** Returns what is kept of an error with the answer, or nothing for an error without a code. */
export function createTransportFailureDiagnostic(
  error: unknown,
  timestamp: number,
): TransportFailureDiagnostic | undefined {
  const code = codeOf(error);
  if (code === undefined) return undefined;
  // The gateway's `details` are kept under the name `refusal`, since `details` of the diagnostic
  // holds more than that. `failureOf` turns the name back.
  const { status, details: refusal, message } = error as Readonly<Record<string, unknown>>;
  const causes = causesOf(error as Error);
  // Status must be a finite number and the refusal a plain record. Whatever doesn't fit is left
  // out, and with nothing left the diagnostic has no `details` at all.
  const details = {
    ...(Number.isFinite(status) && { status: status as number }),
    ...(isPlainRecord(refusal) && { refusal: toJson(refusal) }),
    ...(causes.length > 0 && { causes }),
  };
  return {
    type: transportFailureType,
    timestamp,
    error: {
      name: error instanceof Error ? error.constructor.name : 'ModelTransportError',
      message: error instanceof Error || typeof message === 'string' ? messageOf(error) : code,
      code,
    },
    ...(Object.keys(details).length > 0 && { details }),
  };
}

/** The newest failure of a model call in the run. */
export function transportFailureOfRun({
  events,
  messages,
  runId,
}: {
  readonly events: readonly (ChatLogRow | OpaqueRow)[];
  readonly messages: History;
  readonly runId: string;
}): RunFailure | undefined {
  // Messages don't say which run they belong to, so the run's rows are asked for the ids of the
  // messages they wrote.
  const ofRun = new Set(events.filter((row) => row.runId === runId).map(messageIdOf));
  // Newest first, on a copy, so the history keeps its order. An answer without a readable failure
  // doesn't end the search: an older one of the same run may still be told.
  for (const message of messages.toReversed()) {
    const failure = ofRun.has(message.id) && failureOfAnswer(message);
    if (failure) return failure;
  }
  return undefined;
}

/** Why the model's answer failed. */
export function failureOfAnswer({ role, metadata }: ProviderMessage): RunFailure | undefined {
  return role === 'assistant' ? failureAmong(metadata?.['diagnostics']) : undefined;
}

/** Why the model's answer with these diagnostics failed. */
export function failureAmong(diagnostics: unknown): RunFailure | undefined {
  if (!Array.isArray(diagnostics)) return undefined;
  // Later diagnostics are newer. With `SECOND` followed by one that lacks a message, the latter
  // maps to undefined and `SECOND` is returned.
  return diagnostics.toReversed().map(failureOf).find(Boolean);
}

/**
 * A replaced envelope names its message by `messageId`, an appended row holds the message itself.
 * Opaque rows come here too, so the message may be missing or have another shape.
 */
function messageIdOf(row: ChatLogRow | OpaqueRow): unknown {
  if (row.type === 'message.envelope-replaced') return row.messageId;
  if (row.type !== 'message.appended') return undefined;
  return (row.message as { readonly id?: unknown } | undefined)?.id;
}

/**
 * Diagnostics are read from metadata as unknown values, so each field is checked again. Code and
 * message are required; status and refusal are left out when they don't fit. The causes are not
 * passed on.
 */
function failureOf(diagnostic: unknown): RunFailure | undefined {
  if (!isPlainRecord(diagnostic) || diagnostic.type !== transportFailureType) return undefined;
  const { error, details } = diagnostic;
  if (!isPlainRecord(error)) return undefined;
  const { code, message } = error;
  if (typeof code !== 'string' || typeof message !== 'string') return undefined;
  const { status, refusal } = isPlainRecord(details) ? details : {};
  return {
    code,
    message,
    ...(typeof status === 'number' && { status }),
    ...(isJsonObject(refusal) && { details: refusal }),
  };
}

/**
 * Walks the `cause` chain from the outermost cause inwards, leaving out the error itself. It ends
 * at the first cause that is no object, or after `CAUSE_DEPTH` entries, which also stops an error
 * that causes itself.
 */
function causesOf(error: { readonly cause?: unknown }): Cause[] {
  const causes: Cause[] = [];
  let current = error.cause;
  while (causes.length < CAUSE_DEPTH && typeof current === 'object' && current !== null) {
    const { errors, cause } = current as { readonly errors?: unknown; readonly cause?: unknown };
    // Cut before the filter: a string among the first five members uses up a place, and a sixth
    // member doesn't move up.
    const members = Array.isArray(errors) ? errors.slice(0, CAUSE_DEPTH) : [];
    causes.push({
      ...factsOf(current),
      ...(Array.isArray(errors) && { errors: members.filter(isObject).map(factsOf) }),
    });
    current = cause;
  }
  return causes;
}

function factsOf(cause: object): Cause {
  const { code, syscall } = cause as Readonly<Record<string, unknown>>;
  // Numeric codes become text, so 7 is kept as `7`. The name is taken from real errors alone, not
  // from objects that resemble them.
  return {
    ...(cause instanceof Error && { name: cause.name }),
    ...((typeof code === 'string' || typeof code === 'number') && { code: String(code) }),
    ...(typeof syscall === 'string' && { syscall }),
  };
}

function isObject(value: unknown): value is object {
  return typeof value === 'object' && value !== null;
}

/**
 * The round trip leaves plain JSON: undefined members vanish and dates become strings.
 */
function toJson(value: object): JsonObject {
  return JSON.parse(JSON.stringify(value)) as JsonObject;
}
