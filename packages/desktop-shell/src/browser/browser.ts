import { spawn } from 'node:child_process';
import type { ChildProcess } from 'node:child_process';
import { setTimeout as delay } from 'node:timers/promises';
import type { Rectangle, Splash } from '../contract.ts';
import { BLANK_PAGE, PRIVATE_BLANK_PAGE } from '../pages/page-server.ts';
import { joinScripts } from '../pages/page-script.ts';
import type { BrowserPipe, BrowserSession, Fields } from './browser-pipe.ts';
import { closeBrowser, launchBrowser, unlockProfile, windowArguments } from './launch-browser.ts';
import type { BrowserOptions, RunningBrowser } from './launch-browser.ts';
import { BrowserFailedError } from './browser-failed-error.ts';
import { WindowClosedError } from './window-closed-error.ts';

const EXIT_MILLISECONDS = 1000; // between the last word of a browser and its exit

interface AwaitedWindow {
  readonly url: string;
  readonly opened: PromiseWithResolvers<BrowserSession>;
}

/** The browser process that shows all windows of this program. */
export class Browser {
  readonly pipe: BrowserPipe;
  readonly pageOrigin: string;
  readonly #running: RunningBrowser;
  readonly #options: BrowserOptions;
  readonly #windows = new Map<string, BrowserSession>(); // by target, as the protocol calls them
  readonly #taken = new Set<string>();
  readonly #awaited: AwaitedWindow[] = [];
  #unused: BrowserSession | undefined; // the first window, until somebody takes it
  #opener: ChildProcess | undefined;

  /** Returns nothing when none of the programs can show a window here. */
  static async launch(
    programs: readonly string[],
    options: BrowserOptions,
    pageOrigin: string,
  ): Promise<Browser | undefined> {
    const args = windowArguments(options, pageOrigin + BLANK_PAGE);
    unlockProfile(options.profile);
    const running = await launchBrowser(programs, args);
    if (!running) return undefined;
    const browser = new Browser(running, options, pageOrigin);
    try {
      const firstWindow = browser.#nextWindow(BLANK_PAGE);
      await browser.pipe.browser.send('Target.setDiscoverTargets', { discover: true });
      browser.#unused = await firstWindow;
    } catch {
      throw await browser.closedError(); // it has answered before, so it can be driven
    }
    await browser.#allowPages();
    if (browser.hasEnded) throw await browser.closedError();
    return browser;
  }

