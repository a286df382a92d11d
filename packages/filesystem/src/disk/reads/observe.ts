import { closeSync, constants, fstatSync, type BigIntStats } from 'node:fs';
import { lstat, open, readlink } from 'node:fs/promises';
import { isAbsolute, join } from 'node:path';
import { assertRootedPath, codeOf, isNotFoundError } from '@zorlen/core';
import { ifAny } from '../../errors.ts';
import { descriptorsAreReachable, O_PATH, openDescriptor, reachOf } from '../descriptors.ts';
import { isSameEntry } from '../identity.ts';
import { locate, pathWithin } from '../location.ts';
import { onBehalfOf } from '../system-errors.ts';
import { observationError, readBounded, staleObservation } from './read-bounded.ts';

export interface ObservationBudget {
  /** The bytes that may still be read. Observations spend them. */
  bytes: number;
  /** Called between the steps; throws when the caller gave up. */
  readonly check?: () => void;
}

export type EntryObservation =
  | { readonly kind: 'absent' | 'directory' | 'symlink' | 'other' }
  | { readonly kind: 'file'; readonly bytes: Uint8Array };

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
  /** The folders from the root to the entry's own. */
  readonly anchors: readonly Anchor[];
  readonly links: readonly FollowedLink[];
}

interface FollowedLink {
  readonly path: string;
  readonly stats: BigIntStats;
}

const MAX_FOLLOWED_LINKS = 40; // as many as the system follows
const MAX_LINK_BYTES = 4095;

export function createEntryObserver({ root }: { readonly root: string }): EntryObserver {
  return new EntryObserver(root);
}

/**
 * Observes entries through held folders: what it answers was true of one and the same entry, reached in the
 * same way, from the first look to the last.
 */
class EntryObserver {
  readonly #root: string;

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

  async #look({ path, stats }: LocatedEntry, budget: ObservationBudget): Promise<EntryObservation> {
    if (!stats) return { kind: 'absent' };
    if (stats.isDirectory()) return { kind: 'directory' };
    if (stats.isSymbolicLink()) return { kind: 'symlink' };
    if (!stats.isFile()) return { kind: 'other' };

    const flags = constants.O_RDONLY | constants.O_NOFOLLOW | constants.O_NONBLOCK;
    await using file = await open(path, flags);
    if (!isSameEntry(fstatSync(file.fd, { bigint: true }), stats)) throw staleObservation();
    const bytes = await readBounded(file, budget.bytes, {
      check: () => budget.check?.(),
      unchanged: isUntouched,
    });
    budget.bytes -= bytes.length;
    return { kind: 'file', bytes };
  }

  /** Fails as stale unless the entry is still the same and still reached in the same way. */
  async #validate(entry: LocatedEntry, budget: ObservationBudget): Promise<void> {
    await this.#validateAnchors(entry.anchors);
    for (const link of entry.links) {
      await this.#at(link.path, budget, async ({ stats, anchors }) => {
        await this.#validateAnchors(anchors);
        if (!isUntouched(stats, link.stats)) throw staleObservation();
      });
    }
    const now = await ifAny(lstat(entry.path, { bigint: true }));
    if (!isUntouched(now, entry.stats)) throw staleObservation();
  }

  async #validateAnchors(anchors: readonly Anchor[]): Promise<void> {
    for (const [index, { stats, name }] of anchors.entries()) {
      const path = index === 0 ? this.#root : join(this.#reach(anchors.slice(0, index)), name);
      const now = await ifAny(lstat(path, { bigint: true }));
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
      const stats = await ifAny(lstat(entry, { bigint: true }));
      if (parts.length === 0) return { path: entry, stats, anchors, links };
      if (stats?.isDirectory()) {
        anchors.push(await holdFolder(entry, part));
      } else if (stats?.isSymbolicLink()) {
        const folders = anchors.slice(1).map(({ name }) => name);
        links.push({ path: [...folders, part].join('/'), stats });
        if (links.length > MAX_FOLLOWED_LINKS) {
          throw observationError('ELOOP', 'Too many symbolic links on the way.');
        }
        const target = await readTarget(entry, stats, budget);
        parts.unshift(...(await this.#partsOfTarget(target, folders)));
      } else {
        return { path: join(entry, ...parts), stats: undefined, anchors, links };
      }
    }
    return { path: this.#root, stats: anchors[0]!.stats, anchors, links };
  }

  /** The way on from a link in the given folders. An empty first part stands for the root. */
  async #partsOfTarget(target: string, folders: readonly string[]): Promise<string[]> {
    if (target === this.#root || target.startsWith(`${this.#root}/`)) {
      return ['', ...segmentsOf(target.slice(this.#root.length))];
    }
    const parts = segmentsOf(target);
    const stepsUp = parts.filter((part) => part === '..').length;
    if (!isAbsolute(target) && stepsUp <= folders.length) return parts;
    // The target may leave the root and lead into it again, or spell the way there differently.
    const way = isAbsolute(target) ? target : [this.#root, ...folders, target].join('/');
    const location = await locate(way).catch(() => undefined);
    const inside = location && pathWithin(this.#root, location.realPath);
    if (inside === undefined) throw escapingLink();
    return ['', ...segmentsOf(inside)];
  }

  /** The path of the innermost folder, through its descriptor where the platform can. */
  #reach(anchors: readonly Anchor[]): string {
    return descriptorsAreReachable
      ? reachOf(anchors.at(-1)!.descriptor)
      : join(this.#root, ...anchors.map(({ name }) => name));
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

/** Whether both stats are of the same entry, and nothing about it has changed. */
function isUntouched(first: BigIntStats | undefined, second: BigIntStats | undefined): boolean {
  if (!first || !second) return first === second;
  return (['dev', 'ino', 'birthtimeNs', 'ctimeNs', 'mode'] as const).every(
    (field) => first[field] === second[field],
  );
}

/** Closes the innermost folder first, and all of them whatever fails. */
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
  const now = await ifAny(lstat(link, { bigint: true }));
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
