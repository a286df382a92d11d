/*
 * Keeps one running browser in step with the views and downloads that use it, over the browser's
 * debugging pipe. `start` subscribes to the browser's events, and without it a closed target would
 * stay among the views. `openView` creates a window and registers its view under the target id, by
 * which later events find it. When a view goes, a download stops or an opening finishes, one
 * shared check decides whether to call `onIdle`. The exit of the process takes its own path, which
 * ends the views and interrupts the downloads.
 */
import { once } from 'node:events';
import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import type { BrowserSession, Fields } from '../browser/browser-pipe.ts';
import { closeBrowser } from '../browser/launch-browser.ts';
import type { RunningBrowser } from '../browser/launch-browser.ts';
import { BrowserDownload } from './web-download.ts';
import { BrowserWebView } from './web-view.ts';

export interface OpenWebBrowserOptions {
  readonly downloads: string;
  /** Called when neither a view nor a download needs the browser any more. */
  onIdle(): void;
}

/** A page of the browser's own. Only such a one may read the clipboard without asking. */
const CLIPBOARD_PAGE = 'chrome://version/';

/** A running browser, its views and what they fetch. */
export class OpenWebBrowser {
  readonly ended: Promise<void>;
  readonly #running: RunningBrowser;
  readonly #options: OpenWebBrowserOptions;
  readonly #views = new Map<string, BrowserWebView>(); // by target, as the protocol calls them
  readonly #downloads = new Map<string, BrowserDownload>();
  /**
   * Holds promises rather than sessions, so that calls which come while a viewer is still being
   * attached share that one attachment.
   */
  readonly #pdfViewers = new Map<string, Promise<BrowserSession>>();
  /**
   * Calls of `openView` under way. Their views may not be in the map yet, so without this count
   * the browser could pass for idle in the middle of an opening.
   */
  #opening = 0;
  #clipboardPage: Promise<BrowserSession> | undefined;

