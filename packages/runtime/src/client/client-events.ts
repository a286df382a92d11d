/*
 * Passes reports of the host, connection results and operation records on to the client's
 * subscribers. Host notifications flow from the channel into topics kept here, while operation
 * facts go to the observer, which holds the topics for operations itself. Subscribing looks in
 * both sets by event name, and disposing ends both.
 */
import { Topic, type Unsubscribe } from '@zorlen/core';
import type { CapabilitiesManifest } from '../contracts/capabilities.ts';
import type { RuntimeState, TelemetryBatch } from '../contracts/document-protocol/notifications.ts';
import type { WorkerLogEntry } from '../contracts/kernel-runtime.ts';
import type { ClientOperationObserver } from './operations/operation-observer.ts';
import type { RuntimeClientEvents } from './runtime-client.ts';
import type { RuntimeChannel } from './transports/runtime-transport.ts';
import { subscribe, type WaitOptions } from './waiting.ts';

/** What a client tells of its host and of its operations. */
export class ClientEvents {
  readonly #observer: ClientOperationObserver;
  readonly #topics = {
    capabilities: new Topic<CapabilitiesManifest>({ name: 'runtime-capabilities' }),
    state: new Topic<RuntimeState>({ name: 'runtime-state' }),
    log: new Topic<readonly WorkerLogEntry[]>({ name: 'runtime-log' }),
    telemetry: new Topic<TelemetryBatch>({ name: 'runtime-telemetry' }),
    error: new Topic<unknown>({ name: 'runtime-error' }),
  };
  #hearsHost = false;

  constructor(observer: ClientOperationObserver) {
    this.#observer = observer;
  }

  /** Passes on what the host reports. The channel is the same at each attempt to connect. */
  hearHost(channel: RuntimeChannel): void {
    // A failed connection can be tried again on the same channel, and registering twice would
    // deliver each report twice.
    if (this.#hearsHost) return;
    this.#hearsHost = true;
    const { state, log, telemetry } = this.#topics;
    channel.onNotify('state', (report) => state.emit(report));
    channel.onNotify('log', ({ entries }) => log.emit(entries));
    channel.onNotify('telemetry', (batch) => telemetry.emit(batch));
    // Facts have no topic here: the observer takes them by operation id.
    channel.onNotify('operationFacts', ({ operationId, facts }) =>
      this.#observer.receiveFacts(operationId, facts),
    );
  }

  connected(capabilities: CapabilitiesManifest): void {
    this.#topics.capabilities.emit(capabilities);
  }

  failedToConnect(error: unknown): void {
    this.#topics.error.emit(error);
  }

  subscribe<Name extends keyof RuntimeClientEvents>(
    event: Name,
    handler: (...args: RuntimeClientEvents[Name]) => void,
    settings: WaitOptions | undefined,
  ): Unsubscribe {
    const { begins, records, lateRecords } = this.#observer;
    const topics = {
      ...this.#topics,
      operation: records,
      'operation-late': lateRecords,
      'operation-begin': begins,
    };
    const deliver = handler as (...args: unknown[]) => void;
    // The topic carries one object, but handlers of this event take state and detail as two
    // arguments. Handlers of the other events get the emitted value as their single argument.
    if (event === 'state') {
      return subscribe(topics.state, ({ state, detail }) => deliver(state, detail), settings);
    }
    // Indexing by a generic name gives a union of topic types, hence the casts. The name still
    // ties the handler's arguments to the event for callers.
    return subscribe(topics[event] as Topic<unknown>, deliver, settings);
  }

  dispose(): void {
    this.#observer.dispose();
    for (const topic of Object.values(this.#topics)) topic.dispose();
  }
}
