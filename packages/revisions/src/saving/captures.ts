import { qivPathPolicy } from '@zorlen/filesystem';
import type { FileMode, FileSystemProvider } from '@zorlen/types';
import { captureFolder, type Capture } from '../capture/capture.ts';
import { changesSince } from '../capture/changes.ts';
import { withoutSaved } from '../capture/holding.ts';
import { coverOf, coversPath, isIgnoreRules } from '../capture/ignored-paths.ts';
import {
  ChangeSetMismatchError,
  type FolderDigests,
  type ListedEntry,
  type ListingOptions,
} from '../capture/listing.ts';
import type { UnsavedFiles, UnsavedReason } from '../channel/status.ts';
import type { CheckoutPlace, RevisionPort, RevisionPortDescription } from '../contract/port.ts';
import type { ImmutableRevisionTree, KeptEntry, RevisionLink } from '../contract/tree.ts';
import type { AttributesFiles } from '../large-objects/attributes.ts';
import { attributesIn } from '../large-objects/policy.ts';
import {
  modesIn,
  pathsFor,
  withFiltered,
  withModes,
  withOthers,
  withUnreadable,
} from './as-in-head.ts';
import { assertRoomFor } from './disk-room.ts';
import type { FilteredFiles } from './filtered-files.ts';
import { ignoredAmongFresh, mostAskedPaths } from './fresh-files.ts';
import type { OwnRepositories } from './own-repositories.ts';
import { rootOf } from './places.ts';
import type { Recording } from './recording.ts';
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
  /** The project folder. */
  readonly workspaceRoot: string;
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

/** What is known as a capture begins. */
interface CaptureStart {
  readonly place: CheckoutPlace;
  readonly memo: CaptureMemo | undefined;
  /** The same, unless the head or the ignore rules are others by now. */
  readonly current: CaptureMemo | undefined;
  /** Stands for the ignore rules. */
  readonly context: string;
  /** What the head has besides files. */
  readonly others: ReadonlyMap<string, RevisionLink | KeptEntry>;
  readonly submodules: readonly string[];
  readonly signal: AbortSignal | undefined;
  /** New ignore files that an earlier try has found already. */
  readonly earlierRules: ReadonlySet<string> | undefined;
}

/** What decides how the files of a checkout are read, and what the head has in their place. */
interface Reading {
  readonly ignored: ReadonlySet<string>;
  /** Ignore files that are none any more. */
  readonly odd: readonly string[];
  /** When Git began to tell which files are ignored. */
  readonly askedAt: number | undefined;
  readonly paths: readonly string[] | undefined;
  readonly disk: RevisionPortDescription;
  /** Set where the disk keeps no modes, and the head is another one now. */
  readonly modes: ReadonlyMap<string, FileMode> | undefined;
  readonly filterFor: (attributes: AttributesFiles) => ((path: string) => boolean) | undefined;
}

export type Captures = ReturnType<typeof createCaptures>;

