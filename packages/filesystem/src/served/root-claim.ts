import type { CheckedDelete, CheckedResult, CheckedWrite, FileSystemProvider } from '@zorlen/types';
import {
  mkdirChecked,
  rmdirChecked,
  type CheckedDirectoryResult,
} from '../authority/checked-directories.ts';
import {
  deleteNodeFileCheckedWithAuthority,
  writeNodeFileCheckedWithAuthority,
  type ClaimWriter,
} from '../disk/checked.ts';
import type { NodeFsProvider } from '../disk/provider.ts';

/**
 * What the holder of a whole project folder works with. Clients of the folder wait until the claim is over, so
 * whoever holds it must not wait for one.
 */
export interface RootClaimScope {
  readonly root: string;
  /** Aborted when the server closes or the claim's caller gives up. */
  readonly signal: AbortSignal;
  readonly files: Pick<
    FileSystemProvider & NodeFsProvider,
    'exists' | 'hashFiles' | 'lstat' | 'readdirEntries' | 'readFile' | 'readFileStream' | 'stat'
  >;
  writeFileChecked(write: CheckedWrite): Promise<CheckedResult>;
  deleteFileChecked(deletion: CheckedDelete): Promise<CheckedResult>;
  mkdirChecked(path: string): Promise<CheckedDirectoryResult>;
  rmdirChecked(path: string): Promise<CheckedDirectoryResult>;
}

export interface RootClaim {
  readonly root: string;
  readonly files: NodeFsProvider;
  readonly writer: ClaimWriter;
  readonly signal: AbortSignal;
}

/** Runs an operation with the scope of a claim, and waits for changes that it left running. */
export async function runInScope<Result>(
  { root, files, writer, signal }: RootClaim,
  operation: (scope: RootClaimScope) => Promise<Result>,
): Promise<Result> {
  const running = new Set<Promise<unknown>>();
  const tracked = <Answer>(change: Promise<Answer>): Promise<Answer> => {
    running.add(change);
    const forget = () => void running.delete(change);
    change.then(forget, forget);
    return change;
  };
  try {
    return await operation({
      root,
      signal,
      files,
      writeFileChecked: (write) => tracked(writeNodeFileCheckedWithAuthority(files, write, writer)),
      deleteFileChecked: (deletion) =>
        tracked(deleteNodeFileCheckedWithAuthority(files, deletion, writer)),
      mkdirChecked: (path) => tracked(mkdirChecked(files, writer, { path, signal })),
      rmdirChecked: (path) => tracked(rmdirChecked(files, writer, { path, signal })),
    });
  } finally {
    while (running.size > 0) await Promise.allSettled(running);
  }
}
