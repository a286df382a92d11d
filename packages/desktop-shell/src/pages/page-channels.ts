/*
 * Keeps one answering function and a set of listeners for each channel, and calls them with the
 * page that a value came from. A request gives its answer's result back; a message reaches each
 * listener and gives nothing back.
 */
import type { Shell, ShellWindow } from '../contract.ts';
import { runHandler } from '../wire/run-handler.ts';

type Answer = Parameters<Shell['handle']>[1];
type Handler = Parameters<Shell['on']>[1];

/** The listeners of the main process to its pages, by channel. */
export class PageChannels {
  readonly #answers = new Map<string, Answer>();
  readonly #handlers = new Map<string, Set<Handler>>();

  handle(channel: string, answer: Answer): void {
    // A later answer on the same channel replaces the earlier one.
    this.#answers.set(channel, answer);
  }

  on(channel: string, handler: Handler): () => void {
    const handlers = this.#handlers.get(channel) ?? new Set();
    this.#handlers.set(channel, handlers.add(handler));
    // A function added twice stands in the set once, so one removal ends it.
    return () => handlers.delete(handler);
  }

  async invoked(page: ShellWindow, channel: string, value: unknown): Promise<unknown> {
    const answer = this.#answers.get(channel);
    if (!answer) throw new Error(`Nobody answers on the channel "${channel}".`);
    return answer(page, value);
  }

  sent(page: ShellWindow, channel: string, value: unknown): void {
    for (const handler of this.#handlers.get(channel) ?? []) {
      runHandler(() => handler(page, value));
    }
  }
}
