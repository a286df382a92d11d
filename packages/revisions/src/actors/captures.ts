import { fileNameOf, parentPathOf } from '@zorlen/core';
import { qivPathPolicy } from '@zorlen/filesystem';
import type { FileMode, FileSystemProvider } from '@zorlen/types';
import { captureFolder, type Capture } from '../capture/capture.ts';
import { withoutSaved } from '../capture/holding.ts';
import type { UnsavedFiles, UnsavedReason } from '../channel/status.ts';
import { changesSince } from '../capture/changes.ts';
import { noteReading, readingOf } from '../capture/readings.ts';
import {
  ChangeSetMismatchError,
  type FolderDigests,
  type ListedEntry,
  type ListingOptions,
} from '../capture/listing.ts';
import type { CheckoutPlace, RevisionPort } from '../contract/port.ts';
import {
  isFile,
  isKept,
  isLink,
  type ImmutableRevisionTree,
  type KeptEntry,
  type RevisionLink,
  type TreeItem,
} from '../contract/tree.ts';
import { attributesIn } from '../large-objects/policy.ts';
import { isSameItem, sameContent } from '../merge/compare.ts';
import { readPartly } from '../merge/deferred.ts';
import type { FilteredFiles } from './filtered-files.ts';
import type { Recording } from './recording.ts';
import { inOwnRepositories, type OwnRepositories } from './own-repositories.ts';
import type { IgnoredLook, StayingFiles } from './staying-files.ts';

/** What is known of a checkout since its last capture. */
export interface CaptureMemo extends Capture {
  /** What Git leaves out. Folders end in "/". */
  readonly ignored: ReadonlySet<string>;
  readonly context: string | undefined;
  /** What the head tracks is never ignored. */
  head: string | undefined;
}

export interface CapturesOptions {
  readonly port: Pick<
    RevisionPort,
    | 'describe'
    | 'ignoredInRepositories'
    | 'ignoredPaths'
    | 'ignoreContext'
    | 'isSubmodule'
    | 'listTree'
    | 'readRevision'
    | 'readTree'
    | 'storeLargeObject'
    | 'takeContents'
  >;
  readonly recording: Recording;
  readonly stayingFiles: Pick<
    StayingFiles,
    'headSaved' | 'leavingFrom' | 'look' | 'note' | 'noteFurther'
  >;
  readonly filteredFiles: Pick<FilteredFiles, 'headSaved' | 'open'>;
  readonly ownRepositories: Pick<OwnRepositories, 'asInHead' | 'lyingIn' | 'readBefore'>;
  readonly filesOf: (place: CheckoutPlace) => FileSystemProvider;
}

/** For more paths, as after the install of a package, one look at the whole folder is faster. */
const mostAskedPaths = 500;

export type Captures = ReturnType<typeof createCaptures>;

