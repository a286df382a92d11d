import { closeSync, constants, fstatSync, type BigIntStats } from 'node:fs';
import { lstat, open, readlink, rename } from 'node:fs/promises';
import { isAbsolute, join } from 'node:path';
import { assertRootedPath, codeOf, randomUuid, sha256Hex } from '@zorlen/core';
import { isNotFoundError } from '../../errors.ts';
import { descriptorsAreReachable, O_PATH, openDescriptor, reachOf } from '../descriptors.ts';
import { isSameEntry } from '../identity.ts';
import { locate, pathWithin } from '../location.ts';
import { onBehalfOf } from '../system-errors.ts';
import { renameToFree } from '../writes/atomic-write.ts';
import { observationError, readBounded, staleObservation } from './read-bounded.ts';

export interface ObservationBudget {
  /** The bytes that may still be read. Observations spend them. */
  bytes: number;
  /** Called between the steps; throws when the caller gave up. */
  readonly check?: () => void;
}

export type EntryObservation =
  | { readonly kind: 'absent' }
  | { readonly kind: 'directory' | 'symlink' | 'other'; readonly identity: string }
  | { readonly kind: 'file'; readonly identity: string; readonly bytes: Uint8Array };

/** An entry as it was observed; without an identity, nothing was there. */
export interface ExpectedEntry {
  readonly path: string;
  readonly identity?: string;
}

/** A held folder on the way to an entry. */
interface Anchor {
  readonly descriptor: number;
  /** The name under which it was reached, "" for the root. */
  readonly name: string;
  readonly stats: BigIntStats;
}

interface LocatedEntry {
  readonly path: string;
  /** Absent when nothing is there. */
  readonly stats: BigIntStats | undefined;
  /** From the root to the entry's folder. */
  readonly anchors: readonly Anchor[];
  readonly links: readonly FollowedLink[];
}

interface FollowedLink {
  readonly path: string;
  readonly identity: string | undefined;
}

const MAX_FOLLOWED_LINKS = 40; // as many as the system follows
const MAX_LINK_BYTES = 4095;

export function createEntryObserver({ root }: { readonly root: string }): EntryObserver {
  return new EntryObserver(root);
}

/**
 * Observes entries through held folders: what it answers was true of one and the same entry, reached in the
 * same way, from the first look to the last. Identities compare only within one observer.
 */
class EntryObserver {
  readonly #root: string;
  readonly #salt = randomUuid();

  /** Takes the real path of the root. */
  constructor(root: string) {
    this.#root = root;
  }

