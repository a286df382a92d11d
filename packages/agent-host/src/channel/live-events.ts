import { onAbort } from '@zorlen/core';
import { createPushQueue, type PushQueue } from '@zorlen/rpc';
import type { LiveEvent } from '../contract/live-events.ts';

/** Gives what the agents are saying to whoever follows the chat. Nothing is kept for those who come later. */
export class LiveEvents {
  readonly #listeners = new Map<string, Set<PushQueue<LiveEvent>>>();

  publish(event: LiveEvent): void {
    for (const queue of this.#listeners.get(event.chatId) ?? []) queue.push(event);
  }

  async *subscribe(chatId: string, signal: AbortSignal): AsyncGenerator<LiveEvent, void> {
    const queue = createPushQueue<LiveEvent>();
    const listeners = this.#listeners.getOrInsertComputed(chatId, () => new Set());
    listeners.add(queue);
    const forgetSignal = onAbort(signal, () => queue.close());
    try {
      yield* queue.iterable;
    } finally {
      forgetSignal();
      listeners.delete(queue);
    }
  }

  close(): void {
    for (const queues of this.#listeners.values()) for (const queue of queues) queue.close();
  }
}
