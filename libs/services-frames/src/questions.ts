import { after } from '@zorlen/core';

export interface Question<Reply, Answer, Ending = void> {
  readonly requestId: string;
  /** Sends the question. */
  post(): void;
  /** Reads a reply to the question. Returns nothing while the answer is still to come, and throws a refusal. */
  read(reply: Reply): Answer | undefined;
  /** No replies come any more: returns or throws what the wait ends with. Returns nothing to wait all the same. */
  end(ending: Ending): Answer | undefined;
  /** Without a limit, the question waits for as long as its answer takes. */
  readonly limit?: { readonly milliseconds: number; onLate(): Error };
}

interface Waiting<Reply, Ending> {
  take(reply: Reply): void;
  end(ending: Ending): void;
}

/** Questions to another process that wait for their answers. Each is settled once, whoever comes first. */
export class Questions<Reply, Ending = void> {
  readonly #waiting = new Map<string, Waiting<Reply, Ending>>();

  async ask<Answer>({
    requestId,
    post,
    read,
    end,
    limit,
  }: Question<Reply, Answer, Ending>): Promise<Answer> {
    const { promise, resolve, reject } = Promise.withResolvers<Answer>();
    const settleBy =
      <Told>(answer: (told: Told) => Answer | undefined) =>
      (told: Told): void => {
        try {
          const found = answer(told);
          if (found !== undefined) resolve(found);
        } catch (error) {
          reject(error);
        }
      };
    this.#waiting.set(requestId, { take: settleBy(read), end: settleBy(end) });
    const stopTimer = limit && after(limit.milliseconds, () => reject(limit.onLate()));
    try {
      post();
      return await promise;
    } finally {
      stopTimer?.();
      this.#waiting.delete(requestId);
    }
  }

  /** Returns whether anybody waited for the reply. */
  take(requestId: string, reply: Reply): boolean {
    const waiting = this.#waiting.get(requestId);
    waiting?.take(reply);
    return waiting !== undefined;
  }

  /** No replies come any more. */
  end(ending: Ending): void {
    for (const waiting of this.#waiting.values()) waiting.end(ending);
  }
}
