import type { Frame, Message } from './frames.ts';

/** A two-way connection that carries frames in order. */
export interface Link {
  send(frame: Frame): void;
  /** Ends it once everything sent has left; its own receiver hears nothing more. */
  end(): void;
}

export interface LinkReceiver {
  receive(message: Message): void;
  /** The far end is gone, and everything that it sent has come. */
  closed(): void;
}

/** A link that may be used before its connection stands. */
export class LateLink implements Link {
  #link: Link | undefined;
  #waiting: Frame[] = [];
  #ended = false;

  send(frame: Frame): void {
    if (this.#link) this.#link.send(frame);
    else this.#waiting.push(frame);
  }

  end(): void {
    this.#ended = true;
    this.#link?.end();
  }

  connected(link: Link): void {
    this.#link = link;
    for (const frame of this.#waiting.splice(0)) link.send(frame);
    if (this.#ended) link.end();
  }
}