  /** Tells what is at a path, without following it if it is a link itself. */
  observe(path: string, budget: ObservationBudget): Promise<EntryObservation> {
    return this.#at(path, budget, async (entry) => {
      const observation = await this.#look(entry, budget);
      await this.#validate(entry, budget);
      return observation;
    });
  }

  /** Renames an entry if it and its destination are still as they were observed. */
  rename(from: ExpectedEntry, to: ExpectedEntry, budget: ObservationBudget): Promise<void> {
    return this.#at(from.path, budget, (source) =>
      this.#at(to.path, budget, async (target) => {
        for (const [entry, { identity }] of [[source, from] as const, [target, to] as const]) {
          if (this.#identityOf(entry.stats) !== identity) throw staleObservation();
          await this.#validate(entry, budget);
        }
        if (target.stats) await rename(source.path, target.path);
        else if (!(await renameToFree(source.path, target.path))) throw staleObservation();
      }),
    );
  }

  async #look({ path, stats }: LocatedEntry, budget: ObservationBudget): Promise<EntryObservation> {
    const identity = this.#identityOf(stats);
    if (!stats || !identity) return { kind: 'absent' };
    if (stats.isDirectory()) return { kind: 'directory', identity };
    if (stats.isSymbolicLink()) return { kind: 'symlink', identity };
    if (!stats.isFile()) return { kind: 'other', identity };

    const flags = constants.O_RDONLY | constants.O_NOFOLLOW | constants.O_NONBLOCK;
    await using file = await open(path, flags);
    if (!isSameEntry(fstatSync(file.fd, { bigint: true }), stats)) throw staleObservation();
    const bytes = await readBounded(file, budget.bytes, {
      check: () => budget.check?.(),
      unchanged: (before, after) => this.#identityOf(before) === this.#identityOf(after),
    });
    budget.bytes -= bytes.length;
    return { kind: 'file', identity, bytes };
  }

  /** Fails as stale unless the entry is still the same and still reached in the same way. */
  async #validate(entry: LocatedEntry, budget: ObservationBudget): Promise<void> {
    await this.#validateAnchors(entry.anchors);
    for (const link of entry.links) {
      await this.#at(link.path, budget, async ({ stats, anchors }) => {
        await this.#validateAnchors(anchors);
        if (this.#identityOf(stats) !== link.identity) throw staleObservation();
      });
    }
    if (this.#identityOf(await lstatIfAny(entry.path)) !== this.#identityOf(entry.stats)) {
      throw staleObservation();
    }
  }

  async #validateAnchors(anchors: readonly Anchor[]): Promise<void> {
    for (const [index, { stats, name }] of anchors.entries()) {
      const path = index === 0 ? this.#root : join(this.#reach(anchors.slice(0, index)), name);
      const now = await lstatIfAny(path);
      if (!now?.isDirectory() || !isSameEntry(now, stats)) throw staleObservation();
    }
  }

  /** Locates an entry for some work, and lets go of its folders afterwards. */
  async #at<Result>(
    path: string,
    budget: ObservationBudget,
    work: (entry: LocatedEntry) => Promise<Result>,
  ): Promise<Result> {
    const anchors: Anchor[] = [];
    return onBehalfOf(path, async () => {
      try {
        return await work(await this.#locate(assertRootedPath(path), anchors, budget));
      } finally {
        closeAnchors(anchors);
      }
    });
  }

  /** Walks from one held folder to the next. Links are followed on the way, but not at its end. */
  async #locate(path: string, anchors: Anchor[], budget: ObservationBudget): Promise<LocatedEntry> {
    const links: FollowedLink[] = [];
    const parts = ['', ...segmentsOf(path)];
    while (parts.length > 0) {
      budget.check?.();
      const part = parts.shift()!;
      if (part === '') {
        closeAnchors(anchors.splice(0)); // an absolute link begins at the root again
        anchors.push(await holdFolder(this.#root, part));
        continue;
      }
      if (part === '..') {
        closeAnchors(anchors.splice(-1));
        if (anchors.length === 0) throw escapingLink();
        continue;
      }
      const entry = join(this.#reach(anchors), part);
      const stats = await lstatIfAny(entry);
      if (parts.length === 0) return { path: entry, stats, anchors, links };
      if (stats?.isDirectory()) {
        anchors.push(await holdFolder(entry, part));
      } else if (stats?.isSymbolicLink()) {
        const linkPath = [...anchors.slice(1).map(({ name }) => name), part].join('/');
        links.push({ path: linkPath, identity: this.#identityOf(stats) });
        if (links.length > MAX_FOLLOWED_LINKS) {
          throw observationError('ELOOP', 'Too many symbolic links on the way.');
        }
        parts.unshift(...(await this.#partsOfTarget(await readTarget(entry, stats, budget))));
      } else {
        return { path: join(entry, ...parts), stats: undefined, anchors, links };
      }
    }
    return { path: this.#root, stats: anchors[0]!.stats, anchors, links };
  }

  /** An empty first part stands for the root. */
  async #partsOfTarget(target: string): Promise<string[]> {
    if (!isAbsolute(target)) return segmentsOf(target);
    if (target === this.#root || target.startsWith(`${this.#root}/`)) {
      return ['', ...segmentsOf(target.slice(this.#root.length))];
    }
    // The target may spell the way to the root differently, through links above it.
    const real = await locate(target).catch(() => undefined);
    const inside = real && pathWithin(this.#root, join(real.existing, real.missing));
    if (inside === undefined) throw escapingLink();
    return ['', ...segmentsOf(inside)];
  }

  /** The path of the innermost folder, through its descriptor where the platform can. */
  #reach(anchors: readonly Anchor[]): string {
    return descriptorsAreReachable
      ? reachOf(anchors.at(-1)!.descriptor)
      : join(this.#root, ...anchors.map(({ name }) => name));
  }

  #identityOf(stats: BigIntStats | undefined): string | undefined {
    if (!stats) return undefined;
    const { dev, ino, birthtimeNs, ctimeNs, mode } = stats;
    const text = [this.#salt, dev, ino, birthtimeNs, ctimeNs, mode].join(':');
    return sha256Hex(new TextEncoder().encode(text));
  }
}

async function holdFolder(path: string, name: string): Promise<Anchor> {
  const flags =
    constants.O_DIRECTORY | constants.O_NOFOLLOW | (descriptorsAreReachable ? O_PATH : 0);
  const descriptor = await openDescriptor(path, flags).catch((error: unknown) => {
    // A moment ago it was a folder.
    throw isNotFoundError(error) || codeOf(error) === 'ELOOP' ? staleObservation() : error;
  });
  return { descriptor, name, stats: fstatSync(descriptor, { bigint: true }) };
}

/** Closes the innermost first, and all of them whatever fails. */
function closeAnchors(anchors: readonly Anchor[]): void {
  const failures: unknown[] = [];
  for (const { descriptor } of anchors.toReversed()) {
    try {
      closeSync(descriptor);
    } catch (error) {
      failures.push(error);
    }
  }
  if (failures.length > 0) {
    throw new AggregateError(failures, 'Entry observation descriptor cleanup failed.');
  }
}

async function readTarget(
  link: string,
  stats: BigIntStats,
  budget: ObservationBudget,
): Promise<string> {
  const size = Number(stats.size);
  if (size < 1 || size > MAX_LINK_BYTES) {
    throw observationError('EOPNOTSUPP', `Link targets have 1 to ${MAX_LINK_BYTES} bytes.`);
  }
  budget.bytes -= size;
  if (budget.bytes < 0) {
    throw observationError('EFBIG', 'Link exceeds the remaining observation byte allowance.');
  }
  budget.check?.();
  const target = await readlink(link, 'buffer');
  budget.check?.();
  const now = await lstatIfAny(link);
  if (target.length !== size || !now || !isSameEntry(now, stats)) throw staleObservation();
  return targetText(target);
}

function targetText(bytes: Uint8Array): string {
  let target: string;
  try {
    target = new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(bytes);
  } catch {
    throw observationError(
      'EOPNOTSUPP',
      'Non-UTF-8 link targets cannot be represented in the rooted namespace.',
    );
  }
  if (/[\\\u0000-\u001f\u007f]/.test(target)) {
    throw observationError('EOPNOTSUPP', 'Link target is outside the rooted path grammar.');
  }
  return target;
}

function escapingLink(): Error {
  return observationError('ELOOP', 'Symbolic link target escapes its admitted root.');
}

function segmentsOf(path: string): string[] {
  return path.split('/').filter((segment) => segment !== '' && segment !== '.');
}

async function lstatIfAny(path: string): Promise<BigIntStats | undefined> {
  try {
    return await lstat(path, { bigint: true });
  } catch (error) {
    if (isNotFoundError(error)) return undefined;
    throw error;
  }
}