  constructor(running: RunningBrowser, options: OpenWebBrowserOptions) {
    this.#running = running;
    this.#options = options;
    this.ended = once(running.child, 'exit').then(() => this.#hasEnded());
  }

  async start(): Promise<void> {
    const { browser } = this.#running.pipe;
    browser.on('Target.targetCreated', ({ targetInfo }) => this.#targetCreated(targetInfo));
    browser.on('Target.targetInfoChanged', ({ targetInfo }) => {
      this.#views.get(targetInfo.targetId)?.infoChanged(targetInfo);
    });
    // Deleting gives true only for a target that was a view, so the end of a PDF viewer or of the
    // clipboard page doesn't set off the idle check.
    browser.on('Target.targetDestroyed', ({ targetId }) => {
      this.#pdfViewers.delete(targetId);
      this.#views.get(targetId)?.ended();
      if (this.#views.delete(targetId)) this.#endIfIdle();
    });
    // A crashed page still exists as a target. Closing it brings `Target.targetDestroyed`, and the
    // clean-up above does the rest.
    browser.on('Target.targetCrashed', ({ targetId }) => {
      browser.send('Target.closeTarget', { targetId }).catch(() => {}); // the browser has ended too
    });
    browser.on('Browser.downloadWillBegin', (details) => this.#downloadBegins(details));
    browser.on('Browser.downloadProgress', (progress) => {
      this.#downloads.get(progress['guid'])?.progressed(progress);
    });
    // The listeners come before `Target.setDiscoverTargets`, because the browser starts to report
    // targets as soon as that is on.
    await mkdir(this.#options.downloads, { recursive: true });
    await Promise.all([
      browser.send('Target.setDiscoverTargets', { discover: true }),
      browser.send('Browser.setDownloadBehavior', {
        behavior: 'allowAndName',
        downloadPath: this.#options.downloads,
        eventsEnabled: true,
      }),
    ]);
  }

  async openView(): Promise<BrowserWebView> {
    const { pipe } = this.#running;
    this.#opening += 1;
    try {
      const window = { url: 'about:blank', newWindow: true }; // only the front page of a window is drawn
      const { targetId } = await pipe.browser.send('Target.createTarget', window);
      const view = new BrowserWebView(await pipe.attach(targetId), {
        pdfViewerIn: (page) => this.#pdfViewerIn(page),
        readClipboard: () => this.#readClipboard(),
        closeView: async (page) =>
          void (await pipe.browser.send('Target.closeTarget', { targetId: page })),
      });
      // Registered before `start`, so that events which arrive while the view is starting already
      // reach it.
      this.#views.set(targetId, view);
      await view.start();
      return view;
    } finally {
      // Lowered before the check, which would otherwise count this call as an opening. After a
      // failure nothing else might tell that the browser is unused.
      this.#opening -= 1;
      this.#endIfIdle();
    }
  }

  async close(): Promise<void> {
    await closeBrowser(this.#running);
    await this.ended;
  }

  #endIfIdle(): void {
    const isFetching = this.#downloads.values().some(({ state }) => state === 'progressing');
    // If the last view closes during a download, nothing happens here yet; the check runs again
    // once that download leaves `progressing`.
    if (this.#views.size === 0 && this.#opening === 0 && !isFetching) this.#options.onIdle();
  }

  #hasEnded(): void {
    for (const view of this.#views.values()) view.ended();
    this.#views.clear();
    for (const download of this.#downloads.values()) download.interrupt();
  }

  /** A page has opened a window. The new one would hide it, and gets a view of its own. */
  #targetCreated({ targetId, type, openerId }: Fields): void {
    // Windows from `openView` have no opener among the views, so they are left alone; so is any
    // target that isn't a page.
    const opener = type === 'page' ? this.#views.get(openerId) : undefined;
    if (!opener) return;
    this.#running.pipe.browser.send('Target.closeTarget', { targetId }).catch(() => {});
    opener.openedWindow();
  }

  #downloadBegins({ guid, frameId, suggestedFilename }: Fields): void {
    const { browser } = this.#running.pipe;
    const cancel = () => {
      browser.send('Browser.cancelDownload', { guid }).catch(() => {}); // it has just ended
    };
    // With `allowAndName` the browser saves each file under its guid, so the suggested name serves
    // for display and not for the path.
    const path = join(this.#options.downloads, guid);
    const download = new BrowserDownload({ name: suggestedFilename, path, cancel });
    this.#downloads.set(guid, download);
    download.on('progress', () => {
      if (download.state === 'progressing') return;
      this.#downloads.delete(guid);
      this.#endIfIdle();
    });
    const views = [...this.#views.values()];
    // A frame that no view claims falls to the view added last, since a map keeps the order of
    // insertion. Where there is no view, or nobody takes the event, the download is cancelled.
    const view = views.find((candidate) => candidate.has(frameId)) ?? views.at(-1);
    if (!view?.emit('download', download)) download.cancel();
  }

  async #pdfViewerIn(page: string): Promise<BrowserSession | undefined> {
    const { pipe } = this.#running;
    const { targetInfos } = await pipe.browser.send('Target.getTargets');
    const viewer = targetInfos.find(
      ({ parentId, url }: Fields) => parentId === page && url.startsWith('chrome-extension://'),
    );
    if (!viewer) return undefined;
    // No `await` may come between this look-up and the `set`, or two callers could each attach to
    // the same viewer.
    const session = this.#pdfViewers.get(viewer.targetId) ?? pipe.attach(viewer.targetId);
    this.#pdfViewers.set(viewer.targetId, session);
    return session;
  }

  async #readClipboard(): Promise<string> {
    // The page is opened at the first read and kept for later ones. It isn't among the views, so
    // it doesn't keep the browser from being idle.
    this.#clipboardPage ??= this.#openClipboardPage();
    const page = await this.#clipboardPage;
    const { result } = await page.send('Runtime.evaluate', {
      expression: 'navigator.clipboard.readText()',
      awaitPromise: true,
      returnByValue: true,
      userGesture: true,
    });
    return String(result.value ?? '');
  }

  async #openClipboardPage(): Promise<BrowserSession> {
    const { pipe } = this.#running;
    await pipe.browser.send('Browser.setPermission', {
      permission: { name: 'clipboard-read' },
      setting: 'granted',
      origin: new URL(CLIPBOARD_PAGE).origin === 'null' ? 'chrome://version' : CLIPBOARD_PAGE,
    });
    const window = { url: CLIPBOARD_PAGE, newWindow: true };
    const { targetId } = await pipe.browser.send('Target.createTarget', window);
    const page = await pipe.attach(targetId);
    // The clipboard can be read only in a document that has the focus, which this window would
    // lack while the person works elsewhere.
    await page.send('Emulation.setFocusEmulationEnabled', { enabled: true });
    return page;
  }
}
