import { randomBytes } from 'node:crypto';
import type { IncomingMessage, Server, ServerResponse } from 'node:http';
import type { PageFiles } from '../contract.ts';
import { linkWebSocket } from '../wire/web-socket-link.ts';
import { acceptWebSocket, refuse, ticketsOf } from '../wire/web-socket-server.ts';
import type { Upgrade } from '../wire/web-socket-server.ts';
import { isOfAnotherUser } from './other-users.ts';
import type { LinkStorage } from './link-storage.ts';
import { listenOnSavedPort, openLinkOrigin, pageOrigin } from './page-listeners.ts';
import type { PageListeners } from './page-listeners.ts';
import { WAY_ON } from './old-link.ts';
import { buildPageScript } from './page-script.ts';
import { PortRelay, RELAY_PATH } from './port-relay.ts';
import type { Boot } from './protocol.ts';
import { serveFile } from './static-files.ts';
import type { WindowPage } from './window-page.ts';

/** What a window's documents learn when they start. */
export interface PageStart {
  arguments: readonly string[];
  preload?: string; // a file
}

/** What else holds for a page in the person's own browser. */
export interface LinkTerms {
  origin: string;
  storage: LinkStorage;
  isOnCommandLine: boolean; // its address, where every user of this computer can read it
}

interface AdmittedWindow extends PageStart, Partial<LinkTerms> {
  page: WindowPage;
  key: string;
  keyWasShown: boolean; // in an address, so it works once
  document: string; // the ticket of the newest document
}

export const BLANK_PAGE = '/~shell/blank';
export const PRIVATE_BLANK_PAGE = '/~shell/blank-private';
export const DIALOG_PAGE = '/~shell/dialog';

const BRIDGE_SCRIPT = '/~shell/bridge.js';
const BRIDGE_TAG = `<script src="${BRIDGE_SCRIPT}"></script>`;
// Without the colours, a dark window would begin with a white flash.
const HTML = '<!doctype html><meta name="color-scheme" content="light dark"><title>Qiv</title>';
const ownPages: Record<string, string> = {
  [BLANK_PAGE]: HTML,
  [PRIVATE_BLANK_PAGE]: HTML,
  [DIALOG_PAGE]: HTML + BRIDGE_TAG,
};

/** The name of an earlier run, as in a bookmark. */
const oldLinkHost = /^qiv-[0-9a-f]{16}\.localhost:\d+$/;

// Pages of other origins may neither read nor frame ours, and ours may share memory with workers.
const pageHeaders = {
  'cross-origin-opener-policy': 'same-origin',
  'cross-origin-embedder-policy': 'require-corp',
  'cross-origin-resource-policy': 'same-origin',
  'content-security-policy': "frame-ancestors 'none'",
  'cache-control': 'no-cache',
  'referrer-policy': 'no-referrer',
  'x-content-type-options': 'nosniff',
};

/**
 * Serves the pages on the loopback interface, where every website and every user of this computer
 * can call. Its files are no secret; everything else takes the key of a window.
 */
export class PageServer {
  /** Of the pages in the browser that this program drives. What they store belongs to it. */
  readonly origin: string;
  files: PageFiles = { fileFor: () => undefined, headers: () => ({}) }; // until the program has some
  readonly #port: number;
  readonly #origins: Set<string>;
  readonly #servers: Server[] = [];
  readonly #proof = newSecret();
  readonly #script = buildPageScript();
  readonly #preloads: string[] = [];
  readonly #windows = new Map<string, AdmittedWindow>(); // by key
  readonly #newest = new WeakMap<WindowPage, AdmittedWindow>(); // whose document connected last
  readonly #relay = new PortRelay();
  #linkOrigin: Promise<string> | undefined;

  static async start(dataFolder: string): Promise<PageServer> {
    return new PageServer(await listenOnSavedPort(dataFolder));
  }

  private constructor({ port, servers }: PageListeners) {
    this.origin = pageOrigin(port);
    this.#port = port;
    this.#origins = new Set([this.origin]);
    this.#answerAt(servers);
  }

  /** Of the pages in the person's own browser, in this run alone. */
  linkOrigin(): Promise<string> {
    return (this.#linkOrigin ??= this.#openForLinks());
  }

  /**
   * Lets a window's page in, also by one more key. Gives the address with it. On a command line, it is only for programs of
   * this user.
   */
  admit(page: WindowPage, start: PageStart & Partial<LinkTerms>): string {
    if (start.preload) this.#addressOfPreload(start.preload);
    const key = newSecret();
    const window = { ...start, page, key, keyWasShown: true, document: newSecret() };
    this.#windows.set(key, window);
    page.once('closed', () => {
      for (const [key, window] of this.#windows) {
        if (window.page === page) this.#windows.delete(key);
      }
    });
    return this.#addressWith(window);
  }

  /** Where the page's route is shown; with the window's key, until a document has taken it. */
  addressOf(page: WindowPage): string {
    const window = this.#windows.values().find((window) => window.page === page);
    return window?.keyWasShown
      ? this.#addressWith(window)
      : `${window?.origin ?? this.origin}${page.route}`;
  }

  /** Where a page of the origin reaches an address of this computer, once, though it may be on another one. */
  relayed(address: string, origin: string): string {
    return origin.replace(/^http/, 'ws') + this.#relay.pathTo(address);
  }

  close(): void {
    for (const server of this.#servers) {
      server.close();
      server.closeAllConnections();
    }
  }

  async #openForLinks(): Promise<string> {
    const { origin, servers } = await openLinkOrigin(this.#port);
    this.#origins.add(origin);
    this.#answerAt(servers);
    return origin;
  }

  #answerAt(servers: readonly Server[]): void {
    for (const server of servers) {
      server.on('request', (request, response) => void this.#answer(request, response));
      server.on('upgrade', (request, socket, head) => this.#connect({ request, socket, head }));
      this.#servers.push(server);
    }
  }

  #addressWith({ origin = this.origin, page, key }: AdmittedWindow): string {
    return `${origin}${page.route}#~k=${key}`;
  }

  async #answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    for (const [name, value] of Object.entries(pageHeaders)) response.setHeader(name, value);
    if (!this.#isOwnRequest(request)) {
      const isOldLink = oldLinkHost.test(request.headers.host ?? '');
      if (isOldLink) response.setHeader('content-type', 'text/html; charset=utf-8');
      response.writeHead(403).end(isOldLink ? `${HTML}<p>${WAY_ON}</p>` : undefined);
      return;
    }
    try {
      const { pathname, search } = new URL(request.url!, this.origin);
      if (pathname === '/~shell/boot') this.#boot(request, response);
      else if (request.method !== 'GET') response.writeHead(405).end();
      else if (pathname.startsWith(RELAY_PATH)) this.#relay.answer(pathname, response);
      else if (pathname.startsWith('/~shell/')) await this.#serveOwn(pathname, response);
      else await this.#serveProgramFile(pathname + search, response);
    } catch {
      if (response.headersSent) response.destroy();
      else response.writeHead(404).end();
    }
  }