/** Captures checkouts, each over its last capture. */
export function createCaptures(options: CapturesOptions) {
  const { port, recording, stayingFiles, filteredFiles, ownRepositories, filesOf } = options;
  const memos = new Map<string, CaptureMemo>();
  /** Files that the first capture needn't read. */
  const beginnings = new Map<string, ImmutableRevisionTree>();
  /** Known also where no file had to be read since the start. */
  const ignoredIn = new Map<string, ReadonlySet<string>>();

  /** What the head has besides files. */
  const othersOf = async (head: string | undefined, memo: CaptureMemo | undefined) => {
    const known =
      memo && memo.head === head
        ? memo.tree
        : head && (await port.readTree(head, { files: false }));
    return new Map(known ? known.others() : []);
  };

  const captures = {
    /** Without changed paths, every file is looked at. */
    async capture(
      place: CheckoutPlace,
      reported?: readonly string[],
      signal?: AbortSignal,
      earlierRules?: ReadonlySet<string>,
    ): Promise<ImmutableRevisionTree> {
      const changedPaths = reported?.includes('') ? undefined : reported;
      const root = place.kind === 'live' ? undefined : place.root;
      const head = place.baseRevisionId;
      const context = await port.ignoreContext(root);
      const memo = memos.get(place.id);
      const others = await othersOf(head, memo);
      const submodules = [...others].flatMap(([path, { mode }]) =>
        mode === '160000' ? `${path}/` : [],
      );
      const listingWithout = (ignored: ReadonlySet<string>): ListingOptions => {
        const isIgnored = coverOf(ignored);
        return {
          exclude: (path) => !qivPathPolicy.classify(path).versioned || isIgnored(path),
          isSubmodule: (folder) => port.isSubmodule(folder, root),
          signal,
        };
      };
      /** Where somebody has just cloned a library, Git doesn't tell which of its files the rules leave out. */
      const ignoredInOwn = async (files: readonly ListedEntry[]): Promise<readonly string[]> => {
        const fresh = files.flatMap(({ path }) => (memo?.tree.has(path) ? [] : path));
        const paths = [...inOwnRepositories(place.root, fresh)];
        if (paths.length === 0) return paths;
        const ignored = await port.ignoredInRepositories(root, paths);
        if (ignored.length === 0 || head === undefined) return ignored;
        const saved = new Set(
          (await port.listTree(head, { paths: ignored })).map((file) => file.path),
        );
        return ignored.filter((path) => !saved.has(path));
      };
      /** What has come since Git was asked for all ignored files: a key that was written just then would be saved. */
      const ignoredSince = async (files: readonly ListedEntry[]): Promise<readonly string[]> => {
        const fresh = files.flatMap(({ path }) => (memo?.tree.has(path) ? [] : path));
        if (fresh.length === 0) return [];
        const { paths } = await port.ignoredPaths(
          root,
          fresh.length <= mostAskedPaths ? fresh : undefined,
        );
        const isIgnored = coverOf(new Set(paths));
        return fresh.filter(isIgnored);
      };
      const take = async (
        { found, odd, look, askedAt }: LeftOut,
        paths?: readonly string[],
        knownFolders = memo?.folders,
      ) => {
        const leaving = stayingFiles.leavingFrom(place.id);
        const ignored = new Set([...found, ...odd, ...submodules, ...leaving]);
        const {
          lacksLinks = false,
          lacksModes = false,
          objectFormat: format,
          ignoreCase = false,
        } = await port.describe();
        const filtered = await filteredFiles.open(place);
        const ignoredLate = new Set<string>();
        const isOtherHead = memo?.head !== head;
        const modes = lacksModes && isOtherHead ? await modesIn(port, head) : undefined;
        const captured = await captureFolder(filesOf(place), {
          filterFor: filtered.filterFor,
          async beforeReading(files) {
            assertRulesHold(files, askedAt, earlierRules);
            const late = await Promise.all([ignoredSince(files), ignoredInOwn(files)]);
            for (const path of late.flat()) ignoredLate.add(path);
            return ignoredLate;
          },
          ...(lacksModes && {
            inheritedMode: (path) => (modes ? modes.get(path) : memo?.tree.mode(path)),
          }),
          ...listingWithout(ignored),
          previous: memo
            ? ownRepositories.lyingIn(place.id, memo.tree)
            : await ownRepositories.readBefore(place.id, beginnings.get(place.id)),
          previouslyUnsaved: memo?.unsaved,
          changedPaths: paths,
          largeFiles: recording.largeFilesOver(head, place.id),
          texts: recording.textsOver(head),
          contents: {
            format,
            ignoreCase,
            // Later on, what is read is new to the store.
            storeLargeObject: port.storeLargeObject,
            take: () => port.takeContents({ present: memo ? undefined : head }),
          },
        });
        const folders =
          paths && knownFolders
            ? foldersAfter(knownFolders, captured.folders, paths)
            : captured.folders;
        const files = modes ? withModes(captured.tree, modes) : captured.tree;
        const present = withOthers(files, others, lacksLinks);
        const whole = await ownRepositories.asInHead(place.id, head, present);
        const readable = await withUnreadable(port, { ...captured, tree: whole }, odd, head);
        const isFiltered = filtered.filterFor(attributesIn(readable));
        const tree = isFiltered ? await withFiltered(port, readable, isFiltered, head) : readable;
        filtered.close(pathsFor(captured.unsaved, 'filter'));
        const unsaved = new Map(captured.unsaved);
        for (const path of odd) unsaved.set(path, 'rules');
        if (look) await stayingFiles.note(place, look, tree);
        await stayingFiles.noteFurther(place, [...ignoredLate]);
        for (const path of ignoredLate) ignored.add(path);
        for (const folder of captured.submodules) ignored.add(`${folder}/`);
        beginnings.delete(place.id);
        const rules = look?.context ?? context;
        memos.set(place.id, { ...captured, tree, unsaved, folders, ignored, context: rules, head });
        ignoredIn.set(place.id, ignored);
        return tree;
      };

      const isSameRules = memo && memo.context === context && memo.head === head;
      // Only new files can be ignored ones.
      const fresh = changedPaths?.filter((path) => !memo?.tree.has(path)) ?? [];
      const isSmall = changedPaths && fresh.length <= mostAskedPaths;
      if (isSameRules && isSmall && !changedPaths.some(isIgnoreRules)) {
        const { paths, odd } =
          fresh.length > 0 ? await port.ignoredPaths(root, fresh) : { paths: [], odd: [] };
        const knownOdd = pathsFor(memo.unsaved, 'rules');
        const unread = pathsFor(memo.unsaved, 'unreadable', 'size', 'filter');
        try {
          if (odd.some((path) => !knownOdd.includes(path))) throw new ChangeSetMismatchError();
          await stayingFiles.noteFurther(place, paths);
          const leftOut = { found: [...memo.ignored, ...paths], odd: knownOdd };
          return await take(leftOut, [...changedPaths, ...unread]);
        } catch (error) {
          if (!(error instanceof ChangeSetMismatchError)) throw error;
        }
      }
      const canCompare = isSameRules && !changedPaths && memo.unsaved.size === 0;
      const askedAt = Date.now();
      const [look, changes] = await Promise.all([
        stayingFiles.look(place),
        canCompare ? changesSince(filesOf(place), memo, listingWithout(memo.ignored)) : undefined,
      ]);
      const leftOut = { found: look.paths, odd: look.odd, look, askedAt };
      if (memo && changes && look.odd.length === 0) {
        const ignored = [...look.paths, ...submodules];
        const paths = [...changes.paths, ...differentlyIgnored(memo, ignored)];
        try {
          return await take(leftOut, paths, changes.folders);
        } catch (error) {
          if (!(error instanceof ChangeSetMismatchError)) throw error;
        }
      }
      try {
        return await take(leftOut);
      } catch (error) {
        if (!(error instanceof NewRulesError)) throw error;
        return captures.capture(place, reported, signal, error.rules);
      }
    },

    /** Takes files that nobody has changed since an earlier start. */
    beginWith(checkoutId: string, unchanged: ImmutableRevisionTree): void {
      beginnings.set(checkoutId, unchanged);
    },

    /** The head now is a revision of the last captured files, so it tracks what they have. */
    headSaved(checkoutId: string, head: string): void {
      const memo = memos.get(checkoutId);
      if (memo) memo.head = head;
      stayingFiles.headSaved(checkoutId, head);
      filteredFiles.headSaved(checkoutId, head);
    },

    /** Has the next capture ask again for all that is left out. */
    lookAgain(checkoutId: string): void {
      const memo = memos.get(checkoutId);
      if (memo) memos.set(checkoutId, { ...memo, context: undefined });
    },

    /** The store has these files now, so those that are large needn't stay in memory. */
    async forgetBytes(checkoutId: string, saved: ImmutableRevisionTree): Promise<void> {
      const { objectFormat } = await port.describe();
      const memo = memos.get(checkoutId);
      if (!memo) return;
      memos.set(checkoutId, { ...memo, tree: withoutSaved(memo.tree, saved, objectFormat) });
    },

    /** What the last capture of the checkout found. */
    last: (checkoutId: string): Readonly<CaptureMemo> | undefined => memos.get(checkoutId),

    /** What people are to know of files that the last capture couldn't have. */
    unsavedIn(checkoutId: string | undefined): { readonly unsaved?: UnsavedFiles } {
      const unsaved = memos.get(checkoutId ?? '')?.unsaved ?? new Map<string, UnsavedReason>();
      for (const [path, reason] of unsaved)
        return { unsaved: { count: unsaved.size, path, reason } };
      return {};
    },

    /** Whether only the person's own Git saves the file. */
    isFiltered: (checkoutId: string, path: string): boolean =>
      memos.get(checkoutId)?.unsaved.get(path) === 'filter',

    /** Whether the last capture couldn't read a file. */
    hasUnread: (checkoutId: string): boolean =>
      memos
        .get(checkoutId)
        ?.unsaved.values()
        .some((reason) => reason === 'unreadable') ?? false,

    /** Whether a change of the path means nothing to the history, as far as is known. */
    isIgnored(checkoutId: string, path: string): boolean {
      const ignored = ignoredIn.get(checkoutId);
      return ignored !== undefined && !isIgnoreRules(path) && coversPath(ignored, path);
    },

    noteIgnored(checkoutId: string, paths: Iterable<string>): void {
      ignoredIn.set(checkoutId, new Set(paths));
    },

    forget(checkoutId: string): void {
      memos.delete(checkoutId);
      beginnings.delete(checkoutId);
      ignoredIn.delete(checkoutId);
    },
  };
  return captures;
}

