/*
 * Joins two receivers in one process as if by a connection. A frame sent at one end is read by the
 * other in a later turn of the event loop, and the whole messages in it go to that end's receiver.
 * Ending one end closes the other in the same delayed way, after the frames sent before.
 */
import { FrameReader } from '../wire/frames.ts';
import type { Frame } from '../wire/frames.ts';
import type { Link, LinkReceiver } from '../wire/links.ts';
import { runHandler } from '../wire/run-handler.ts';

/** The two ends of a connection inside this process. It delivers as late as a real one. */
export function linkInMemory(near: LinkReceiver, far: LinkReceiver): [Link, Link] {
  const nearLink = new MemoryLink(near);
  const farLink = new MemoryLink(far);
  nearLink.peer = farLink;
  farLink.peer = nearLink;
  return [nearLink, farLink];
}

class MemoryLink implements Link {
  peer!: MemoryLink;
  readonly #receiver: LinkReceiver;
  readonly #frames: FrameReader;
  /**
   * Set by either side's end. From then on frames are ignored, and `closed` isn't called again.
   */
  #ended = false;

  constructor(receiver: LinkReceiver) {
    this.#receiver = receiver;
    this.#frames = new FrameReader((message) => receiver.receive(message));
  }

  send(frame: Frame): void {
    setImmediate(() => this.peer.#receive(frame));
  }

  end(): void {
    if (this.#ended) return;
    this.#ended = true;
    setImmediate(() => this.peer.#close());
  }

  #receive({ head, parts }: Frame): void {
    if (this.#ended) return;
    const isRead = runHandler(() => {
      this.#frames.readHead(head);
      for (const part of parts) this.#frames.readBytes(part);
    });
    // The receiver may have ended the link while it was reading. Otherwise a failed read ends it,
    // and as `end` tells just the far side, this side's receiver is told here.
    if (isRead || this.#ended) return;
    this.end();
    this.#receiver.closed();
  }

  #close(): void {
    if (this.#ended) return;
    this.#ended = true;
    this.#receiver.closed();
  }
}
