/*
 * Stands in for the port that places turns, keeping everything in maps for as long as the object
 * lives. An attempt is admitted, completed with a settlement and then acknowledged, which forgets
 * it; abandoning it in between only takes its tools. Each of these requests goes through `handle`,
 * which notes it and lets a prepared fault come before the real work. Settlements and other facts
 * go through `announce` to those who listen now, and are kept for those who come later.
 */
import { createPushQueue, type PushQueue } from '@zorlen/rpc';
import type {
  HeldTurn,
  PlacementAnswer,
  PlacementRefusal,
  SettlementFact,
  TurnKey,
  TurnPlacementPort,
  TurnSettlementRow,
} from '@zorlen/types';

export interface MemoryPlacement extends TurnPlacementPort<undefined> {
  /** What was asked of the port, such as "complete run-1:2". */
  readonly requests: readonly string[];
  /** The next answers of an operation, in place of its own. An error is thrown: the caller can't tell what was done. */
  answerNext(operation: string, ...answers: readonly (PlacementFault | Error)[]): void;
  /** Tells that the files of a placed attempt changed. */
  changeFiles(key: TurnKey): void;
  /** Tells that the program is gone that had placed the attempt. */
  letGo(key: TurnKey): void;
  /**
   * Attempts that were admitted and not yet acknowledged, settled ones included.
   */
  readonly held: readonly HeldTurn[];
}

/**
 * `handle` adds the two omitted fields itself.
 */
export type PlacementFault = Omit<PlacementRefusal, 'requestId' | 'status'>;

interface Attempt {
  readonly held: HeldTurn;
  hasTools: boolean;
  settlement?: TurnSettlementRow;
}

