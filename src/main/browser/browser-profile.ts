import { readFileSync } from 'node:fs';
import { createSerialQueue, isPlainRecord } from '@zorlen/core';
import { writeFileAtomic } from '@zorlen/filesystem/atomic-write';
import type { BrowserVisit } from '@zorlen/page-channels';
import { browserSettingsSchema } from '@zorlen/page-channels/browser-commands';
import type { BrowserSettings } from '@zorlen/page-channels/browser-commands';

const MAX_VISITS = 200;

/** What the in-app browser remembers: how it is set, and where the person was, the last page first. */
export class BrowserProfile {
  #settings: BrowserSettings = { searchEngine: '' };
  #history: readonly BrowserVisit[] = [];
  readonly #path: string;
  readonly #inTurn = createSerialQueue();

  constructor(path: string) {
    this.#path = path;
    const { settings, history } = readRecord(path);
    const read = browserSettingsSchema.safeParse(settings);
    if (read.success) this.#settings = read.data;
    if (Array.isArray(history)) this.#history = history.filter(isVisit).slice(0, MAX_VISITS);
  }

  get settings(): BrowserSettings {
    return this.#settings;
  }

  get history(): readonly BrowserVisit[] {
    return this.#history;
  }

  async set(settings: BrowserSettings): Promise<void> {
    this.#settings = settings;
    await this.#save();
  }

  /** A page that is visited again moves to the front. */
  async visited({ url, title }: BrowserVisit): Promise<void> {
    const [last] = this.#history;
    if (last?.url === url && last.title === title) return;
    const others = this.#history.filter((visit) => visit.url !== url);
    this.#history = [{ url, title }, ...others].slice(0, MAX_VISITS);
    await this.#save();
  }

  async clearHistory(): Promise<void> {
    this.#history = [];
    await this.#save();
  }

  #save(): Promise<void> {
    return this.#inTurn(() =>
      writeFileAtomic(
        this.#path,
        JSON.stringify({ settings: this.#settings, history: this.#history }),
      ),
    );
  }
}

function readRecord(path: string): Record<string, unknown> {
  try {
    const record: unknown = JSON.parse(readFileSync(path, 'utf8'));
    return isPlainRecord(record) ? record : {};
  } catch {
    return {}; // there is none yet, or it can't be read
  }
}

function isVisit(value: unknown): value is BrowserVisit {
  return (
    isPlainRecord(value) && typeof value['url'] === 'string' && typeof value['title'] === 'string'
  );
}
