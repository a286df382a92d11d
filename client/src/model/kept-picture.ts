import { isEqual } from '@zorlen/core';
import type { SourceRevision } from '@zorlen/runtime';
import { openDatabase, settled } from '../database.ts';
import { hasSources } from '../project/has-sources.ts';
import { lastPlace } from '../project/place.ts';
import type { Project } from '../project/project.ts';
import type { ShownPicture } from './look.ts';

/**
 * What the next start may show of a model, as long as its files and saved values are the same. It may come from another
 * version of the program: people see it only until the model is built.
 */
interface KeptRecord {
  readonly format: typeof FORMAT;
  readonly root: string;
  readonly sources: SourceRevision;
  readonly shown: ShownPicture;
  readonly isDark: boolean;
}

const PAUSE_MILLISECONDS = 1000; // while a person types, each picture is soon an old one
/** Raise it with each change of this record, of `ShownPicture`, or of what the page reads in a GLB file. */
const FORMAT = 1;
const MAX_BYTES = 64 * 1024 * 1024; // copying more would be noticed

const name = 'qiv.picture';
const key = 'last';

/** Keeps the picture of the model that the next start opens: a kernel takes longer to be there than a window. */
export class KeptPicture {
  readonly #project: Project;
  readonly #database = openDatabase(name, name);
  /** What was built last. At first, the last start has left it, unless something has changed since. */
  #latest: Promise<Pick<KeptRecord, 'shown' | 'sources'> | undefined>;
  #pause: ReturnType<typeof setTimeout> | undefined;

  constructor(project: Project) {
    this.#project = project;
    this.#latest = this.#readCurrent().catch(() => undefined); // the model is built in any case
  }

  async of(path: string): Promise<ShownPicture | undefined> {
    const latest = await this.#latest;
    return latest?.sources.entry === path ? { ...latest.shown, isKept: true } : undefined;
  }

  /** Takes the place of the picture before it, for the next start once no other one follows. */
  keepSoon(shown: ShownPicture, sources: SourceRevision): void {
    this.#latest = Promise.resolve({ shown, sources });
    clearTimeout(this.#pause);
    this.#pause = setTimeout(() => {
      this.#keep(shown, sources).catch(() => undefined); // the next start waits for its kernel
    }, PAUSE_MILLISECONDS);
  }

  close(): void {
    clearTimeout(this.#pause);
  }

  async #keep(shown: ShownPicture, sources: SourceRevision): Promise<void> {
    if (qivPage.isInOwnBrowser) return; // no later start would find it
    const { root } = this.#project;
    if (!isEqual(lastPlace(), { root, entry: sources.entry })) return; // it is seen beside another one
    if (shown.content.length > MAX_BYTES) return;
    const record: KeptRecord = { format: FORMAT, root, sources, shown, isDark: isDark() };
    await settled(storeOf(await this.#database).put(record, key));
  }

  async #readCurrent(): Promise<KeptRecord | undefined> {
    const record: KeptRecord | undefined = await settled(storeOf(await this.#database).get(key));
    if (record?.format !== FORMAT || record.root !== this.#project.root) return undefined;
    if (record.shown.picture.hasThemes && record.isDark !== isDark()) return undefined;
    return (await hasSources(this.#project, record.sources)) ? record : undefined;
  }
}

function isDark(): boolean {
  return matchMedia('(prefers-color-scheme: dark)').matches;
}

function storeOf(database: IDBDatabase): IDBObjectStore {
  return database.transaction(name, 'readwrite').objectStore(name);
}
