/*
 * Builds the changing half of a view. Most operations hand a path, as the consumer spelled it, to
 * the layers, which refuse what an overlay serves or the consumer may not change, and then run the
 * base's own operation on the canonical path. `apply` and a checked change that expects nothing at
 * its path skip the overlay check and ask only for access. Optional operations that the base lacks
 * are left out of the result, so their absence shows through the view.
 */
import { assertRootedPath, joinRootedPath } from '@zorlen/core';
import type { CheckedDelete, CheckedResult, FileSystemProvider } from '@zorlen/types';
import { applyChangesetToProvider } from '../changes/changeset.ts';
import type { ViewLayers } from './layers.ts';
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

/**
 * Whatever a consumer changes, it changes in the project. In place of what an overlay serves, only a changeset
 * and a checked write that expects nothing there put something, since that replaces a whole unit.
 */
export function changesTo(layers: ViewLayers): ChangingOperations {
  const { base, access } = layers;
  // Bound because the function is called apart from the base later on, by `rename` and by
  // `maskedApply`.
  const apply =
    base.apply?.bind(base) ?? ((changeset) => applyChangesetToProvider(base, changeset));
  return {
    writeFile: (path, data) => layers.changeFile(path, (own) => base.writeFile(own, data)),
    mkdir: (path, options) => layers.change(path, (own) => base.mkdir(own, options)),
    rmdir: (path) => layers.change(path, (own) => base.rmdir(own)),
    unlink: (path) => layers.change(path, (own) => base.unlink(own)),
    rename: (from, to) =>
      layers.change(from, (source) =>
        layers.change(to, async (destination) => {
          // Renaming a folder takes along entries that nobody named, so each is judged at both its
          // old and its new place.
          await assertTreeMayMove(base, access, source, destination);
          // Where the destination may not hold a file, the move has to say that it expects a
          // folder. A plain rename can't, so it goes as a changeset entry with `kind: 'dir'`.
          if (access.mayHoldFile(destination)) return base.rename(source, destination);
          const move = { op: 'move', from: source, to: destination, replace: true } as const;
          const [receipt] = (await apply({ entries: [{ ...move, kind: 'dir' }] })).entries;
          // A failed entry can come back inside the receipt; without this line the rename would
          // resolve as if it had worked.
          if (receipt!.outcome !== 'applied') throw receipt!.error;
        }),
      ),
    apply: (changeset) => maskedApply(base, access, apply, changeset),

    // The base needn't offer the rest.
    ...(base.writeFileStream && {
      writeFileStream: (path, source) =>
        layers.changeFile(path, (own) => base.writeFileStream!(own, source)),
    }),
    ...(base.getFileMode && {
      // `async` turns a refusal thrown by `readable` into a rejection.
      getFileMode: async (path) => base.getFileMode!(access.readable(path)),
    }),
    ...(base.setFileMode && {
      setFileMode: (path, mode) => layers.change(path, (own) => base.setFileMode!(own, mode)),
    }),
    ...(base.writeFileChecked && {
      async writeFileChecked(write) {
        // Checked here and not in `checked`, which deletions share: they put no file anywhere.
        access.assertMayHoldFile(write.path);
        return checked(layers, write, (admitted) => base.writeFileChecked!(admitted));
      },
    }),
    ...(base.deleteFileChecked && {
      deleteFileChecked: (deletion) =>
        checked(layers, deletion, (admitted) => base.deleteFileChecked!(admitted)),
    }),
    ...(base.copyTree && {
      async copyTree(source, target, { admits = () => true, ...options } = {}) {
        // The source need only be readable, while the target must be changeable.
        const from = access.readable(source);
        await layers.change(target, (to) =>
          base.copyTree!(from, to, {
            ...options,
            // Paths arrive relative to the copied folder, so each is joined to both ends. The
            // consumer's own filter comes last and thus never hears of a hidden path.
            admits: (path, kind) =>
              !access.isHidden(joinRootedPath(from, path)) &&
              access.mayChange(joinRootedPath(to, path)) &&
              (kind === 'dir' || access.mayHoldFile(joinRootedPath(to, path))) &&
              admits(path, kind),
          }),
        );
      },
    }),
  };
}

/** Conflicts name their paths as the consumer spelled them. */
async function checked<Change extends CheckedDelete>(
  layers: ViewLayers,
  change: Change,
  run: (admitted: Change) => Promise<CheckedResult>,
): Promise<CheckedResult> {
  const { access } = layers;
  // The project has nothing where an overlay serves something, so no other expectation could ever hold there.
  const expectsNothing = change.preconditions.some(
    (precondition) =>
      'expected' in precondition &&
      precondition.expected === null &&
      assertRootedPath(precondition.path) === assertRootedPath(change.path),
  );
  // Both sides of the comparison above are canonical, so "./a" matches "a". Without an expectation
  // of null, `changeable` throws EROFS where an overlay serves the path.
  const path = expectsNothing ? access.writable(change.path) : await layers.changeable(change.path);
  // From canonical path to spelling. If two preconditions spell one path differently, the later
  // spelling is the one reported.
  const spellings = new Map<string, string>();
  const preconditions = change.preconditions.map((precondition) => {
    // Refuses a precondition on a hidden path, since a conflict would otherwise tell what lies
    // there.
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