/** Somebody has written an ignore file since Git was asked, and maybe also what that leaves out, such as a key. */
class NewRulesError extends ChangeSetMismatchError {
  /** The ignore files as they were found then. */
  readonly rules: ReadonlySet<string>;

  constructor(rules: ReadonlySet<string>) {
    super();
    this.rules = rules;
  }
}

/** Archives and other computers' drives have files from the future. They hold once they were there before Git was asked. */
function assertRulesHold(
  files: readonly ListedEntry[],
  askedAt = Infinity,
  earlier: ReadonlySet<string> = new Set(),
): void {
  const isNew = ({ mtimeMs, ctimeMs = mtimeMs }: ListedEntry) =>
    Math.max(mtimeMs, ctimeMs) > askedAt - clockTick;
  const markOf = ({ path, size, mtimeMs, ctimeMs }: ListedEntry) =>
    JSON.stringify([path, size, mtimeMs, ctimeMs]);
  const rules = new Set(
    files.filter((file) => isIgnoreRules(file.path) && isNew(file)).map(markOf),
  );
  if (!rules.isSubsetOf(earlier)) throw new NewRulesError(rules);
}

/** The times of files are behind by so much. */
const clockTick = 20; // milliseconds

interface LeftOut {
  readonly found: Iterable<string>;
  /** Ignore files that are none any more. */
  readonly odd: readonly string[];
  /** Set where the rules may be others than at the last capture. */
  readonly look?: IgnoredLook;
  /** When Git began to tell all this. */
  readonly askedAt?: number;
}

