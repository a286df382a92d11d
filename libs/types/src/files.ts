// The contract of a project's files. Whoever holds a folder answers it (the disk, a client over a port,
// a view, a folder in memory), and whoever works with files asks for no more than this.
//
// Every path is relative to a root: segments joined by "/", the root itself "" (`assertRootedPath`).
// Failures are errors with an errno code; "ENOTSUP" tells that an operation isn't offered there.

export interface FileSystemProvider extends Partial<FileIndex> {
  readonly capabilities: FileSystemCapabilities;

  readFile(path: string): Promise<Uint8Array>;
  readFile(path: string, encoding: 'utf8'): Promise<string>;
  readdir(path: string): Promise<string[]>;
  /** Follows links; `lstat` tells about the entry itself. */
  stat(path: string): Promise<FileStat>;
  lstat(path: string): Promise<FileStat>;
  exists(path: string): Promise<boolean>;

  /** Replaces the whole file at once and creates missing folders. */
  writeFile(path: string, data: Uint8Array | string): Promise<void>;
  mkdir(path: string, options?: { readonly recursive?: boolean }): Promise<void>;
  rmdir(path: string): Promise<void>;
  unlink(path: string): Promise<void>;
  rename(from: string, to: string): Promise<void>;

  /** Opens the file at the first pull. */
  readFileStream?(path: string, options?: ReadRange): ReadableStream<Uint8Array>;
  writeFileStream?(path: string, source: ReadableStream<Uint8Array>): Promise<void>;
  readdirEntries?(path: string): Promise<DirectoryEntry[]>;
  readdirWithStats?(path: string): Promise<NamedFileStat[]>;
  /** What lies in the folder itself. No link is followed, and nothing is left out for its name. */
  readdirAsIs?(path: string): Promise<OwnEntries>;
  /** The same for many folders by path, in one go. Whatever it leaves out is to be listed by itself. */
  readdirsAsIs?(paths: readonly string[]): Promise<ReadonlyMap<string, OwnEntries>>;
  /** Just the digests of such folders, which take a fraction of the time. */
  digestFolders?(paths: readonly string[]): Promise<ReadonlyMap<string, string>>;
  /** The contents of small files by path, in one go. Whatever it leaves out is to be read by itself. */
  readSmallFiles?(paths: readonly string[]): Promise<ReadonlyMap<string, Uint8Array>>;
  /**
   * Looks for texts in many small files, so that only those with one of them have to be handed on. It takes and answers
   * canonical paths.
   */
  searchSmallFiles?(paths: readonly string[], text: SoughtText): Promise<SmallFilesSearch>;
  /** The names in many folders by path, in one go. Whatever it leaves out is to be listed by itself. */
  listFolders?(paths: readonly string[]): Promise<ReadonlyMap<string, FolderNames>>;
  /** Lower-case hexadecimal SHA-256 digests by path, "missing" where there is no file. */
  hashFiles?(paths: readonly string[]): Promise<Record<string, string>>;

  /** Present only where the disk keeps an executable bit. */
  getFileMode?(path: string): Promise<FileMode>;
  setFileMode?(path: string, mode: FileMode): Promise<void>;

  writeFileChecked?(write: CheckedWrite): Promise<CheckedResult>;
  deleteFileChecked?(deletion: CheckedDelete): Promise<CheckedResult>;

  /** Applies one phase: entries that may all run at the same time. One receipt for each, in order. */
  applyBatch?(entries: readonly BatchEntry[], options?: Abortable): Promise<EntryReceipt[]>;
  /** Applies a whole changeset; `applyChangesetToProvider` does it where this is missing. */
  apply?(changeset: Changeset): Promise<ChangesetReceipt>;
  copyTree?(source: string, target: string, options?: CopyTreeOptions): Promise<void>;

  /** Settles once the watch is open. */
  watch?(request: WatchRequest, handler: (event: WatchEvent) => void): Promise<EndWatch>;
  watchChangeSets?(
    request: ChangeSetWatchRequest,
    handler: (set: WatchChangeSet) => void,
  ): Promise<EndWatch>;

  dispose?(): void | Promise<void>;
}