  private constructor(running: RunningBrowser, options: BrowserOptions, pageOrigin: string) {
    this.#running = running;
    this.#options = options;
    this.pageOrigin = pageOrigin;
    this.pipe = running.pipe;
    const { browser } = this.pipe;
    browser.on('Target.targetCreated', ({ targetInfo }) => this.#notice(targetInfo));
    browser.on('Target.targetInfoChanged', ({ targetInfo }) => this.#notice(targetInfo));
    browser.on('Target.targetCrashed', (details) => {
      this.#windows.get(details['targetId'])?.emit('crashed', details);
    });
    browser.on('Target.targetDestroyed', ({ targetId }) => {
      this.#windows.get(targetId)?.emit('destroyed', {});
      this.#windows.delete(targetId);
    });
    this.onExit(() => {
      this.#opener?.kill(); // it would become a browser that nobody drives
      const windows = [...this.#windows.values()];
      this.#windows.clear(); // whoever hears of it may ask for another window
      for (const window of windows) window.emit('destroyed', { isLost: this.hasFailed });
      for (const { opened } of this.#awaited.splice(0)) opened.reject(new WindowClosedError());
    });
  }

  onExit(handler: () => void): void {
    this.#running.child.once('exit', handler);
  }

  get hasEnded(): boolean {
    const { exitCode, signalCode } = this.#running.child;
    return signalCode !== null || exitCode !== null;
  }

  /** Whether it has ended by a fault, or because the system ended it: whoever closes its last window ends it in order. */
  get hasFailed(): boolean {
    const { exitCode, signalCode } = this.#running.child;
    return signalCode !== null || (exitCode ?? 0) !== 0;
  }

  /** Why a window isn't there. A browser that has ended may not have told its exit yet. */
  async closedError(): Promise<Error> {
    const { child, program } = this.#running;
    const { promise, resolve } = Promise.withResolvers<void>();
    child.once('exit', resolve);
    if (!this.hasEnded) {
      await Promise.race([promise, delay(EXIT_MILLISECONDS, undefined, { ref: false })]);
    }
    return this.hasFailed ? new BrowserFailedError(program) : new WindowClosedError();
  }

  /** Whether there are windows. A browser without any is about to end. */
  get hasWindows(): boolean {
    return this.#windows.size > 0;
  }

  /** Whether its first window still waits for somebody to take it. */
  get isUnused(): boolean {
    return this.#unused !== undefined;
  }

  /** Shows it while the first window waits for somebody to take it. */
  async showSplash(splash: Splash): Promise<void> {
    const call = `showSplash(${JSON.stringify(splash)})`;
    const expression = joinScripts(['../page/splash.ts'], call);
    await this.#unused?.send('Runtime.evaluate', { expression });
  }

  /** Gives a window with a blank page. A private one has a storage of its own, in memory. */
  async takeWindow(isPrivate = false): Promise<BrowserSession> {
    if (isPrivate) return this.#openAnother(PRIVATE_BLANK_PAGE);
    const window = this.#unused ?? (await this.#openAnother(BLANK_PAGE));
    this.#unused = undefined;
    return window;
  }

  async workAreas(): Promise<Rectangle[]> {
    const [window] = this.#windows.values();
    // The browser lists displays from left to right.
    const question = window?.send('Runtime.evaluate', {
      expression: `getScreenDetails().then(({ screens }) =>
        [...screens].sort((a, b) => b.isPrimary - a.isPrimary).map((screen) => ({
          x: screen.availLeft,
          y: screen.availTop,
          width: screen.availWidth,
          height: screen.availHeight,
        })))`,
      awaitPromise: true,
      returnByValue: true,
      userGesture: true, // the browser wants one
    });
    const answer = await question?.catch(() => undefined); // the window has just been closed
    return answer?.['result'].value ?? [];
  }

  close(): Promise<void> {
    return closeBrowser(this.#running);
  }

  /** Grants pages what they need, in one context: private windows have one of their own. */
  async #allowPages(context: Fields = {}): Promise<void> {
    const permitted = { setting: 'granted', origin: this.pageOrigin, ...context };
    for (const name of ['clipboard-write', 'window-management']) {
      const permission = { permission: { name }, ...permitted };
      // A browser that doesn't know it goes without.
      await this.pipe.browser.send('Browser.setPermission', permission).catch(() => {});
    }
  }

  async #openAnother(blankPage: string): Promise<BrowserSession> {
    const window = this.#nextWindow(blankPage);
    const isPrivate = blankPage === PRIVATE_BLANK_PAGE;
    const url = this.pageOrigin + blankPage;
    if (this.#options.headless) {
      const { browser } = this.pipe;
      const context = isPrivate ? await browser.send('Target.createBrowserContext') : {};
      await browser.send('Target.createTarget', { url, ...context });
    } else {
      // A window that the protocol opens has tabs and an address bar.
      const args = windowArguments(this.#options, url);
      if (isPrivate) args.unshift('--incognito');
      this.#opener = spawn(this.#running.program, args, { stdio: 'ignore' });
    }
    return window;
  }

  #nextWindow(blankPage: string): Promise<BrowserSession> {
    const opened = Promise.withResolvers<BrowserSession>();
    opened.promise.catch(() => {}); // who waits for it may have failed before
    this.#awaited.push({ url: this.pageOrigin + blankPage, opened });
    return opened.promise;
  }

  #notice({ targetId, type, url, browserContextId }: Fields): void {
    if (type !== 'page' || this.#taken.has(targetId)) return;
    const place = this.#awaited.findIndex((awaited) => awaited.url === url);
    if (place === -1) return;
    this.#taken.add(targetId);
    const [awaited] = this.#awaited.splice(place, 1);
    const isPrivate = url === this.pageOrigin + PRIVATE_BLANK_PAGE;
    const allowed = isPrivate && this.#allowPages({ browserContextId });
    awaited!.opened.resolve(Promise.resolve(allowed).then(() => this.#attach(targetId)));
  }

  async #attach(targetId: string): Promise<BrowserSession> {
    const window = await this.pipe.attach(targetId);
    this.#windows.set(targetId, window);
    // A page that is asked to go elsewhere while the blank one loads may stay where it is.
    const { promise, resolve, reject } = Promise.withResolvers<void>();
    window.on('Runtime.executionContextCreated', ({ context }) => {
      if (context.origin === this.pageOrigin) resolve();
    });
    window.once('destroyed', () => reject(new WindowClosedError()));
    await Promise.all([window.send('Runtime.enable'), promise]);
    return window;
  }
}