/** Places turns nowhere and saves nothing, but answers as the revisions of a project do. */
export function createMemoryPlacement(): MemoryPlacement {
  // By the name from nameOf. Admitting a key again replaces its attempt with one that has no
  // settlement.
  const attempts = new Map<string, Attempt>();
  // Names of acknowledged attempts, whose earlier facts a new listener no longer gets.
  const retired = new Set<string>();
  const requests: string[] = [];
  const faults = new Map<string, (PlacementFault | Error)[]>();
  const listeners = new Set<PushQueue<SettlementFact>>();
  const announced: SettlementFact[] = [];

  const announce = (fact: SettlementFact) => {
    announced.push(fact);
    for (const listener of listeners) listener.push(fact);
  };

  /** Notes the request, then plays the fault that waits for it or does what was asked. */
  const handle = async <Result>(
    operation: string,
    subject: string,
    requestId: string,
    act: () => Result | PlacementFault | 'replayed',
  ): Promise<PlacementAnswer<Result>> => {
    // Noted before any fault, so requests that fail are listed too.
    requests.push(`${operation} ${subject}`);
    // Each fault serves once, the oldest first. It takes the place of `act`, so the attempts stay
    // as they were.
    const fault = faults.get(operation)?.shift();
    if (fault instanceof Error) throw fault;
    const result = fault ?? act();
    if (result === 'replayed') return { requestId, status: 'replayed' } as PlacementAnswer<Result>;
    // A `code` is what marks a refusal, so no result of an operation may have a field of that
    // name.
    if (isFault(result)) return { requestId, status: 'refused', ...result };
    return { requestId, status: 'applied', ...result };
  };

  return {
    requests,
    get held() {
      return Array.from(attempts.values(), ({ held }) => held);
    },
    answerNext(operation, ...answers) {
      faults.set(operation, [...(faults.get(operation) ?? []), ...answers]);
    },
    // The attempt must be held, here and in `letGo`: for an unknown or acknowledged key this
    // throws.
    changeFiles(key) {
      announce({ kind: 'changed', ...attempts.get(nameOf(key))!.held });
    },
    letGo(key) {
      announce({ kind: 'leaseHeld', ...attempts.get(nameOf(key))!.held });
    },
    admit: ({ requestId, key, checkoutId = 'main' }) =>
      handle('admit', nameOf(key), requestId, () => {
        attempts.set(nameOf(key), { held: { key, checkoutId }, hasTools: true });
        const placement = {
          checkoutId,
          mode: 'direct',
          root: '/project',
          tools: undefined,
        } as const;
        return { placement };
      }),
    complete: ({ requestId, key, cut }) =>
      handle('complete', nameOf(key), requestId, () => {
        const attempt = attempts.get(nameOf(key));
        if (!attempt) return unknownTurn(key);
        if (attempt.settlement) return 'replayed';
        attempt.hasTools = false;
        attempt.settlement = settlementOf(attempt.held, cut);
        // Listeners have the fact in their queues before the caller gets its answer. A repeated
        // request returns earlier and announces nothing.
        announce({ kind: 'settled', key, row: attempt.settlement });
        return {};
      }),
    abandon: ({ requestId, key }) =>
      handle('abandon', nameOf(key), requestId, () => {
        const attempt = attempts.get(nameOf(key));
        if (!attempt) return unknownTurn(key);
        // Also the answer after `complete`, which takes the tools as well.
        if (!attempt.hasTools) return 'replayed';
        attempt.hasTools = false;
        return {};
      }),
    acknowledge: ({ requestId, key }) =>
      handle('acknowledge', nameOf(key), requestId, () => {
        const attempt = attempts.get(nameOf(key));
        // An acknowledged attempt is gone from the map, so a repeated request ends here, as does
        // one for a key that was never admitted.
        if (!attempt) return 'replayed';
        if (!attempt.settlement) {
          return { code: 'REVISIONS_BUSY', message: `${nameOf(key)} has not settled yet.` };
        }
        attempts.delete(nameOf(key));
        retired.add(nameOf(key));
        return {};
      }),
    reconcile: ({ requestId, chatId }) =>
      handle('reconcile', chatId ?? '*', requestId, () => ({
        held: Array.from(attempts.values(), ({ held }) => held).filter(
          ({ key }) => chatId === undefined || key.chatId === chatId,
        ),
      })),
    async *settlements({ signal }) {
      const queue = createPushQueue<SettlementFact>();
      // No await stands between this replay and joining the listeners, so a fact is neither missed
      // nor given twice.
      for (const fact of announced) if (!retired.has(nameOf(fact.key))) queue.push(fact);
      listeners.add(queue);
      const leave = () => queue.close();
      signal.addEventListener('abort', leave, { once: true });
      try {
        // A signal that was aborted before gives no event, so nothing would close the queue.
        if (!signal.aborted) yield* queue.iterable;
      } finally {
        // Reached also when the reader leaves its loop early, so no queue goes on filling.
        signal.removeEventListener('abort', leave);
        listeners.delete(queue);
      }
    },
  };
}

/**
 * Run "run-1" with attempt 2 gives "run-1:2". The chat isn't part of it, so run ids must differ
 * between chats.
 */
const nameOf = ({ runId, attempt }: TurnKey) => `${runId}:${attempt}`;

const unknownTurn = (key: TurnKey): PlacementFault => ({
  code: 'TURN_UNKNOWN',
  message: `No lease holds ${nameOf(key)}.`,
});

function isFault(result: unknown): result is PlacementFault {
  return typeof result === 'object' && result !== null && 'code' in result;
}

/**
 * Only a cut turn is finalized, with no changed paths; otherwise it fails as released.
 */
function settlementOf({ key, checkoutId }: HeldTurn, cut: boolean): TurnSettlementRow {
  if (!cut) {
    const reason = 'The turn ended before it recorded a revision.';
    return { type: 'turn.failed', ...key, checkoutId, reason, code: 'TURN_RELEASED' };
  }
  return {
    type: 'turn.finalized',
    ...key,
    projectId: 'project',
    checkoutId,
    changedPaths: [],
    trigger: 'turn',
    runIds: [key.runId],
  };
}
