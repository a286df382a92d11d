// What the server of a model has refused: pictures, documents, and what it holds back. Sent again with each further
// message, a locked PDF, a broken picture, or any picture to a model that reads text alone, would end the chat for good.

import type { RunFailure } from '../contract/failure-diagnostic.ts';
import type { History } from '../contract/history.ts';
import { durableAttachmentsOf } from './attachment-budget.ts';
import { heldBackIn, isAboutContent, mayBeHeldBack } from './held-back.ts';

/** What the models have refused since the project was opened. */
export class RefusedAttachments {
  readonly #models = new Map<string, ModelRefusals>();

  of({ baseUrl, id }: { readonly baseUrl: string; readonly id: string }): ModelRefusals {
    return this.#models.getOrInsertComputed(`${baseUrl} ${id}`, () => new ModelRefusals());
  }
}

/** Providers name the file, its kind or the place of its block. */
const namesFile = /image|picture|vision|modal|pdf|document|file|media|attachment/i;

/** What servers say where a model takes no pictures at all. */
const takesNoPictures =
  /image input is not|support image|not a multimodal|at most 0 image|image_url(?: is only|`, expected)/i;

/** Thoughts are sealed for the account that has paid for them. Under another one's key, the chat's earlier ones can't be read. */
const isForThoughts = /encrypted content .*could not be|invalid .?signature.? in .?thinking/i;

/** Refusals of the account, and of a server that is busy or can't be reached, whatever the request holds. */
const otherRefusals: ReadonlySet<number | undefined> = new Set([
  401, 402, 403, 408, 429, 502, 503, 504, 529,
]);

/** Of the request. Servers that people run themselves don't always say that it is for a file. */
const requestRefusals: ReadonlySet<number | undefined> = new Set([400, 415, 422]);

/** The files that a model isn't shown, since its server refuses them. */
export interface LeftOut {
  readonly messageIds: readonly string[];
  readonly takesNoPictures: boolean;
}

/** What one model doesn't take. */
export class ModelRefusals {
  #seesPictures = true;
  #hasStrictTemplate = false;
  readonly #messages = new Set<string>();
  readonly #heldBack = new Set<string>();
  readonly #sealed = new Set<string>();

  get seesPictures(): boolean {
    return this.#seesPictures;
  }

  /** Whether the model's template takes chats of one form alone. */
  get hasStrictTemplate(): boolean {
    return this.#hasStrictTemplate;
  }

  /** Whether the attachments of the message are left out. */
  has(messageId: string): boolean {
    return this.#messages.has(messageId);
  }

  /** Whether the message is left out with all that it says. */
  holdsBack(messageId: string): boolean {
    return this.#heldBack.has(messageId);
  }

  /** Whether the answer has thoughts that can't be read with the key that is used now. */
  isSealed(messageId: string): boolean {
    return this.#sealed.has(messageId);
  }

  /** What of this history is left out. */
  leftOutOf(history: History): LeftOut | undefined {
    const takesNoPictures = !this.#seesPictures;
    const messageIds = history
      .filter(
        (one) =>
          this.has(one.id) ||
          (takesNoPictures && durableAttachmentsOf(one).some(({ measure }) => measure.image)),
      )
      .map(({ id }) => id);
    return messageIds.length > 0 ? { messageIds, takesNoPictures } : undefined;
  }

  /**
   * Decides what to leave out after a request with this history was refused. Returns how to forget it again, or nothing
   * when the refusal is about something else.
   */
  learn(
    { code, status, message, details }: RunFailure,
    history: History,
  ): (() => void) | undefined {
    if (code === 'INSUFFICIENT_CREDIT' || details?.['isForCall'] === true) return undefined;
    if (details?.['isForTemplate'] === true && !this.#hasStrictTemplate) {
      this.#hasStrictTemplate = true;
      return () => (this.#hasStrictTemplate = false);
    }
    if (isForThoughts.test(message)) return this.#learnSealed(history);
    // Some filters refuse as if it were for the account.
    const mayBeForContent = status === 403 || !otherRefusals.has(status);
    const forget =
      mayBeForContent && mayBeHeldBack(message) ? this.#learnHeldBack(history) : undefined;
    if (forget) return forget;
    if (otherRefusals.has(status)) return undefined;
    const mayBeForFile = requestRefusals.has(status) && !isAboutContent(message);
    if (!mayBeForFile && !namesFile.test(message)) return undefined;
    const sent = history.filter(
      (one) =>
        !this.has(one.id) &&
        durableAttachmentsOf(one).some(({ measure }) => this.#seesPictures || !measure.image),
    );
    if (sent.length === 0) return undefined;
    if (this.#seesPictures && takesNoPictures.test(message)) {
      this.#seesPictures = false;
      return () => (this.#seesPictures = true);
    }
    // What an answer has followed was taken, unless that was another model's.
    const answered = history.findLastIndex(
      ({ role, metadata }) => role === 'assistant' && metadata?.['stopReason'] !== 'error',
    );
    const unanswered = new Set(history.slice(answered + 1));
    const latest = sent.filter((one) => unanswered.has(one));
    const refused = (latest.length > 0 ? latest : sent).map(({ id }) => id);
    for (const id of refused) this.#messages.add(id);
    return () => {
      for (const id of refused) this.#messages.delete(id);
    };
  }

  #learnHeldBack(history: History): (() => void) | undefined {
    return addNew(this.#heldBack, heldBackIn(history));
  }

  #learnSealed(history: History): (() => void) | undefined {
    const answers = history.filter(({ role }) => role === 'assistant');
    return addNew(
      this.#sealed,
      answers.map(({ id }) => id),
    );
  }
}

/** Returns how to take them out again, or nothing where all were there. */
function addNew(known: Set<string>, ids: readonly string[]): (() => void) | undefined {
  const news = ids.filter((id) => !known.has(id));
  if (news.length === 0) return undefined;
  for (const id of news) known.add(id);
  return () => {
    for (const id of news) known.delete(id);
  };
}
