import { closeSync, fstatSync, readlinkSync, realpathSync, type Stats } from 'node:fs';
import { lstat } from 'node:fs/promises';
import { join } from 'node:path';
import { assertRootedPath, codeOf, fileNameOf, isNotFoundError, parentPathOf } from '@zorlen/core';
import type { PathPolicy } from '@zorlen/types';
import { refusal } from '../errors.ts';
import { pathAuthorityRank } from '../policy.ts';
import { projectFileAt } from '../project-files.ts';
import { isNameOnWindows } from '../windows-names.ts';
import { descriptorsAreReachable, O_PATH, openDescriptor, reachOf } from './descriptors.ts';
import { isSameEntry } from './identity.ts';
import { locate, pathWithin } from './location.ts';
import { isUnreachable } from './reads/stat.ts';
import { onBehalfOf, rootedError } from './system-errors.ts';

export type Intent = 'read' | 'mutate';

/** An entry that was proved to lie where its path may lead, and that stays the same one while it is held. */
export interface HeldEntry extends Disposable {
  /** A path that leads to this very entry, whatever becomes of its folders. */
  readonly reach: string;
  readonly realPath: string;
  readonly stats: Stats;
  /** Whether `reach` can lead nowhere else. Otherwise `confirm` has to tell. */
  readonly isPinned: boolean;
  /** Fails as stale when the entry was replaced: nothing read through `reach` may be used then. */
  confirm(): Promise<void>;
}

/** Keeps every access inside one folder's real location and away from what the policy hides. */
export class RootFolder {
  readonly base: string;
  readonly realBase: string;
  readonly #policy: PathPolicy | undefined;
  readonly #holdsDescriptors: boolean;

  /** On Linux a path can lead through a held descriptor; elsewhere entries are proved a second time. */
  constructor(base: string, policy?: PathPolicy, holdsDescriptors = descriptorsAreReachable) {
    this.base = base;
    this.realBase = realPathOfRoot(base);
    this.#policy = policy;
    this.#holdsDescriptors = holdsDescriptors;
  }

  /** The spelled absolute path, once it is known that it leads to a place that it may lead to. */
  async resolve(path: string, intent: Intent = 'read'): Promise<string> {
    const { spelled } = await this.#follow(path, intent);
    return spelled;
  }

