/*
 * Compares two snapshots and answers with a whole snapshot, the changed components alone, or
 * nothing.
 */
import { isEqual } from '@zorlen/core';
import type { MachineObservation, MachineSnapshot } from './observations.ts';

/** What watchers have to be told after the last report; nothing when nothing changed. */
export function observationSince(
  last: MachineSnapshot | undefined,
  report: MachineSnapshot,
): MachineObservation | undefined {
  if (!last) return { type: 'snapshot', snapshot: report };
  // The time is taken out of both, so that a newer `observedAt` alone doesn't count as a change.
  const { components: before, observedAt: _before, ...restBefore } = last;
  const { components: now, observedAt, ...rest } = report;
  if (!isEqual(restBefore, rest)) return { type: 'snapshot', snapshot: report };
  // With A1 and B1 before, and A1 and B2 now, only B2 is kept.
  const changed = now.filter((one) => !before.some((other) => isEqual(one, other)));
  return changed.length > 0 ? { type: 'changed', observedAt, components: changed } : undefined;
}
