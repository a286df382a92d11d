// Pictures and documents that the server of a model has refused. Sent again with each further message, a locked PDF, a
// broken picture, or any picture to a model that reads text alone, would end the chat for good.

import type { RunFailure } from '../contract/failure-diagnostic.ts';
import type { History } from '../contract/history.ts';
import { durableAttachmentsOf } from './attachment-budget.ts';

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

/** Refusals of the account, and of a server that is busy, whatever the request holds. */
const otherRefusals: ReadonlySet<number | undefined> = new Set([401, 402, 403, 408, 429, 503, 529]);

/** What one model doesn't take. */
export class ModelRefusals {
  #seesPictures = true;
  readonly #messages = new Set<string>();

  get seesPictures(): boolean {
    return this.#seesPictures;
  }

  /** Whether the attachments of the message are left out. */
  has(messageId: string): boolean {
    return this.#messages.has(messageId);
  }

  /**
   * Decides what to leave out after a request with this history was refused. Returns how to forget it again, or nothing
   * when the refusal is about something else.
   */
  learn({ status, message }: RunFailure, history: History): (() => void) | undefined {
    if (otherRefusals.has(status) || !namesFile.test(message)) return undefined;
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
}
