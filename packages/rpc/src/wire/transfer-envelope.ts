import { isPlainRecord } from '@zorlen/core';
import type { TransferList } from '../ports/channel-port.ts';

/** Posts `value` itself, not a copy, and moves the transferables with it. */
export interface TransferEnvelope<Value = unknown> {
  readonly value: Value;
  readonly transferables: TransferList;
}

/** Whatever comes without an envelope travels by copy. */
export function unwrap(payload: unknown): TransferEnvelope {
  return isTransferEnvelope(payload) ? payload : { value: payload, transferables: [] };
}

function isTransferEnvelope(payload: unknown): payload is TransferEnvelope {
  return (
    isPlainRecord(payload) &&
    Array.isArray(payload['transferables']) &&
    Object.hasOwn(payload, 'value') &&
    Object.keys(payload).length === 2
  );
}
