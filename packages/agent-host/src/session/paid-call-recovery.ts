// Settles the paid model calls that a stopped run has left open, before its chat goes on.

import type { InvocationEntry } from '../contract/ledger.ts';
import type { RowBodyOf } from '../contract/rows.ts';
import type { ModelFunding } from '../gateway/billing.ts';
import type { SessionClock } from './next-within.ts';
import { isFinal, isPaidByOther, refusal, settledInvocation, settledRow } from './paid-calls.ts';

/**
 * The row that closes an open call in the chat log. Both functions here return such rows and
 * append nothing themselves.
 */
type SettledRow = RowBodyOf<'model.invocation-settled'>;

/** Settles all of them, or fails with what the person can do. */
export async function resolveInvocations(
  calls: readonly InvocationEntry[],
  funding: ModelFunding,
  { clock, signal }: { readonly clock: SessionClock; readonly signal: AbortSignal },
): Promise<readonly SettledRow[]> {
  const [first] = calls;
  // With nothing open, the funding is not even looked at, so a run that nobody pays for can go on
  // too.
  if (!first) return [];
  // Without paid funding there is no gateway account to ask about the calls, so the first one
  // stands for all of them in the refusal.
  if (funding.type !== 'funded') throw ofOtherAccount(first);
  const principal = await funding.principal?.();
  // The whole list is checked before the first lookup, so a foreign call at its end refuses at
  // once, without waiting for those before it.
  const foreign = calls.find(({ prepared }) => isPaidByOther(prepared, principal));
  if (foreign) throw ofOtherAccount(foreign);

  const rows: SettledRow[] = [];
  for (const { prepared } of calls) {
    const { attemptId } = prepared;
    const looking = settledInvocation({ funding, attemptId, clock, signal });
    const resolution = await looking.catch((error: unknown) => {
      // An abort during the wait counts as "not finished yet", so the caller gets the
      // MODEL_ATTEMPT_PENDING refusal and not the reason of the abort. Other errors pass through
      // as they are.
      if (signal.aborted) return { status: 'pending' } as const;
      throw error;
    });
    if (!isFinal(resolution)) {
      const message =
        "The gateway has not finished this chat's last model request; resume once it has.";
      // The rows gathered so far are lost with this throw: the caller gets a row for each call or
      // none.
      throw refusal('MODEL_ATTEMPT_PENDING', message, attemptId);
    }
    rows.push(settledRow(attemptId, resolution));
  }
  return rows;
}

/** Looks once, and leaves open what can't be settled now. */
export async function findSettledInvocations(
  calls: readonly InvocationEntry[],
  funding: ModelFunding,
): Promise<readonly SettledRow[]> {
  if (funding.type !== 'funded') return [];
  let principal: string | undefined;
  try {
    principal = await funding.principal?.();
  } catch {
    return []; // nobody knows whose calls they are
  }
  // Nothing aborts this signal. It is there because a lookup takes one.
  const { signal } = new AbortController();
  // The lookups run side by side, and Promise.all keeps the order of the calls, whichever answer
  // comes first.
  const rows = calls.map(async ({ prepared }): Promise<readonly SettledRow[]> => {
    const { attemptId } = prepared;
    if (isPaidByOther(prepared, principal)) return [];
    // A lookup that fails leaves only its own call open. Uncaught, it would reject Promise.all and
    // drop the rows of the others.
    const resolution = await funding
      .resolveInvocation({ attemptId, signal })
      .catch(() => undefined);
    return resolution && isFinal(resolution) ? [settledRow(attemptId, resolution)] : [];
  });
  return (await Promise.all(rows)).flat();
}

function ofOtherAccount({ prepared }: InvocationEntry) {
  const message =
    "Another account funded this chat's last model request; sign in to that account to continue it.";
  return refusal('MODEL_ATTEMPT_OTHER_ACCOUNT', message, prepared.attemptId);
}
