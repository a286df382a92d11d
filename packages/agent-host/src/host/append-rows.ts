/*
 * Stamps the rows of runs, checks them against the chat's ledger and hands them to the log in a
 * single append. Stamping, checking and dropping repeats each start a fold of their own from the
 * same ledger and step it row by row, so a later row is judged by the state the earlier ones
 * leave. The check goes through the whole batch before the log is touched.
 */
import { CodedError, codeOf } from '@zorlen/core';
import { createFold } from '../contract/fold.ts';
import { gateCode, isRepeatSettlement } from '../contract/gate.ts';
import type { ChatLedger } from '../contract/ledger.ts';
import { chatRunState } from '../contract/legality.ts';
import type { ChatLogRow } from '../contract/rows.ts';
import { stampRows } from '../contract/stamp.ts';
import { steerCommandOf } from '../contract/turn-engine.ts';
import type { EventLog } from '../log/appender.ts';
import type { RunRow } from '../run/events.ts';

export interface ChatRows {
  readonly chatId: string;
  readonly log: Pick<EventLog, 'append'>;
  readonly ledger: ChatLedger;
  readonly leaderEpoch: string;
  readonly recordedAt: string;
  readonly rows: readonly RunRow[];
}

/** A refused write, which tells whether some of its rows may be in the log. */
export class AppendError extends CodedError {
  readonly effect: 'not-applied' | 'unknown';
  readonly details: Readonly<Record<string, unknown>> | undefined;

  constructor(
    code: string,
    message: string,
    {
      effect,
      details,
      ...options
    }: ErrorOptions & Pick<AppendError, 'effect'> & Partial<Pick<AppendError, 'details'>>,
  ) {
    super(code, message, options);
    this.effect = effect;
    this.details = details;
  }
}

/** Writes rows behind the ledger's, all or none. Returns what was written, and the ledger after it. */
export async function appendChatRows({ log, ...chat }: ChatRows): Promise<{
  readonly written: readonly ChatLogRow[];
  readonly ledger: ChatLedger;
}> {
  const stamped = stampAll(chat);
  assertLegal(chat, stamped);
  const fold = createFold(chat.ledger);
  // The filter also steps the fold, so the order of rows matters: a settlement is compared with
  // the rows kept before it in this batch too, and a dropped one leaves the draft as it was.
  const written = stamped.filter((row) => {
    if (isRepeatSettlement(fold.draft, row)) return false;
    fold.step(row);
    return true;
  });
  // With only repeats, or no rows at all, the log is not called and the caller gets back the
  // ledger it passed in.
  if (written.length === 0) return { written, ledger: chat.ledger };
  await log.append(...written).catch((error: unknown) => {
    throw asAppendError(error);
  });
  return { written, ledger: fold.draft };
}

type Stamping = Omit<ChatRows, 'log'>;

/** Stamps the rows one at a time, since each has a run and a command of its own. */
function stampAll({ ledger, leaderEpoch, recordedAt, rows }: Stamping): ChatLogRow[] {
  const fold = createFold(ledger);
  // The default applies only where the row has no commandId; one that is given wins over the id
  // derived from the body.
  return rows.map(({ runId, body, commandId = commandOf(body) }) => {
    const input = { ledger: fold.draft, leaderEpoch, recordedAt, runId, commandId };
    const [row] = stampRows({ ...input, bodies: [body] });
    // Stepping before the next row is stamped lets that row's stamp build on this one.
    fold.step(row);
    return row!;
  });
}

/** The person's words to a running agent bear the id of their command. */
function commandOf(body: RunRow['body']): string | undefined {
  return body.type === 'message.appended' ? steerCommandOf(body.message.id) : undefined;
}

function assertLegal({ chatId, ledger }: Stamping, rows: readonly ChatLogRow[]): void {
  const fold = createFold(ledger);
  for (const row of rows) {
    const code = gateCode(fold.draft, row, { invocations: true });
    // The first illegal row refuses the whole batch: if the second of three fails, the first is
    // not written either, hence 'not-applied'.
    if (code !== undefined) throw illegal(code, row, chatId, fold.draft);
    fold.step(row);
  }
}

function illegal(code: string, row: ChatLogRow, chatId: string, ledger: ChatLedger): AppendError {
  const what = row.type === 'run.lifecycle' ? `"${row.state}"` : row.type;
  const message =
    code === 'CHAT_RUN_LIVE'
      ? `Chat ${chatId} has a ${chatRunState(ledger)} run; send the command again after it ends.`
      : `Run ${row.runId} cannot record ${what} (${code}).`;
  const details = code === 'RUN_ID_TAKEN' ? { runId: row.runId } : undefined;
  return new AppendError(code, message, { effect: 'not-applied', details });
}

function asAppendError(error: unknown): AppendError {
  // An error without a code becomes EVENT_LOG_FAILED and is reported as 'not-applied'; only
  // LOG_POISONED gives 'unknown'.
  const code = codeOf(error) ?? 'EVENT_LOG_FAILED';
  const message = error instanceof Error ? error.message : String(error);
  return new AppendError(code, message, {
    effect: code === 'LOG_POISONED' ? 'unknown' : 'not-applied',
    cause: error,
  });
}
