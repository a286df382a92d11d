/*
 * Runs the main process's share of the port system: its own ports, a registry of who holds which
 * end, and a socket that the others dial. An invitation files a guest under a key; when a caller
 * sends that key with its own address, the guest gets its link, and from then on reports flow into
 * the registry and notices flow back. A caller that names a port end goes straight to the local
 * ports instead. Listening for pages begins when the first address for an origin is asked for.
 */
import { rmSync } from 'node:fs';
import type { Server } from 'node:net';
import type { ShellPort } from '../contract.ts';
import { encodeFrame } from '../wire/frames.ts';
import { LateLink } from '../wire/links.ts';
import type { Link, LinkReceiver } from '../wire/links.ts';
import { newChannelName } from './end-names.ts';
import type { Invitation } from './invitation.ts';
import { LocalPorts } from './local-ports.ts';
import { readReport } from './notices.ts';
import type { Notice, Report } from './notices.ts';
import { listenForPages } from './page-listener.ts';
import type { PageListener } from './page-listener.ts';
import { dialSocket, isSocketAddress, listenOnSocket, removeSocket } from './process-sockets.ts';
import { PortRegistry } from './registry.ts';
import type { Holder } from './registry.ts';
import { relaySockets } from './relay-sockets.ts';
import { makeSocketFolder } from './socket-folder.ts';

export type ToGuest = Notice | { type: 'listen'; origin: string }; // for the pages' connections
export type FromGuest = Report | { type: 'listening'; origin: string; address: string };

/** The main process's own ports, and its knowledge of everybody's. */
export class MainPorts {
  /**
   * The relay serves pairs of holders that both only listen, since neither of them could be told
   * to dial.
   */
  readonly registry = new PortRegistry(relaySockets);
  readonly local: LocalPorts;
  readonly #folder: string;
  readonly #address: string;
  readonly #server: Server;
  readonly #guests = new Map<string, Guest>(); // by key, until they join
  #pages: Promise<PageListener> | undefined;

  constructor() {
    ({ folder: this.#folder, address: this.#address } = makeSocketFolder());
    const self: Holder = {
      // The registry can answer within the very report that caused it, for instance with a dial
      // while a port is still inside its first `postMessage`. The microtask lets that call finish
      // first.
      tell: (notice) => queueMicrotask(() => this.local.obey(notice)),
      address: () => this.#address,
      pageAddress: (origin) => this.#listenForPages(origin),
    };
    this.local = new LocalPorts({
      report: (report) => this.registry.report(self, report),
      dial: (address, end, receiver) => dialSocket(address, { end }, receiver),
    });
    this.#server = listenOnSocket(this.#address, (hello, linkTo) => {
      // A hello with `args` matches neither branch, so nobody takes the link and `listenOnSocket`
      // destroys the socket.
      if ('end' in hello) this.local.accept(hello.end, linkTo);
      else if ('key' in hello) this.#join(hello, linkTo);
    });
  }

  /** Makes a parent port for a process or worker thread that is about to start. One that gives up the network only listens. */
  invite({ onlyListens = false } = {}): {
    port: ShellPort;
    invitation: Invitation;
    dismiss(): void;
  } {
    const key = newChannelName();
    const guest = new Guest(onlyListens);
    this.#guests.set(key, guest);
    const { port1, port2 } = this.local.createChannel();
    const parentTicket = port2.handOver();
    // An unused port leaves without any report, so the registry learns here that the end now
    // belongs to the guest. Its ticket counts one move more than the end had at its creation, so
    // it wins.
    this.registry.give(parentTicket, guest);
    return {
      port: port1,
      invitation: { mainAddress: this.#address, folder: this.#folder, key, parentTicket },
      dismiss: () => {
        // Without its key a guest that starts late can no longer join. Dropping what it holds then
        // tells the parent port that the far end is gone, if the two were never linked.
        this.#guests.delete(key);
        this.registry.holderGone(guest);
      },
    };
  }

  close(): void {
    this.#server.close();
    rmSync(this.#folder, { recursive: true, force: true });
  }

  async #listenForPages(origin: string): Promise<string> {
    // Keeping the promise, not its result, makes origins that ask at the same time share one
    // listener. The origin is admitted before its address is returned, so a page is let in by the
    // time it is told to dial.
    const { address, admit } = await (this.#pages ??= listenForPages(this.local));
    admit(origin);
    return address;
  }

  #join(
    { key, address }: { key: string; address: string },
    linkTo: (receiver: LinkReceiver) => Link,
  ): void {
    const guest = this.#guests.get(key);
    // The registry hands this address to other holders to dial, so it must lie in our folder.
    // Returning without `linkTo` refuses the caller, and the key stays usable because it is
    // deleted only afterwards.
    if (!guest || !isSocketAddress(address, this.#folder)) return;
    this.#guests.delete(key);
    const link = linkTo({
      receive: ({ data }) => {
        // This comes before `readReport`, which throws on a type that it doesn't know, such as
        // `listening`.
        const listening = readListening(data);
        if (listening) guest.listening(listening);
        else this.registry.report(guest, readReport(data));
      },
      closed: () => {
        this.registry.holderGone(guest);
        removeSocket(address); // a process that was killed leaves it
      },
    });
    guest.joined(link, address);
  }
}

interface Listening {
  readonly origin: string;
  readonly address: string;
}

/** Reads where a guest listens for the pages of an origin, if that is what it tells. */
function readListening(message: unknown): Listening | undefined {
  const { type, origin, address } = (message ?? {}) as Record<string, unknown>;
  if (type !== 'listening') return undefined;
  const [, port] = /^ws:\/\/127\.0\.0\.1:(\d+)\/$/.exec(String(address)) ?? [];
  if (typeof address === 'string' && Number(port) > 0 && Number(port) < 65_536) {
    return { origin: String(origin), address };
  }
  throw new Error('A process sends pages somewhere else.');
}

/** An invited process or worker thread. */
class Guest implements Holder {
  readonly onlyListens: boolean;
  /**
   * Notices can come before the guest joins, such as `gone` when the parent port closes first, so
   * `tell` must work without a connection.
   */
  readonly #link = new LateLink();
  #address = '';
  readonly #pageAddresses = new Map<string, PromiseWithResolvers<string>>(); // by the pages' origin

  constructor(onlyListens: boolean) {
    this.onlyListens = onlyListens;
  }

  joined(link: Link, address: string): void {
    this.#address = address;
    this.#link.connected(link);
  }

  tell(message: ToGuest): void {
    this.#link.send(encodeFrame(message));
  }

  address(): string {
    return this.#address;
  }

  pageAddress(origin: string): Promise<string> {
    const known = this.#pageAddresses.get(origin);
    if (known) return known.promise;
    const address = Promise.withResolvers<string>();
    // Stored before the guest is asked, so a second request for the same origin waits for the same
    // answer and sends no second `listen`.
    this.#pageAddresses.set(origin, address);
    this.tell({ type: 'listen', origin });
    return address.promise;
  }

  listening({ origin, address }: Listening): void {
    // An answer for an origin that nobody asked about is ignored, and a repeated one changes
    // nothing.
    this.#pageAddresses.get(origin)?.resolve(address);
  }
}
