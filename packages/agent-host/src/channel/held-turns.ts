// A killed host leaves turns behind whose files are still held for their agents. Until they are settled, the project
// saves nothing in these folders, so no chat may stand in the way of another, or of the project.

import { setTimeout as wait } from 'node:timers/promises';
import { codeOf, randomUuid } from '@zorlen/core';
import type { HeldTurn, PlacementAnswer, TurnPlacementPort } from '@zorlen/types';

export interface HeldTurnsOptions {
  readonly placement: TurnPlacementPort;
  /** Opens the chat, which settles what its log tells of. Fails when it can't be opened. */
  readonly openChat: (chatId: string) => Promise<void>;
  /** Whether the log of an opened chat tells of the run. */
  readonly knowsRun: (chatId: string, runId: string) => boolean;
  readonly signal: AbortSignal;
  /** Milliseconds before the first retry. Each further pause is longer. */
  readonly retryPause?: number | undefined;
}

const RETRY_PAUSE = 1000; // milliseconds
const LONGEST_PAUSE = 60_000; // milliseconds
/** What keeps a chat closed for a moment, such as a virus scanner, is over by then. */
const OPENING_TRIES = 3;

/** Settles the turns that are held now, and those that another program lets go of later. */
export function settleHeldTurns(options: HeldTurnsOptions): void {
  void followReleases(options); // first, so that none is missed
  void retry('The held turns of agents could not be listed', options, async () => {
    const { held } = applied(await options.placement.reconcile({ requestId: requestId() }));
    for (const [chatId, turns] of Map.groupBy(held, ({ key }) => key.chatId)) {
      void settleChat(chatId, turns, options);
    }
  });
}

async function followReleases(options: HeldTurnsOptions): Promise<void> {
  const { placement, signal } = options;
  try {
    for await (const fact of placement.settlements({ signal })) {
      if (fact.kind === 'leaseHeld') void settleChat(fact.key.chatId, [fact], options);
    }
  } catch (error) {
    console.warn('[agent-host] Turns that others let go of are no longer heard of:', error);
  }
}

function settleChat(
  chatId: string,
  turns: readonly HeldTurn[],
  options: HeldTurnsOptions,
): Promise<void> {
  const { placement, openChat, knowsRun } = options;
  let tries = 0;
  return retry(`The held turns of chat ${chatId} could not be settled`, options, async () => {
    tries += 1;
    try {
      await openChat(chatId);
    } catch (error) {
      // Whoever has the chat open settles it.
      if (codeOf(error) === 'WRITER_LOCKED' || tries < OPENING_TRIES) throw error;
      return saveWithoutChat(placement, turns);
    }
    await saveWithoutChat(
      placement,
      turns.filter(({ key }) => !knowsRun(chatId, key.runId)),
    );
  });
}

/** The agent's files become a revision all the same. A chat that opens again finds its turn ended without one. */
async function saveWithoutChat(
  placement: TurnPlacementPort,
  turns: readonly HeldTurn[],
): Promise<void> {
  for (const { key } of turns) {
    const completed = await placement.complete({ requestId: requestId(), key, cut: true });
    if (completed.status === 'refused' && completed.code === 'TURN_UNKNOWN') continue; // it was settled meanwhile
    applied(completed);
    applied(await placement.acknowledge({ requestId: requestId(), key }));
  }
}

/** Tries until it works or the project closes. */
async function retry(
  failure: string,
  { signal, retryPause = RETRY_PAUSE }: HeldTurnsOptions,
  attempt: () => Promise<void>,
): Promise<void> {
  for (let pause = retryPause; !signal.aborted; pause = Math.min(pause * 4, LONGEST_PAUSE)) {
    try {
      return await attempt();
    } catch (error) {
      if (signal.aborted) return;
      if (pause === retryPause)
        console.warn(`[agent-host] ${failure}, and it is tried again:`, error);
    }
    await wait(pause, undefined, { signal, ref: false }).catch(() => undefined); // the project closes
  }
}

function applied<Result>(
  answer: PlacementAnswer<Result>,
): Exclude<PlacementAnswer<Result>, { readonly status: 'refused' }> {
  if (answer.status !== 'refused') return answer as never;
  throw Object.assign(new Error(answer.message), { code: answer.code });
}

const requestId = () => `reconcile:${randomUuid()}`;
