import { isPlainRecord } from '@zorlen/core';
import type { InterruptAnswer } from './ledger.ts';
import type { ApprovalOutcome } from './rows.ts';

/** The person's answer in the payload of a "resolved" interrupt row, if it holds one. */
export function resolutionOf(interruptId: string, payload: unknown): InterruptAnswer | undefined {
  if (!isPlainRecord(payload) || !isOutcome(payload.outcome)) return undefined;
  const { outcome, optionId, response } = payload;
  return {
    interruptId,
    outcome,
    ...(typeof optionId === 'string' && { optionId }),
    ...(response !== undefined && { payload: response }),
  };
}

function isOutcome(value: unknown): value is ApprovalOutcome {
  return value === 'approved' || value === 'denied' || value === 'cancelled';
}
