import type { ShellPort, ShellWindow, WindowEvents, WindowState } from '../contract.ts';
import { TypedEmitter } from '../emitter.ts';
import { readTicket } from '../ports/end-names.ts';
import { movablePorts } from '../ports/port.ts';
import type { Holder, PortRegistry } from '../ports/registry.ts';
import { encodeData, encodeFrame, frameOf, withOwnBytes } from '../wire/frames.ts';
import type { Frame } from '../wire/frames.ts';
import type { Link, LinkReceiver } from '../wire/links.ts';
import type { WebSocketLike } from '../wire/web-socket-link.ts';
import { HangWatch } from './hang-watch.ts';
import type { PageChannels } from './page-channels.ts';
import type { FromPage, ToPage } from './protocol.ts';

/** One loaded document and its connection. */
interface PageDocument {
  holder: Holder;
  link: Link;
}

export interface PageSurroundings {
  registry: PortRegistry;
  channels: PageChannels;
}

/** The page of a window, whatever kind of window it is in. */
export abstract class WindowPage extends TypedEmitter<WindowEvents> implements ShellWindow {
  static #lastId = 0;

  readonly id = ++WindowPage.#lastId;
  route: string;
  title = '';
  readonly #registry: PortRegistry;
  readonly #channels: PageChannels;
  readonly #hangWatch: HangWatch;
  #document: PageDocument | undefined;
  #waiting: { frame: Frame; tickets: string[] }[] = []; // for a document to connect
  #loading = Promise.withResolvers<void>(); // until a document connects, or none will soon
  #hadDocument = false;
  #isGone = false;
  #isClosed = false;

  constructor({ registry, channels }: PageSurroundings, route: string) {
    super();
    this.#registry = registry;
    this.#channels = channels;
    this.route = route;
    this.#hangWatch = new HangWatch(
      () => this.#document?.link.send(encodeFrame({ type: 'ping' } satisfies ToPage)),
      (hangs) => {
        if (hangs) this.#loading.resolve();
        // A page that takes long to load, or whose link nobody has opened yet, isn't stuck.
        if (!hangs) this.emit('responsive');
        else if (this.#document) this.emit('unresponsive');
      },
    );
  }

  abstract load(route: string): Promise<void>;
  abstract reload(): Promise<void>;
  abstract focus(): Promise<void>;
  abstract close(): Promise<void>;
  abstract state(): Promise<WindowState>;
  abstract terminate(): Promise<void>;

  post(channel: string, value: unknown, ports: readonly ShellPort[] = []): void {
    if (this.#isGone) throw new Error('The page is gone.');
    const movable = movablePorts(ports);
    const message = withOwnBytes(encodeData({ type: 'post', channel, value } satisfies ToPage));
    const tickets = movable.map((port) => port.handOver());
    this.#waiting.push({ frame: frameOf(message, tickets), tickets });
    this.#deliverWaiting();
  }

  /** A document of this window connects; it takes the place of the one before. */
  accept(linkTo: (receiver: LinkReceiver) => Link, origin = ''): void {
    const holder: Holder = {
      origin,
      tell: (notice) => {
        const isDial = notice.type === 'dial';
        const address = isDial && this.addressFor(notice.address, origin);
        link.send(encodeFrame(isDial ? { ...notice, address } : notice));
      },
    };
    const link = linkTo({
      receive: ({ data }) => this.#hear(document, data as FromPage | null),
      closed: (isLost) => this.#disconnected(document, isLost),
    });
    const document = { holder, link };

    this.#document?.link.send(encodeFrame({ type: 'replaced' } satisfies ToPage));
    this.#dropDocument();
    this.#document = document;
    this.#isGone = false;
    this.#hangWatch.answered();
    this.#deliverWaiting();
    this.connected();
    if (this.#hadDocument) this.emit('navigated');
    this.#hadDocument = true;
    this.#loading.resolve();
  }

  /** Whether the page's bridge can be asked; a page that loads gets as much time as one that works. */
  async answers(): Promise<boolean> {
    await this.#loading.promise;
    return this.#document !== undefined && !this.#hangWatch.hangs;
  }

  /** Whether the page's process has ended, or its window is closed. */
  protected get isGone(): boolean {
    return this.#isGone;
  }

  /** Whether a document is connected. */
  get isShown(): boolean {
    return this.#document !== undefined;
  }

  get isClosed(): boolean {
    return this.#isClosed;
  }

  /** Whether the page has left several pings in a row unanswered. */
  protected get hangs(): boolean {
    return this.#hangWatch.hangs;
  }

  /** A document is to come, also after the page's process has ended. */
  protected expectDocument(): void {
    if (!this.#isGone || this.#isClosed) return;
    this.#isGone = false;
    this.#loading = Promise.withResolvers();
  }

  /** Where a page of the origin dials an address of this computer. */
  protected addressFor(address: string, _origin: string): string {
    return address;
  }

  /** A document that was replaced could go on, for as long as its connection stands. */
  replacedWaits(_connection: WebSocketLike): void {}

  protected connected(): void {}

  /** The document's connection ended: it was left or reloaded, or closed, or is lost without a word of the browser. */
  protected disconnected(_isLost: boolean): void {}

  protected pageGone(details: { reason: string; exitCode?: number }): void {
    this.#leave();
    this.emit('gone', details);
  }

  protected windowClosed(isLost = false): void {
    if (this.#isClosed) return;
    this.#isClosed = true;
    this.#hangWatch.stop();
    this.#leave();
    this.emit('closed', isLost);
  }

  #leave(): void {
    this.#isGone = true;
    this.#dropDocument();
    this.#loading.resolve();
    for (const { tickets } of this.#waiting.splice(0)) {
      for (const ticket of tickets) this.#registry.discard(readTicket(ticket).end);
    }
  }

  #deliverWaiting(): void {
    if (!this.#document) return;
    const { holder, link } = this.#document;
    for (const { frame, tickets } of this.#waiting.splice(0)) {
      for (const ticket of tickets) this.#registry.give(ticket, holder);
      link.send(frame);
    }
  }

  #disconnected(document: PageDocument, isLost = false): void {
    if (this.#document !== document) return;
    this.#dropDocument();
    this.disconnected(isLost);
  }

  #dropDocument(): void {
    if (!this.#document) return;
    this.#document.link.end();
    this.#registry.holderGone(this.#document.holder);
    this.#document = undefined;
    this.#loading = Promise.withResolvers();
  }

  // A page may send anything, and an error here would end the main process.
  #hear({ holder, link }: PageDocument, message: FromPage | null): void {
    switch (message?.type) {
      case 'invoke':
        void this.#answer(link, message);
        break;
      case 'send':
        this.#channels.sent(this, message.channel, message.value);
        break;
      case 'place':
        this.route = String(message.route);
        this.title = String(message.title);
        break;
      case 'pong':
        this.#hangWatch.answered();
        break;
      case 'attach':
      case 'linked':
      case 'drop':
        // A page may speak only for the port ends that it was given.
        if (this.#registry.isHeldBy(holder, message.end)) this.#registry.report(holder, message);
    }
  }

  async #answer(link: Link, { id, channel, value }: FromPage & { type: 'invoke' }): Promise<void> {
    const tell = (message: ToPage) => link.send(frameOf(withOwnBytes(encodeData(message)), []));
    try {
      tell({ type: 'answer', id, value: await this.#channels.invoked(this, channel, value) });
    } catch (error) {
      tell({
        type: 'refusal',
        id,
        message: error instanceof Error ? error.message : String(error),
      });
    }
  }
}