  // A website that had its name resolve to this computer sends its own name as the host. Browsers that don't tell the
  // site tell the origin at least.
  #isOwnRequest({ headers }: IncomingMessage): boolean {
    const called = `http://${headers.host}`;
    const { origin = called, 'sec-fetch-site': site = 'none' } = headers;
    const isOwnSite = site === 'none' || site === 'same-origin';
    return this.#origins.has(called) && origin === called && isOwnSite;
  }

  /** Swaps a window's key for a new one, and gives its next document what it needs. */
  #boot(request: IncomingMessage, response: ServerResponse): void {
    const window = this.#windows.get(String(request.headers['x-qiv-key']));
    const isTheirs =
      window?.keyWasShown && window.isOnCommandLine && isOfAnotherUser(request.socket);
    if (request.method !== 'POST' || !window || isTheirs) {
      response.writeHead(403).end();
      return;
    }
    if (window.keyWasShown) {
      this.#windows.delete(window.key);
      Object.assign(window, { key: newSecret(), keyWasShown: false });
      this.#windows.set(window.key, window);
    }
    window.document = newSecret();
    const boot: Boot = {
      key: window.key,
      document: window.document,
      arguments: window.arguments,
      debug: process.env['QIV_SHELL_DEBUG'] === '1',
      preload: window.preload ? this.#addressOfPreload(window.preload) : '',
      proof: this.#proof,
      isElsewhere: window.page.isShown && this.#newest.get(window.page) !== window,
      ...(window.storage && { storage: window.storage.carried }),
    };
    response.setHeader('content-type', 'application/json');
    response.end(JSON.stringify(boot));
  }

  /** The bridge asks for its preload script late, and the parser stands still until it is there. */
  #preloadHints(): string {
    return this.#preloads
      .map((file) => `<link rel="preload" as="script" href="${this.#addressOfPreload(file)}">`)
      .join('');
  }

  #addressOfPreload(file: string): string {
    if (!this.#preloads.includes(file)) this.#preloads.push(file);
    return `/~shell/preload/${this.#preloads.indexOf(file)}`;
  }

  async #serveOwn(path: string, response: ServerResponse): Promise<void> {
    const preload = this.#preloads[Number(/^\/~shell\/preload\/(\d+)$/.exec(path)?.[1])];
    if (preload) {
      await serveFile(response, preload);
      return;
    }
    const isScript = path === BRIDGE_SCRIPT;
    const text = isScript ? this.#script : ownPages[path];
    if (text === undefined) {
      response.writeHead(404).end();
      return;
    }
    response.setHeader('content-type', `text/${isScript ? 'javascript' : 'html'}; charset=utf-8`);
    response.end(text);
  }

  async #serveProgramFile(address: string, response: ServerResponse): Promise<void> {
    const file = this.files.fileFor(address);
    if (!file) {
      response.writeHead(404).end();
      return;
    }
    for (const [name, value] of Object.entries(this.files.headers(file))) {
      response.setHeader(name, value);
    }
    await serveFile(response, file, BRIDGE_TAG + this.#preloadHints());
  }

  #connect(upgrade: Upgrade): void {
    const { request, socket } = upgrade;
    const isOwn = this.#isOwnRequest(request) && request.headers.origin !== undefined;
    if (isOwn && request.url!.startsWith(RELAY_PATH)) {
      this.#relay.connect(upgrade);
      return;
    }
    const [key = '', document] = ticketsOf(request);
    const window = this.#windows.get(key);
    if (isOwn && request.url === '/~shell/waiting' && window) {
      acceptWebSocket(upgrade, (webSocket) => {
        webSocket.addEventListener('error', () => {}); // 'close' follows
        window.page.replacedWaits(webSocket);
      });
      return;
    }
    if (!isOwn || request.url !== '/~shell/bridge' || !window || window.document !== document) {
      refuse(socket);
      return;
    }
    window.document = newSecret();
    this.#newest.set(window.page, window);
    acceptWebSocket(upgrade, (webSocket) => {
      window.page.accept((receiver) => linkWebSocket(webSocket, receiver), request.headers.origin);
    });
  }
}

function newSecret(): string {
  return randomBytes(24).toString('hex');
}
