import type { BrowserPipe } from './browser/browser-pipe.ts';
import { BrowserWindow } from './browser/browser-window.ts';
import { Browser } from './browser/browser.ts';
import { rewriteHeaders } from './browser/header-rewrites.ts';
import type { HeaderRewrite } from './browser/header-rewrites.ts';
import { BrowserFailedError } from './browser/browser-failed-error.ts';
import { watchGraphics } from './browser/graphics-watch.ts';
import { WindowClosedError } from './browser/window-closed-error.ts';
import type {
  PageFiles,
  Rectangle,
  ShellWindow,
  Splash,
  WindowOptions,
  WindowState,
} from './contract.ts';
import { askPage } from './pages/ask-page.ts';
import { LinkStorage } from './pages/link-storage.ts';
import { LinkWindow } from './pages/link-window.ts';
import { PageChannels } from './pages/page-channels.ts';
import { DIALOG_PAGE, PageServer } from './pages/page-server.ts';
import type { PageStart } from './pages/page-server.ts';
import type { PageSurroundings, WindowPage } from './pages/window-page.ts';
import type { MainPorts } from './ports/main-ports.ts';
import { runFirst } from './system/commands.ts';
import { profileFolder } from './stored-pages.ts';
import { platform } from './system/platform.ts';

const MOST_FAILURES = 2; // then a person's own browser is asked for

export interface ShellOptions {
  /** Keeps the browser's profile and the pages' port, so one process at a time may use it. */
  dataFolder: string;
  /** The person's choice; without it, or when it doesn't work, any browser that can be driven. */
  browserProgram?: string;
  headless?: boolean;
  /** Variables that no other program gets than this one, when it starts again. */
  restartEnvironment?: Readonly<Record<string, string>>;
  /** Takes the place of the shell's own way to start the program again once this process has ended. */
  relaunch?(args: readonly string[]): void;
  /** Hears what this computer can't do. */
  warn?(message: string): void;
}

/** The pages of the program, and the browser that shows them where there is one. */
export class Windows {
  readonly channels = new PageChannels();
  readonly #pages: PageSurroundings;
  readonly #options: ShellOptions;
  readonly #open = new Set<WindowPage>();
  readonly #rewrites: HeaderRewrite[] = [];
  readonly #graphicsGone: (() => void)[] = [];
  readonly #linkStorage: LinkStorage;
  /** The browser that knows of them. */
  #rewriting: BrowserPipe | undefined;
  #server: Promise<PageServer> | undefined;
  /** How often in a row a browser ended before it showed a window. */
  #failures = 0;
  #browser: Promise<Browser | undefined> | undefined;

  constructor(ports: MainPorts, options: ShellOptions) {
    this.#linkStorage = new LinkStorage(options.dataFolder);
    this.#pages = { registry: ports.registry, channels: this.channels };
    this.#options = options;
    this.channels.on('~keep-storage', (page, values) => {
      if (page instanceof LinkWindow) this.#linkStorage.keep(values);
    });
  }

  async serve(files: PageFiles): Promise<{ origin: string }> {
    const server = await this.#startServer();
    server.files = files;
    return { origin: server.origin };
  }

  async showSplash(splash: Splash): Promise<void> {
    const browser = await this.#browser; // whoever opens a window starts it, and has to hear that a person closed it
    await browser?.showSplash(splash);
  }

  async open(options: WindowOptions): Promise<ShellWindow> {
    const browser = await this.#startBrowser();
    if (!browser) return this.#offerLink(options);
    try {
      return await this.#openWindow(browser, options);
    } catch (error) {
      if (!(error instanceof BrowserFailedError)) throw error;
      this.#noteFailure(error);
      return this.open(options);
    }
  }

