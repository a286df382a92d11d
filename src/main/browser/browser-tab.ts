import { messageOf, randomUuid } from '@zorlen/core';
import type { WebView } from '@zorlen/desktop-shell';
import type { BrowserVisit, TabState } from '@zorlen/page-channels';
import type { ReadCommand } from '@zorlen/page-channels/browser-commands';
import { webAddress } from './browser-address.ts';

/** What a tab needs of the host. */
export interface TabSurroundings {
  openView(): Promise<WebView>;
  /** Starts the pictures of the view for whoever holds the lease, which go on until the returned function is called. */
  show(view: WebView, leaseId: string): () => void;
  changed(): void;
  visited(page: BrowserVisit): void;
}

/** The part of the window where a tab is shown. */
interface Lease {
  readonly id: string;
  readonly width: number;
  readonly height: number;
  readonly pixelRatio: number;
}

const wantsPassword =
  'This site asks for a name and a password, which can’t be entered here. Open it in your own browser.';
const loadFailed = 'Couldn’t load this page. Check the address and your connection, then reload.';

/** A page of the web. It has a view from its first address on. */
export class BrowserTab {
  readonly #host: TabSurroundings;
  #state: TabState = {
    id: randomUuid(),
    url: '',
    title: '',
    isLoading: false,
    canGoBack: false,
    canGoForward: false,
    zoom: 1,
  };
  #opening: Promise<WebView> | undefined;
  #view: WebView | undefined;
  #navigationId = 0;
  #isNavigating = false; // until then the view tells of the page before
  #isClosed = false;
  #lease: Lease | undefined;
  #stopShowing: (() => void) | undefined;

  constructor(host: TabSurroundings) {
    this.#host = host;
  }

  get state(): TabState {
    return this.#state;
  }

  get view(): WebView | undefined {
    return this.#view;
  }

  get isShown(): boolean {
    return this.#lease !== undefined;
  }

  get navigationId(): number {
    return this.#navigationId;
  }

  async navigate(address: string): Promise<void> {
    const { href } = webAddress(address);
    const id = ++this.#navigationId;
    this.#isNavigating = true;
    this.#update({ url: href, isLoading: true, error: undefined, matches: undefined });
    const isLast = () => id === this.#navigationId && !this.#isClosed;
    let error: string | undefined;
    try {
      const view = await this.#open();
      if (isLast()) await view.load(href);
    } catch (failure) {
      const message = messageOf(failure);
      if (message.includes('ERR_INVALID_AUTH_CREDENTIALS')) error = wantsPassword;
      else if (!message.includes('ERR_ABORTED')) error = this.#view ? loadFailed : message;
    }
    if (!isLast()) return;
    this.#isNavigating = false;
    if (error === undefined) return this.#follow();
    this.#hide();
    this.#update({ isLoading: false, error });
  }

  async reload(): Promise<void> {
    if (this.#state.error === undefined) await this.#view?.reload();
    else void this.navigate(this.#state.url);
  }

  async stop(): Promise<void> {
    this.#navigationId += 1;
    this.#isNavigating = false;
    this.#update({ isLoading: false });
    await this.#view?.stop();
  }

  async zoom(factor: number): Promise<void> {
    this.#update({ zoom: factor });
    await this.#view?.zoom(factor);
  }

  async find({ text, forward, next }: ReadCommand<'find'>): Promise<void> {
    const matches = await this.#view?.find(text, { forward, next });
    this.#update({ matches: text === '' ? undefined : matches });
  }

  /** A tab without a page, or without one that came, stays hidden. */
  async place(command: ReadCommand<'viewport'>, pixelRatio: number): Promise<void> {
    const { leaseId: id, visible, width, height } = command;
    if (!visible && id !== this.#lease?.id) return; // somebody else shows it now
    const { url, error } = this.#state;
    if (!visible || error !== undefined || url === '' || width < 1 || height < 1) {
      return this.#hide();
    }
    if (id !== this.#lease?.id) this.#hide();
    const lease = { id, width: Math.floor(width), height: Math.floor(height), pixelRatio };
    this.#lease = lease;
    const view = await this.#opening?.catch(() => undefined); // then the tab tells the error
    if (!view || this.#lease !== lease) return;
    await view.resize(lease);
    if (this.#lease === lease) this.#stopShowing ??= this.#host.show(view, id);
  }

  detach(leaseId: string): void {
    if (this.#lease?.id === leaseId) this.#hide();
  }

  close(): void {
    this.#isClosed = true;
    this.#hide();
    this.#opening?.then((view) => view.close()).catch(() => {}); // it never opened, or its browser has ended
  }

  #hide(): void {
    this.#lease = undefined;
    this.#stopShowing?.();
    this.#stopShowing = undefined;
  }

  async #open(): Promise<WebView> {
    this.#opening ??= this.#host.openView();
    try {
      const view = await this.#opening;
      if (view !== this.#view) {
        this.#view = view;
        view.on('changed', () => this.#follow());
        view.once('closed', () => this.#viewEnded());
        if (this.#state.zoom !== 1) await view.zoom(this.#state.zoom);
      }
      return view;
    } catch (error) {
      this.#opening = undefined;
      throw error;
    }
  }

  #viewEnded(): void {
    this.#opening = undefined;
    this.#view = undefined;
    this.#hide();
    this.#update({ isLoading: false, error: loadFailed });
  }

  #follow(): void {
    if (this.#isNavigating || !this.#view) return;
    const { url, ...place } = this.#view.place;
    if (!/^https?:/.test(url)) return this.#update(place); // as the page of an error
    const isSame = url === this.#state.url;
    this.#update({ ...place, url, matches: isSame ? this.#state.matches : undefined });
    if (!place.isLoading) this.#host.visited({ url, title: place.title });
  }

  #update(change: Partial<TabState>): void {
    if (this.#isClosed) return;
    this.#state = { ...this.#state, ...change };
    this.#host.changed();
  }
}
