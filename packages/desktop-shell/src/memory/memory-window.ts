/*
 * Runs a window's page as a function within this process. Each load makes a new `Bridge`, joins it
 * to the window by a link in memory, lets the function play the document and then declares it
 * ready. Closing, crashing and losing the window are passed to `WindowPage`, which this class
 * extends.
 */
import type { WindowOptions, WindowState } from '../contract.ts';
import type { PageBridge } from '../page-bridge.ts';
import { Bridge } from '../page/bridge.ts';
import type { PageSurroundings } from '../pages/window-page.ts';
import { WindowPage } from '../pages/window-page.ts';
import { farEndOf } from '../ports/end-names.ts';
import { linkInMemory } from './memory-link.ts';
import type { MemoryProcesses } from './memory-processes.ts';

const DEFAULT_STATE: WindowState = {
  bounds: { x: 0, y: 0, width: 1200, height: 800 },
  maximized: false,
  fullScreen: false,
};

/** A window whose page is played by a function. */
export class MemoryWindow extends WindowPage {
  readonly #processes: MemoryProcesses;
  readonly #options: WindowOptions;
  readonly #playPage: (bridge: PageBridge) => void;
  #isHeld = false;

  constructor(
    pages: PageSurroundings,
    processes: MemoryProcesses,
    options: WindowOptions,
    playPage: (bridge: PageBridge) => void,
  ) {
    super(pages, options.route);
    this.#processes = processes;
    this.#options = options;
    this.#playPage = playPage;
    // Must come last, since it reads the fields set above and runs the page's function before the
    // constructor returns.
    this.#loadDocument();
  }

  async load(route: string): Promise<void> {
    this.route = route;
    this.#loadDocument();
  }

  async reload(): Promise<void> {
    this.#loadDocument();
  }

  async focus(): Promise<void> {}

  async close(): Promise<void> {
    this.windowClosed();
  }

  async state(): Promise<WindowState> {
    // Remains what the window was opened with; nothing here changes it.
    return this.#options.state ?? DEFAULT_STATE;
  }

  async terminate(): Promise<void> {
    this.crash('killed');
  }

  /** The page's process ends by itself. */
  crash(reason = 'crashed'): void {
    this.pageGone({ reason });
  }

  /** The browser ends by a fault. */
  lose(): void {
    this.windowClosed(true);
  }

  /** The person clicks on the window's cross. */
  closeByPerson(): void {
    // A page that holds its window keeps it open: the main process just gets the event and has to
    // decide.
    if (this.#isHeld) this.emit('closing');
    else this.windowClosed();
  }

  #loadDocument(): void {
    // A hold belongs to the document that asked for it, so the next one starts without.
    this.#isHeld = false;
    const bridge = new Bridge({
      arguments: this.#options.arguments,
      debug: false,
      isInOwnBrowser: false,
      // The page names its own end of the port, whereas the process that is dialled has to be
      // given the opposite one.
      dial: (address, end, receiver) => this.#processes.dial(address, farEndOf(end), receiver),
      holdWindow: (hold) => {
        this.#isHeld = hold;
      },
      lost() {},
    });
    this.accept((receiver) => {
      const [link, pageLink] = linkInMemory(receiver, bridge);
      bridge.toMain.connected(pageLink);
      return link;
    });
    // The function adds its handlers before `ready`, so posts that were waiting find them.
    this.#playPage(bridge);
    bridge.ready();
  }
}