  async origin(): Promise<string> {
    return (await this.#startServer()).origin;
  }

  /** The person's choice comes first. */
  get browserPrograms(): readonly string[] {
    const { browserProgram } = this.#options;
    return [...(browserProgram ? [browserProgram] : []), ...platform.browsers];
  }

  rewriteRequests(rewrite: HeaderRewrite): void {
    if (rewrite.origins.length === 0) return;
    this.#rewrites.push(rewrite);
    // A browser that is there hears of it before it is told to show a page.
    this.#browser?.then((browser) => browser && this.#rewriteIn(browser)).catch(() => {}); // it has ended
  }

  onGraphicsGone(handler: () => void): void {
    this.#graphicsGone.push(handler);
  }

  /**
   * Has the bridge of a page do something: of the wanted one, or of any, or of one made for it. Gives nothing once the
   * signal aborts.
   */
  async ask(
    channel: string,
    question: unknown,
    wanted?: ShellWindow,
    signal?: AbortSignal,
  ): Promise<unknown> {
    const page = await this.#answeringPage(wanted);
    if (page) return askPage(this.channels, page, channel, question, signal);

    const browser = await this.#startBrowser();
    if (!browser) throw new Error('There is no window to ask in.');
    const state = smallState(await browser.workAreas());
    const window = await this.#openWindow(browser, { route: DIALOG_PAGE, arguments: [], state });
    try {
      return await askPage(this.channels, window, channel, question, signal);
    } finally {
      await window.close();
    }
  }

  async copyText(text: string): Promise<void> {
    const page = await this.#answeringPage();
    if (!page) throw new Error('There is no page that could copy.');
    await askPage(this.channels, page, '~copy-text', text);
  }

  async workAreas(): Promise<Rectangle[]> {
    const browser = await this.#startBrowser();
    return browser ? browser.workAreas() : [];
  }

  async close(): Promise<void> {
    const browser = await this.#browser?.catch(() => undefined);
    await browser?.close();
    for (const page of this.#open) await page.close();
    (await this.#server)?.close();
  }

  async #openWindow(
    browser: Browser,
    { route, state, isPrivate, ...start }: PageStart & Omit<WindowOptions, 'preload'>,
  ): Promise<WindowPage> {
    const server = await this.#startServer();
    let page: BrowserWindow | undefined;
    try {
      const session = await browser.takeWindow(isPrivate);
      page = new BrowserWindow(this.#pages, route, { server, browser, session });
      this.#keep(page);
      await page.open(start, state);
    } catch (error) {
      throw page?.isClosed || browser.hasEnded ? await browser.closedError() : error;
    }
    this.#failures = 0;
    return page;
  }

  async #offerLink({ route, preload, arguments: args }: WindowOptions): Promise<WindowPage> {
    const server = await this.#startServer();
    const start = {
      preload,
      arguments: args,
      origin: await server.linkOrigin(),
      storage: this.#linkStorage,
      isOnCommandLine: platform.hasDisplay(),
    };
    // Without a display, the browser is on another computer. With one, the main process would only hold up the others.
    const relayed = (address: string, origin: string) => server.relayed(address, origin);
    const page = new LinkWindow(
      this.#pages,
      route,
      (page) => server.admit(page, start),
      platform.hasDisplay() ? undefined : relayed,
    );
    this.#keep(page);
    const address = page.newLink();
    console.log(`Open Qiv in your browser (the link works once): ${address}`);
    if (platform.hasDisplay()) await runFirst(platform.openUrl(address)).catch(() => {});
    return page;
  }

  async #answeringPage(wanted?: ShellWindow): Promise<WindowPage | undefined> {
    const pages = [...this.#open].toReversed(); // the newest first
    const others = pages.filter((page) => page !== wanted);
    for (const page of [...pages.filter((page) => page === wanted), ...others]) {
      if (await page.answers()) return page;
    }
    return undefined;
  }

  #keep(page: WindowPage): void {
    this.#open.add(page);
    page.once('closed', () => this.#open.delete(page));
  }

  #startServer(): Promise<PageServer> {
    return (this.#server ??= PageServer.start(this.#options.dataFolder));
  }

  /** Returns nothing where no browser can be driven or no window can appear. */
  async #startBrowser(): Promise<Browser | undefined> {
    this.#browser ??= this.#launchBrowser();
    try {
      const browser = await this.#browser;
      if (!browser || browser.hasWindows) return browser;
      await browser.close();
    } catch (error) {
      this.#browser = undefined; // told once; another window may stay
      throw error;
    }
    return this.#startBrowser();
  }

  async #launchBrowser(): Promise<Browser | undefined> {
    const { dataFolder, headless = false } = this.#options;
    if (!headless && !platform.hasDisplay()) return undefined;
    if (this.#failures >= MOST_FAILURES) return undefined;
    const { origin } = await this.#startServer();
    const profile = profileFolder(dataFolder);
    let browser: Browser | undefined;
    try {
      browser = await Browser.launch(this.browserPrograms, { profile, headless }, origin);
      if (browser) await this.#rewriteIn(browser);
    } catch (error) {
      if (!(error instanceof BrowserFailedError)) throw error;
      this.#noteFailure(error);
      return this.#launchBrowser();
    }
    if (!browser) {
      this.#options.warn?.('No browser on this computer can be driven. A link takes its place.');
      return undefined;
    }
    const launched = browser;
    watchGraphics(browser, () => {
      for (const handler of this.#graphicsGone) handler();
    });
    browser.onExit(() => {
      // Whoever asks next shall not open again what a person has closed.
      const isClosed = launched.isUnused && !launched.hasFailed;
      this.#browser = isClosed ? Promise.reject(new WindowClosedError()) : undefined;
      this.#browser?.catch(() => {}); // perhaps nobody asks
    });
    return browser;
  }

  #noteFailure(error: BrowserFailedError): void {
    this.#failures += 1;
    const next = this.#failures < MOST_FAILURES ? 'It is started again' : 'A link takes its place';
    this.#options.warn?.(`${error.message} ${next}.`);
  }

  async #rewriteIn(browser: Browser): Promise<void> {
    const { pipe, pageOrigin } = browser;
    if (this.#rewrites.length === 0 || this.#rewriting === pipe) return;
    this.#rewriting = pipe;
    try {
      await rewriteHeaders(pipe.browser, pageOrigin, this.#rewrites);
    } catch (error) {
      throw browser.hasEnded ? await browser.closedError() : error;
    }
  }
}

/** Returns a small place in the middle of the first display. */
function smallState([area = { x: 0, y: 0, width: 1280, height: 800 }]: Rectangle[]): WindowState {
  const [width, height] = [640, 480];
  const x = area.x + Math.round((area.width - width) / 2);
  const y = area.y + Math.round((area.height - height) / 2);
  return { bounds: { x, y, width, height }, maximized: false, fullScreen: false };
}
