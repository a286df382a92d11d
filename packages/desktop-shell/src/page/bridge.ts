/*
 * Carries the page's calls, posts and ports over one link to the main process. Outgoing messages
 * pass through `#tell`, and incoming ones arrive at `receive`, which settles calls, queues posts
 * or connects ports. Ports come with posts: the page reports each as attached, and a later 'dial'
 * notice tells it where to connect. Posts wait until `ready`, and `closed` ends everything that is
 * still open.
 */
import type { LastWork, PageBridge } from '../page-bridge.ts';
import type { FromPage, ToPage } from '../pages/protocol.ts';
import type { Notice } from '../ports/notices.ts';
import { encodeFrame } from '../wire/frames.ts';
import type { Message } from '../wire/frames.ts';
import { LateLink } from '../wire/links.ts';
import type { Link, LinkReceiver } from '../wire/links.ts';
import { runHandler } from '../wire/run-handler.ts';
import { PagePort } from './page-port.ts';

type Handler = Parameters<PageBridge['on']>[1];

export interface BridgeOptions {
  arguments: readonly string[];
  debug: boolean;
  isInOwnBrowser: boolean;
  /** Connects to the far end of a port end of this page. */
  dial(address: string, end: string, receiver: LinkReceiver): Promise<Link>;
  /** Has the person asked before the page goes away. */
  holdWindow(hold: boolean): void;
  /** The page has lost the main process. It may have been replaced by another document of the same window. */
  lost(isReplaced: boolean, work: LastWork): void;
}

/** The page's half of the conversation with the main process. */
export class Bridge implements PageBridge, LinkReceiver {
  readonly arguments: readonly string[];
  readonly debug: boolean;
  readonly isInOwnBrowser: boolean;
  readonly holdWindow: (hold: boolean) => void;
  /**
   * Whoever makes the bridge has to connect this, with the bridge itself as the receiver of the
   * other direction.
   */
  readonly toMain = new LateLink();
  readonly #dial: BridgeOptions['dial'];
  readonly #lost: BridgeOptions['lost'];
  readonly #ports = new Map<string, PagePort>();
  readonly #handlers = new Map<string, Set<Handler>>();
  /**
   * Calls without an answer so far, by the id that the answer will repeat.
   */
  readonly #calls = new Map<number, PromiseWithResolvers<unknown>>();
  #lastCall = 0;
  #posts: { channel: string; value: unknown; ports: MessagePort[] }[] = [];
  #isReady = false;
  #isReplaced = false;
  /**
   * For a page that never calls `onLost`: nothing to save and nothing unsaved.
   */
  #lastWork: LastWork = { save: async () => undefined, listUnsaved: async () => [] };

  constructor(options: BridgeOptions) {
    this.arguments = options.arguments;
    this.debug = options.debug;
    this.isInOwnBrowser = options.isInOwnBrowser;
    this.holdWindow = options.holdWindow;
    this.#dial = options.dial;
    this.#lost = options.lost;
  }

  invoke(channel: string, value: unknown): Promise<unknown> {
    const id = ++this.#lastCall;
    const call = Promise.withResolvers<unknown>();
    // Sent before the call is noted, so a value that can't be encoded throws here and leaves no
    // entry behind.
    this.#tell({ type: 'invoke', id, channel, value });
    this.#calls.set(id, call);
    return call.promise;
  }

  send(channel: string, value: unknown): void {
    this.#tell({ type: 'send', channel, value });
  }

  /**
   * Handlers form a set, so adding the same function twice to a channel calls it once, and one
   * removal is enough.
   */
  on(channel: string, handler: Handler): () => void {
    const handlers = this.#handlers.get(channel) ?? new Set();
    this.#handlers.set(channel, handlers.add(handler));
    return () => handlers.delete(handler);
  }

  onLost(work: LastWork): void {
    // Replaces the work given before; just the latest is passed on.
    this.#lastWork = work;
  }

