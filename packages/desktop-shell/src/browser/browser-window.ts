import type { WindowState } from '../contract.ts';
import { WindowPage } from '../pages/window-page.ts';
import type { PageSurroundings } from '../pages/window-page.ts';
import type { PageServer, PageStart } from '../pages/page-server.ts';
import type { Browser } from './browser.ts';
import type { BrowserSession, Fields } from './browser-pipe.ts';
import { listenToConsole } from './console-lines.ts';

const STATE_MILLISECONDS = 2000; // the protocol doesn't tell when a window moves

export interface BrowserPlace {
  readonly server: PageServer;
  readonly browser: Browser;
  readonly session: BrowserSession;
}

/** A window of the browser that this program drives. */
export class BrowserWindow extends WindowPage {
  readonly #server: PageServer;
  readonly #browser: Browser;
  readonly #page: BrowserSession;
  #state: WindowState = {
    bounds: { x: 0, y: 0, width: 0, height: 0 },
    maximized: false,
    fullScreen: false,
  };
  #stateTimer: NodeJS.Timeout | undefined;
  #isLeaving = false; // another document is to come; otherwise the window is to close
  #mayLeave = false; // the main process wants another document
  #staying: Promise<void> | undefined; // settles once the browser knows that the page stays

  constructor(pages: PageSurroundings, route: string, { server, browser, session }: BrowserPlace) {
    super(pages, route);
    this.#server = server;
    this.#browser = browser;
    this.#page = session;
    this.#listen();
  }

  async open(start: PageStart, state: WindowState | undefined): Promise<void> {
    this.#server.admit(this, start);
    await Promise.all(
      ['Page', 'Runtime', 'Log'].map((domain) => this.#page.send(`${domain}.enable`)),
    );
    if (state) await this.#apply(state);
    await this.#readState();
    this.#stateTimer = setInterval(() => {
      this.#readState().catch(() => {}); // the window has just closed
    }, STATE_MILLISECONDS).unref();
    await this.#navigate();
  }

  async load(route: string): Promise<void> {
    this.route = route;
    await this.#navigate();
  }

  async reload(): Promise<void> {
    await this.#leave('Page.reload');
  }

  async focus(): Promise<void> {
    await this.#page.send('Page.bringToFront');
  }

  async close(): Promise<void> {
    if (this.isClosed) return;
    const closed = new Promise<void>((resolve) => {
      this.once('closed', () => resolve());
    });
    const { targetId } = this.#page;
    // The browser refuses this while the window closes by itself.
    this.#browser.pipe.browser.send('Target.closeTarget', { targetId }).catch(() => {});
    await closed;
  }

  async state(): Promise<WindowState> {
    if (!this.isClosed) await this.#readState();
    return this.#state;
  }

  async terminate(): Promise<void> {
    if (this.isGone) return;
    const ended = new Promise<void>((resolve) => {
      this.once('gone', () => resolve()).once('closed', () => resolve());
    });
    this.#crash().catch(() => {}); // a dead page doesn't answer
    await ended;
  }

  async #crash(): Promise<void> {
    await this.#page.send('Page.stopLoading');
    await this.#page.send('Page.crash').catch((error: Error) => {
      // The page is on its way to another document once more.
      if (error.message.includes('pending navigations')) return this.#crash();
    });
  }

  /** Shows the route. Its address may hold a key, which stands in no command line this way. */
  async #navigate(): Promise<void> {
    const url = this.#server.addressOf(this);
    const { loaderId, errorText } = await this.#leave('Page.navigate', { url });
    // Only the fragment changed, so the page stays. With an error, another load has taken the place of this one.
    if (!loaderId && !errorText) this.#mayLeave = false;
  }

  async #leave(method: string, params?: Fields): Promise<Fields> {
    this.#mayLeave = true;
    this.expectDocument();
    await this.#staying; // until then the browser ignores it
    return this.#page.send(method, params);
  }

  async #apply(state: WindowState): Promise<void> {
    this.#state = state; // a maximized window doesn't tell its normal bounds
    const { bounds, maximized, fullScreen } = state;
    const { x: left, y: top, width, height } = bounds;
    await this.#setBounds({ left, top, width, height });
    // The browser takes a state and bounds only one after the other.
    if (maximized) await this.#setBounds({ windowState: 'maximized' });
    if (fullScreen) await this.#setBounds({ windowState: 'fullscreen' });
  }

  async #setBounds(bounds: Fields): Promise<void> {
    const { windowId } = await this.#readWindow();
    await this.#browser.pipe.browser.send('Browser.setWindowBounds', { windowId, bounds });
  }

  async #readState(): Promise<void> {
    const { left: x, top: y, width, height, windowState } = (await this.#readWindow())['bounds'];
    const isNormal = windowState === 'normal';
    this.#state = {
      bounds: isNormal ? { x, y, width, height } : this.#state.bounds,
      maximized: windowState === 'maximized',
      fullScreen: windowState === 'fullscreen',
    };
  }

  #readWindow(): Promise<Fields> {
    const { targetId } = this.#page;
    return this.#browser.pipe.browser.send('Browser.getWindowForTarget', { targetId });
  }

  #listen(): void {
    const page = this.#page;
    listenToConsole(page, (line) => this.emit('console', line));
    page.on('crashed', ({ status, errorCode }) => {
      this.#staying = undefined;
      this.pageGone({ reason: status, exitCode: errorCode });
    });
    page.on('destroyed', ({ isLost = false }) => {
      clearInterval(this.#stateTimer);
      this.windowClosed(isLost);
    });
    this.#listenToNavigation();
  }

  #listenToNavigation(): void {
    const page = this.#page;
    const onMain = (event: string, handler: () => void) => {
      page.on(event, ({ frameId }) => {
        if (frameId === page.targetId) handler();
      });
    };
    const leaves = () => (this.#isLeaving = true);
    onMain('Page.frameRequestedNavigation', leaves); // by the page
    onMain('Page.frameStartedNavigating', leaves); // by the person
    onMain('Page.frameStoppedLoading', () => {
      this.#isLeaving = false;
      // "Back" would lead to the blank page that the window began with. Any earlier, the browser may refuse this.
      page.send('Page.resetNavigationHistory').catch(() => {}); // the window has just closed
    });
    page.on('Page.frameNavigated', ({ frame }) => {
      const isMainFrame = frame.id === page.targetId;
      if (isMainFrame) this.#mayLeave = false;
      if (!frame.unreachableUrl) return;
      const errorDescription = 'The page could not be reached.';
      const url = frame.unreachableUrl.replace(/#~k=.*/, ''); // the key of a page that never ran still works
      this.emit('load-failed', { errorDescription, url, isMainFrame });
    });

    page.on('Page.javascriptDialogOpening', ({ type }) => {
      if (type === 'beforeunload') this.#staying = this.#answerHold().catch(() => {}); // the window is gone
    });
  }

  // The page holds its window, and stands still until this is answered.
  async #answerHold(): Promise<void> {
    const accept = this.#mayLeave;
    const isClosing = !this.#isLeaving;
    await this.#page.send('Page.handleJavaScriptDialog', { accept });
    if (accept) return;
    await this.#page.send('Runtime.evaluate', { expression: '0' }); // comes after what the page tells the browser
    if (isClosing) this.emit('closing');
  }
}
