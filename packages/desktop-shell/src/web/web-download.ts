import { copyFile, rename, rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { randomUuid, retryWhileHeldOpen } from '@zorlen/core';
import type { WebDownload } from '../contract.ts';
import type { Fields } from '../browser/browser-pipe.ts';
import { TypedEmitter } from '../emitter.ts';

/** A file that the browser fetches into a folder of its own, until it is known where it belongs. */
export class BrowserDownload extends TypedEmitter<{ progress: [] }> implements WebDownload {
  readonly name: string;
  received = 0;
  total = 0;
  state: WebDownload['state'] = 'progressing';
  readonly #path: string;
  readonly #cancel: () => void;
  readonly #target = Promise.withResolvers<string>();

  constructor({ name, path, cancel }: { name: string; path: string; cancel: () => void }) {
    super();
    this.name = name;
    this.#path = path;
    this.#cancel = cancel;
  }

  saveAs(path: string): void {
    this.#target.resolve(path);
  }

  cancel(): void {
    if (this.state !== 'progressing') return;
    this.#cancel();
    this.#end('cancelled');
  }

  progressed({ receivedBytes, totalBytes, state }: Fields): void {
    if (this.state !== 'progressing') return;
    this.received = receivedBytes;
    this.total = totalBytes;
    if (state === 'canceled') return this.#end('interrupted'); // by the site or the network
    this.emit('progress');
    if (state === 'completed') void this.#moveToTarget();
  }

  /** The browser has ended. */
  interrupt(): void {
    if (this.state === 'progressing') this.#end('interrupted');
  }

  async #moveToTarget(): Promise<void> {
    const target = await this.#target.promise;
    try {
      await renameOver(this.#path, target).catch(
        () => copyWhole(this.#path, target), // another disk
      );
      this.#end('completed');
    } catch {
      this.#end('interrupted');
    }
  }

  #end(state: WebDownload['state']): void {
    this.state = state;
    rm(this.#path, { force: true }).catch(() => {}); // it lies in a folder that is emptied
    this.emit('progress');
  }
}

function renameOver(from: string, to: string): Promise<void> {
  return retryWhileHeldOpen(process.platform, () => rename(from, to));
}

/** The file that it replaces stays until all is there: a stick may be full, or pulled out. */
async function copyWhole(source: string, target: string): Promise<void> {
  const part = join(dirname(target), `${randomUuid()}.part`);
  try {
    await copyFile(source, part);
    await renameOver(part, target);
  } finally {
    await rm(part, { force: true }).catch(() => {}); // must not hide the first failure
  }
}