export interface FileSystemCapabilities {
  readonly persistent: boolean;
  readonly writable: boolean;
  readonly quotaBased: boolean;
  /** "transactional-rewrite": a file holds its old bytes or its new ones, also after a power cut. */
  readonly durability: 'transactional-rewrite' | 'none';
  readonly trustworthyMtime: boolean;
  /** Other programs may change the files at any time. */
  readonly externallyEdited: boolean;
  readonly movesInPlace: boolean;
  /** Batch writes may name an object of the project's large-object store in place of bytes. */
  readonly largeObjectSources?: true;
}

interface Abortable {
  readonly signal?: AbortSignal;
}

export interface ReadRange extends Abortable {
  readonly position?: number;
  readonly length?: number;
}

export interface CopyTreeOptions extends Abortable {
  /** Takes the path below the source; what it turns away is left out without an error. */
  readonly admits?: (relativePath: string, kind: EntryKind) => boolean;
}

// Entries

/** Whatever is no folder counts as a file. */
export type EntryKind = 'dir' | 'file';

/** Git's modes of regular files. */
export type FileMode = '100644' | '100755';

export interface FileStat {
  readonly type: EntryKind;
  readonly size: number;
  readonly mtimeMs: number;
  /** Content facts, where the source knows them without reading the file. */
  readonly contentKind?: 'binary' | 'text';
  readonly lineCount?: number;
  readonly provenance?: MountProvenance;
}

export interface NamedFileStat extends FileStat {
  readonly name: string;
  /** The mode of a file, where the source knows it without another look. */
  readonly mode?: FileMode;
  /** When anything about the entry last changed. Unlike `mtimeMs`, no program can set it. */
  readonly ctimeMs?: number;
  /** The row tells of what a link leads to. */
  readonly isLink?: true;
}

/** The entries of a folder by what they are themselves. Sockets, pipes and devices are left out. */
export interface OwnEntries {
  readonly entries: readonly OwnEntry[];
  /** Names that can't stand in a path, as nearly as they can be shown. */
  readonly unnameable: readonly string[];
  /** Another repository begins here. */
  readonly isRepository: boolean;
  /**
   * Another one whenever what is told of a file differs, or which folders there are. Absent where the source would have to
   * work for it.
   */
  readonly digest?: string;
}

export interface OwnEntry extends Omit<NamedFileStat, 'isLink'> {
  /** Set for a link: where it leads, as the disk has it. */
  readonly linkTarget?: Uint8Array;
}

export interface DirectoryEntry {
  readonly name: string;
  readonly kind: EntryKind;
  readonly provenance?: MountProvenance;
}

/** What lies in a folder that has neither links nor anything unusual in it, and is no link itself. */
export interface FolderNames {
  readonly folders: readonly string[];
  readonly files: readonly string[];
}

/** Texts of ASCII characters, of which a file has to contain one. */
export interface SoughtText {
  readonly anyOf: readonly string[];
  readonly ignoresCase: boolean;
}

export interface SmallFilesSearch {
  /** The contents of the files with one of the texts. None of them is binary. */
  readonly found: ReadonlyMap<string, Uint8Array>;
  /** Files that are to be read by themselves. */
  readonly left: readonly string[];
  /** How many of the other files are text. */
  readonly texts: number;
  /** How many of the other files are binary. */
  readonly binaries: number;
  /** The size of all other files. */
  readonly bytes: number;
}

/** Where a view serves an entry from. */
export interface MountProvenance {
  /** "project", or the name of the overlay that contributes the entry. */
  readonly source: string;
  /** The overlay's unit that the entry belongs to. */
  readonly identity?: string;
  /** The overlay's unit that a project entry replaces. */
  readonly overrides?: string;
}

export type ContentFacts =
  | { readonly contentKind: 'binary' }
  | { readonly contentKind: 'text'; readonly lineCount?: number };

/** What was measured on a file's bytes as they landed. */
export type LandedFacts = ContentFacts & {
  /** The SHA-1 that Git names the bytes by. */
  readonly blobOid: string;
  readonly sha256: string;
};

// Checked writes

/** One expectation on one path; `expected` null means that the file is absent. */
export type WritePrecondition =
  | { readonly path: string; readonly expected: Uint8Array | null }
  | { readonly path: string; readonly expectedSha256: string };

