import { isPlainRecord } from '@zorlen/core';
import { resettableStores, simpleRecoveryActions } from '@zorlen/page-channels';
import type { RecoveryAction } from '@zorlen/page-channels';

/** What the recovery page asks for, or nothing when it isn't one of its actions. */
export function parseRecoveryAction(value: unknown): RecoveryAction | undefined {
  if (!isPlainRecord(value)) return undefined;
  const { type, mode, store } = value;
  if (type === 'restart') {
    return mode === 'normal' || mode === 'safe' ? { type, mode } : undefined;
  }
  if (type === 'reset') {
    const known = resettableStores.find((name) => name === store);
    return known && { type, store: known };
  }
  const simple = simpleRecoveryActions.find((name) => name === type);
  return simple && { type: simple };
}
