import { realpath } from 'node:fs/promises';
import { isAbsolute, resolve } from 'node:path';
import { waitAtMost } from '@zorlen/core';
import { liesWithin, realPathOf } from '@zorlen/filesystem/location';

class TrustedRootEntry {
  /** The root with its links followed; absent until that is known, and when it leads nowhere. */
  canonical: string | undefined;
  isSettled = false;
  readonly settled: Promise<void>;

  constructor(root: string) {
    this.settled = this.#settle(root);
  }

  async #settle(root: string): Promise<void> {
    // When nothing is there, later tests look again.
    this.canonical = await realpath(root).catch(() => undefined);
    this.isSettled = true;
  }
}

/** A local disk answers in no time. A drive that is away may never answer. */
const trustedRootSettleMilliseconds = 2000;

/** The folders that a person chose to work in, as the main process published them last. */
export class TrustedRoots {
  #entries: ReadonlyMap<string, TrustedRootEntry> = new Map();

  publish(roots: readonly string[]): void {
    this.#entries = new Map(
      roots.map((root) => [resolve(root), new TrustedRootEntry(resolve(root))]),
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

  /** The same, but a root that was published a moment ago gets the time to settle first. */
  async isTrustedSettled(root: string): Promise<boolean> {
    if (this.isTrusted(root)) return true;
    const unsettled = Array.from(this.#entries.values()).filter(({ isSettled }) => !isSettled);
    if (unsettled.length === 0) return false;
    const allSettled = Promise.all(unsettled.map(({ settled }) => settled));
    await waitAtMost(trustedRootSettleMilliseconds, allSettled);
    return this.isTrusted(root);
  }
}
