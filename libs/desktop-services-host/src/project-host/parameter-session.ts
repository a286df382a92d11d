import { resolvePointer, Topic, type Unsubscribe } from '@zorlen/core';
import type { ParameterSetActor } from '@zorlen/parameters';
import { createPushQueue } from '@zorlen/rpc';
import type { CheckedWrite } from '@zorlen/types';
import type { EntryReport, ParameterCall } from '../agent-channel.ts';

/** What one connection does with the saved parameters of a project. */
export class ParameterSession {
  readonly #open: (entry: string) => ParameterSetActor;
  readonly #reports = new Topic<EntryReport>({ name: 'parameter-reports' });
  readonly #followed = new Map<ParameterSetActor, Unsubscribe>();
  /** Changes that only this connection can confirm, by their request. */
  readonly #toConfirm = new Map<string, ParameterSetActor>();
  /** What this connection has asked for and isn't settled yet, with what is written for it. */
  readonly #writes = new Map<string, CheckedWrite | undefined>();
  readonly #written: (write: CheckedWrite) => void;

  constructor(
    open: (entry: string) => ParameterSetActor,
    written: (write: CheckedWrite) => void = () => undefined,
  ) {
    this.#open = open;
    this.#written = written;
  }

  /** Takes a request. From the first one on, the connection hears of the entry. */
  request({ entry, event }: ParameterCall): void {
    const actor = this.#open(entry);
    this.#followed.getOrInsertComputed(actor, () => {
      const reports = actor.on('*', (report) => {
        this.#noteOutcome(report);
        this.#reports.emit({ entry, event: report });
      });
      const changes = actor.subscribe(({ context: { active, change } }) => {
        const requestId = active?.request.requestId;
        if (change && requestId !== undefined && this.#writes.has(requestId)) {
          this.#writes.set(requestId, change.write);
        }
      });
      return () => {
        reports.unsubscribe();
        changes.unsubscribe();
      };
    });
    if (event) {
      // The request is not checked yet.
      if (
        event.type === 'submit' &&
        resolvePointer(event, '/request/operation/kind') === 'source-unit'
      ) {
        this.#toConfirm.set(event.request.requestId, actor);
      }
      const requestId = event.type === 'submit' && resolvePointer(event, '/request/requestId');
      if (typeof requestId === 'string') this.#writes.set(requestId, undefined);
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

  #noteOutcome(report: EntryReport['event']): void {
    if (report.type === 'cancelled') this.#writes.delete(report.requestId);
    if (report.type !== 'settled' && report.type !== 'command-rejected') return;
    const { outcome } = report;
    const write = this.#writes.get(outcome.requestId);
    this.#writes.delete(outcome.requestId);
    if (write && outcome.status === 'committed') this.#written(write);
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
