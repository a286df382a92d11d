import { watch, type Dirent, type FSWatcher, type Stats, type WatchEventType } from 'node:fs';
import { lstat, readdir } from 'node:fs/promises';
import { basename, dirname, join, sep } from 'node:path';
import {
  codeOf,
  fileNameOf,
  isAtOrBelow,
  joinRootedPath,
  mapInLanes,
  parentPathOf,
} from '@zorlen/core';
import { ifAny, refusal } from '../../errors.ts';
import { ancestorsOf, type WatchScope } from '../../watching/watch-scope.ts';
import { identityOf } from '../identity.ts';
import { isListed, isSpellable } from '../reads/list.ts';
import { isUnreachable } from '../reads/stat.ts';
import type { HeldEntry, RootFolder } from '../root-folder.ts';
import { wayOfLink } from './link-way.ts';
import { countWatchEvent } from './watch-queue.ts';
import { WatchedLinks } from './watched-links.ts';

/** An entry as it is now. "unknown": only reading everything again tells what happened there. */
export interface Sighting {
  readonly path: string;
  readonly kind: 'file' | 'dir' | 'absent' | 'unknown';
}

/** What a look at one entry showed, and the entries below it that are to be looked at next. */
interface Look {
  readonly sightings: readonly Sighting[];
  readonly unseen: readonly string[];
}

interface ListenedFolder {
  /** The watcher is absent where that of a folder above hears everything. */
  readonly watcher: FSWatcher | undefined;
  readonly stats: Stats;
  readonly realPath: string;
  /** The paths of the folders in it that are listened to as well. */
  readonly folders: Set<string>;
  /** It may be back already, but its files were missing meanwhile, and some may have been told as deleted. */
  hasMoved: boolean;
}

/** Folders looked at side by side, and entries of each. */
const LANES = 4;

const onLinux = process.platform === 'linux';

/** Whether one watch can hear everything below a folder. */
const watchesTrees = process.platform === 'darwin' || process.platform === 'win32';

/** Windows renames no folder in which something is watched. So the root alone is, with all below it. */
const watchesRootAlone = process.platform === 'win32';

/**
 * The folders that a watch listens to: from the root down, all in which something can concern it. One that
 * doesn't exist yet is joined when it appears.
 *
 * Node.js has a recursive watch for Linux too, but removing 20,000 files under it stops the event loop for five
 * seconds, and it hears little afterwards.
 */
export class WatchedFolders {
  readonly #root: RootFolder;
  readonly #scope: WatchScope;
  readonly #notice: (path: string) => void;
  readonly #folders = new Map<string, ListenedFolder>();
  readonly #links = new WatchedLinks();
  /** Listens for the root while that is gone. */
  #aboveRoot: FSWatcher | undefined;
  #isClosed = false;

  /** A notice names a path where something may have happened. */
  constructor(root: RootFolder, scope: WatchScope, notice: (path: string) => void) {
    this.#root = root;
    this.#scope = scope;
    this.#notice = notice;
  }

