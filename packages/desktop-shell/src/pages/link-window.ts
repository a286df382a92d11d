import type { WindowState } from '../contract.ts';
import { WITHOUT_A_WORD, type WebSocketLike } from '../wire/web-socket-link.ts';
import { WindowPage } from './window-page.ts';
import type { PageSurroundings } from './window-page.ts';

const RELOAD_MILLISECONDS = 10_000; // a page that only reloads is back by then
const LOST_MILLISECONDS = 24 * 60 * 60 * 1000; // a tablet may sleep, or be out of reach of its network

/** A page in the person's own browser, where nobody can drive the window. */
export class LinkWindow extends WindowPage {
  #farewell: NodeJS.Timeout | undefined;
  #isConnected = false;
  #isCutOff = false; // its connection ended without a word of the browser
  readonly #waiting = new Set<WebSocketLike>(); // of other tabs, where the person can go on
  readonly #admit: (page: LinkWindow) => string;
  readonly #relayed: ((address: string, origin: string) => string) | undefined;

  /**
   * `admit` lets the page in once more, and gives the address for it. `relayed` gives other addresses than those of this
   * computer's processes, for a browser that may be on another one.
   */
  constructor(
    surroundings: PageSurroundings,
    route: string,
    admit: (page: LinkWindow) => string,
    relayed?: (address: string, origin: string) => string,
  ) {
    super(surroundings, route);
    this.#admit = admit;
    this.#relayed = relayed;
  }

  /** A tunnel keeps a connection for minutes after the network has gone, so a browser elsewhere may only fall silent. */
  get isLost(): boolean {
    return this.#isCutOff || (this.#relayed !== undefined && this.hangs);
  }

  /** Whoever asks for a link wants to open it, even if the tab was closed a moment ago. */
  newLink(): string {
    clearTimeout(this.#farewell);
    return this.#admit(this);
  }

  async load(route: string): Promise<void> {
    this.route = route;
    this.post('~load', route);
  }

  async reload(): Promise<void> {
    this.post('~load', this.route);
  }

  async close(): Promise<void> {
    clearTimeout(this.#farewell);
    for (const connection of this.#waiting) connection.close();
    this.windowClosed();
  }

  focus(): Promise<void> {
    return notHere('brought to the front');
  }

  state(): Promise<WindowState> {
    return notHere('measured');
  }

  terminate(): Promise<void> {
    return notHere('ended');
  }

  protected override addressFor(address: string, origin: string): string {
    return this.#relayed?.(address, origin) ?? address;
  }

  override replacedWaits(connection: WebSocketLike): void {
    this.#waiting.add(connection);
    clearTimeout(this.#farewell);
    connection.addEventListener('close', ({ code }) => {
      this.#waiting.delete(connection);
      const isLost = code === WITHOUT_A_WORD && this.#relayed !== undefined;
      if (!this.#isConnected) this.#isCutOff ||= isLost;
      this.#closeSoon();
    });
  }

  protected override connected(): void {
    this.#isConnected = true;
    this.#isCutOff = false;
    clearTimeout(this.#farewell);
  }

  protected override disconnected(isLost: boolean): void {
    this.#isConnected = false;
    this.#isCutOff = isLost && this.#relayed !== undefined;
    this.#closeSoon();
  }

  /** Unless a tab is connected or comes back. */
  #closeSoon(): void {
    clearTimeout(this.#farewell);
    if (this.#isConnected || this.#waiting.size > 0) return;
    const time = this.#isCutOff ? LOST_MILLISECONDS : RELOAD_MILLISECONDS;
    this.#farewell = setTimeout(() => this.windowClosed(), time).unref();
  }
}

async function notHere(action: string): Promise<never> {
  throw new Error(`A window of your own browser cannot be ${action} from here.`);
}
