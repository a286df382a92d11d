/*
 * Turns row bodies into log rows by numbering them on from the ledger: epoch and sequence follow
 * the leader's term, the attempt follows the run as folded so far.
 */
import { createFold } from './fold.ts';
import { emptyRunEntry, type ChatLedger } from './ledger.ts';
import { reopens } from './legality.ts';
import { isSettlement, type ChatLogRow, type RowBody } from './rows.ts';

export interface StampInput {
  readonly ledger: ChatLedger;
  readonly leaderEpoch: string;
  readonly runId: string;
  /** ISO 8601, UTC, with milliseconds. */
  readonly recordedAt: string;
  readonly commandId?: string | undefined;
  readonly bodies: readonly RowBody[];
}

/** The rows that follow the ledger's. Whether they are legal is for `gateCode` to say. */
export function stampRows(input: StampInput): ChatLogRow[] {
  const { ledger, leaderEpoch, runId, recordedAt, commandId, bodies } = input;
  const fold = createFold(ledger); // so that each row sees those before it
  const term = ledger.terms.get(leaderEpoch);
  // A known term keeps its epoch; if that is undefined, the rows carry none.
  const epoch = term ? term.epoch : ledger.maxEpoch + 1;
  // After a last sequence of 7, three bodies get 8, 9 and 10.
  const first = term ? term.lastSequence + 1 : 0;
  return bodies.map((body, index) => {
    // Must come before `fold.step`, since a reopening is judged by the run's state before this
    // row.
    const attempt = attemptOf(fold.draft, runId, body);
    const row = {
      ...body,
      version: 1,
      leaderEpoch,
      ...(epoch !== undefined && { epoch }),
      sequence: first + index,
      recordedAt,
      runId,
      ...(commandId !== undefined && { commandId }),
      ...(attempt !== undefined && { attempt }),
    } as ChatLogRow;
    fold.step(row);
    return row;
  });
}

function attemptOf({ runs }: ChatLedger, runId: string, body: RowBody): number | undefined {
  const run = runs.get(runId) ?? emptyRunEntry;
  // An attempt that the settlement names itself wins over the run's current one.
  if (isSettlement(body)) return body.attempt ?? run.attempt;
  if (body.type !== 'run.lifecycle') return undefined;
  if (body.state === 'admitted') return 1;
  // A run at attempt 2 moves to 3 when this state reopens it.
  return reopens(run, body.state) ? run.attempt + 1 : run.attempt;
}