  /** Looks at entries and, where they are folders that nobody has listened to yet, at all below them. */
  async look(paths: readonly string[]): Promise<Sighting[]> {
    const kinds = await glance(this.#root, paths);
    const looks: Look[] = [];
    for (let level = paths; level.length > 0;) {
      const found = await mapInLanes(level, LANES * LANES, async (path) => {
        const kind = kinds.get(path);
        if (!kind) return this.#lookAt(path);
        this.#leave(path);
        this.#links.delete(path);
        return seen(path, kind);
      });
      kinds.clear(); // an entry may have come since the glance missed it
      for (const look of found) looks.push(look);
      level = found.flatMap((look) => look.unseen);
    }
    return looks.flatMap((look) => look.sightings);
  }

  /** Finds out what the sightings mean for links: some lead elsewhere now, others show the same entries again. */
  async lookThroughLinks(sightings: readonly Sighting[]): Promise<Sighting[]> {
    this.#links.keepOnly((link) => this.#folders.has(parentPathOf(link)));
    const found = sightings.filter(({ kind }) => kind !== 'absent').map(({ path }) => path);
    const turned = this.#links
      .leadingOver(sightings.map(({ path }) => path))
      .difference(new Set(found));
    const seenAnew = turned.size > 0 ? await this.look(Array.from(turned)) : [];
    const furtherPaths = this.#links.furtherPaths();
    const seenAgain = sightings.flatMap(({ path, kind }) =>
      furtherPaths(path).map((further) => ({ path: further, kind })),
    );
    return [...seenAnew, ...seenAgain];
  }

  /** Which folder is listened to as the root. Nothing while there was none. */
  get rootIdentity(): string | undefined {
    const root = this.#folders.get('');
    return root && identityOf(root.stats);
  }

  /** Stops listening. Looking at the root begins anew. */
  leave(): void {
    this.#leave('');
    this.#links.clear();
    this.#aboveRoot?.close();
  }

  close(): void {
    this.#isClosed = true;
    this.leave();
  }

  async #lookAt(path: string, isSecondLook = false): Promise<Look> {
    try {
      return await this.#root.read(path, (entry) => this.#examine(path, entry));
    } catch (error) {
      if (!isUnreachable(error)) throw error;
      this.#leave(path);
      if (path === '') this.#awaitRoot();
      const unseen = await this.#followLink(path);
      // What the link leads to may have come before it was known that somebody waits for it.
      if (!isSecondLook && this.#links.has(path)) return this.#lookAt(path, true);
      return { ...seen(path, 'absent'), unseen };
    }
  }

  /** Hears at once that the root is back. Where this is impossible, the next check of the root finds it. */
  #awaitRoot(): void {
    const { realBase } = this.#root;
    this.#aboveRoot?.close();
    if (this.#isClosed) return;
    try {
      this.#aboveRoot = watch(dirname(realBase), (_, name) => {
        if (name === basename(realBase)) this.#hear('', '.');
      }).on('error', () => undefined);
    } catch {
      // The folder above is gone too.
    }
  }

  async #examine(path: string, entry: HeldEntry): Promise<Look> {
    const { stats } = entry;
    const known = this.#folders.get(path);
    if (known && !known.hasMoved && identityOf(known.stats) === identityOf(stats)) {
      return seen(path, 'dir');
    }
    this.#leave(path);
    if (!stats.isDirectory() || !this.#mayEnter(path, entry)) {
      const kind = stats.isDirectory() ? 'dir' : stats.isFile() ? 'file' : 'unknown';
      return { ...seen(path, kind), unseen: await this.#followLink(path, entry) };
    }
    try {
      this.#listen(path, entry); // before anything in it is read, so that nothing is missed between
      const onWay = await this.#followLink(path, entry);
      const children = await readdir(entry.reach, { withFileTypes: true });
      const below = this.#sort(path, children);
      // Nobody tells what became of the files of a folder that was replaced, nor of those that a subscriber
      // has read in a new one before anybody listened there.
      const kind = known || this.#scope.isAboveWatched(path) ? 'unknown' : 'dir';
      return {
        sightings: [{ path, kind }, ...below.sightings],
        unseen: [...onWay, ...below.unseen],
      };
    } catch (error) {
      if (codeOf(error) === 'EACCES') return seen(path, 'dir');
      throw error;
    }
  }

  /** Tells the children that need no look of their own from those that do. */
  #sort(folder: string, children: readonly Dirent[]): Look {
    const sightings: Sighting[] = [];
    const unseen: string[] = [];
    for (const child of children) {
      if (!isListed(child.name)) continue;
      const path = joinRootedPath(folder, child.name);
      if (child.isFile()) sightings.push({ path, kind: 'file' });
      else if (!child.isDirectory() || this.#concerns(path)) unseen.push(path);
      else sightings.push({ path, kind: 'dir' });
    }
    return { sightings, unseen };
  }

  #mayEnter(path: string, entry: HeldEntry): boolean {
    if (this.#isClosed || !this.#root.isReported(path)) return false;
    if (path === '') return true;
    if (!this.#folders.has(parentPathOf(path))) return false; // it was left meanwhile
    if (this.#scope.leadsToWatched(path)) return true;
    // What a link leads to is heard of where it really lies; following it could go in circles.
    const isWanted = this.#scope.isTreeMatched(path) || this.#links.leadOver(path);
    return isWanted && !this.#isLink(path, entry);
  }

  #isLink(path: string, { realPath }: HeldEntry): boolean {
    const parent = this.#folders.get(parentPathOf(path));
    return path !== '' && realPath !== join(parent?.realPath ?? '', fileNameOf(path));
  }

  /** Notes where a link leads, and answers where to listen on the way there. An entry that is no link leads nowhere. */
  async #followLink(path: string, entry?: HeldEntry): Promise<readonly string[]> {
    const folder = this.#folders.get(parentPathOf(path));
    const isLink = folder && this.#concerns(path) && (!entry || this.#isLink(path, entry));
    const way = isLink
      ? await wayOfLink(this.#root, join(folder.realPath, fileNameOf(path)), entry?.realPath)
      : undefined;
    // A link that leads up to a folder around it would only tell everything twice.
    if (!way || isAtOrBelow(path, way.target)) {
      this.#links.delete(path);
      return [];
    }
    this.#links.set(path, way);
    return [way.target, ...way.crossed].flatMap((place) => {
      const unseen = ancestorsOf(place).filter((above) => !this.#folders.has(above));
      return unseen.slice(-1).filter((above) => !this.#scope.isTreeMatched(above)); // those are seen anyway
    });
  }

  #listen(path: string, entry: HeldEntry): void {
    const { reach, realPath, stats } = entry;
    const parent = path === '' ? undefined : this.#folders.get(parentPathOf(path));
    const isTree = watchesRootAlone || (watchesTrees && this.#scope.isTreeMatched(path));
    const isBelowTree = watchesRootAlone || this.#scope.isTreeMatched(parentPathOf(path));
    // A watch hears nothing of what links lead to.
    const isHeard = isTree && parent !== undefined && isBelowTree && !this.#isLink(path, entry);
    const watcher = isHeard ? undefined : this.#open(path, reach, isTree);
    this.#folders.set(path, { watcher, stats, realPath, folders: new Set(), hasMoved: false });
    if (path === '') this.#aboveRoot?.close();
    parent?.folders.add(path);
  }

  #open(path: string, reach: string, recursive: boolean): FSWatcher {
    try {
      // Linux tells of the folder itself by the last part of the path: "." is no file's name.
      const target = onLinux ? `${reach}/.` : reach;
      const watcher = watch(target, { recursive }, (event, name) => this.#hear(path, name, event));
      return watcher.on('error', () => this.#hear(path, '.')); // Windows, when the folder is removed
    } catch (error) {
      if (codeOf(error) !== 'ENOSPC') throw error;
      throw refusal('ENOSPC', 'the system allows no further file watches', path, { cause: error });
    }
  }

  #hear(folder: string, name: string | null, event?: WatchEventType): void {
    countWatchEvent(name);
    if (name === null) return;
    const path = name === '.' ? folder : joinRootedPath(folder, name.replaceAll(sep, '/'));
    const known = this.#folders.get(path);
    if (known && event === 'rename') known.hasMoved = true;
    const entry = fileNameOf(path);
    // Of a name that no path can hold, all that can be told is that something is new in the folder.
    const told = isSpellable(entry) ? path : parentPathOf(path);
    if ((told !== path || isListed(entry)) && this.#concerns(told)) this.#notice(told);
  }

  #concerns(path: string): boolean {
    const isOfInterest =
      this.#scope.isPathMatched(path) ||
      this.#scope.leadsToWatched(path) ||
      this.#links.leadOver(path);
    return isOfInterest && this.#root.isReported(path);
  }

  #leave(path: string): void {
    const folder = this.#folders.get(path);
    if (!folder) return;
    this.#folders.delete(path);
    this.#folders.get(parentPathOf(path))?.folders.delete(path);
    folder.watcher?.close();
    for (const inner of folder.folders) this.#leave(inner);
  }
}

/** Tells files and absences from what needs a closer look. Many entries of one folder share one held folder. */
async function glance(
  root: RootFolder,
  paths: readonly string[],
): Promise<Map<string, 'file' | 'absent'>> {
  const kinds = new Map<string, 'file' | 'absent'>();
  const belowRoot = paths.filter((path) => path !== '');
  const folders = Array.from(Map.groupBy(belowRoot, parentPathOf));
  await mapInLanes(folders, LANES, async ([folder, entries]) => {
    try {
      await root.read(folder, async (held) => {
        await mapInLanes(entries, LANES, async (path) => {
          const stats = await ifAny(lstat(join(held.reach, fileNameOf(path))));
          if (!stats) kinds.set(path, 'absent');
          else if (stats.isFile()) kinds.set(path, 'file');
        });
        await held.confirm();
      });
    } catch (error) {
      if (!isUnreachable(error)) throw error;
      for (const path of entries) kinds.set(path, 'absent');
    }
  });
  return kinds;
}

function seen(path: string, kind: Sighting['kind']): Look {
  return { sightings: [{ path, kind }], unseen: [] };
}
