/*
 * Validates a new project folder as it comes in over the bridge: its target path, the shape of its
 * files, and whether these files can lie beside each other and beside the generated ones. The
 * refinement first checks each path by itself and gathers the usable ones in a set, then looks in
 * that set for files that would have to be folders too.
 */
import { assertRootedPath, isPlainRecord, parentPathOf } from '@zorlen/core';
import { projectIdentityPath, projectManifestPath } from '@zorlen/project';
import { z } from 'zod';
import { qivPathPolicy } from '../policy.ts';
import type { FileMap, PendingProjectDirectory } from './calls.ts';

/**
 * An entry without `content` passes as well; the paths themselves are left to the refinement
 * below.
 */
export const fileMapSchema = z.custom<FileMap>(
  (value) =>
    isPlainRecord(value) &&
    Object.values(value).every(
      (file) =>
        isPlainRecord(file) && (file['content'] === undefined || isContent(file['content'])),
    ),
  'Expected files by path',
);

function isContent(value: unknown): boolean {
  return typeof value === 'string' || value instanceof Uint8Array;
}

/** Finds everything that is wrong with a new project folder before any of it is written. */
export const pendingProjectDirectorySchema: z.ZodType<
  PendingProjectDirectory,
  PendingProjectDirectory
> = z
  .object({
    providerBasePath: z.string(),
    files: fileMapSchema,
    manifest: z.instanceof(Uint8Array),
  })
  .superRefine(({ providerBasePath, files }, context) => {
    const report = (path: string[], message: string) =>
      context.addIssue({ code: 'custom', path, message });
    if (!isProjectDirectory(providerBasePath)) {
      report(['providerBasePath'], 'Pending project target must be a canonical project directory');
    }
    const generated = [projectManifestPath, projectIdentityPath];
    // Starts with the generated paths, so that a file below one of them, such as
    // `qiv.identity.json/g`, counts as a collision.
    const tree = new Set(generated);
    for (const path of Object.keys(files)) {
      const canonical = canonicalOf(path);
      if (!canonical) {
        report(['files', path], 'Pending project file path is unsafe');
        // A path that isn't usable stays out of the tree and is reported once, not again as a
        // collision.
        continue;
      }
      if (canonical !== path) {
        report(['files', path], 'Pending project file path must be canonical');
        continue;
      }
      if (generated.includes(path)) {
        const message = 'Pending project files cannot contain a manifest or generated identity';
        report(['files', path], message);
      }
      tree.add(path);
    }
    // Runs after the tree is complete, because a file's ancestor may be listed after it.
    for (const path of tree) {
      if (liesBelowOneOf(tree, path)) {
        report(['files', path], 'Pending project file path collides with an ancestor');
      }
    }
  });

function isProjectDirectory(path: string): boolean {
  return (
    path !== '' && canonicalOf(path) === path && qivPathPolicy.classify(path).class === 'authored'
  );
}

/** Gives nothing for a path that leaves the root or is none. */
function canonicalOf(path: string): string | undefined {
  try {
    return assertRootedPath(path);
  } catch {
    return undefined;
  }
}

/**
 * Climbs from the parent until a listed path or the root is reached. For `a/b` with `a` listed it
 * stops at `a` and gives true; for `e/f` alone it climbs to the empty path and gives false.
 */
function liesBelowOneOf(tree: ReadonlySet<string>, path: string): boolean {
  let ancestor = parentPathOf(path);
  while (ancestor !== '' && !tree.has(ancestor)) ancestor = parentPathOf(ancestor);
  return ancestor !== '';
}
