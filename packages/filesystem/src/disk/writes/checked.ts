import { unlinkSync } from 'node:fs';
import { assertRootedPath, codeOf, retryWhileHeldOpen, sameBytes, sha256Hex } from '@zorlen/core';
import type {
  CheckedConflict,
  CheckedDelete,
  CheckedResult,
  CheckedWrite,
  FileMode,
  LargeObjectSource,
  WritePrecondition,
} from '@zorlen/types';
import { FileSystemError, ifAny, withCheckedWriteApplicationState } from '../../errors.ts';
import { readFileInside } from '../reads/read.ts';
import type { RootFolder } from '../root-folder.ts';
import { changeOnceChecked, syncFolder } from './atomic-write.ts';
import { fillWith, type BatchTarget } from './batch.ts';
import { mayBeApplied, potentiallyApplied } from './outcomes.ts';

/** Fails once its holder may no longer write. */
export type Fence = () => Promise<void>;

export type CheckedOperation<Input> = (input: Input, fence: Fence) => Promise<CheckedResult>;

/**
 * The checked operations of each provider that has some. They are kept apart from the provider's own
 * operations, so that only the holder of a claim gets at them.
 */
const authorityCheckedWrites = new WeakMap<object, CheckedOperation<CheckedContent>>();
const authorityCheckedDeletes = new WeakMap<object, CheckedOperation<CheckedDelete>>();

/** The new content may be an object of the project's store. Then the result has none of its bytes. */
export interface CheckedContent extends CheckedDelete {
  readonly data: CheckedWrite['data'] | LargeObjectSource;
  /** Absent: a file keeps its own. */
  readonly mode?: FileMode;
}

/** The holder of a claim on a root. */
export interface ClaimWriter {
  assertCurrent(): void | Promise<void>;
}

export async function writeNodeFileCheckedWithAuthority(
  provider: object,
  input: CheckedContent,
  writer: ClaimWriter,
): Promise<CheckedResult> {
  const write = authorityCheckedWrites.get(provider);
  if (!write) throw unsupported('write');
  return write(input, async () => writer.assertCurrent());
}

export async function deleteNodeFileCheckedWithAuthority(
  provider: object,
  input: CheckedDelete,
  writer: ClaimWriter,
): Promise<CheckedResult> {
  const remove = authorityCheckedDeletes.get(provider);
  if (!remove) throw unsupported('delete');
  return remove(input, async () => writer.assertCurrent());
}

/** What the checked operations of the provider work on. */
export function checkedTargetOf(provider: object): BatchTarget {
  const target = checkedTargets.get(provider);
  if (!target) throw unsupported('write');
  return target;
}

const checkedTargets = new WeakMap<object, BatchTarget>();

/** Gives a provider its checked operations. */
export function offerCheckedOperations(provider: object, target: BatchTarget): void {
  const { root, publisher, largeObjectStore } = target;
  checkedTargets.set(provider, target);
  authorityCheckedWrites.set(provider, ({ path, data, mode, preconditions }, fence) =>
    checked(root, preconditions, fence, async (found, guard) => {
      const current = found.get(assertRootedPath(path));
      const bytes = data instanceof Uint8Array ? data : undefined;
      if (current && bytes && !mode && sameBytes(current, bytes)) {
        return { status: 'unchanged', content: current };
      }
      const create = current === null; // then even a file made in the last moment isn't replaced
      try {
        await publisher.publishOne({
          path,
          fillTemporary: fillWith({ path, data }, largeObjectStore),
          create,
          beforeReplace: guard,
          ...(mode && { mode }),
        });
      } catch (error) {
        if (create && codeOf(error) === 'EEXIST') await guard(); // tells what is there now
        throw error;
      }
      return { status: 'applied', content: bytes ?? new Uint8Array() };
    }),
  );

  authorityCheckedDeletes.set(provider, ({ path, preconditions }, fence) =>
    checked(root, preconditions, fence, async (found, guard) => {
      const nothing = new Uint8Array();
      if (found.get(assertRootedPath(path)) === null)
        return { status: 'unchanged', content: nothing };
      await root.change(path, async (entry, folder) => {
        await retryWhileHeldOpen(process.platform, () =>
          changeOnceChecked(entry, guard, () => unlinkSync(entry)),
        );
        await syncFolder(folder.reach).catch((error: unknown) => {
          throw potentiallyApplied(error);
        });
      });
      return { status: 'applied', content: nothing };
    }),
  );
}

/** What was found at the paths of the preconditions; null where there is no file. */
type Found = ReadonlyMap<string, Uint8Array | null>;

/**
 * Runs a change once every precondition holds. The change calls the guard right before it touches the disk:
 * an editor may have saved meanwhile, and the claim may be lost.
 */
async function checked(
  root: RootFolder,
  preconditions: readonly WritePrecondition[],
  fence: Fence,
  change: (found: Found, guard: Fence) => Promise<CheckedResult>,
): Promise<CheckedResult> {
  const guard = async () => {
    await compare(root, preconditions);
    await fence();
  };
  try {
    return await change(await compare(root, preconditions), guard);
  } catch (error) {
    if (error instanceof PreconditionConflict) {
      return { status: 'conflict', conflicts: error.conflicts };
    }
    throw withCheckedWriteApplicationState(
      error,
      mayBeApplied(error) ? 'potentially-applied' : 'known-not-applied',
    );
  }
}

class PreconditionConflict extends Error {
  readonly conflicts: readonly CheckedConflict[];

  constructor(conflicts: readonly CheckedConflict[]) {
    super('The files are not as expected.');
    this.conflicts = conflicts;
  }
}

async function compare(
  root: RootFolder,
  preconditions: readonly WritePrecondition[],
): Promise<Found> {
  const found = new Map<string, Uint8Array | null>();
  const conflicts: CheckedConflict[] = [];
  for (const precondition of preconditions) {
    const path = assertRootedPath(precondition.path);
    const actual = (await ifAny(readFileInside(root, path))) ?? null;
    found.set(path, actual);
    if (!holds(precondition, actual)) conflicts.push({ path: precondition.path, actual });
  }
  if (conflicts.length > 0) throw new PreconditionConflict(conflicts);
  return found;
}

function holds(precondition: WritePrecondition, actual: Uint8Array | null): boolean {
  if ('expectedSha256' in precondition) {
    return actual !== null && sha256Hex(actual) === precondition.expectedSha256;
  }
  const { expected } = precondition;
  if (expected === null || actual === null) return expected === actual;
  return sameBytes(expected, actual);
}

function unsupported(operation: 'write' | 'delete'): Error {
  const message = `Node filesystem provider has no checked-${operation} implementation.`;
  return withCheckedWriteApplicationState(
    new FileSystemError('CHECKED_WRITE_UNSUPPORTED', message),
    'known-not-applied',
  );
}
