/*
 * Turns the stored history into one that a model can be sent, with the content of files in place
 * of their paths. materializeHistory asks omissionsFrom what to leave out of which message, reuses
 * what it has made before, and passes the rest through omitAttachments and then
 * materializeAttachments. The order and number of the messages stay as they were. Documents gather
 * in one record for the life of the view.
 */
import {
  omissionOfRefused,
  omitAttachments,
  planOmissions,
  wholeOmission,
  type Omission,
} from '../context/attachment-budget.ts';
import type { DocumentSentinels, RequestDocument } from '../context/documents.ts';
import type { ModelRefusals } from '../context/refused-attachments.ts';
import type { History } from '../contract/history.ts';
import type { ProviderMessage } from '../contract/messages.ts';
import { holdsAttachments, materializeAttachments } from './materialize.ts';

export interface HistoryViewOptions {
  readonly chatId: string;
  readonly readAttachment: (path: string) => Promise<Uint8Array>;
  readonly sentinels: DocumentSentinels;
  readonly refusals: Pick<ModelRefusals, 'has' | 'holdsBack'>;
}

/** The history with the files that it names. Each is read once for a session. */
export class HistoryView {
  readonly documents: Record<string, RequestDocument> = {};
  readonly #options: HistoryViewOptions;
  /** What was read, by the stored messages themselves, since another may take the place of one under its id. */
  readonly #materialized = new WeakMap<ProviderMessage, Materialization>();
  readonly #warnedPaths = new Set<string>();

  constructor(options: HistoryViewOptions) {
    this.#options = options;
  }

  async materializeHistory(history: History): Promise<History> {
    const omissions = omissionsFrom(history, this.#options.refusals);
    // A result counts only for the omission it was made with: when that changes, say from none to
    // whole, the keys differ and the message is made anew. keyOf gives a string even for no
    // omission, so undefined still means never made.
    const known = (message: ProviderMessage): ProviderMessage | undefined => {
      const found = this.#materialized.get(message);
      return found?.omission === keyOf(omissions.get(message.id)) ? found.message : undefined;
    };
    // Messages with neither files nor an omission are never kept; they pass through unchanged at
    // the end.
    const pending = history.filter(
      (message) => !known(message) && (holdsAttachments(message) || omissions.has(message.id)),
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
      // Results are matched by position, so materializeAttachments has to keep order and length.
      // The key is the stored object and not its shortened copy, since known looks up the objects
      // of the history.
      for (const [index, message] of messages.entries()) {
        const stored = pending[index]!;
        const omission = keyOf(omissions.get(stored.id));
        this.#materialized.set(stored, { omission, message });
      }
      Object.assign(this.documents, documents);
      this.#warn(absent, malformed);
    }
    return history.map((message) => known(message) ?? message);
  }

  #warn(absent: readonly string[], malformed: number): void {
    const { chatId } = this.#options;
    // The Set drops a path named twice in one batch, the difference those told of earlier.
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

interface Materialization {
  /** What was left out. */
  readonly omission: string;
  readonly message: ProviderMessage;
}

function omissionsFrom(
  history: History,
  refusals: Pick<ModelRefusals, 'has' | 'holdsBack'>,
): ReadonlyMap<string, Omission> {
  // Refused messages stay out of the plan for the others and get omissions of their own.
  const others = history.filter(({ id }) => !refusals.has(id));
  const ofRefused = history
    .filter(({ id }) => refusals.has(id))
    .map((message) => [message.id, omissionOfRefused(message)] as const);
  const heldBack = history
    .filter(({ id }) => refusals.holdsBack(id))
    .map(({ id }) => [id, wholeOmission] as const);
  // For an id in several lists the last entry wins: a message that is both refused and held back
  // is left out whole.
  return new Map([...planOmissions(others), ...ofRefused, ...heldBack]);
}

function keyOf(omission: Omission | undefined): string {
  if (!omission) return '';
  if (omission.isWhole) return 'whole';
  // Compared by content, since omissions are worked out anew at each call. The same parts in
  // another order give another key, and the message is materialized again.
  return JSON.stringify([omission.isRefused, [...omission.blocks], [...omission.images]]);
}
