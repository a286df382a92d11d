import type { Frame, Message } from './frames.ts';

/** A two-way connection that carries frames in order. */
export interface Link {
  send(frame: Frame): void;
  /** Ends it once everything sent has left; its own receiver hears nothing more. */
  end(): void;
}

export interface LinkReceiver {
  receive(message: Message): void;
  /** The far end is gone, and everything that it sent has come. `isLost` where it never said so. */
  closed(isLost?: boolean): void;
}

/** A link that may be used before its connection stands. */
export class LateLink implements Link {
  #link: Link | undefined;
  #waiting: Frame[] = [];
  #onEnd: (() => void) | undefined;

  send(frame: Frame): void {
    if (this.#link) this.#link.send(frame);
    else this.#waiting.push(frame);
  }

  /** Ends the link. `then` runs once nothing waits for the connection any more. */
  end(then: () => void = () => {}): void {
    if (this.#waiting.length > 0) {
      this.#onEnd = then;
    } else {
      this.#link?.end();
      then();
    }
  }

  connected(link: Link): void {
    this.#link = link;
    for (const frame of this.#waiting.splice(0)) link.send(frame);
    if (this.#onEnd) this.end(this.#onEnd);
  }
}
