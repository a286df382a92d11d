import { omitAttachments, planOmissions, type Omission } from '../context/attachment-budget.ts';
import type { DocumentSentinels, RequestDocument } from '../context/documents.ts';
import type { History } from '../contract/history.ts';
import type { ProviderMessage } from '../contract/messages.ts';
import { holdsAttachments, materializeAttachments } from './materialize.ts';

export interface HistoryViewOptions {
  readonly chatId: string;
  readonly readAttachment: (path: string) => Promise<Uint8Array>;
  readonly sentinels: DocumentSentinels;
}

/** The history with the files that it names. Each is read once for a session. */
export class HistoryView {
  readonly documents: Record<string, RequestDocument> = {};
  readonly #options: HistoryViewOptions;
  readonly #materialized = new Map<string, ProviderMessage>();
  readonly #warnedPaths = new Set<string>();

  constructor(options: HistoryViewOptions) {
    this.#options = options;
  }

  async materializeHistory(history: History): Promise<History> {
    const omissions = planOmissions(history);
    const keyOf = ({ id }: ProviderMessage) => cacheKeyOf(id, omissions.get(id));
    const pending = history.filter(
      (message) =>
        !this.#materialized.has(keyOf(message)) &&
        (holdsAttachments(message) || omissions.has(message.id)),
    );
    if (pending.length > 0) {
      const { readAttachment, sentinels } = this.#options;
      const shortened = pending.map((message) => {
        const omission = omissions.get(message.id);
        return omission ? omitAttachments(message, omission) : message;
      });
      const { messages, documents, absent, malformed } = await materializeAttachments(
        shortened,
        readAttachment,
        (key) => ({ type: 'text', text: sentinels.documentSentinel(key) }),
      );
      for (const [index, message] of messages.entries()) {
        this.#materialized.set(keyOf(pending[index]!), message);
      }
      Object.assign(this.documents, documents);
      this.#warn(absent, malformed);
    }
    return history.map((message) => this.#materialized.get(keyOf(message)) ?? message);
  }

  #warn(absent: readonly string[], malformed: number): void {
    const { chatId } = this.#options;
    for (const path of new Set(absent).difference(this.#warnedPaths)) {
      this.#warnedPaths.add(path);
      console.warn(
        `Chat ${chatId}: ${path} is not available on this device; the model will not see it.`,
      );
    }
    if (malformed > 0) {
      console.warn(
        `Chat ${chatId}: ${malformed} malformed attachment row(s) omitted; the model will not see them.`,
      );
    }
  }
}

/** Another omission makes another message. */
function cacheKeyOf(id: string, omission: Omission | undefined): string {
  if (!omission) return id;
  return JSON.stringify([id, [...omission.blocks], [...omission.images]]);
}
