import type { AgentMessage } from '@earendil-works/pi-agent-core';
import { randomUuid } from '@zorlen/core';
import type { MessageMetadata } from '../contract/messages.ts';

/**
 * Which stored message each message object of the agent loop is. The loop knows no ids of ours, so they hang on the
 * objects: a copy of one is another message until `transfer` says otherwise.
 */
export class MessageIdentities {
  readonly #ids = new WeakMap<AgentMessage, string>();
  readonly #metadata = new WeakMap<AgentMessage, MessageMetadata>();
  readonly #createId: () => string;

  constructor(createId: () => string = randomUuid) {
    this.#createId = createId;
  }

  get(message: AgentMessage): string | undefined {
    return this.#ids.get(message);
  }

  /** The id of the stored message, made on the first request. */
  id(message: AgentMessage): string {
    return this.#ids.getOrInsertComputed(message, this.#createId);
  }

  metadata(message: AgentMessage): MessageMetadata | undefined {
    return this.#metadata.get(message);
  }

  set(message: AgentMessage, id: string, metadata?: MessageMetadata): void {
    this.#ids.set(message, id);
    if (metadata) this.#metadata.set(message, metadata);
  }

  /** The second message takes the place of the first. */
  transfer(from: AgentMessage, to: AgentMessage): void {
    this.set(to, this.id(from), this.metadata(from));
  }
}
