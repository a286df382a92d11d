import { resolvePointer, Topic, type Unsubscribe } from '@zorlen/core';
import type { ParameterSetActor } from '@zorlen/parameters';
import { createPushQueue } from '@zorlen/rpc';
import type { EntryReport, ParameterCall } from '../agent-channel.ts';

/** What one connection does with the saved parameters of a project. */
export class ParameterSession {
  readonly #open: (entry: string) => ParameterSetActor;
  readonly #reports = new Topic<EntryReport>({ name: 'parameter-reports' });
  readonly #followed = new Map<ParameterSetActor, Unsubscribe>();
  /** Changes that only this connection can confirm, by their request. */
  readonly #toConfirm = new Map<string, ParameterSetActor>();

  constructor(open: (entry: string) => ParameterSetActor) {
    this.#open = open;
  }

  /** Takes a request. From the first one on, the connection hears of the entry. */
  request({ entry, event }: ParameterCall): void {
    const actor = this.#open(entry);
    this.#followed.getOrInsertComputed(actor, () => {
      const { unsubscribe } = actor.on('*', (report) =>
        this.#reports.emit({ entry, event: report }),
      );
      return unsubscribe;
    });
    if (event) {
      // The request is not checked yet.
      if (
        event.type === 'submit' &&
        resolvePointer(event, '/request/operation/kind') === 'source-unit'
      ) {
        this.#toConfirm.set(event.request.requestId, actor);
      }
      actor.send(event);
      return;
    }
    const snapshot = actor.getSnapshot();
    const { current } = snapshot.context;
    if (current) this.#reports.emit({ entry, event: { type: 'loaded', current } });
    else if (snapshot.matches({ open: 'ready' })) {
      actor.send({ type: 'watch.changed', refresh: 'manifest' }); // the model could not be loaded before
    }
  }

  events(): AsyncIterable<EntryReport> {
    const queue = createPushQueue<EntryReport>(() => stop());
    const stop = this.#reports.subscribe((report) => queue.push(report));
    return queue.iterable;
  }

  /** Withdraws what nobody can confirm any more, since later edits of the entry wait for that. */
  close(): void {
    for (const [requestId, actor] of this.#toConfirm) actor.send({ type: 'cancel', requestId });
    this.#toConfirm.clear();
    for (const unsubscribe of this.#followed.values()) unsubscribe();
    this.#followed.clear();
  }
}