  expose(name: string, value: unknown): void {
    // Without `writable` and `configurable`, the global can be neither changed nor removed.
    // Exposing another value under the same name throws.
    Object.defineProperty(globalThis, name, { value, enumerable: true });
  }

  reportPlace(place: { route: string; title: string }): void {
    this.#tell({ type: 'place', ...place });
  }

  /** The document's scripts have run, so whoever wants to listen does. */
  ready(): void {
    this.#isReady = true;
    this.#deliverPosts();
  }

  receive({ data, ports }: Message): void {
    const message = data as ToPage;
    switch (message.type) {
      case 'dial':
        // Needs no waiting, as a failed connection is dealt with inside.
        void this.#connect(message);
        break;
      case 'gone':
        this.#ports.get(message.end)?.closed();
        break;
      case 'answer':
        this.#settled(message.id)?.resolve(message.value);
        break;
      case 'refusal':
        this.#settled(message.id)?.reject(new Error(message.message));
        break;
      case 'post':
        // Ports are taken at once, even if the post has to wait, so that connecting them doesn't
        // depend on the page's scripts.
        this.#posts.push({ ...message, ports: ports.map((ticket) => this.#takePort(ticket)) });
        if (this.#isReady) this.#deliverPosts();
        break;
      case 'ping':
        this.#tell({ type: 'pong' });
        break;
      case 'replaced':
        // Just noted. It counts when the connection closes, where it tells a replaced document
        // from a lost program.
        this.#isReplaced = true;
    }
  }

  /** The main process has ended, or holds another document for this window's page. */
  closed(): void {
    // Both are needed: ending the link tells the far side, and `closed` tells the port on this
    // side.
    for (const port of this.#ports.values()) {
      port.link.end();
      port.closed();
    }
    // No answer can come any more, so whoever awaits one gets an error instead of waiting forever.
    for (const call of this.#calls.values())
      call.reject(new Error('Qiv no longer listens to this page.'));
    this.#calls.clear();
    this.#lost(this.#isReplaced, this.#lastWork);
  }

  #tell(message: FromPage): void {
    this.toMain.send(encodeFrame(message));
  }

  /**
   * Takes the call out, so a second answer with the same id, or one with an unknown id, has no
   * effect.
   */
  #settled(id: number): PromiseWithResolvers<unknown> | undefined {
    const call = this.#calls.get(id);
    this.#calls.delete(id);
    return call;
  }

  #deliverPosts(): void {
    // The queue is emptied before any handler runs, so a delivery that starts meanwhile can't
    // repeat these posts.
    for (const { channel, value, ports } of this.#posts.splice(0)) {
      const handlers = Array.from(this.#handlers.get(channel) ?? []); // they may leave as they are called
      for (const handler of handlers) runHandler(() => handler(value, ports));
      // Without a handler nobody could ever use or close these ports, so they are closed here.
      if (handlers.length === 0) for (const port of ports) port.close();
    }
  }

  #takePort(ticket: string): MessagePort {
    // The end's name is the part before the first dot: a ticket 'a.b' gives 'a'.
    const [end = ''] = ticket.split('.');
    const port = new PagePort(() => {
      // `delete` is true just the first time, so the main process hears of the drop once at most.
      if (this.#ports.delete(end)) this.#tell({ type: 'drop', end });
    });
    this.#ports.set(end, port);
    this.#tell({ type: 'attach', end });
    return port.given;
  }

  async #connect({ end, address }: Notice & { type: 'dial' }): Promise<void> {
    const port = this.#ports.get(end);
    // The port may have been dropped while the notice was on its way.
    if (!port) return;
    try {
      const link = await this.#dial(address, end, port);
      // Reported only after the dial has succeeded, and before the port may use the link.
      this.#tell({ type: 'linked', end });
      port.link.connected(link);
    } catch {
      // For the page, a far end that can't be reached is the same as one that has gone.
      port.closed();
    }
  }
}
