/*
 * Controls one page of the web through its DevTools session. Commands go out from the public
 * methods, while the events handled in #listen() keep the place current and become events of the
 * view. Work inside the document goes through #help() to a script that start() installs for every
 * new document, so start() has to come before the first load. Zooming and finding go to the PDF
 * viewer instead when the page shows a PDF. Pictures, input and the helper's notices pass through
 * the stream.
 */
import type { ShellPort, WebPlace, WebView, WebViewEvents } from '../contract.ts';
import type { BrowserSession, Fields } from '../browser/browser-pipe.ts';
import { TypedEmitter } from '../emitter.ts';
import { joinScripts } from '../pages/page-script.ts';
import type { FoundText, HelperNotice, WebHelper } from './helper-protocol.ts';
import { PdfViewer } from './pdf-viewer.ts';
import { ViewStream } from './view-stream.ts';

/** What a view needs of its browser. */
export interface ViewSurroundings {
  /** The frame in which a page shows a PDF. */
  pdfViewerIn(targetId: string): Promise<BrowserSession | undefined>;
  /** What was copied last. */
  readClipboard(): Promise<string>;
  closeView(targetId: string): Promise<void>;
}

/** The world of the helper in each document. */
const HELPER_WORLD = 'qiv';

/** A page of the web in a browser without windows. */
export class BrowserWebView extends TypedEmitter<WebViewEvents> implements WebView {
  readonly page: BrowserSession;
  readonly #browser: ViewSurroundings;
  /**
   * The main frame has the same id as the target, so the set begins with it. Frames inside the
   * page join as they are attached.
   */
  readonly #frames: Set<string>;
  readonly #stream: ViewStream;
  readonly #pdfViewer: PdfViewer;
  #place: WebPlace = {
    url: '',
    title: '',
    isLoading: false,
    canGoBack: false,
    canGoForward: false,
  };
  /**
   * It is undefined until the first document has its helper, and changes with every document after
   * that.
   */
  #helperContext: number | undefined;
  #zoom = 1;
  #popup = ''; // the address of the window that the page is about to open

  constructor(page: BrowserSession, browser: ViewSurroundings) {
    super();
    this.page = page;
    this.#browser = browser;
    this.#frames = new Set([page.targetId]);
    this.#pdfViewer = new PdfViewer(page);
    this.#stream = new ViewStream(page, {
      readClipboard: () => browser.readClipboard(),
      choose: (option) => void this.#help('choose', option).catch(() => {}), // the page has moved on
    });
    this.#listen();
  }

  get place(): WebPlace {
    return this.#place;
  }

  /**
   * The binding is made for the helper's world alone, so scripts of a site don't find qivTell.
   * Intercepted file choosers arrive as events, which is what leads to 'file-wanted'.
   */
  async start(): Promise<void> {
    const { page } = this;
    await Promise.all([
      page.send('Page.enable'),
      page.send('Runtime.enable'),
      page.send('Runtime.addBinding', { name: 'qivTell', executionContextName: HELPER_WORLD }),
      page.send('Page.addScriptToEvaluateOnNewDocument', {
        source: joinScripts(['../page/web-helper.ts']),
        worldName: HELPER_WORLD,
      }),
      page.send('Page.setInterceptFileChooserDialog', { enabled: true }),
      page.send('Emulation.setFocusEmulationEnabled', { enabled: true }), // nobody else could give it
    ]);
  }

  async load(url: string): Promise<void> {
    const { errorText, isDownload } = await this.page.send('Page.navigate', { url });
    // An address that turns out to be a download ends the navigation with an error text as well,
    // but that isn't a failure to load.
    if (errorText && !isDownload) throw new Error(errorText);
    await this.#readHistory().catch(() => this.#update({ url })); // the page isn't ready to tell it
  }

  async go(steps: -1 | 1): Promise<void> {
    const { currentIndex, entries } = await this.page.send('Page.getNavigationHistory');
    // There is no entry beyond either end, as with -1 at index 0, and then nothing happens.
    const entry = entries[currentIndex + steps];
    if (entry) await this.page.send('Page.navigateToHistoryEntry', { entryId: entry.id });
  }

  async reload(): Promise<void> {
    await this.page.send('Page.reload');
  }

  async stop(): Promise<void> {
    await this.page.send('Page.stopLoading');
  }

  async resize({ width, height, pixelRatio }: Parameters<WebView['resize']>[0]): Promise<void> {
    const metrics = { width, height, deviceScaleFactor: pixelRatio, mobile: false };
    await this.page.send('Emulation.setDeviceMetricsOverride', metrics);
  }

  async zoom(factor: number): Promise<void> {
    // The factor is kept because each new document starts unzoomed: the listener for new contexts
    // applies it again.
    this.#zoom = factor;
    // This is asked on every call, since the page may have gone from a site to a PDF or back since
    // the last one.
    const viewer = await this.#browser.pdfViewerIn(this.page.targetId);
    await (viewer ? this.#pdfViewer.zoom(viewer, factor) : this.#help('zoom', factor));
  }

  show(port: ShellPort): void {
    this.#stream.show(port);
  }

  async find(
    text: string,
    { forward, next }: { forward: boolean; next: boolean },
  ): Promise<FoundText> {
    const viewer = await this.#browser.pdfViewerIn(this.page.targetId);
    return viewer
      ? this.#pdfViewer.find(viewer, text, { forward, next })
      : ((await this.#help('find', text, forward, next)) as FoundText);
  }

  async capture({
    format,
    maxSide = Infinity,
  }: Parameters<WebView['capture']>[0]): Promise<Uint8Array> {
    const { cssVisualViewport } = await this.page.send('Page.getLayoutMetrics');
    const { pageX: x, pageY: y, clientWidth: width, clientHeight: height } = cssVisualViewport;
    // The picture is shrunk to fit but never enlarged: a page of 400 × 300 with a maxSide of 100
    // gets 0.25, and without a maxSide the scale is 1.
    const scale = Math.min(1, maxSide / Math.max(width, height));
    const { data } = await this.page.send('Page.captureScreenshot', {
      format,
      ...(format === 'jpeg' && { quality: 85 }),
      clip: { x, y, width, height, scale },
    });
    return Buffer.from(data, 'base64');
  }

  async print(): Promise<Uint8Array> {
    const { data } = await this.page.send('Page.printToPDF', { printBackground: true });
    return Buffer.from(data, 'base64');
  }

  async close(): Promise<void> {
    await this.#browser.closeView(this.page.targetId);
  }

  /** Whether a frame of the browser is part of this page. */
  has(frameId: string): boolean {
    return this.#frames.has(frameId);
  }

  /** The page has opened a window: it was closed at once, and becomes a view if somebody wants it. */
  openedWindow(): void {
    // Only web addresses are passed on. The address comes from Page.windowOpen, which has to
    // arrive before this call, and it is cleared below so that a later window without one doesn't
    // repeat it.
    if (/^https?:/.test(this.#popup)) this.emit('popup', this.#popup);
    this.#popup = '';
  }

  infoChanged({ url, title }: Fields): void {
    this.#update({ url, title });
  }

  ended(): void {
    this.#stream.close();
    this.emit('closed');
  }

  #listen(): void {
    const { page } = this;
    page.on('Page.frameAttached', ({ frameId }) => void this.#frames.add(frameId));
    page.on('Page.windowOpen', ({ url }) => (this.#popup = url));
    page.on('Page.frameStartedLoading', ({ frameId }) => {
      // Frames inside the page load on their own and don't make the whole page count as loading.
      if (frameId === page.targetId) this.#update({ isLoading: true });
    });
    page.on('Page.frameStoppedLoading', ({ frameId }) => {
      if (frameId !== page.targetId) return;
      this.#update({ isLoading: false });
      this.#readHistory().catch(() => {}); // the title has come
    });
    page.on('Page.frameNavigated', ({ frame }) => {
      if (frame.id === page.targetId) this.#readHistory().catch(() => {}); // the view is closed
    });
    page.on('Page.navigatedWithinDocument', () => void this.#readHistory().catch(() => {}));
    page.on('Runtime.executionContextCreated', ({ context }) => {
      // The world exists in every frame of the page, but calls are meant for the main document
      // only.
      const isHelper = context.name === HELPER_WORLD && context.auxData.frameId === page.targetId;
      if (!isHelper) return;
      this.#helperContext = context.id;
      if (this.#zoom !== 1) this.#help('zoom', this.#zoom).catch(() => {}); // or the page has moved on
    });
    page.on('Runtime.bindingCalled', ({ payload }) => {
      this.#stream.tell(JSON.parse(payload) as HelperNotice);
    });
    page.on('Page.javascriptDialogOpening', ({ type, message }) => {
      const answer = (accept: boolean) =>
        void page.send('Page.handleJavaScriptDialog', { accept }).catch(() => {}); // it is closed
      // A dialog holds up the page until it is answered. Leaving a page is therefore accepted
      // without a question, and so is any dialog that nobody listens for.
      if (type === 'beforeunload' || this.listenerCount('question') === 0) answer(true);
      else this.emit('question', { kind: type, message, answer });
    });
    page.on('Page.fileChooserOpened', ({ backendNodeId }) => {
      // The path may come much later, when the page and its input field are gone, so a failure is
      // ignored.
      this.emit('file-wanted', (path) => {
        page.send('DOM.setFileInputFiles', { files: [path], backendNodeId }).catch(() => {});
      });
    });
  }

  async #readHistory(): Promise<void> {
    const { currentIndex, entries } = await this.page.send('Page.getNavigationHistory');
    const { url, title } = entries[currentIndex];
    // An empty first page is nothing to go back to. With about:blank, A and B in the history and A
    // shown, canGoBack is false and canGoForward is true.
    const canGoBack = currentIndex > 0 && entries[currentIndex - 1].url !== 'about:blank';
    this.#update({ url, title, canGoBack, canGoForward: currentIndex < entries.length - 1 });
  }

  #update(change: Partial<WebPlace>): void {
    const before = this.#place;
    // A new object takes the place of the old one, so a place that somebody read earlier doesn't
    // change under them. Listeners hear of it only if a named value differs, which matters because
    // several events report the same navigation.
    this.#place = { ...before, ...change };
    const names = Object.keys(change) as (keyof WebPlace)[];
    if (names.some((name) => before[name] !== this.#place[name])) this.emit('changed');
  }

  /** Calls the helper in the page's document. */
  async #help<Name extends keyof WebHelper>(
    name: Name,
    ...values: Parameters<WebHelper[Name]>
  ): Promise<unknown> {
    // The values are written as JSON, so quotes or line breaks in a text stay data: a search
    // becomes qivHelper.find(...["5 V",true,false]). Only values that JSON can carry get through.
    const expression = `qivHelper.${name}(...${JSON.stringify(values)})`;
    const { result, exceptionDetails } = await this.page.send('Runtime.evaluate', {
      expression,
      contextId: this.#helperContext,
      returnByValue: true,
    });
    // An error thrown by the helper comes back as a result, not as a failed command, so it is
    // turned into a rejection here.
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description);
    return result.value;
  }
}
