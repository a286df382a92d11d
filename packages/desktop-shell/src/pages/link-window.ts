import type { WindowState } from '../contract.ts';
import { WindowPage } from './window-page.ts';

const RELOAD_MILLISECONDS = 10_000; // a page that only reloads is back by then

/** A page in the person's own browser, where nobody can drive the window. */
export class LinkWindow extends WindowPage {
  #farewell: NodeJS.Timeout | undefined;
  /** Makes another link. Whoever lets the page in sets this function. */
  newLink?: () => string;

  async load(route: string): Promise<void> {
    this.route = route;
    this.post('~load', route);
  }

  async reload(): Promise<void> {
    this.post('~load', this.route);
  }

  async close(): Promise<void> {
    clearTimeout(this.#farewell);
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

  protected override connected(): void {
    clearTimeout(this.#farewell);
  }

  protected override disconnected(): void {
    this.#farewell = setTimeout(() => this.windowClosed(), RELOAD_MILLISECONDS).unref();
  }
}

async function notHere(action: string): Promise<never> {
  throw new Error(`A window of your own browser cannot be ${action} from here.`);
}
