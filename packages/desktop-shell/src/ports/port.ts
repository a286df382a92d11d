import type { PortEvents, ShellPort } from '../contract.ts';
import { TypedEmitter } from '../emitter.ts';
import { encodeData, frameOf, withOwnBytes } from '../wire/frames.ts';
import type { Frame, Message } from '../wire/frames.ts';
import type { Link } from '../wire/links.ts';
import { runHandler } from '../wire/run-handler.ts';
import { ticketFor } from './end-names.ts';
import type { LocalPorts } from './local-ports.ts';

/**
 * - unused: its name is all there is, so handing it over means sending the name
 * - waiting: used, but the connection to the far end doesn't stand yet
 * - open: connected
 * - closing: closed here while what was posted still waits for the connection
 * - closed
 * - moved: handed over
 */
type State = 'unused' | 'waiting' | 'open' | 'closing' | 'closed' | 'moved';

export class Port extends TypedEmitter<PortEvents> implements ShellPort {
  readonly #ports: LocalPorts;
  readonly #end: string;
  readonly #moves: number; // of the end, until it came here
  #state: State = 'unused';
  #link: Link | undefined;
  #outbox: Frame[] = [];
  #inbox = new Set<Message>(); // a queue: sets keep their order
  #started = false;
  #farEndGone = false;
  #owesClose = false;

  constructor(ports: LocalPorts, end: string, moves: number) {
    super();
    this.#ports = ports;
    this.#end = end;
    this.#moves = moves;
  }

  override on<Name extends keyof PortEvents>(
    event: Name,
    handler: (...args: PortEvents[Name]) => void,
  ): this {
    // The far end may be gone before anybody listens.
    if (event === 'close') queueMicrotask(() => this.#announceClose());
    return super.on(event, handler);
  }

  postMessage(data: unknown, ports: readonly ShellPort[] = []): void {
    this.postSteady(data, ports, []);
  }

  postSteady(data: unknown, ports: readonly ShellPort[], steady: readonly object[]): void {
    if (this.#state === 'moved') throw new Error('The port was handed over, so it cannot post.');
    const carried = movablePorts(ports);
    if (carried.includes(this)) {
      throw new DOMException('A port cannot post itself.', 'DataCloneError');
    }
    const value = encodeData(data); // throws before any port has moved
    if (this.#state === 'closing' || this.#state === 'closed') {
      for (const port of carried) port.close();
      return;
    }
    this.#attach();
    const tickets = carried.map((port) => port.handOver());
    for (const ticket of tickets) this.#ports.report({ type: 'ship', ticket, via: this.#end });
    const frame = frameOf(withOwnBytes(value, steady), tickets);
    if (this.#link) this.#link.send(frame);
    else this.#outbox.push(frame);
  }

  start(): void {
    if (this.#started) return;
    this.#started = true;
    this.#attach();
    queueMicrotask(() => this.#deliverWaiting());
  }

  close(): void {
    if (this.#state === 'closing' || this.#state === 'closed' || this.#state === 'moved') return;
    if (this.#outbox.length > 0) {
      this.#state = 'closing';
    } else {
      this.#link?.end();
      this.#drop();
    }
  }

  get isMovable(): boolean {
    const wasClosedHere = this.#state === 'closed' && !this.#farEndGone;
    return this.#state !== 'moved' && this.#state !== 'closing' && !wasClosedHere;
  }

  /** Gives the ticket with which another process, thread or page takes the port over. */
  handOver(): string {
    const ticket = this.#state === 'unused' ? this.#leave() : this.#handOverHeir();
    this.#state = 'moved';
    return ticket;
  }

  /** The connection stands. */
  connected(link: Link): void {
    for (const frame of this.#outbox.splice(0)) link.send(frame);
    if (this.#state === 'waiting') {
      this.#state = 'open';
      this.#link = link;
    } else {
      link.end();
      this.#drop();
    }
  }

  get isWaiting(): boolean {
    return this.#state === 'waiting' || this.#state === 'closing';
  }

  receive(message: Message): void {
    if (this.#state !== 'open') return;
    this.#inbox.add(message);
    if (this.#started) this.#deliverWaiting();
  }

  /** The far end is gone, and everything that it sent has come. */
  farEndClosed(): void {
    this.#farEndGone = true;
    if (this.#inbox.size === 0) this.#finish();
  }

  /** The far end closed before the two were connected. */
  farEndLost(): void {
    if (this.#state !== 'open') this.farEndClosed();
  }

  #attach(): void {
    if (this.#state !== 'unused') return;
    this.#state = 'waiting';
    this.#ports.report({ type: 'attach', end: this.#end });
  }

  #leave(): string {
    this.#ports.forget(this.#end);
    return ticketFor(this.#end, this.#moves + 1);
  }

  // The connection can't leave this process, so an heir keeps it and passes everything on.
  #handOverHeir(): string {
    const { port1, port2 } = this.#ports.createChannel();
    if (this.#state === 'closed') {
      port1.close();
      return port2.handOver();
    }
    const heir = this.#ports.open(this.#end);
    heir.#state = this.#state;
    heir.#link = this.#link;
    heir.#outbox = this.#outbox;
    heir.#inbox = this.#inbox;
    heir.#farEndGone = this.#farEndGone;
    this.#inbox = new Set();

    forward(heir, port1);
    forward(port1, heir);
    return port2.handOver();
  }

  #deliverWaiting(): void {
    for (const message of this.#inbox) {
      this.#inbox.delete(message);
      this.#deliver(message);
      if (this.#state !== 'open') return; // the handler closed the port or handed it over
    }
    if (this.#farEndGone) this.#finish();
  }

  #deliver({ data, ports }: Message): void {
    const isTaken = runHandler(() => {
      this.emit('message', { data, ports: ports.map((ticket) => this.#ports.adopt(ticket)) });
    });
    if (isTaken || this.#state !== 'open') return;
    // Nobody knows what the two ends still agree on, so both hear that the other one is gone.
    this.#link!.end();
    this.#finish();
  }

  #finish(): void {
    if (this.#state === 'closed' || this.#state === 'moved') return;
    this.#owesClose = this.#state !== 'closing';
    this.#drop();
    this.#announceClose();
  }

  #drop(): void {
    this.#state = 'closed';
    this.#inbox.clear();
    this.#outbox = [];
    this.#ports.forget(this.#end);
    this.#ports.report({ type: 'drop', end: this.#end });
  }

  #announceClose(): void {
    if (!this.#owesClose || this.listenerCount('close') === 0) return;
    this.#owesClose = false;
    runHandler(() => this.emit('close'));
  }
}

/** Refuses ports that can't be handed over, before any of them has moved. */
export function movablePorts(ports: readonly ShellPort[]): Port[] {
  return ports.map((port, index) => {
    const isRepeated = ports.indexOf(port) !== index;
    if (port instanceof Port && port.isMovable && !isRepeated) return port;
    throw new DOMException('The port is closed or was handed over.', 'DataCloneError');
  });
}

function forward(from: Port, to: Port): void {
  from.on('message', ({ data, ports }) => to.postMessage(data, ports));
  from.on('close', () => to.close());
  from.start();
}
