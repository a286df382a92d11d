import { codeOf, messageOf } from '@zorlen/core';
import type { EntryReceipt } from '@zorlen/types';

/** A receipt whose error is a record, as errors lose their fields on the way. */
export type WireReceipt = Omit<EntryReceipt, 'error'> & { readonly error?: WireReceiptError };

interface WireReceiptError {
  readonly message: string;
  readonly code?: string;
  readonly name?: string;
}

/** The form in which a receipt crosses a port. */
export function wireReceipt({ error, ...receipt }: EntryReceipt): WireReceipt {
  return error === undefined ? receipt : { ...receipt, error: wireError(error) };
}

function wireError(error: unknown): WireReceiptError {
  const { name } = Object(error) as { name?: unknown };
  const code = codeOf(error);
  return {
    message: error instanceof Error || typeof error === 'string' ? messageOf(error) : UNTOLD,
    ...(code !== undefined && { code }),
    ...(typeof name === 'string' && { name }),
  };
}

const UNTOLD = 'The entry failed.';

export function fromWireReceipt({ error, ...receipt }: WireReceipt): EntryReceipt {
  if (!error) return receipt;
  const { message, ...fields } = error;
  return { ...receipt, error: Object.assign(new Error(message), fields) };
}
