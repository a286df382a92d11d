import { inspect } from 'node:util';
import { isPlainRecord } from '@zorlen/core';

/** The text that a console shows for a value, the whole stack for an error. */
export function describeConsole(detail: unknown): string | undefined {
  if (detail === undefined || detail === null) return undefined;
  if (detail instanceof Error) return detail.stack ?? `${detail.name}: ${detail.message}`;
  if (typeof detail === 'string') return detail;
  return messageIn(detail) ?? inspect(detail);
}

function messageIn(detail: unknown): string | undefined {
  try {
    const message = isPlainRecord(detail) ? detail['message'] : undefined;
    return typeof message === 'string' ? message : undefined;
  } catch {
    return undefined; // a getter that throws
  }
}