/** Captures checkouts, each over its last capture. */
export function createCaptures(options: CapturesOptions) {
  const { workspaceRoot, port, recording, filesOf } = options;
  const { stayingFiles, filteredFiles, ownRepositories } = options;
  const memos = new Map<string, CaptureMemo>();
  /** Files that the first capture needn't read. */
  const beginnings = new Map<string, ImmutableRevisionTree>();
  /** Known also where no file had to be read since the start. */
  const ignoredIn = new Map<string, ReadonlySet<string>>();

  const startWith = async (
    place: CheckoutPlace,
    signal: AbortSignal | undefined,
    earlierRules: ReadonlySet<string> | undefined,
  ): Promise<CaptureStart> => {
    const { baseRevisionId: head } = place;
    const context = await port.ignoreContext(rootOf(place));
    const memo = memos.get(place.id);
    const isSameHead = memo !== undefined && memo.head === head;
    const known = isSameHead ? memo.tree : head && (await port.readTree(head, { files: false }));
    const others = new Map(known ? known.others() : []);
    const submodules = [...others].flatMap(([path, { mode }]) =>
      mode === '160000' ? `${path}/` : [],
    );
    const current = isSameHead && memo.context === context ? memo : undefined;
    return { place, memo, current, context, others, submodules, signal, earlierRules };
  };

  const listingWithout = (
    { place, signal }: CaptureStart,
    ignored: ReadonlySet<string>,
  ): ListingOptions => {
    const isIgnored = coverOf(ignored);
    return {
      exclude: (path) => !qivPathPolicy.classify(path).versioned || isIgnored(path),
      isSubmodule: (folder) => port.isSubmodule(folder, rootOf(place)),
      signal,
    };
  };

  /** Reads these paths over the last capture, or the whole folder. New files that turn out to be ignored aren't read. */
  const read = async (
    start: CaptureStart,
    { ignored, askedAt, paths, disk, modes, filterFor }: Reading,
  ): Promise<Capture & { readonly ignoredLate: ReadonlySet<string> }> => {
    const { place, memo, earlierRules } = start;
    const { baseRevisionId: head } = place;
    const { lacksModes = false, objectFormat: format, ignoreCase = false } = disk;
    const ignoredLate = new Set<string>();
    const captured = await captureFolder(filesOf(place), {
      filterFor,
      async beforeReading(files) {
        assertRulesHold(files, askedAt, earlierRules);
        const fresh = files.flatMap(({ path }) => (memo?.tree.has(path) ? [] : path));
        for (const path of await ignoredAmongFresh(port, place, fresh)) ignoredLate.add(path);
        const wanted = files.filter(({ path }) => !ignoredLate.has(path));
        await assertRoomFor(wanted, { port, folder: workspaceRoot, head, captured: memo?.tree });
        return ignoredLate;
      },
      ...(lacksModes && {
        inheritedMode: (path) => (modes ? modes.get(path) : memo?.tree.mode(path)),
      }),
      ...listingWithout(start, ignored),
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
    return { ...captured, ignoredLate };
  };

  /** The files as they are to be saved: where the folder can't or mustn't tell, they are as the head has them. */
  const asToBeSaved = async (
    { place, others }: CaptureStart,
    captured: Capture,
    { odd, disk, modes, filterFor }: Reading,
  ): Promise<ImmutableRevisionTree> => {
    const { baseRevisionId: head } = place;
    const files = modes ? withModes(captured.tree, modes) : captured.tree;
    const present = withOthers(files, others, disk.lacksLinks ?? false);
    // Whether somebody has changed what lies there is told by its mode, too, and by whether it's a link. So both are right by now.
    const whole = await ownRepositories.asInHead(place.id, head, present);
    const readable = await withUnreadable(port, { ...captured, tree: whole }, odd, head);
    // The attributes that name the filters may be among what the steps before have brought.
    const isFiltered = filterFor(attributesIn(readable));
    return isFiltered ? withFiltered(port, readable, isFiltered, head) : readable;
  };

  /** Captures these paths over the last capture, or the whole folder, and notes what was found. */
  const take = async (
    start: CaptureStart,
    { found, odd, look, askedAt }: LeftOut,
    paths?: readonly string[],
    knownFolders = start.memo?.folders,
  ): Promise<ImmutableRevisionTree> => {
    const { place, memo, context, submodules } = start;
    const { baseRevisionId: head } = place;
    const leaving = stayingFiles.leavingFrom(place.id);
    const ignored = new Set([...found, ...odd, ...submodules, ...leaving]);
    const disk = await port.describe();
    // Before the files are read, since it notes where the checkout stands: the next capture asks what Git has put there from now on.
    const filtered = await filteredFiles.open(place);
    const isOtherHead = memo?.head !== head;
    const modes = disk.lacksModes && isOtherHead ? await modesIn(port, head) : undefined;
    const reading = { ignored, odd, askedAt, paths, disk, modes, filterFor: filtered.filterFor };
    const { ignoredLate, ...captured } = await read(start, reading);
    const tree = await asToBeSaved(start, captured, reading);

    filtered.close(pathsFor(captured.unsaved, 'filter'));
    if (look) await stayingFiles.note(place, look, tree);
    // These come on top of what the look has found, which was before them.
    await stayingFiles.noteFurther(place, [...ignoredLate]);
    for (const path of ignoredLate) ignored.add(path);
    for (const folder of captured.submodules) ignored.add(`${folder}/`);
    const unsaved = new Map(captured.unsaved);
    for (const path of odd) unsaved.set(path, 'rules');
    const folders =
      paths && knownFolders
        ? foldersAfter(knownFolders, captured.folders, paths)
        : captured.folders;
    const rules = look?.context ?? context;
    beginnings.delete(place.id);
    memos.set(place.id, { ...captured, tree, unsaved, folders, ignored, context: rules, head });
    ignoredIn.set(place.id, ignored);
    return tree;
  };

  /** Looks at these paths alone. Gives nothing where that doesn't do. */
  const captureChanged = async (
    start: CaptureStart,
    changedPaths: readonly string[],
  ): Promise<ImmutableRevisionTree | undefined> => {
    const { place, current } = start;
    if (!current || changedPaths.some(isIgnoreRules)) return undefined;
    const fresh = changedPaths.filter((path) => !current.tree.has(path)); // only these can be ignored
    if (fresh.length > mostAskedPaths) return undefined;
    const { paths, odd } =
      fresh.length > 0 ? await port.ignoredPaths(rootOf(place), fresh) : { paths: [], odd: [] };
    const knownOdd = pathsFor(current.unsaved, 'rules');
    if (odd.some((path) => !knownOdd.includes(path))) return undefined;
    await stayingFiles.noteFurther(place, paths);
    const leftOut = { found: [...current.ignored, ...paths], odd: knownOdd };
    const unread = pathsFor(current.unsaved, 'unreadable', 'size', 'filter');
    return unlessMismatched(take(start, leftOut, [...changedPaths, ...unread]));
  };

  /** Looks at the whole folder: at what the disk tells of its files if that does, and else at each of them. */
  const captureAll = async (
    start: CaptureStart,
    canCompare: boolean,
  ): Promise<ImmutableRevisionTree> => {
    const { place, current, submodules } = start;
    const compared = canCompare && current?.unsaved.size === 0 ? current : undefined;
    const askedAt = Date.now();
    const [look, changes] = await Promise.all([
      stayingFiles.look(place),
      compared && changesSince(filesOf(place), compared, listingWithout(start, compared.ignored)),
    ]);
    const leftOut = { found: look.paths, odd: look.odd, look, askedAt };
    if (compared && changes && look.odd.length === 0) {
      const ignored = [...look.paths, ...submodules];
      const paths = [...changes.paths, ...differentlyIgnored(compared, ignored)];
      const tree = await unlessMismatched(take(start, leftOut, paths, changes.folders));
      if (tree) return tree;
    }
    return take(start, leftOut);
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
      const start = await startWith(place, signal, earlierRules);
      const tree = changedPaths && (await captureChanged(start, changedPaths));
      if (tree) return tree;
      try {
        return await captureAll(start, changedPaths === undefined);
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

/** Gives nothing where more has changed than was told, so that only a look at all files helps. */
async function unlessMismatched(
  capture: Promise<ImmutableRevisionTree>,
): Promise<ImmutableRevisionTree | undefined> {
  try {
    return await capture;
  } catch (error) {
    if (!(error instanceof ChangeSetMismatchError)) throw error;
    return undefined;
  }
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
