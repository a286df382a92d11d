import type { FileSystemProvider, WatchEvent, WatchHandle, WatchRequest } from '@zorlen/types';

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
  /** Ends the watch by the answer. Both watches are present only where files can be watched. */
  watch?(request: WatchRequest, handler: (event: WatchEvent) => void): () => void;
  /** As `watch`, for callers that wait until nothing can be missed. */
  watchReady?(request: WatchRequest, handler: (event: WatchEvent) => void): WatchHandle;
  dispose(): void | Promise<void>;
}
