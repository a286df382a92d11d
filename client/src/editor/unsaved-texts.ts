import { randomUuid } from '@zorlen/core';
import type { UnsavedFile } from '@zorlen/page-channels';
import { openDatabase, settled } from '../database.ts';
import type { Scope } from '../scope.ts';
import type { UnsavedText } from './crash-copy.ts';
import { encodeText, plainForm } from './text-form.ts';

/** A text, and the page that has it before the person. */
interface Copy extends UnsavedText {
  readonly root: string;
  readonly path: string;
  readonly owner: string;
}

/** What this page has kept, by key: the browser's storage may be on the full disk that keeps a text from being saved. */
const ownCopies = new Map<string, Copy>();
/** Those that the browser's storage has as well. */
const storedCopies = new WeakSet<Copy>();
const ownLocks = new Set<string>();
let isOver = false;

/**
 * What couldn't be saved in a project, in the browser's storage. All windows share that, so each copy has an owner, and
 * only those of pages that have ended are taken over. A page holds a lock with its owner's name for as long as it lives.
 */
export class UnsavedTexts {
  readonly #root: string;
  readonly #owner = `qiv.unsaved:${randomUuid()}`;
  readonly #database = openDatabase('qiv.unsaved', 'copies', {
    keyPath: ['root', 'path', 'owner'],
  });
  readonly #left: Promise<Map<string, Copy>>;

  constructor(root: string, scope: Scope) {
    this.#root = root;
    ownLocks.add(this.#owner);
    qivPage.onLost(() => this.#listAll());
    // Texts are edited all the same where the browser keeps nothing.
    this.#left = this.#holdLock(scope)
      .then(() => navigator.locks.request('qiv.unsaved', () => this.#takeOver()))
      .catch(() => new Map());
  }

  /** The paths of the texts that earlier pages left. */
  async paths(): Promise<string[]> {
    return Array.from((await this.#left).keys());
  }

  /** A text that an earlier page left. From now on, whoever takes it keeps it. */
  async takeLeft(path: string): Promise<UnsavedText | undefined> {
    const left = await this.#left;
    const copy = left.get(path);
    left.delete(path);
    return copy;
  }

  async keep(path: string, unsaved: UnsavedText | undefined): Promise<void> {
    if (isOver) return;
    const place = { root: this.#root, path, owner: this.#owner };
    if (!unsaved) return this.#remove(place);
    const copy = { ...unsaved, ...place };
    ownCopies.set(String(keyOf(copy)), copy);
    try {
      await settled(copiesOf(await this.#database).put(copy));
      storedCopies.add(copy);
    } catch {
      // The editor itself says what isn't saved. This is only for the case that the page ends, too.
    }
  }

  async #remove(copy: Pick<Copy, 'root' | 'path' | 'owner'>): Promise<void> {
    ownCopies.delete(String(keyOf(copy)));
    try {
      await settled(copiesOf(await this.#database).delete(keyOf(copy)));
    } catch {
      // There was none, then.
    }
  }

  /** All texts but those that other tabs have before the person. From now on, those that are removed stay away. */
  async #listAll(): Promise<UnsavedFile[]> {
    isOver = true;
    const copies = new Map(ownCopies);
    try {
      const alive = await livingOwners();
      const stored = (await settled(copiesOf(await this.#database).getAll())) as readonly Copy[];
      for (const [key, copy] of ownCopies) {
        // Whoever has opened its project since then has taken it over, and may have saved it.
        if (storedCopies.has(copy) && !alive.has(copy.owner)) copies.delete(key);
      }
      for (const copy of stored) {
        const key = String(keyOf(copy));
        const isElsewhere = alive.has(copy.owner) && !ownLocks.has(copy.owner);
        if (!isElsewhere && !copies.has(key)) copies.set(key, copy);
      }
    } catch {
      // The browser keeps nothing.
    }
    return Array.from(copies.values(), (copy) => ({
      path: `${copy.root}/${copy.path}`,
      content: encodeText(copy.text, copy.base?.form ?? plainForm),
      forget: () => this.#remove(copy),
    }));
  }

  #holdLock(scope: Scope): Promise<void> {
    return new Promise((resolve, reject) => {
      const hold = () => {
        resolve();
        return new Promise<void>((release) => scope.own(release));
      };
      navigator.locks.request(this.#owner, hold).catch(reject);
    });
  }

  async #takeOver(): Promise<Map<string, Copy>> {
    const alive = await livingOwners();
    const copies = copiesOf(await this.#database);
    const all = (await settled(copies.getAll())) as readonly Copy[];
    const taken = new Map<string, Copy>();
    for (const copy of all) {
      // Where two windows had the same text, the next start shows the other one.
      if (copy.root !== this.#root || alive.has(copy.owner) || taken.has(copy.path)) continue;
      taken.set(copy.path, copy);
      copies.delete(keyOf(copy));
      copies.put({ ...copy, owner: this.#owner });
    }
    return taken;
  }
}

async function livingOwners(): Promise<ReadonlySet<string | undefined>> {
  const { held = [] } = await navigator.locks.query();
  return new Set(held.map(({ name }) => name));
}

function keyOf({ root, path, owner }: Pick<Copy, 'root' | 'path' | 'owner'>): string[] {
  return [root, path, owner];
}

function copiesOf(database: IDBDatabase): IDBObjectStore {
  return database.transaction('copies', 'readwrite').objectStore('copies');
}
