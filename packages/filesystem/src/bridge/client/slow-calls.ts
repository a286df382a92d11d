import { codeOf } from '@zorlen/core';
import { fileSystemBridgeActivity } from './activity.ts';

/** Milliseconds. Shorter calls leave no record. */
const slowFileSystemBridgeCallThreshold = 2000;
const maxSlowCalls = 50;

export interface SlowBridgeCallRecord {
  /** Counts the slow calls of this process. */
  readonly callId: number;
  readonly connectionId: string;
  readonly method: string;
  /** Milliseconds since the epoch. */
  readonly startedAt: number;
  /** Milliseconds until this record was made. */
  readonly duration: number;
  readonly outcome: 'pending' | 'resolved' | 'rejected';
  readonly errorCode?: string;
}

let lastCallId = 0;
/** Records by call id; the newest is the last. */
const slowCalls = new Map<number, SlowBridgeCallRecord>();

/** The latest slow calls of all connections, each with what is known of it by now. For whoever looks for what holds up a page. */
export function slowFileSystemBridgeCalls(): SlowBridgeCallRecord[] {
  return Array.from(slowCalls.values());
}

/** Runs a call, and tells when it takes long: once while it is still waited for, and once when it settles. */
export async function timeFileSystemBridgeCall<Value>(
  connectionId: string,
  method: string,
  run: () => Promise<Value>,
): Promise<Value> {
  const startedAt = Date.now();
  const start = performance.now();
  let callId: number | undefined;

  const record = (outcome: SlowBridgeCallRecord['outcome'], error?: unknown) => {
    const duration = performance.now() - start;
    if (outcome !== 'pending') {
      fileSystemBridgeActivity.emit({ kind: 'call', connectionId, method, duration, outcome });
    }
    // The timer of a pending call may ring a little early.
    if (outcome !== 'pending' && duration < slowFileSystemBridgeCallThreshold) return;
    callId ??= ++lastCallId;
    const errorCode = codeOf(error);
    keep({
      callId,
      connectionId,
      method,
      startedAt,
      duration,
      outcome,
      ...(errorCode !== undefined && { errorCode }),
    });
  };

  const timer = setTimeout(() => record('pending'), slowFileSystemBridgeCallThreshold);
  try {
    const value = await run();
    record('resolved');
    return value;
  } catch (error) {
    record('rejected', error);
    throw error;
  } finally {
    clearTimeout(timer);
  }
}

function keep(record: SlowBridgeCallRecord): void {
  slowCalls.delete(record.callId);
  slowCalls.set(record.callId, record);
  const [oldest] = slowCalls.keys();
  if (slowCalls.size > maxSlowCalls) slowCalls.delete(oldest!);
  console.warn(`[filesystem-bridge] ${JSON.stringify({ ...record, phase: 'round-trip' })}`);
}
