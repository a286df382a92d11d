import { after, onAbort, Topic } from '@zorlen/core';

/** "change": what lasts. "movement": values that move all the time. */
export type Commit = 'change' | 'movement';

/** Hears every commit from its beginning on, also while nobody waits. */
export interface CommitFollower {
  /**
   * Waits until there was a commit since the last wait; false when the signal aborts first. Movements wait a while
   * longer, so that many of them are told together.
   */
  wait(signal: AbortSignal, coalescing: number): Promise<boolean>;
  close(): void;
}

/** Tells that the directory has changed. */
export class Commits {
  readonly #topic: Topic<Commit>;

  constructor(onError: (error: Error) => void) {
    this.#topic = new Topic({
      name: 'MachineDirectory',
      onError: (error) => onError(error as Error),
    });
  }

  emit(commit: Commit): void {
    this.#topic.emit(commit);
  }

  subscribe(handler: (commit: Commit) => void): () => void {
    return this.#topic.subscribe(handler);
  }

  follow(): CommitFollower {
    let any = Promise.withResolvers<void>();
    let change = Promise.withResolvers<void>();
    const unsubscribe = this.#topic.subscribe((commit) => {
      any.resolve();
      if (commit === 'change') change.resolve();
    });
    return {
      async wait(signal, coalescing) {
        const over = Promise.withResolvers<void>();
        const forgetSignal = onAbort(signal, () => over.resolve());
        await Promise.race([any.promise, over.promise]);
        const callOff = after(coalescing, over.resolve);
        await Promise.race([change.promise, over.promise]);
        callOff();
        forgetSignal();
        any = Promise.withResolvers();
        change = Promise.withResolvers();
        return !signal.aborted;
      },
      close: unsubscribe,
    };
  }

  dispose(): void {
    this.#topic.dispose();
  }
}
