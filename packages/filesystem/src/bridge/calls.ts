import type {
  Changeset,
  ChangedSinceOptions,
  ChangesetReceipt,
  FactsOptions,
  FileIndexChanges,
  FileIndexRow,
  FileSystemProvider,
  IndexedFacts,
  ReadRange,
  TreeScope,
} from '@zorlen/types';
import type { ConsumerView } from '../view/compose-view.ts';

/**
 * What one process asks another about a project's files. Most are operations of a provider; the others keep
 * work beside the bytes that it is about.
 */
export interface FileSystemBridgeCalls extends Pick<Required<FileSystemProvider>, ProviderCall> {
  writeFileStream(path: string, source: ReadableStream<Uint8Array>): Promise<void>;
  writeFile(path: string, data: Uint8Array | string, bytes?: BytesOwnership): Promise<void>;
  appendFile(path: string, data: Uint8Array | string, bytes?: BytesOwnership): Promise<void>;
  /** Appends only while the file is as long as expected. Otherwise somebody else has written to it. */
  appendFileFenced(
    path: string,
    data: Uint8Array | string,
    expectedLength: number,
    bytes?: BytesOwnership,
  ): Promise<void>;
  writeFiles(files: FileMap, bytes?: BytesOwnership): Promise<void>;
  commitPendingProjectDirectory(
    directory: PendingProjectDirectory,
    bytes?: BytesOwnership,
  ): Promise<void>;
  apply(
    changeset: Changeset,
    options?: BytesOwnership & Pick<LongCall, 'signal'>,
  ): Promise<ChangesetReceipt>;

  /** All that lies below a folder, with paths relative to it. Links to folders are left out. */
  statTree(folder: string, options?: TreeScope): Promise<FileIndexRow[]>;
  /** The files in the order of the paths; null where there is none. */
  readMany(paths: readonly string[], options?: LongCall): Promise<(Uint8Array | null)[]>;
  /** Gives fewer bytes than asked for only at the end of the file. */
  readRange(path: string, range?: ReadRange): Promise<Uint8Array>;
  readFileWithDigest(path: string): Promise<DigestedFile>;
  /** The rooted paths of the files that the glob matches. */
  glob(pattern: string, options?: SearchScope): Promise<string[]>;
  grep(pattern: string, options?: GrepOptions): Promise<GrepResult>;
  indexStats(): Promise<IndexStats>;
  facts(paths: readonly string[], options?: FactsOptions): Promise<Map<string, IndexedFacts>>;
  changedSince(
    generation: number,
    options?: Pick<ChangedSinceOptions, 'epoch'>,
  ): Promise<FileIndexChanges>;
}

type ProviderCall =
  | 'readFile'
  | 'readdir'
  | 'stat'
  | 'lstat'
  | 'exists'
  | 'mkdir'
  | 'unlink'
  | 'rmdir'
  | 'rename'
  | 'writeFileChecked'
  | 'deleteFileChecked'
  | 'hashFiles';

/** What a bridge can serve: whatever is missing is refused or derived from the rest. */
export type FileSystemBridgeHandlers = Partial<
  FileSystemBridgeCalls &
    Pick<ConsumerView, 'listTree'> &
    Pick<
      Required<FileSystemProvider>,
      | 'capabilities'
      | 'pendingPaths'
      | 'readFileStream'
      | 'readSmallFiles'
      | 'searchSmallFiles'
      | 'statTree'
      | 'watch'
      | 'watchChangeSets'
    >
>;

/** Ends and follows a call that may take long. Both stay where the caller is. */
export interface LongCall {
  readonly signal?: AbortSignal;
  readonly onProgress?: (progress: ReadProgress) => void;
}

export interface ReadProgress {
  /** Items finished. */
  readonly done: number;
  readonly total: number;
  readonly bytes: number;
}

/** The last argument of a write whose caller gives its bytes away, which saves copying them. */
export interface BytesOwnership {
  readonly transfer?: 'owned';
}

export type FileMap = Readonly<Record<string, FileDescriptor>>;

export interface FileDescriptor {
  readonly content?: Uint8Array | string;
}

/** A new project folder, which appears with all of its files at once. */
export interface PendingProjectDirectory {
  readonly providerBasePath: string;
  /** The files by their path in the folder. */
  readonly files: FileMap;
  readonly manifest: Uint8Array;
}

export interface DigestedFile {
  readonly content: Uint8Array;
  readonly sha256: string;
}

export interface IndexStats {
  readonly files: number;
  readonly directories: number;
  readonly bytes: number;
}

export interface SearchScope extends LongCall {
  /** The rooted folder to search; the whole root without it. */
  readonly path?: string;
}

export interface GrepOptions extends SearchScope {
  /** The pattern is no expression: each character stands for itself. */
  readonly fixedStrings?: boolean;
  readonly caseSensitive?: boolean;
  /** Only files whose rooted path this glob matches are searched. */
  readonly glob?: string;
  /** Larger files are skipped unread. */
  readonly maxFileBytes?: number;
  /** How many matches are wanted of all files together. */
  readonly limit?: number;
  /** How many matches are wanted of one file. */
  readonly maxMatches?: number;
  /** Lines to show before and after a match. */
  readonly context?: number;
  /** UTF-16 code units that are kept of each line. */
  readonly maxLine?: number;
}

/** One matching line. */
export interface GrepMatch {
  readonly path: string;
  /** Both count from 1; the column of the first match counts UTF-16 code units. */
  readonly line: number;
  readonly column: number;
  readonly text: string;
  readonly before?: readonly string[];
  readonly after?: readonly string[];
}

export interface GrepResult {
  readonly matches: readonly GrepMatch[];
  readonly filesSearched: number;
  /** Binary, too large, or gone by the time they were read. */
  readonly filesSkipped: number;
  /** There were more matches, or files were left unread because there were enough. */
  readonly truncated: boolean;
}
