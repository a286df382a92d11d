import type {
  FileIndexRow,
  FileSystemProvider,
  TreeScope,
  WatchEvent,
  WatchHandle,
  WatchRequest,
} from '@zorlen/types';
import type { SourceBundle, SourceBundleRequest } from './bundler.ts';

type FileOperation =
  | 'readFile'
  | 'writeFile'
  | 'readdir'
  | 'stat'
  | 'lstat'
  | 'exists'
  | 'mkdir'
  | 'unlink'
  | 'rmdir'
  | 'rename'
  | 'hashFiles';

/** The project's files as a kernel host sees them: over a bridge, or in its own process. */
export interface WorkerFileSystem extends Pick<FileSystemProvider, 'capabilities' | FileOperation> {
  readonly id: string;
  /** All that lies below a folder, with paths relative to it. Asking for each file takes seconds for thousands. */
  statTree(folder: string, options?: TreeScope): Promise<FileIndexRow[]>;
  /** The files in the order of the paths; null where there is none. Fails if one can't be read. */
  readMany(paths: readonly string[]): Promise<(Uint8Array | null)[]>;
  /** Gives a file's own bytes to those who only read them: a copy of a large file takes long. */
  lendFile?(path: string): Promise<Uint8Array>;
  /** Ends the watch by the answer. Both watches are present only where files can be watched. */
  watch?(request: WatchRequest, handler: (event: WatchEvent) => void): () => void;
  /** Does the same as `watch`, for callers that wait until nothing can be missed. */
  watchReady?(request: WatchRequest, handler: (event: WatchEvent) => void): WatchHandle;
  /**
   * Bundles a model where its files are, which saves sending each of them. Nothing is answered where that can't be
   * done any more.
   */
  bundleSources?(
    request: SourceBundleRequest,
    signal: AbortSignal,
  ): Promise<SourceBundle | undefined>;
  dispose(): void | Promise<void>;
}