export interface CheckedDelete {
  readonly path: string;
  readonly preconditions: readonly WritePrecondition[];
}

export interface CheckedWrite extends CheckedDelete {
  readonly data: Uint8Array;
}

export type CheckedResult =
  /** `content` is what is in place now: the file's bytes, none after a delete. */
  | { readonly status: 'applied' | 'unchanged'; readonly content: Uint8Array }
  | { readonly status: 'conflict'; readonly conflicts: readonly CheckedConflict[] };

export interface CheckedConflict {
  readonly path: string;
  /** What was found: the file's bytes, or null when there is no file. */
  readonly actual: Uint8Array | null;
}

/** Carried by the error of a failed write: whether the change may be on disk all the same. */
export type ApplicationState = 'known-not-applied' | 'potentially-applied';

// Changesets

export interface Changeset extends Abortable {
  readonly entries: readonly ChangesetEntry[];
  /** Marks changes of a project's life as a whole; consumer views refuse them. */
  readonly lifecycle?: boolean;
}

/** Entries of a lower phase are applied first; without one, the phase is 0. */
export type ChangesetEntry = FileChange<EntryData, Uint8Array | string> & {
  readonly phase?: number;
};

/** An entry as one phase of a provider takes it: nothing left to stage or to encode. */
export type BatchEntry = FileChange<Uint8Array | Blob | LargeObjectSource, Uint8Array>;

type FileChange<WriteData, AppendData> =
  | {
      readonly op: 'write';
      readonly path: string;
      readonly data: WriteData;
      readonly mode?: FileMode;
      /** The file must not exist yet. */
      readonly create?: boolean;
    }
  | { readonly op: 'append'; readonly path: string; readonly data: AppendData }
  | {
      readonly op: 'delete';
      readonly path: string;
      readonly kind?: EntryKind;
      /** Takes a folder's contents along. */
      readonly recursive?: boolean;
    }
  | {
      readonly op: 'move';
      readonly from: string;
      readonly to: string;
      /** An existing destination may be replaced. */
      readonly replace?: boolean;
      /** Nothing else is moved. */
      readonly kind?: EntryKind;
    }
  | { readonly op: 'mkdir'; readonly path: string; readonly recursive?: boolean };

export type EntryData = Uint8Array | string | Blob | ReadableStream<Uint8Array> | LargeObjectSource;

/** Names an object of the project's large-object store by its SHA-256 and its length in bytes. */
export interface LargeObjectSource {
  readonly oid: string;
  readonly size: number;
}

export interface EntryReceipt {
  /**
   * "applied": on disk, durable and, for writes, read back. "failed": it did not happen. "uncertain":
   * it may have happened. "skipped": it was not attempted.
   */
  readonly outcome: 'applied' | 'failed' | 'uncertain' | 'skipped';
  readonly kind?: EntryKind;
  /** Whether the entry is new at its path. */
  readonly created?: boolean;
  /** The stored object that the file's bytes came from. */
  readonly largeObject?: LargeObjectSource;
  /** What import copies have measured on the file. */
  readonly facts?: LandedFacts;
  /** Why it failed or is uncertain: an error, an abort's reason, or the record of an error from a port. */
  readonly error?: unknown;
}

export interface ChangesetReceipt {
  /** In the order of the changeset's entries. */
  readonly entries: readonly EntryReceipt[];
  readonly applied: number;
  readonly failed: number;
  readonly uncertain: number;
  readonly skipped: number;
  readonly state: 'applied' | 'partially-applied' | ApplicationState;
}

// Watches

export interface WatchRequest {
  readonly paths: readonly string[];
  /** Everything below the watched paths, not only their direct children. */
  readonly recursive?: boolean;
  /** Globs; a path has to match one of them when they are given. */
  readonly includes?: readonly string[];
  readonly excludes?: readonly string[];
}

export interface ChangeSetWatchRequest extends WatchRequest {
  /** Handed on to whoever publishes the change sets. */
  readonly coalesce?: unknown;
}

export type EndWatch = () => void | Promise<void>;