function pathsFor(
  unsaved: ReadonlyMap<string, UnsavedReason>,
  ...reasons: readonly UnsavedReason[]
): string[] {
  return [...unsaved].flatMap(([path, reason]) => (reasons.includes(reason) ? path : []));
}

/**
 * What is known of all folders after some paths were captured again. Nobody has looked at the other files beside these, and an
 * earlier digest would hide that a file which was captured just now is gone again.
 */
function foldersAfter(
  before: FolderDigests,
  listed: FolderDigests,
  paths: readonly string[],
): FolderDigests {
  const changed = new Set(paths.flatMap((path) => [path, `${path}/`]));
  const folders = new Map([...before].filter(([path]) => !coversPath(changed, path)));
  for (const path of listed.keys()) folders.set(path, undefined);
  return folders;
}

/** Paths that are to be saved now and weren't before, or the other way round. */
function differentlyIgnored({ tree, ignored }: CaptureMemo, now: readonly string[]): string[] {
  const others = new Set(now);
  const isSaved = (path: string) =>
    tree.item(path) !== undefined || tree.folder(path) !== undefined;
  const pathOf = (listed: string) => listed.replace(/\/$/, '');
  return [
    ...Array.from(ignored.difference(others), pathOf),
    ...Array.from(others.difference(ignored), pathOf).filter(isSaved),
  ];
}

/**
 * The captured tree with what the person's own Git keeps in the head. So it is with links where the disk can't hold them: a
 * file with the target as its text stands there, or nothing.
 */
