import { createSerialQueue, isEqual } from '@zorlen/core';
import { openDatabase, settled } from '../database.ts';
import type { GivenFile } from './attachments.tsx';

const name = 'qiv.unsent-files';

/** The files of a project's last message that wasn't sent. They outlast the window, as its words do. */
export class UnsentFiles {
  readonly #projectRoot: string;
  readonly #inOrder = createSerialQueue();
  /** The ids of the files that are kept, as far as we know. */
  #kept: readonly string[] = [];

  constructor(projectRoot: string) {
    this.#projectRoot = projectRoot;
  }

  async read(): Promise<readonly GivenFile[]> {
    const get = async (): Promise<readonly GivenFile[] | undefined> =>
      settled((await openStore('readonly')).get(this.#projectRoot));
    const files = (await this.#inOrder(get).catch(() => undefined)) ?? [];
    if (this.#kept.length === 0) this.#kept = idsOf(files); // else, others take their place just now
    return files;
  }

  async keep(files: readonly GivenFile[]): Promise<void> {
    if (isEqual(idsOf(files), this.#kept)) return;
    this.#kept = idsOf(files);
    if (qivPage.isInOwnBrowser) return; // no later start would find them
    const put = async () => {
      await settled((await openStore('readwrite')).put(files, this.#projectRoot));
    };
    await this.#inOrder(put).catch(() => undefined); // they last as long as the window, then
  }
}

const idsOf = (files: readonly GivenFile[]) => files.map(({ id }) => id);

let database: Promise<IDBDatabase> | undefined;

async function openStore(mode: IDBTransactionMode): Promise<IDBObjectStore> {
  database ??= openDatabase(name, name);
  return (await database).transaction(name, mode).objectStore(name);
}
