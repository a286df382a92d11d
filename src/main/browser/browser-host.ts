import { messageOf } from '@zorlen/core';
import type { Shell, ShellWindow, WebView } from '@zorlen/desktop-shell';
import type { DiagnosticsLog } from '@zorlen/diagnostics-log';
import {
  browserCommandChannel,
  browserSnapshotChannel,
  browserViewChannel,
} from '@zorlen/page-channels';
import type { BrowserPreview, BrowserRequest, BrowserSnapshot } from '@zorlen/page-channels';
import { browserCommandSchema } from '@zorlen/page-channels/browser-commands';
import type { ReadCommand } from '@zorlen/page-channels/browser-commands';
import { browserAddress, webAddress } from './browser-address.ts';
import { BrowserDownloads } from './browser-downloads.ts';
import { BrowserProfile } from './browser-profile.ts';
import { BrowserTab } from './browser-tab.ts';
import { runPageAction } from './page-action.ts';
import { askForPage } from './page-questions.ts';

export interface BrowserHostOptions {
  /** Hears only the application's own pages. */
  readonly shell: Pick<Shell, 'createChannel' | 'dialogs' | 'handle' | 'system' | 'webViews'>;
  readonly log: Pick<DiagnosticsLog, 'log'>;
  /** Hears where the person has saved a file. */
  readonly saved: (path: string) => void;
  /** The file of settings and history. */
  readonly profilePath: string;
}

/** Shows the web to pages, and does there what they may not do themselves. */
export function installBrowserHost(options: BrowserHostOptions): void {
  const host = new BrowserHost(options);
  options.shell.handle(browserCommandChannel, (window, request) =>
    host.answer(window, request as BrowserRequest),
  );
}

/** A window that has used the browser. */
interface Owner {
  readonly window: ShellWindow;
  /** The tabs in the order in which they were opened. */
  readonly tabs: Map<string, BrowserTab>;
  activeTabId: string | undefined;
  /** The ratio of the screen that shows the window, as its page told last. */
  pixelRatio: number;
}

const MAX_PREVIEW_PIXELS = 1600;

/** Commands that change nothing that pages know. */
const quietCommands = new Set(['snapshot', 'viewport', 'capture-preview']);

class BrowserHost {
  readonly #shell: BrowserHostOptions['shell'];
  readonly #log: BrowserHostOptions['log'];
  readonly #profile: BrowserProfile;
  readonly #saved: (path: string) => void;
  readonly #downloads: BrowserDownloads<Owner>;
  readonly #owners = new Map<ShellWindow, Owner>();
  #isClearing = false;

  constructor({ shell, saved, log, profilePath }: BrowserHostOptions) {
    this.#shell = shell;
    this.#log = log;
    this.#profile = new BrowserProfile(profilePath);
    this.#saved = saved;
    this.#downloads = new BrowserDownloads(shell.dialogs, (owner) => this.#push(owner), saved);
  }

