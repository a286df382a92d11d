import { realpath } from 'node:fs/promises';
import { isAbsolute, resolve } from 'node:path';
import { waitAtMost } from '@zorlen/core';
import { liesWithin, realPathOf } from '@zorlen/filesystem/location';

class TrustedRootEntry {
  readonly #root: string;
  /** The root with its links followed; absent until that is known, and when it leads nowhere. */
  canonical: string | undefined;
  isSettled = false;
  #settling: Promise<void> | undefined;

  /** Begins with where the root is known to have led, until its links are followed. */
  constructor(root: string, known: string | undefined) {
    this.#root = root;
    this.canonical = known;
    void this.settle();
  }

  /** Follows the links, again if they led nowhere before: their drive may be back. */
  settle(): Promise<void> {
    this.#settling ??= this.#follow().finally(() => {
      this.#settling = undefined;
    });
    return this.#settling;
  }

  async #follow(): Promise<void> {
    this.canonical = await realpath(this.#root).catch(() => undefined);
    this.isSettled = true;
  }
}

/** The time for following a root's links. A local disk answers at once, and a drive that is away may never answer. */
const trustedRootSettleMilliseconds = 2000;

/** The folders that a person chose to work in, as the main process published them last. */
export class TrustedRoots {
  #entries: ReadonlyMap<string, TrustedRootEntry> = new Map();

  /** Replaces the roots. Whoever works in one that stays trusted notices nothing. */
  publish(roots: readonly string[]): void {
    const former = this.#entries;
    this.#entries = new Map(
      roots.map((root) => {
        const path = resolve(root);
        return [path, new TrustedRootEntry(path, former.get(path)?.canonical)];
      }),
    );
  }

  get paths(): string[] {
    return Array.from(this.#entries.keys());
  }

  /** Whether the folder is a trusted root or lies in one, as it is written and wherever its links lead. */
  isTrusted(root: string): boolean {
    if (!isAbsolute(root)) return false;
    const written = resolve(root);
    const own = this.#entries.get(written);
    if (own && !own.isSettled) return true;
    const candidate = realPathOf(written);
    for (const [stored, { canonical }] of this.#entries) {
      if (liesWithin(candidate, stored)) return true;
      if (canonical !== undefined) {
        if (liesWithin(candidate, canonical)) return true;
      } else if (liesWithin(written, stored) && liesWithin(candidate, realPathOf(stored))) {
        return true;
      }
    }
    return false;
  }

  /** Whether the root is trusted, once everything that isn't known yet of the roots was looked up. */
  async isTrustedSettled(root: string): Promise<boolean> {
    if (this.isTrusted(root)) return true;
    const unknown = this.#entries
      .values()
      .filter(({ canonical, isSettled }) => canonical === undefined || !isSettled);
    const settled = Promise.all(unknown.map((entry) => entry.settle()));
    await waitAtMost(trustedRootSettleMilliseconds, settled);
    return this.isTrusted(root);
  }
}
