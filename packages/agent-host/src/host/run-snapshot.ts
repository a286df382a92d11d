import type { RunSnapshot } from '../contract/channel.ts';
import { transportFailureOfRun } from '../contract/failure-diagnostic.ts';
import type { RunEntry } from '../contract/ledger.ts';
import type { ChatLogRow, OpaqueRow } from '../contract/rows.ts';

type Rows = readonly (ChatLogRow | OpaqueRow)[];

/** Adds why the run has failed. What the model's server told says more than the host knows. */
export function withFailureOf(snapshot: RunSnapshot, run: RunEntry, rows: Rows): RunSnapshot {
  const { runId, messages } = snapshot;
  // Answers that failed stay in the history, also when the run went on after them.
  const ofModel =
    run.lifecycle === 'failed'
      ? transportFailureOfRun({ events: rows, messages, runId })
      : undefined;
  const failure = ofModel ?? run.failure;
  return failure ? { ...snapshot, failure } : snapshot;
}

/** The person's message with which the run began, where its entry doesn't name it. */
export function turnOfRun(rows: Rows, runId: string): string | undefined {
  const row = rows.findLast(
    (row) => row.runId === runId && row.type === 'turn.history-projection-committed',
  ) as { readonly message?: { readonly id?: string } } | undefined;
  return row?.message?.id;
}
