/*
 * Gives each listener its own stream of what becomes of the turns of a project. A call of listen
 * opens a queue that is fed by announce, by the project's facts and by a walk over the turns known
 * at the start. A settled turn is first made into a row by settlementRowOf, which may have to
 * wait, so rows can arrive in another order than the turns settled.
 */
import { onAbort } from '@zorlen/core';
import { createPushQueue, type PushQueue } from '@zorlen/rpc';
import type { SettlementFact, TurnKey } from '@zorlen/types';
import type { TurnFact } from '../workflows/facts.ts';
import type { RunningProject } from '../workflows/run-project.ts';
import { settlementRowOf, type SettlementRowOptions } from './settlements.ts';

export interface SettlementFeedOptions extends SettlementRowOptions {
  readonly project: Pick<RunningProject, 'state' | 'facts'>;
  /** Nothing is told any more once it aborts. */
  readonly signal: AbortSignal;
}

/** Tells what becomes of the files of turns, to all who listen. */
export function createSettlementFeed(options: SettlementFeedOptions) {
  const { project, signal } = options;
  const listeners = new Set<PushQueue<SettlementFact>>();
  return {
    announce(fact: SettlementFact): void {
      for (const listener of listeners) listener.push(fact);
    },

    /** Begins with what is known of the turns now. */
    async *listen(
      left: AbortSignal,
      hasChanged: (key: TurnKey) => boolean,
    ): AsyncGenerator<SettlementFact> {
      const queue = createPushQueue<SettlementFact>();
      listeners.add(queue);
      const tell = async (turn: Extract<TurnFact, { readonly type: 'turnSettled' }>) => {
        const { key, announcement } = turn;
        const row = await settlementRowOf(announcement, options);
        queue.push({ kind: 'settled', key, row });
      };
      // No await separates this subscription from the walk over the known turns, so no turn can
      // settle unseen between the two.
      const stops = [
        onAbort(AbortSignal.any([left, signal]), () => queue.close()),
        project.facts.subscribe((fact) => {
          if (fact.type === 'turnSettled') void tell(fact);
        }),
      ];
      for (const { key, checkoutId = '', announcement } of project.state.turns.values()) {
        if (hasChanged(key)) queue.push({ kind: 'changed', key, checkoutId });
        if (announcement) void tell({ type: 'turnSettled', key, announcement });
      }
      try {
        yield* queue.iterable;
      } finally {
        // Also runs when the listener breaks off its loop early; otherwise announce would go on
        // filling its queue.
        listeners.delete(queue);
        for (const stop of stops) stop();
      }
    },
  };
}
