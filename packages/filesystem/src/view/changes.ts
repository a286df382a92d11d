import { joinRootedPath } from '@zorlen/core';
import type { CheckedDelete, CheckedResult, FileSystemProvider } from '@zorlen/types';
import { applyChangesetToProvider } from '../changes/changeset.ts';
import type { ViewAccess } from './access.ts';
import type { ViewBase } from './layers.ts';
import { assertTreeMayMove, maskedApply } from './masked-apply.ts';

type ChangingOperations = Pick<
  FileSystemProvider,
  | 'copyTree'
  | 'deleteFileChecked'
  | 'getFileMode'
  | 'mkdir'
  | 'rename'
  | 'rmdir'
  | 'setFileMode'
  | 'unlink'
  | 'writeFile'
  | 'writeFileChecked'
  | 'writeFileStream'
> &
  Required<Pick<FileSystemProvider, 'apply'>>;

/** Whatever a consumer changes, it changes in the project: overlays are only read. */
export function changesTo(base: ViewBase, access: ViewAccess): ChangingOperations {
  const apply =
    base.apply?.bind(base) ?? ((changeset) => applyChangesetToProvider(base, changeset));
  return {
    writeFile: async (path, data) => base.writeFile(access.writable(path), data),
    mkdir: async (path, options) => base.mkdir(access.writable(path), options),
    rmdir: async (path) => base.rmdir(access.writable(path)),
    unlink: async (path) => base.unlink(access.writable(path)),
    async rename(from, to) {
      const [source, destination] = [access.writable(from), access.writable(to)];
      await assertTreeMayMove(base, access, source, destination);
      await base.rename(source, destination);
    },
    apply: (changeset) => maskedApply(base, access, apply, changeset),

    // The base needn't offer the rest.
    ...(base.writeFileStream && {
      writeFileStream: async (path, source) => base.writeFileStream!(access.writable(path), source),
    }),
    ...(base.getFileMode && {
      getFileMode: async (path) => base.getFileMode!(access.readable(path)),
    }),
    ...(base.setFileMode && {
      setFileMode: async (path, mode) => base.setFileMode!(access.writable(path), mode),
    }),
    ...(base.writeFileChecked && {
      writeFileChecked: (write) =>
        checked(access, write, (admitted) => base.writeFileChecked!(admitted)),
    }),
    ...(base.deleteFileChecked && {
      deleteFileChecked: (deletion) =>
        checked(access, deletion, (admitted) => base.deleteFileChecked!(admitted)),
    }),
    ...(base.copyTree && {
      async copyTree(source, target, { admits = () => true, ...options } = {}) {
        const [from, to] = [access.readable(source), access.writable(target)];
        await base.copyTree!(from, to, {
          ...options,
          admits: (path, kind) =>
            !access.isHidden(joinRootedPath(from, path)) &&
            access.mayChange(joinRootedPath(to, path)) &&
            admits(path, kind),
        });
      },
    }),
  };
}

/** Conflicts name their paths as the consumer spelled them. */
async function checked<Change extends CheckedDelete>(
  access: ViewAccess,
  change: Change,
  run: (admitted: Change) => Promise<CheckedResult>,
): Promise<CheckedResult> {
  const path = access.writable(change.path);
  const spellings = new Map<string, string>();
  const preconditions = change.preconditions.map((precondition) => {
    const expectedPath = access.readable(precondition.path);
    spellings.set(expectedPath, precondition.path);
    return { ...precondition, path: expectedPath };
  });
  const result = await run({ ...change, path, preconditions });
  if (result.status !== 'conflict') return result;
  const conflicts = result.conflicts.map(({ path, actual }) => ({
    path: spellings.get(path) ?? path,
    actual,
  }));
  return { status: 'conflict', conflicts };
}