  /** Refuses a real location outside the root or one that the policy grants less than the spelled path. */
  admit(path: string, realPath: string, intent: Intent): void {
    const real = pathWithin(this.realBase, realPath);
    if (real === undefined) throw refusal('ENOENT', 'no such file or directory', path);
    const spelled = assertRootedPath(path);
    if (!this.#policy || real === spelled) return;
    const granted = this.#policy.classify(spelled).agentAccess;
    if (granted === 'hidden') return; // consumer views hide it
    const realGrant = this.#policy.classify(real).agentAccess;
    if (realGrant === 'hidden') {
      throw refusal('ELOOP', 'refusing to follow a symbolic link into a hidden path', path);
    }
    if (intent === 'mutate' && pathAuthorityRank(realGrant) < pathAuthorityRank(granted)) {
      const reason = 'refusing to change a path whose real row grants less than its spelling';
      throw refusal('ELOOP', reason, path);
    }
  }

  /** Whether watches tell of changes at the path. */
  isReported(path: string): boolean {
    return this.#policy?.classify(path).watch !== 'none';
  }

  /**
   * Reads something of the entry that a path leads to. The work ends with `confirm`, and is done again
   * when the entry was replaced meanwhile, as editors do with every save.
   */
  async read<Result>(path: string, work: (entry: HeldEntry) => Promise<Result>): Promise<Result> {
    for (let attempt = 1; ; attempt += 1) {
      try {
        return await onBehalfOf(path, async () => {
          using entry = await this.#hold(path, 'read');
          return await work(entry);
        });
      } catch (error) {
        if (codeOf(error) !== 'ESTALE' || attempt === 5) throw error;
      }
    }
  }

  /** Changes the entry at a path, which is given as a path through its held folder. Links are not followed. */
  async change<Result>(
    path: string,
    work: (entry: string, folder: HeldEntry) => Promise<Result>,
  ): Promise<Result> {
    const rooted = assertRootedPath(path);
    if (rooted === '') throw refusal('EINVAL', 'the root itself stays as it is', path);
    return onBehalfOf(path, async () => {
      await this.#follow(path, 'mutate');
      using folder = await this.holdFolder(parentPathOf(rooted), 'mutate');
      return await work(this.entryIn(folder, rooted), folder);
    });
  }

  /** The entry that a change of the path is about, as a path through its held folder. */
  entryIn(folder: HeldEntry, rooted: string): string {
    const name = fileNameOf(rooted);
    if (process.platform === 'win32' && !isNameOnWindows(name)) {
      throw refusal('EINVAL', 'Windows can’t have a file of that name', rooted);
    }
    // Whoever keeps the project's files whole knows them by their own paths.
    const isMasked = rooted !== name && folder.realPath === this.realBase;
    const file = isMasked && this.#policy ? projectFileAt(name) : undefined;
    if (file) {
      const reason = `refusing to change the ${file.title} by another path than its own`;
      throw refusal('ELOOP', reason, rooted);
    }
    return join(folder.reach, name);
  }

  /** Holds a folder for work that takes several steps. Whoever holds it lets it go. */
  async holdFolder(path: string, intent: Intent): Promise<HeldEntry> {
    const folder = await onBehalfOf(path, () => this.#hold(path, intent));
    if (folder.stats.isDirectory()) return folder;
    folder[Symbol.dispose]();
    throw refusal('ENOTDIR', 'not a directory', path);
  }

  /** Whether a path still leads to a folder that is held. */
  async leadsTo(path: string, folder: HeldEntry): Promise<boolean> {
    try {
      using now = await this.#hold(path, 'mutate');
      return isSameEntry(now.stats, folder.stats);
    } catch (error) {
      if (isUnreachable(error)) return false;
      throw error;
    }
  }

  async #follow(path: string, intent: Intent): Promise<{ spelled: string; real: string }> {
    const spelled = join(this.base, assertRootedPath(path));
    return onBehalfOf(path, async () => {
      const { existing, realPath } = await locate(spelled);
      this.admit(path, existing, intent);
      return { spelled, real: realPath };
    });
  }

  #hold(path: string, intent: Intent): Promise<HeldEntry> {
    return this.#holdsDescriptors
      ? this.#holdDescriptor(path, intent)
      : this.#holdRealPath(path, intent);
  }

  async #holdDescriptor(path: string, intent: Intent): Promise<HeldEntry> {
    const spelled = join(this.base, assertRootedPath(path));
    const descriptor = await openDescriptor(spelled, O_PATH).catch(async (error: unknown) => {
      if (isNotFoundError(error)) await this.#admitAbove(path, intent);
      throw error;
    });
    const release = () => closeSync(descriptor);
    try {
      // None of these calls reaches the disk, so it needs no thread of its own.
      const reach = reachOf(descriptor);
      const realPath = readlinkSync(reach);
      this.admit(path, realPath, intent);
      return {
        reach,
        realPath,
        stats: fstatSync(descriptor),
        isPinned: true,
        confirm: async () => undefined,
        [Symbol.dispose]: release,
      };
    } catch (error) {
      release();
      throw error;
    }
  }

  /** What is missing below a refused folder is refused, not missing. */
  async #admitAbove(path: string, intent: Intent): Promise<void> {
    for (let folder = assertRootedPath(path); folder !== '';) {
      folder = parentPathOf(folder);
      const above = join(this.base, folder);
      const descriptor = await openDescriptor(above, O_PATH).catch(() => undefined);
      if (descriptor === undefined) continue;
      try {
        return this.admit(path, readlinkSync(reachOf(descriptor)), intent);
      } finally {
        closeSync(descriptor);
      }
    }
  }

  async #holdRealPath(path: string, intent: Intent): Promise<HeldEntry> {
    const { real } = await this.#follow(path, intent);
    const stats = await lstat(real);
    return {
      reach: real,
      realPath: real,
      stats,
      isPinned: false,
      confirm: async () => {
        const now = await this.#follow(path, intent);
        if (now.real !== real || !isSameEntry(await lstat(real), stats)) throw stale(path);
      },
      [Symbol.dispose]: () => undefined,
    };
  }
}

function realPathOfRoot(base: string): string {
  try {
    return realpathSync.native(base);
  } catch (error) {
    throw rootedError(error, '');
  }
}

export function stale(path: string): Error {
  return refusal('ESTALE', 'the entry changed while it was looked at', path);
}
