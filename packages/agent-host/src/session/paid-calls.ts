// Model calls that an account pays for. Each stands in the chat before it is sent, and the gateway's receipt before
// the model is asked again, so that no call is lost or made twice.

import { CodedError, onAbort } from '@zorlen/core';
import type { TurnKey } from '@zorlen/types';
import { openInvocationsIn } from '../contract/open-invocations.ts';
import type { InternalMark } from '../contract/messages.ts';
import type { ChatLogRow, RowBodyOf } from '../contract/rows.ts';
import {
  isValidIdentity,
  type FinalResolution,
  type FundedCalls,
  type GatewayResolution,
  type ModelFunding,
} from '../gateway/billing.ts';
import type { SessionClock } from './next-within.ts';
import type { SessionRecord } from './record.ts';

/** "generation" for the answers of a turn. Others are asked for beside them, and wait for nothing. */
export type CallPurpose = 'generation' | 'compaction';

/** Names the operation of a paid call. It comes with the model's answer. */
export interface BindingMark extends InternalMark {
  /**
   * bindInvocation reads a mark as Partial and checks it field by field, because it comes out of
   * untyped metadata.
   */
  readonly kind: 'billing-invocation';
  readonly attemptId: string;
  readonly operationId: string;
}

export interface PaidCallsOptions {
  readonly record: Pick<SessionRecord, 'append' | 'saved' | 'events'>;
  readonly funding: ModelFunding;
  /**
   * The run and its attempt make the prefix of each attempt id.
   */
  readonly key: Pick<TurnKey, 'runId' | 'attempt'>;
  readonly clock: SessionClock;
}

export class PaidCalls {
  readonly #options: PaidCallsOptions;

  constructor(options: PaidCallsOptions) {
    this.#options = options;
  }

  /**
   * Settles the calls before it, and writes down that one is about to be made. Returns the id under which to send it.
   */
  async prepareInvocation({
    purpose,
    modelId,
    signal,
  }: {
    readonly purpose: CallPurpose;
    readonly modelId: string;
    readonly signal: AbortSignal;
  }): Promise<string> {
    const { record, funding, key } = this.#options;
    if (funding.type !== 'funded') throw new Error('Nobody pays for the calls of this run.');
    // Read once, so that the check of the older calls and the new row speak of the same account.
    const principal = await funding.principal?.();
    // A compaction skips this, so an older call that is still open does not hold it back.
    if (purpose === 'generation') await this.#settleOlder(funding, principal, signal);

    const prefix = `${key.runId}:${key.attempt}:`;
    const rows = (await record.events()) as readonly ChatLogRow[];
    // The next number is the count of calls already written down for this run and attempt,
    // compactions included: after "run:1:0" and "run:1:1" comes "run:1:2". The colon at the end of
    // the prefix keeps "run:1:" from matching "run:10:0".
    const count = rows.filter(
      (row) => row.type === 'model.invocation-prepared' && `${row.attemptId}`.startsWith(prefix),
    ).length;
    const attemptId = prefix + count;
    // Checked before the append, so an id that the gateway would not take leaves no prepared row
    // behind.
    if (!isValidIdentity(attemptId)) {
      const message = `No model call can be paid for in run ${key.runId}: its id has letters that the gateway does not take.`;
      throw new CodedError('INVALID_REQUEST', message);
    }
    // Spreading false adds nothing. Without a known account the row has no principal, and
    // isPaidByOther then never calls it foreign.
    const payer = principal !== undefined && { principal };
    record.append({ type: 'model.invocation-prepared', attemptId, purpose, modelId, ...payer });
    // The row has to be stored before the caller gets the id to send under. If the process dies
    // after that, the log still names the call, and it can be looked up.
    await record.saved();
    // An abort during the save ends here, before anything is sent. The row stays, and the call
    // counts as open until it is settled.
    signal.throwIfAborted();
    return attemptId;
  }

  async #settleOlder(
    funding: FundedCalls,
    principal: string | undefined,
    signal: AbortSignal,
  ): Promise<void> {
    const { record, clock } = this.#options;
    const open = openInvocationsIn(await record.events());
    // All open calls are checked before the first is settled, so this refusal comes without a wait
    // and without a new row.
    const foreign = open.find((call) => isPaidByOther(call, principal));
    if (foreign) {
      const { attemptId } = foreign;
      const message = `Another account funded model request ${attemptId}; sign in to that account to continue.`;
      throw refusal('MODEL_ATTEMPT_OTHER_ACCOUNT', message, attemptId);
    }
    for (const { attemptId } of open) {
      // One call after the other, each with waits of its own. Unlike in resolveInvocations, an
      // abort is thrown on as it is.
      const resolution = await settledInvocation({ funding, attemptId, clock, signal });
      if (!isFinal(resolution)) {
        const message = `The gateway has not finished model request ${attemptId}; resume the turn once it has.`;
        throw refusal('MODEL_ATTEMPT_PENDING', message, attemptId);
      }
      // Appended at once, so the calls settled before a later refusal keep their rows. The save
      // follows in prepareInvocation, together with the new call.
      record.append(settledRow(attemptId, resolution));
    }
  }

  /** Writes down under which operation the gateway charges a call, as its answer has told. */
  async bindInvocation(
    attemptId: string,
    metadata: { readonly qivInternal?: unknown } | undefined,
  ): Promise<void> {
    const { record } = this.#options;
    const mark = metadata?.qivInternal as Partial<BindingMark> | undefined;
    // Metadata without a mark, or with the mark of another attempt, is passed over without a row
    // or an error.
    if (mark?.kind !== 'billing-invocation' || mark.attemptId !== attemptId) return;
    const { operationId } = mark;
    if (typeof operationId !== 'string') {
      throw new Error('Qiv gateway returned malformed invocation metadata.');
    }
    const bound = ((await record.events()) as readonly ChatLogRow[]).find(
      (row) => row.type === 'model.invocation-bound' && row.attemptId === attemptId,
    ) as RowBodyOf<'model.invocation-bound'> | undefined;
    // The same operation told twice writes no second row. A different one throws below, since a
    // call is charged under one operation only.
    if (bound?.operationId === operationId) return;
    if (bound) {
      throw new Error(`Model invocation ${attemptId} has a conflicting operation binding.`);
    }
    const status = 'pending';
    record.append({ type: 'model.invocation-bound', attemptId, operationId, status });
  }
}

