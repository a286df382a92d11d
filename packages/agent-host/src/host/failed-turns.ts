import type { ChatLedger } from '../contract/ledger.ts';
import { admissionOf } from '../contract/project-row.ts';
import type { ChatLogRow, OpaqueRow } from '../contract/rows.ts';
import type {
  BillingMode,
  ModelSelection,
  RunConfiguration,
} from '../contract/run-configuration.ts';
import { abandonedTurnOf } from '../contract/whose-words.ts';
import type { RunRow } from '../run/events.ts';

/**
 * Keeps what the person said in a turn that fails before it joins the history: their words are added to it right
 * before the failure.
 */
export function withFailedTurns(
  rows: readonly RunRow[],
  ledger: ChatLedger,
  log: () => readonly (ChatLogRow | OpaqueRow)[],
): readonly RunRow[] {
  const saved = new Set<string>();
  return rows.flatMap((row) => {
    const { runId, body } = row;
    if (body.type === 'turn.history-projection-committed') saved.add(runId);
    const run = ledger.runs.get(runId);
    const isFailure = body.type === 'run.lifecycle' && body.state === 'failed';
    if (!isFailure || saved.has(runId) || run?.kind !== 'qiv' || run.committed) return [row];
    saved.add(runId);
    const message = admittedMessage(log(), runId);
    if (!message) return [row];
    return [{ runId, body: { type: 'message.appended', message: abandonedTurnOf(message) } }, row];
  });
}

export function admittedRowOf(rows: readonly (ChatLogRow | OpaqueRow)[], runId: string) {
  return rows.find(
    (row): row is ChatLogRow & { readonly type: 'run.lifecycle'; readonly state: 'admitted' } =>
      row.runId === runId &&
      row.type === 'run.lifecycle' &&
      (row as { readonly state?: unknown }).state === 'admitted',
  );
}

/** Who pays for the run. That may have been learnt only when it was resumed. */
export function billingModeOf(
  rows: readonly (ChatLogRow | OpaqueRow)[],
  runId: string,
): BillingMode | undefined {
  for (const row of rows) {
    if (row.runId !== runId || row.type !== 'run.lifecycle') continue;
    const { billingMode } = row as { readonly billingMode?: BillingMode };
    if (billingMode !== undefined) return billingMode;
  }
  return undefined;
}

/** With what the run goes on: a person may have mended the model's entry, or chosen another one, to resume it. */
export function configurationNow(
  configuration: RunConfiguration,
  rows: readonly (ChatLogRow | OpaqueRow)[],
  runId: string,
): RunConfiguration {
  if (!('model' in configuration)) return configuration;
  const models = rows.flatMap((row) => {
    const { model } = row as { readonly model?: ModelSelection };
    return row.runId === runId && row.type === 'run.lifecycle' && model ? [model] : [];
  });
  return { ...configuration, model: models.at(-1) ?? configuration.model };
}

function admittedMessage(rows: readonly (ChatLogRow | OpaqueRow)[], runId: string) {
  const row = admittedRowOf(rows, runId);
  return row && admissionOf(row)?.message;
}