function withOthers(
  tree: ImmutableRevisionTree,
  others: ReadonlyMap<string, RevisionLink | KeptEntry>,
  lacksLinks: boolean,
): ImmutableRevisionTree {
  const changes = new Map<string, TreeItem | undefined>();
  for (const [path, other] of tree.others()) {
    if (isKept(other) && !others.has(path)) changes.set(path, undefined);
  }
  for (const [path, other] of others) {
    const now = tree.item(path);
    const isText = isFile(now) && isLink(other) && sameContent(now, other);
    const isFree = now === undefined && tree.entries(path).next().done === true;
    const isHeadsLink = lacksLinks && isLink(other) && (isText || isFree);
    if ((isKept(other) && !isFile(now)) || isHeadsLink) changes.set(path, other);
  }
  const real = [...changes].filter(([path, item]) => !isSameItem(tree.item(path), item));
  return real.length > 0 ? tree.with(new Map(real)) : tree;
}

async function modesIn(
  port: Pick<RevisionPort, 'listTree'>,
  head: string | undefined,
): Promise<ReadonlyMap<string, FileMode>> {
  const files = head === undefined ? [] : await port.listTree(head);
  return new Map(files.map(({ path, mode }) => [path, mode]));
}

/** The same files with these modes. Those that weren't read again have the modes of an earlier head. */
function withModes(
  tree: ImmutableRevisionTree,
  modes: ReadonlyMap<string, FileMode>,
): ImmutableRevisionTree {
  const changes = new Map<string, TreeItem>();
  for (const { path, mode: before } of tree.entries()) {
    const mode = modes.get(path) ?? '100644';
    if (mode === before) continue;
    const record = Object.freeze({ ...tree.file(path)!, mode });
    const reading = readingOf(tree.file(path)!);
    if (reading) noteReading(record, reading);
    changes.set(path, record);
  }
  return changes.size > 0 ? tree.with(changes) : tree;
}

/** The captured tree with files of the head in place of those that couldn't be read, and at these paths. */
async function withUnreadable(
  port: Pick<RevisionPort, 'listTree' | 'readRevision' | 'readTree'>,
  { tree, unsaved }: Capture,
  paths: readonly string[],
  head: string | undefined,
): Promise<ImmutableRevisionTree> {
  const missing = pathsFor(unsaved, 'unreadable', 'size').filter(
    (path) => tree.entries(path).next().done === true,
  );
  const kept = [...missing, ...paths];
  if (kept.length === 0 || head === undefined) return tree;
  const recorded = await readPartly(port, head);
  const pathsAt = (path: string) => [
    ...Array.from(recorded?.entries(path) ?? [], (file) => file.path),
    ...Array.from(recorded?.others(path) ?? [], ([other]) => other),
  ];
  const items = kept.flatMap(pathsAt).map((path) => [path, recorded!.item(path)!] as const);
  return items.length > 0 ? tree.with(new Map(items)) : tree;
}

/** The captured tree with what the head has of the files that only the person's own Git saves. */
async function withFiltered(
  port: Pick<RevisionPort, 'listTree'>,
  tree: ImmutableRevisionTree,
  isFiltered: (path: string) => boolean,
  head: string | undefined,
): Promise<ImmutableRevisionTree> {
  const recorded = head === undefined ? [] : await port.listTree(head);
  const kept = recorded.filter(({ path }) => isFiltered(path));
  return tree.with(new Map(kept.map(({ path, mode, oid }) => [path, { mode, oid }])));
}

export function isIgnoreRules(path: string): boolean {
  return fileNameOf(path).toLowerCase() === '.gitignore';
}

/** Whether the path or a folder above it is listed. */
export function coversPath(ignored: ReadonlySet<string>, path: string): boolean {
  if (ignored.size === 0) return false;
  if (ignored.has(path)) return true;
  for (let folder = path; folder !== ''; folder = parentPathOf(folder)) {
    if (ignored.has(`${folder}/`)) return true;
  }
  return false;
}

/** The same for many paths. Each folder is looked up once, and not for all that it has. */
function coverOf(ignored: ReadonlySet<string>): (path: string) => boolean {
  const folders = new Map([['', false]]);
  const isFolderIgnored = (folder: string): boolean => {
    const known = folders.get(folder);
    if (known !== undefined) return known;
    const isIgnored = ignored.has(`${folder}/`) || isFolderIgnored(parentPathOf(folder));
    folders.set(folder, isIgnored);
    return isIgnored;
  };
  return (path) =>
    ignored.size > 0 &&
    (ignored.has(path) || ignored.has(`${path}/`) || isFolderIgnored(parentPathOf(path)));
}
