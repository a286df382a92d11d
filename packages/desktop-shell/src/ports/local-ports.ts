import type { Link, LinkReceiver } from '../wire/links.ts';
import { endsOf, farEndOf, newChannelName, readTicket } from './end-names.ts';
import { Port } from './port.ts';
import type { Notice, Report } from './notices.ts';

export interface PortTransport {
  report(report: Report): void;
  /** Connects to the far end `end` at an address; rejects when nobody is there. */
  dial(address: string, end: string, receiver: LinkReceiver): Promise<Link>;
}

/** The port ends that this process or worker thread holds. */
export class LocalPorts {
  readonly #transport: PortTransport;
  readonly #ports = new Map<string, Port>();

  constructor(transport: PortTransport) {
    this.#transport = transport;
  }

  createChannel(): { port1: Port; port2: Port } {
    const channel = newChannelName();
    this.report({ type: 'create', channel });
    const [end1, end2] = endsOf(channel);
    return { port1: this.open(end1), port2: this.open(end2) };
  }

  /** Takes over an end that came in a message. */
  adopt(ticket: string): Port {
    const { end, moves } = readTicket(ticket);
    const port = this.open(end, moves);
    this.report({ type: 'hold', ticket });
    return port;
  }

  open(end: string, moves = 0): Port {
    const port = new Port(this, end, moves);
    this.#ports.set(end, port);
    return port;
  }

  closeAll(): void {
    for (const port of this.#ports.values()) port.close();
  }

  forget(end: string): void {
    this.#ports.delete(end);
  }

  report(report: Report): void {
    this.#transport.report(report);
  }

  obey(notice: Notice): void {
    if (notice.type === 'dial') void this.#dial(notice);
    else this.#ports.get(notice.end)?.farEndLost();
  }

  /** Whether an end waits for its connection. */
  expects(end: string): boolean {
    return this.#ports.get(end)?.isWaiting ?? false;
  }

  /** Takes the connection that the far end of `end` dialled. */
  accept(end: string, linkTo: (receiver: LinkReceiver) => Link): void {
    const link = linkTo(this.#receiverOf(end));
    if (!this.expects(end)) {
      link.end();
      return;
    }
    // This is told before any message leaves: from here on the connection tells the far end of our death.
    this.report({ type: 'linked', end });
    this.#ports.get(end)!.connected(link);
  }

  async #dial({ end, address }: Notice & { type: 'dial' }): Promise<void> {
    try {
      const link = await this.#transport.dial(address, farEndOf(end), this.#receiverOf(end));
      this.accept(end, () => link);
    } catch {
      this.#ports.get(end)?.farEndLost();
    }
  }

  // An end that is handed over while in use gets another port, so it is looked up each time.
  #receiverOf(end: string): LinkReceiver {
    return {
      receive: (message) => this.#ports.get(end)?.receive(message),
      closed: () => this.#ports.get(end)?.farEndClosed(),
    };
  }
}
