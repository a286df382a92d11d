import type { ChatStore } from '../store/chat-store.ts';

/** Hears of changes in one chat's log, for all who read it. */
export class SourceWatch {
  /** Settles once changes are heard, and fails when they never will be. */
  readonly ready: Promise<void>;
  readonly #failure = new AbortController();
  readonly #end = new AbortController();

  constructor(
    observeBytes: NonNullable<ChatStore['observeBytes']>,
    chatId: string,
    handlers: { readonly onChange: () => void; readonly onFailure: () => void },
  ) {
    const { signal } = this.#end;
    const fail = (error: unknown): void => {
      if (signal.aborted || this.failure.aborted) return;
      this.#failure.abort(error);
      handlers.onFailure();
    };
    const onChange = (): void => {
      if (!signal.aborted) handlers.onChange();
    };
    this.ready = observeBytes(chatId, { signal, onChange, onError: fail }).then(
      () => undefined,
      (error: unknown) => {
        fail(error);
        throw error;
      },
    );
    this.ready.catch(() => undefined); // the readers hear of it
  }

  /** Aborts when nothing is heard any more. */
  get failure(): AbortSignal {
    return this.#failure.signal;
  }

  close(): void {
    this.#end.abort();
  }
}
