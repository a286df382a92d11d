import { encodeFrame } from '../wire/frames.ts';
import type { Message } from '../wire/frames.ts';
import { LateLink } from '../wire/links.ts';
import type { LinkReceiver } from '../wire/links.ts';

type PostOptions = NonNullable<Parameters<MessagePort['postMessage']>[1]>;

/**
 * A page's end of a channel: a real MessagePort, backed by a connection. Browsers don't tell a port
 * that its far end is gone, so `close` is fired here, once and after the last message. That needs
 * the very object that the page was given: a port that it transfers gets no `close`.
 */
export class PagePort implements LinkReceiver {
  readonly given: MessagePort;
  readonly link = new LateLink();
  readonly #near: MessagePort;
  readonly #onEnd: () => void;
  readonly #closeEvent = new Event('close');
  readonly #lastMessage = crypto.randomUUID();
  #unseen = 0; // messages that the page hasn't received yet
  #farEndGone = false;
  #closedHere = false;

  constructor(onEnd: () => void) {
    const { port1, port2 } = new MessageChannel();
    this.#near = port1;
    this.given = port2;
    this.#onEnd = onEnd;

    port1.addEventListener('message', ({ data, ports }) => {
      if (data === this.#lastMessage) this.link.end(this.#onEnd);
      else this.#send(data, ports);
    });
    port1.start();
    port2.addEventListener('message', () => {
      this.#unseen--;
      this.#closeWhenSeen();
    });
    port2.addEventListener('close', (event) => {
      if (event !== this.#closeEvent) event.stopImmediatePropagation(); // Node.js has its own
    });
    // What is posted leaves at once. A page that goes away may deliver nothing more to the other end, and the value that was
    // typed last would be lost.
    port2.postMessage = (data: unknown, options: PostOptions | PostOptions['transfer'] = {}) => {
      const { transfer = [] } = Array.isArray(options) ? { transfer: options } : options;
      const copy: unknown = structuredClone(data, { transfer });
      const ports = transfer.filter((one) => one instanceof MessagePort);
      if (!this.#closedHere && !this.#farEndGone) this.#send(copy, ports);
    };
    port2.close = () => {
      this.#closedHere = true;
      MessagePort.prototype.postMessage.call(port2, this.#lastMessage);
      MessagePort.prototype.close.call(port2);
    };
  }

  #send(data: unknown, ports: readonly MessagePort[]): void {
    for (const port of ports) port.close();
    if (ports.length > 0) throw new Error('A page cannot send ports through a port.');
    this.link.send(encodeFrame(data));
  }

  receive({ data, parts }: Message): void {
    this.#unseen++;
    this.#near.postMessage(
      data,
      parts.map((part) => part.buffer),
    );
  }

  closed(): void {
    if (this.#farEndGone) return;
    this.#farEndGone = true;
    this.#closeWhenSeen();
  }

  #closeWhenSeen(): void {
    if (!this.#farEndGone || this.#unseen > 0) return;
    this.#onEnd();
    if (this.#closedHere) return;
    // The page's own handlers of the last message come first.
    setTimeout(() => {
      this.given.dispatchEvent(this.#closeEvent);
      this.#near.close();
    });
  }
}
