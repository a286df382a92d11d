import { randomBytes } from 'node:crypto';
import { readFileSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { retryWhileHeldOpenSync } from '@zorlen/core';
import type { CarriedStorage } from './protocol.ts';

/**
 * What pages in the person's own browser keep in their `localStorage`. That belongs to an origin, and theirs is another
 * one in each run, so it is carried along in the data folder.
 */
export class LinkStorage {
  readonly #run = randomBytes(12).toString('hex');
  readonly #file: string;
  #values: Readonly<Record<string, string>>;

  constructor(dataFolder: string) {
    this.#file = join(dataFolder, 'link-storage.json');
    this.#values = readValues(this.#file);
  }

  get carried(): CarriedStorage {
    return { run: this.#run, values: this.#values };
  }

  keep(values: unknown): void {
    if (!areTexts(values)) return;
    this.#values = values;
    const sibling = `${this.#file}.tmp`;
    try {
      writeFileSync(sibling, JSON.stringify(values), { mode: 0o600 });
      retryWhileHeldOpenSync(process.platform, () => renameSync(sibling, this.#file));
    } catch {
      // The disk may be full. The choices hold for this run, then.
    }
  }
}

function readValues(file: string): Readonly<Record<string, string>> {
  try {
    const values: unknown = JSON.parse(readFileSync(file, 'utf8'));
    return areTexts(values) ? values : {};
  } catch {
    return {}; // there was no link yet
  }
}

function areTexts(values: unknown): values is Readonly<Record<string, string>> {
  if (typeof values !== 'object' || values === null || Array.isArray(values)) return false;
  return Object.values(values).every((value) => typeof value === 'string');
}