export function isPaidByOther(
  call: { readonly principal?: unknown },
  principal: string | undefined,
): boolean {
  // Foreign only if both accounts are known and differ: "me" against "you" is, "me" against
  // undefined is not.
  return call.principal !== undefined && principal !== undefined && call.principal !== principal;
}

export function isFinal(resolution: GatewayResolution): resolution is FinalResolution {
  // Any other status, such as "pending", keeps the call open.
  return resolution.status === 'voided' || resolution.status === 'terminal';
}

export function settledRow(
  attemptId: string,
  resolution: FinalResolution,
): RowBodyOf<'model.invocation-settled'> {
  return { type: 'model.invocation-settled', attemptId, ...resolution };
}

export function refusal(code: string, message: string, attemptId: string): CodedError {
  // The attempt id goes along in the details, so a caller needn't read it out of the message.
  return Object.assign(new CodedError(code, message), { details: { attemptId } });
}

/** Most calls are settled as soon as their answer has ended. */
const pendingAttemptWaits = [100, 300, 1000, 2000];
/**
 * The longest single wait, in milliseconds, once the four fixed ones are used up.
 */
const settlementPollCap = 5000;

/** Looks until the gateway knows what became of a call, as long as it says that it will. */
export async function settledInvocation({
  funding,
  attemptId,
  clock,
  signal,
}: {
  readonly funding: Pick<FundedCalls, 'resolveInvocation'>;
  readonly attemptId: string;
  readonly clock: SessionClock;
  readonly signal: AbortSignal;
}): Promise<GatewayResolution> {
  const now = () => clock.now?.() ?? Date.now();
  // The deadline of the gateway is a calendar time and is measured from here. The time that has
  // passed is measured on the session's clock, which may start from another zero, so the two
  // starts are kept apart.
  const wallStart = Date.now();
  const clockStart = now();
  let waited = 0;
  // The sum of the waits counts too. With a clock whose timers fire early while its time stands
  // still, the last loop would otherwise not reach its bound.
  const elapsed = () => Math.max(now() - clockStart, waited);
  const look = () => funding.resolveInvocation({ attemptId, signal });
  const pass = async (milliseconds: number): Promise<void> => {
    await waitOn(clock, milliseconds, signal);
    waited += milliseconds;
  };

  let resolution = await look();
  let bound = patienceFor(resolution, wallStart);
  // Up to five looks with 3400 ms of waiting between them. Without a deadline from the gateway
  // that is all, and the last resolution is returned even if it isn't final.
  for (const wait of pendingAttemptWaits) {
    if (isFinal(resolution)) return resolution;
    await pass(wait);
    resolution = await look();
    // A later answer that names no deadline keeps the one before it.
    bound = patienceFor(resolution, wallStart) ?? bound;
  }
  while (!isFinal(resolution) && bound !== undefined && elapsed() < bound) {
    // With a bound of 10000 and 3400 ms gone, it waits 5000 and then the remaining 1600, and looks
    // one last time at the bound.
    await pass(Math.min(settlementPollCap, bound - elapsed()));
    resolution = await look();
    bound = patienceFor(resolution, wallStart) ?? bound;
  }
  return resolution;
}

/** The clocks of this computer and of the gateway may be hours apart. */
const MOST_PATIENCE = 120_000;

function patienceFor(resolution: GatewayResolution, start: number): number | undefined {
  if (resolution.status !== 'pending' || resolution.settlesBy === undefined) return undefined;
  // A deadline 30 s after the start gives 30000, one after ten minutes the cap of 120000. One that
  // has already passed gives a negative number, and a date that can't be parsed gives NaN. Neither
  // lets the last loop run.
  return Math.min(Date.parse(resolution.settlesBy) - start, MOST_PATIENCE);
}

export function waitOn(
  clock: SessionClock,
  milliseconds: number,
  signal: AbortSignal,
): Promise<void> {
  const { promise, resolve, reject } = Promise.withResolvers<void>();
  const timer = clock.setTimeout(resolve, milliseconds);
  const forgetSignal = onAbort(signal, (reason) => {
    clock.clearTimeout(timer);
    // An abort may carry any value as its reason. What is no error, a string for example, is
    // replaced, so that the wait always rejects with an error object.
    const isError = reason instanceof Error || reason instanceof DOMException;
    reject(isError ? reason : new DOMException('The wait was aborted.', 'AbortError'));
  });
  // Takes the listener off however the wait ends. One signal serves many waits, and each would
  // leave a listener on it.
  return promise.finally(forgetSignal);
}
