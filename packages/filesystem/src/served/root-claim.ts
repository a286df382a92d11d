/*
 * Runs an operation that holds a whole project folder, and keeps track of which claims surround
 * the code that is running. The operation gets a scope whose changes are recorded while they run,
 * and the claim settles only after the last of them. An `AsyncLocalStorage` carries the
 * surrounding claims through awaits, so that code further down can ask whether it is inside one
 * and refuse what would wait for itself.
 */
import { AsyncLocalStorage } from 'node:async_hooks';
import type { CheckedDelete, CheckedResult, CheckedWrite, FileSystemProvider } from '@zorlen/types';
import {
  mkdirChecked,
  rmdirChecked,
  type CheckedDirectoryResult,
} from '../authority/checked-directories.ts';
import { NodeAuthorityWriterError } from '../authority/errors.ts';
import type { NodeFsAuthorityHost } from '../authority/host.ts';
import type { NodeFsProvider } from '../disk/provider.ts';
import {
  deleteNodeFileCheckedWithAuthority,
  writeNodeFileCheckedWithAuthority,
  type ClaimWriter,
} from '../disk/writes/checked.ts';

/**
 * What the holder of a whole project folder works with. Clients of the folder wait until the claim is over, so
 * whoever holds it must not wait for one.
 */
export interface RootClaimScope {
  readonly root: string;
  /** Aborted when the server closes or the claim's caller gives up. */
  readonly signal: AbortSignal;
  /**
   * Narrowed to reading. Changes go through the four methods below, which pass the claim's writer
   * and are waited for.
   */
  readonly files: Pick<
    FileSystemProvider & NodeFsProvider,
    'exists' | 'hashFiles' | 'lstat' | 'readdirEntries' | 'readFile' | 'readFileStream' | 'stat'
  >;
  writeFileChecked(write: CheckedWrite): Promise<CheckedResult>;
  deleteFileChecked(deletion: CheckedDelete): Promise<CheckedResult>;
  mkdirChecked(path: string): Promise<CheckedDirectoryResult>;
  rmdirChecked(path: string): Promise<CheckedDirectoryResult>;
}

/** Who granted a claim. */
export interface ClaimHolder {
  readonly server: object;
  readonly authority: NodeFsAuthorityHost;
}

/**
 * One object per claim, shared by all async work started within it, so clearing `isLive` reaches
 * work that outlives the operation.
 */
interface ClaimContext extends ClaimHolder {
  isLive: boolean;
}

const claimsAround = new AsyncLocalStorage<readonly ClaimContext[]>();

/** Whether the current operation runs inside such a claim. */
export function isInsideClaim(isSuch: (holder: ClaimHolder) => boolean): boolean {
  // Claims that are over do not count, though work left running still carries them in its store.
  return (claimsAround.getStore() ?? []).some((claim) => claim.isLive && isSuch(claim));
}

/** Runs an operation inside a claim, and waits for changes that it left running. */
export function runInClaim<Result>(
  holder: ClaimHolder,
  work: Pick<RootClaimScope, 'root' | 'signal'> & {
    readonly files: NodeFsProvider;
    readonly writer: ClaimWriter;
  },
  operation: (scope: RootClaimScope) => Promise<Result>,
): Promise<Result> {
  const { root, signal, files, writer } = work;
  const running = new Set<Promise<unknown>>();
  // Returns the caller's own promise, so errors reach the caller unchanged.
  const tracked = <Answer>(change: Promise<Answer>): Promise<Answer> => {
    running.add(change);
    const forget = (): void => void running.delete(change);
    // Both outcomes are handled, so this second promise never rejects unhandled when a change
    // fails.
    change.then(forget, forget);
    return change;
  };
  const scope: RootClaimScope = {
    root,
    signal,
    files,
    writeFileChecked: (write) => tracked(writeNodeFileCheckedWithAuthority(files, write, writer)),
    deleteFileChecked: (deletion) =>
      tracked(deleteNodeFileCheckedWithAuthority(files, deletion, writer)),
    mkdirChecked: (path) => tracked(mkdirChecked(files, writer, { path, signal })),
    rmdirChecked: (path) => tracked(rmdirChecked(files, writer, { path, signal })),
  };
  const context: ClaimContext = { ...holder, isLive: true };
  // A new list is made, so the outer operation does not see the inner claim. Inside, both are
  // visible.
  return claimsAround.run([...(claimsAround.getStore() ?? []), context], async () => {
    try {
      // Awaited here, as otherwise the `finally` block would run while the operation is still
      // going.
      return await operation(scope);
    } finally {
      context.isLive = false;
      // Looped, because a change may start while earlier ones are awaited. Failures do not end the
      // wait.
      while (running.size > 0) await Promise.allSettled(running);
    }
  });
}

const refusals = {
  AUTHORITY_CLAIM_NESTED:
    'A filesystem root claim is already held by this operation. Use its scope instead of calling run again.',
  AUTHORITY_CLAIM_UNSUPPORTED:
    'Filesystem root claims require a node filesystem authority owner. Compose this server with a NodeFsAuthorityHost.',
  AUTHORITY_CLOSE_IN_CLAIM:
    'This filesystem server cannot close from inside one of its own root claims. Close it after the run settles.',
} as const;

export function claimRefusal(code: keyof typeof refusals): NodeAuthorityWriterError {
  return new NodeAuthorityWriterError(code, refusals[code]);
}