  async answer(window: ShellWindow, request: BrowserRequest): Promise<BrowserSnapshot> {
    const owner = this.#ownerOf(window);
    const command = browserCommandSchema.parse(request.command);
    if (this.#isClearing) {
      throw new Error('Browsing data is being cleared. Try again shortly.');
    }
    if (request.pixelRatio > 0) owner.pixelRatio = request.pixelRatio;
    const preview = await this.#run(owner, command);
    if (!quietCommands.has(command.kind)) this.#push(owner);
    return { ...this.#snapshotOf(owner), ...(preview && { preview }) };
  }

  async #run(
    owner: Owner,
    command: ReadCommand<BrowserRequest['command']['kind']>,
  ): Promise<BrowserPreview | undefined | void> {
    switch (command.kind) {
      case 'snapshot':
        return;
      case 'new-tab':
        return this.#openTab(owner, command.input && this.#addressOf(command.input));
      case 'detach':
        for (const tab of owner.tabs.values()) tab.detach(command.leaseId);
        return;
      case 'settings':
        await this.#profile.set(command.settings);
        return this.#pushToAll();
      case 'clear-data':
        return this.#clearData(command.scope);
      case 'cancel-download':
        return this.#downloads.cancel(owner, command.downloadId);
    }
    const tab = owner.tabs.get(command.tabId);
    if (!tab) throw new Error('This browser tab is closed.');
    switch (command.kind) {
      case 'select-tab':
        owner.activeTabId = command.tabId;
        return;
      case 'close-tab':
        return closeTab(owner, tab);
      case 'navigate':
        return void tab.navigate(this.#addressOf(command.input));
      case 'action':
        return runPageAction(tab, command.action, this.#shell, this.#saved);
      case 'zoom':
        return tab.zoom(command.factor);
      case 'find':
        return tab.find(command);
      case 'viewport':
        return tab.place(command, owner.pixelRatio);
      case 'capture-preview':
        return this.#capturePreview(owner, tab);
    }
  }

  #addressOf(input: string): string {
    return browserAddress(input, this.#profile.settings.searchEngine);
  }

  #openTab(owner: Owner, address?: string): void {
    const tab: BrowserTab = new BrowserTab({
      openView: () => this.#openView(owner, tab),
      show: (view, leaseId) => {
        const { port1, port2 } = this.#shell.createChannel();
        owner.window.post(browserViewChannel, leaseId, [port2]);
        view.show(port1);
        return () => port1.close();
      },
      changed: () => this.#push(owner),
      visited: (page) => {
        this.#profile.visited(page).catch((error: unknown) => {
          this.#log.log('warn', 'browser.history-unsaved', error);
        });
      },
    });
    owner.tabs.set(tab.state.id, tab);
    owner.activeTabId = tab.state.id;
    if (address) void tab.navigate(address);
  }

  async #openView(owner: Owner, tab: BrowserTab): Promise<WebView> {
    const { dialogs, webViews } = this.#shell;
    const view = await webViews.open({ pixelRatio: owner.pixelRatio });
    view.on('popup', (url) => {
      if (isWebAddress(url)) this.#openTab(owner, url);
      this.#push(owner);
    });
    view.on('download', (download) => {
      if (this.#isClearing || !this.#owners.has(owner.window)) download.cancel();
      else this.#downloads.add(owner, download);
    });
    view.on('question', (question) => {
      askForPage(tab, question, { dialogs, window: owner.window }).catch(() => {
        question.answer(false); // nobody is there to ask
      });
    });
    view.on('file-wanted', async (give) => {
      const path = await dialogs.file({}).catch(() => undefined);
      if (path !== undefined) give(path);
    });
    return view;
  }

  async #capturePreview(owner: Owner, tab: BrowserTab): Promise<BrowserPreview | undefined> {
    const { navigationId, state } = tab;
    const options = { format: 'jpeg', maxSide: MAX_PREVIEW_PIXELS } as const;
    const picture = await tab.view?.capture(options).catch(() => undefined); // the tab is gone
    const isStill =
      !this.#isClearing &&
      owner.tabs.get(state.id) === tab &&
      tab.navigationId === navigationId &&
      tab.state.url === state.url;
    if (!isStill || !picture?.length) return undefined;
    const dataUrl = `data:image/jpeg;base64,${Buffer.from(picture).toString('base64')}`;
    return { tabId: state.id, url: state.url, dataUrl };
  }

  async #clearData(scope: ReadCommand<'clear-data'>['scope']): Promise<void> {
    this.#isClearing = true;
    try {
      if (scope === 'all') {
        for (const owner of this.#owners.values()) closeTabs(owner);
        this.#downloads.drop();
        await this.#shell.webViews.clearData();
      }
      await this.#profile.clearHistory();
    } finally {
      this.#isClearing = false;
      this.#pushToAll();
    }
  }

  #ownerOf(window: ShellWindow): Owner {
    const known = this.#owners.get(window);
    if (known) return known;
    const owner: Owner = { window, tabs: new Map(), activeTabId: undefined, pixelRatio: 1 };
    this.#owners.set(window, owner);
    window.on('navigated', () => closeTabs(owner));
    window.on('gone', () => closeTabs(owner));
    window.once('closed', () => {
      this.#owners.delete(window);
      closeTabs(owner);
      this.#downloads.drop(owner);
    });
    return owner;
  }

  #snapshotOf(owner: Owner): BrowserSnapshot {
    return {
      tabs: Array.from(owner.tabs.values(), ({ state }) => state),
      activeTabId: owner.activeTabId,
      downloads: this.#downloads.statesOf(owner),
      settings: this.#profile.settings,
      history: this.#profile.history,
    };
  }

  #push(owner: Owner): void {
    try {
      owner.window.post(browserSnapshotChannel, this.#snapshotOf(owner));
    } catch (error) {
      // The window's page is gone, and asks for a snapshot when it is back.
      this.#log.log('info', 'browser.page-gone', messageOf(error));
    }
  }

  #pushToAll(): void {
    for (const owner of this.#owners.values()) this.#push(owner);
  }
}

function closeTabs(owner: Owner): void {
  for (const tab of owner.tabs.values()) closeTab(owner, tab);
}

function closeTab(owner: Owner, tab: BrowserTab): void {
  owner.tabs.delete(tab.state.id);
  tab.close();
  if (owner.activeTabId === tab.state.id) owner.activeTabId = owner.tabs.keys().next().value;
}

function isWebAddress(text: string): boolean {
  try {
    return Boolean(webAddress(text));
  } catch {
    return false;
  }
}
