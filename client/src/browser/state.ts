import { computed, signal } from '@preact/signals';
import type { BrowserSnapshot, QivBrowser } from '@zorlen/page-channels';
import { showEnd } from '../notice/state.ts';
import { reasonOf } from '../reason-of.ts';
import type { Scope } from '../scope.ts';

export type BrowserCommand = Parameters<QivBrowser['command']>[0];
type PageAction = (BrowserCommand & { kind: 'action' })['action'];

const zoomSteps = [0.25, 0.33, 0.5, 0.67, 0.75, 0.8, 0.9, 1, 1.1, 1.25, 1.5, 1.75, 2, 2.5, 3];

/** What the in-app browser shows, and what the person has it do. The main process decides. */
export class BrowserState {
  readonly snapshot = signal<BrowserSnapshot>({
    tabs: [],
    downloads: [],
    settings: { searchEngine: '' },
    history: [],
  });
  readonly tab = computed(() => {
    const { tabs, activeTabId } = this.snapshot.value;
    return tabs.find(({ id }) => id === activeTabId);
  });
  /** Why the last command was refused. */
  readonly problem = signal('');
  /** What is looked for in the page, while that is open. */
  readonly wanted = signal<string | undefined>(undefined);
  readonly browser: QivBrowser;
  #isFinding = false;

  constructor(browser: QivBrowser, scope: Scope) {
    this.browser = browser;
    scope.own(browser.subscribe((snapshot) => (this.snapshot.value = snapshot)));
    scope.own(() => tellDownloads(browser, this.snapshot.value));
    scope.own(() => {
      // The browser behind it ends with its last tab.
      for (const { id: tabId } of this.snapshot.value.tabs)
        void this.run({ kind: 'close-tab', tabId });
    });
    void this.#readFirst();
  }

  /** Answers whether it was done. What changes by it comes as a snapshot. */
  async run(command: BrowserCommand): Promise<boolean> {
    try {
      await this.browser.command(command);
      if (command.kind !== 'viewport') this.problem.value = '';
      return true;
    } catch (error) {
      this.problem.value = reasonOf(error);
      return false;
    }
  }

  /** Opens an address, or looks for the words. */
  async go(input: string): Promise<boolean> {
    const tabId = this.tab.value?.id;
    return this.run(
      tabId === undefined ? { kind: 'new-tab', input } : { kind: 'navigate', tabId, input },
    );
  }

  async act(action: PageAction): Promise<void> {
    const tabId = this.tab.value?.id;
    if (tabId !== undefined) await this.run({ kind: 'action', tabId, action });
  }

  /** Zooms to the next step up or down, or back to 1. */
  async zoom(step: 1 | -1 | 0): Promise<void> {
    const { value: tab } = this.tab;
    if (!tab) return;
    const factor =
      step === 0
        ? 1
        : step > 0
          ? zoomSteps.find((factor) => factor > tab.zoom)
          : zoomSteps.findLast((factor) => factor < tab.zoom);
    if (factor !== undefined) await this.run({ kind: 'zoom', tabId: tab.id, factor });
  }

  /** Looks for a text, which takes a while in a long PDF. Of the texts typed meanwhile, only the last one matters. */
  async find(text: string): Promise<void> {
    this.wanted.value = text;
    if (this.#isFinding) return;
    this.#isFinding = true;
    let found: string | undefined;
    while (this.wanted.value !== undefined && found !== this.wanted.value) {
      found = this.wanted.value;
      await this.#find(found);
    }
    this.#isFinding = false;
  }

  /** Goes to the next place, or to the one before. */
  async findNext(step: 1 | -1): Promise<void> {
    await this.#find(this.wanted.value ?? '', { forward: step === 1, next: true });
  }

  async endFinding(): Promise<void> {
    this.wanted.value = undefined;
    await this.#find('');
  }

  async #find(text: string, how = {}): Promise<void> {
    const tabId = this.tab.value?.id;
    if (tabId !== undefined) await this.run({ kind: 'find', tabId, text, ...how });
  }

  async #readFirst(): Promise<void> {
    this.snapshot.value = await this.browser.command({ kind: 'snapshot' });
  }
}

/** Tells how the downloads end that go on without the panel. */
function tellDownloads(browser: QivBrowser, { downloads }: BrowserSnapshot): void {
  const left = new Set(downloads.flatMap(({ id, state }) => (state === 'progressing' ? id : [])));
  if (left.size === 0) return;
  const leave = browser.subscribe((snapshot) => {
    for (const { id, name, state } of snapshot.downloads) {
      if (state === 'progressing' || !left.delete(id)) continue;
      if (state === 'completed') showEnd(`The download of “${name}” is saved.`);
      if (state === 'interrupted') showEnd(`The download of “${name}” broke off.`);
    }
    if (left.size === 0) leave();
  });
}
