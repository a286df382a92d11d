import type { Api, Message as LoopMessage, Model } from '@earendil-works/pi-ai';
import type { ShownMessage } from '../context/compaction/shown-message.ts';
import { trimToolResultContext } from '../context/result-trimming.ts';
import type { ProviderMessage } from '../contract/messages.ts';
import { fromProviderMessage } from '../messages/conversion.ts';
import { inCallOrder } from './call-order.ts';
import type { HistoryView } from './history-view.ts';
import type { ProjectedHistory } from './install-compaction.ts';
import type { OwnWords } from './own-words.ts';
import type { SessionRecord } from './record.ts';
import { attachTurnContexts, committedTurnContexts } from './turn-context.ts';

export interface HistoryProjectionOptions {
  readonly record: SessionRecord;
  readonly own: OwnWords;
  readonly view: HistoryView;
  readonly model: Model<Api>;
  readonly systemMessage: () => LoopMessage;
}

/** Lays the chat out for the agent loop, as its log has it. */
export class HistoryProjection {
  readonly #options: HistoryProjectionOptions;
  /** A message that is shown again stays the same object, so that nothing of it is worked out twice. */
  readonly #shown = new WeakMap<ProviderMessage, ShownMessage | undefined>();
  readonly #stored = new WeakMap<LoopMessage, ProviderMessage>();

  constructor(options: HistoryProjectionOptions) {
    this.#options = options;
  }

  async read(): Promise<ProjectedHistory> {
    const { record, own, view, systemMessage } = this.#options;
    const history = await record.history();
    const turns = committedTurnContexts(await record.events(), own.isOwnContext);
    const isKept = new Set(history.map(({ id }) => id));
    // The chat keeps what isn't told. Whoever takes it out of the history takes it from all devices, for good.
    const told = attachTurnContexts(own.toldOf(history), turns);
    const attached = await view.materializeHistory(told);
    const shown = attached.flatMap((stored) => this.#convert(stored) ?? []);
    const system = systemMessage();
    const contexts = shown.filter(({ stored }) => !isKept.has(stored.id));
    return {
      history,
      messages: shown.filter(({ stored }) => isKept.has(stored.id)),
      others: [system, ...contexts.map(({ message }) => message)],
      sent: [system, ...inCallOrder(shown.map(({ message }) => message))],
    };
  }

  /**
   * Returns the stored form of a message that the loop was given. Nothing for messages that the loop has made since.
   */
  storedFormOf(message: LoopMessage): ProviderMessage | undefined {
    return this.#stored.get(message);
  }

  /** Returns nothing for the inputs of tools, which stand in the answers, and for the work of outside agents. */
  #convert(stored: ProviderMessage): ShownMessage | undefined {
    if (stored.role === 'tool-input') return undefined;
    return this.#shown.getOrInsertComputed(stored, () => {
      const { record, model } = this.#options;
      const whole = fromProviderMessage(stored, model, record.messages);
      if (!whole) return undefined;
      const [message = whole] = trimToolResultContext([whole]); // as it will be sent, and counted
      record.messages.transfer(whole, message);
      this.#stored.set(message, stored);
      return { stored, message };
    });
  }
}