export type WatchEvent =
  /** `kind` is absent when the source doesn't know it. */
  | { readonly type: 'change'; readonly path: string; readonly kind?: EntryKind }
  | { readonly type: 'delete'; readonly path: string }
  | { readonly type: 'rename'; readonly oldPath: string; readonly newPath: string }
  /** Events may have been lost: read everything again that is watched. */
  | { readonly type: 'reset' };

/** One committed change of a whole root. */
export interface WatchChangeSet {
  /** The root's generation that the set belongs to. */
  readonly generation: number;
  readonly origin?: string;
  readonly backend?: string;
  /** In the order they were committed. */
  readonly entries: readonly WatchChangeEntry[];
  readonly touchedDirectories: readonly string[];
  readonly segments?: readonly WatchChangeSegment[];
  /** The set doesn't name its changes: anything at or below the prefix may be different. */
  readonly reset?: { readonly prefix: string };
}

export interface WatchChangeSegment {
  readonly path: string;
}

export interface WatchChangeEntry {
  readonly op: 'created' | 'changed' | 'deleted' | 'moved';
  readonly kind: EntryKind;
  readonly path: string;
  /** Where a moved entry was before. */
  readonly oldPath?: string;
  readonly target?: string;
}

/** A watch that is used before it is known to be registered. */
export interface WatchHandle {
  readonly ready: Promise<void>;
  readonly closed: Promise<void>;
  unsubscribe(): void;
}

// The index that some providers keep over their files

export interface FileIndex {
  /** The rows of everything below the folder, with paths relative to it. */
  statTree(folder: string, options?: IndexFilter & TreeScope): Promise<FileIndexRow[]>;
  /** Brings the index up to date with the disk. `racy` paths can't be proved unchanged by their stats. */
  compareIndex(): Promise<{ readonly racy: readonly string[] }>;
  /** The largest safe whole number as generation asks for the current cursor only. */
  changedSince(generation: number, options?: ChangedSinceOptions): Promise<FileIndexChanges>;
  /** Paths without facts are absent from the map. */
  facts(paths: readonly string[], options?: FactsOptions): Promise<Map<string, IndexedFacts>>;
  /** Returns the paths whose bytes are still to come. */
  pendingPaths(paths: readonly string[]): Promise<string[]>;
}

interface IndexFilter {
  readonly admits?: (path: string, kind: EntryKind) => boolean;
}

export interface TreeScope extends Abortable {
  /** Globs of names. What has such a name is left out, with all that lies in it. */
  readonly excludedNames?: readonly string[];
}

export interface FileIndexRow extends FileStat {
  readonly path: string;
}

export interface ChangedSinceOptions extends IndexFilter {
  /** The life of the index that the generation was counted in. */
  readonly epoch?: string;
}

export interface FileIndexChanges {
  readonly epoch: string;
  readonly generation: number;
  /** The index can't tell what changed since then. */
  readonly rescan?: boolean;
  readonly entries: readonly FileIndexRow[];
  readonly removed: readonly string[];
}

export interface FactsOptions extends Abortable {
  readonly lineCount?: boolean;
  /** The largest file that is read whole to count its lines. */
  readonly byteCap?: number;
  /** What a listing just said of each path, in the order of the paths. */
  readonly listed?: readonly (Pick<FileStat, 'size' | 'mtimeMs'> | undefined)[];
}

export type IndexedFacts = ContentFacts & { readonly blobOid?: string };

// Path policy

/** What a path of a project is to the system. */
export interface PathPolicyRow {
  /** "records": the application's own records. */
  readonly class: 'authored' | 'records' | 'repository';
  /** Whether revisions keep the path. */
  readonly versioned: boolean;
  readonly agentAccess: PathAccess;
  /** What comes of a change, for the person who has to agree to it. Only with their consent an agent makes one. */
  readonly consequence?: string;
  /** Where changes of the path are reported; "ui" is what the interface's file tree hears. */
  readonly watch: 'ui' | 'none';
}

/** "hidden": the path doesn't exist for a consumer. */
export type PathAccess = 'hidden' | 'read-only' | 'read-write';

export interface PathPolicy {
  /** Takes a canonical path. */
  classify(path: string): PathPolicyRow;
}
