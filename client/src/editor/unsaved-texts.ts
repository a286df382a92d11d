import { randomUuid } from '@zorlen/core';
import { openDatabase, settled } from '../database.ts';
import type { Scope } from '../scope.ts';
import type { UnsavedText } from './crash-copy.ts';

/** A text, and the page that has it before the person. */
interface Copy extends UnsavedText {
  readonly root: string;
  readonly path: string;
  readonly owner: string;
}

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
    try {
      const copies = copiesOf(await this.#database);
      const key = { root: this.#root, path, owner: this.#owner };
      await (unsaved
        ? settled(copies.put({ ...unsaved, ...key }))
        : settled(copies.delete(Object.values(key))));
    } catch {
      // The editor itself says what isn't saved. This is only for the case that the page ends, too.
    }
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
    const { held = [] } = await navigator.locks.query();
    const alive = new Set(held.map(({ name }) => name));
    const copies = copiesOf(await this.#database);
    const all = (await settled(copies.getAll())) as readonly Copy[];
    const taken = new Map<string, Copy>();
    for (const copy of all) {
      // Where two windows had the same text, the next start shows the other one.
      if (copy.root !== this.#root || alive.has(copy.owner) || taken.has(copy.path)) continue;
      taken.set(copy.path, copy);
      copies.delete([copy.root, copy.path, copy.owner]);
      copies.put({ ...copy, owner: this.#owner });
    }
    return taken;
  }
}

function copiesOf(database: IDBDatabase): IDBObjectStore {
  return database.transaction('copies', 'readwrite').objectStore('copies');
}
