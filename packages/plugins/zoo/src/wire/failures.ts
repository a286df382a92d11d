import { isPlainRecord } from '@zorlen/core';

/** The answer to a command that failed, as the language library reads it from a rejection: as JSON text. */
export interface FailureEnvelope {
  readonly success: false;
  readonly request_id?: string;
  readonly errors: readonly EngineFailure[];
}

export interface EngineFailure {
  readonly error_code: string;
  readonly message: string;
}

export function formatFailure(failure: EngineFailure, requestId?: string): string {
  return formatFailures([failure], requestId);
}

export function formatFailures(errors: readonly EngineFailure[], requestId?: string): string {
  const envelope: FailureEnvelope = {
    success: false,
    ...(requestId !== undefined && { request_id: requestId }),
    errors,
  };
  return JSON.stringify(envelope);
}

/** The envelope that a value is, or that its text holds. */
export function readFailure(value: unknown): FailureEnvelope | undefined {
  const record = typeof value === 'string' ? parseRecord(value) : value;
  if (!isPlainRecord(record) || record['success'] !== false) return undefined;
  const { errors } = record;
  const isFailure = (error: unknown) =>
    isPlainRecord(error) &&
    typeof error['error_code'] === 'string' &&
    typeof error['message'] === 'string';
  return Array.isArray(errors) && errors.length > 0 && errors.every(isFailure)
    ? (record as unknown as FailureEnvelope)
    : undefined;
}

/** Whether the engine only says that it has no credentials yet. It says so to whatever comes before them. */
export function isMissingToken(value: unknown): boolean {
  return readFailure(value)?.errors[0]!.error_code === 'auth_token_missing';
}

function parseRecord(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}
