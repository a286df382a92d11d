const PING_MILLISECONDS = 3000;
const MISSED_PINGS = 5; // a page may work for a while without being stuck

/**
 * Notices a page that answers no more. It counts pings, not time, because a computer that wakes up
 * has let much time pass at once.
 */
export class HangWatch {
  readonly #timer: NodeJS.Timeout;
  readonly #onChange: (hangs: boolean) => void;
  #unanswered = 0;

  constructor(ping: () => void, onChange: (hangs: boolean) => void) {
    this.#onChange = onChange;
    this.#timer = setInterval(() => {
      if (this.#unanswered === MISSED_PINGS) onChange(true);
      this.#unanswered++;
      ping();
    }, PING_MILLISECONDS).unref();
  }

  get hangs(): boolean {
    return this.#unanswered > MISSED_PINGS;
  }

  answered(): void {
    if (this.hangs) this.#onChange(false);
    this.#unanswered = 0;
  }

  stop(): void {
    clearInterval(this.#timer);
  }
}
