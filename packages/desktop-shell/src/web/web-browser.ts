import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { launchBrowser, profileArguments, unlockProfile } from '../browser/launch-browser.ts';
import type { WebView, WebViews } from '../contract.ts';
import { OpenWebBrowser } from './open-web-browser.ts';

export interface WebBrowserOptions {
  /** What sites store. It is apart from what the program's own pages have. */
  readonly profile: string;
  readonly programs: readonly string[];
  /** Where the program's own pages are, which no site may reach. */
  ownOrigin(): Promise<string>;
}

/** The browser that draws pages of the web. It starts with the first view, and ends with the last one. */
export class WebBrowser implements WebViews {
  readonly #options: WebBrowserOptions;
  #open: Promise<OpenWebBrowser> | undefined;
  #ended: Promise<void> = Promise.resolve();

  constructor(options: WebBrowserOptions) {
    this.#options = options;
  }

  async open({ pixelRatio }: { pixelRatio: number }): Promise<WebView> {
    this.#open ??= this.#start(pixelRatio);
    return (await this.#open).openView();
  }

  async clearData(): Promise<void> {
    await this.close();
    await rm(this.#options.profile, { recursive: true, force: true, maxRetries: 10 });
  }

  async close(): Promise<void> {
    await (await this.#open?.catch(() => undefined))?.close();
    await this.#ended;
  }

  async #start(pixelRatio: number): Promise<OpenWebBrowser> {
    try {
      await this.#ended; // two can't share a profile
      const { profile, programs, ownOrigin } = this.#options;
      const { port } = new URL(await ownOrigin());
      unlockProfile(profile);
      const running = await launchBrowser(programs, [
        ...profileArguments(profile),
        '--headless=new', // hidden pages of a browser with windows are never drawn
        `--force-device-scale-factor=${pixelRatio}`,
        `--host-resolver-rules=MAP *:${port} ~NOTFOUND`,
        'about:blank',
      ]);
      if (!running)
        throw new Error('Web tabs need Chromium, Chrome, Edge or Brave on this computer.');
      let isNeeded = true;
      /** While it ends, the next browser may have taken its place already. */
      const forget = () => {
        if (isNeeded) this.#open = undefined;
        isNeeded = false;
      };
      const browser = new OpenWebBrowser(running, {
        downloads: join(profile, 'qiv-downloads'),
        onIdle: () => {
          forget();
          void browser.close();
        },
      });
      this.#ended = browser.ended.then(forget);
      await browser.start();
      return browser;
    } catch (error) {
      this.#open = undefined; // the next view tries again
      throw error;
    }
  }
}
