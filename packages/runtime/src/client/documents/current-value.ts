import { Topic, type Unsubscribe } from '@zorlen/core';
import { subscribe, type WaitOptions } from '../waiting.ts';

/** A value that subscribers hear of when it changes, and once when they come. */
export class CurrentValue<Value> {
  readonly #changes: Topic<Value>;
  #current: Value | undefined;

  constructor(name: string) {
    this.#changes = new Topic({ name });
  }

  get current(): Value | undefined {
    return this.#current;
  }

  get isWatched(): boolean {
    return this.#changes.size > 0;
  }

  set(value: Value): void {
    if (value === this.#current) return;
    this.#current = value;
    this.#changes.emit(value);
  }

  /** Nobody hears of it. */
  clear(): void {
    this.#current = undefined;
  }

  /** The value of this moment comes right after the call has returned, if it still holds then. */
  subscribe(handler: (value: Value) => void, options: WaitOptions = {}): Unsubscribe {
    const { current } = this;
    let stands = true;
    const deliver = (value: Value): void => {
      if (value === this.#current) handler(value); // an earlier handler may have caused the next one
    };
    const leave = subscribe(this.#changes, deliver, options);
    if (current !== undefined) {
      queueMicrotask(() => {
        if (!stands || options.signal?.aborted || this.#current !== current) return;
        try {
          handler(current);
        } catch {
          // Let out of here, a handler's fault would end the process.
        }
      });
    }
    return () => {
      stands = false;
      leave();
    };
  }

  dispose(): void {
    this.#changes.dispose();
    this.clear();
  }
}
