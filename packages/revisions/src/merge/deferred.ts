// Files that stay in the store until somebody needs their bytes. Trees know them by their ids, which is enough to compare,
// merge and record them, so a project that outgrows memory can still be merged and taken back.

import { fileNameOf } from '@zorlen/core';
import { projectIdentityPath, projectManifestPath } from '@zorlen/project';
import { RevisionPortError } from '../contract/errors.ts';
import type { RevisionPort, TreeListingEntry } from '../contract/port.ts';
import {
  ImmutableRevisionTree,
  type DeferredContent,
  type RevisionFile,
  type TreeItem,
} from '../contract/tree.ts';
import { attributesFileName } from '../large-objects/attributes.ts';
import { maximumPointerBytes } from '../large-objects/pointer.ts';

/** What a tree may hold of a revision. Where the files come to more, they are deferred. */
export const maximumHeldBytes = 32 * 1024 * 1024;

/** The files and all else at these paths of a revision, or all of it. Nothing when there is no such revision. */
export async function readPartly(
  port: Pick<RevisionPort, 'listTree' | 'readRevision' | 'readTree'>,
  revisionId: string,
  paths?: readonly string[],
): Promise<ImmutableRevisionTree | undefined> {
  if (!(await port.readRevision(revisionId))) return undefined;
  const files = await port.listTree(revisionId, paths && { paths });
  const bytes = files.reduce((sum, { size }) => sum + size, 0);
  if (bytes <= maximumHeldBytes) {
    return port.readTree(revisionId, { ...(paths && { paths }), largeObjects: 'local' });
  }
  const deferred = new Map(files.filter(isDeferrable).map(deferredFile));
  const others = paths ? undefined : await port.readTree(revisionId, { files: false });
  const held = (paths ?? files.map(({ path }) => path)).filter((path) => !deferred.has(path));
  const tree = await port.readTree(revisionId, { paths: held, largeObjects: 'local' });
  return tree?.with(new Map<string, TreeItem>([...(others?.others() ?? []), ...deferred]));
}

/** A revision whose files are all deferred. */
export async function readDeferred(
  port: Pick<RevisionPort, 'listTree' | 'readTree'>,
  revisionId: string | undefined,
): Promise<ImmutableRevisionTree> {
  if (revisionId === undefined) return new ImmutableRevisionTree();
  const files = await port.listTree(revisionId);
  const others = await port.readTree(revisionId, { files: false });
  return (others ?? new ImmutableRevisionTree()).with(new Map(files.map(deferredFile)));
}

function deferredFile({ path, mode, oid, size }: TreeListingEntry): [string, RevisionFile] {
  return [path, Object.freeze({ content: nothing, mode, deferred: { oid, size } })];
}

const nothing = new Uint8Array();

/** What files say of each other is looked at before any of them is written, and any small one may be a pointer. */
export function isDeferrable({ path, size }: Pick<TreeListingEntry, 'path' | 'size'>): boolean {
  return size > maximumPointerBytes && !tellingNames.has(fileNameOf(path).toLowerCase());
}

const tellingNames = new Set([
  attributesFileName,
  '.gitignore',
  fileNameOf(projectManifestPath),
  fileNameOf(projectIdentityPath),
]);

/** The tree with the bytes of the files at these paths. */
export async function withContentsAt(
  port: Pick<RevisionPort, 'readContents'>,
  tree: ImmutableRevisionTree,
  paths: Iterable<string>,
): Promise<ImmutableRevisionTree> {
  const files = Array.from(paths, (path) => [path, tree.file(path)] as const);
  const read = await readContents(
    port,
    files.map(([, file]) => file),
  );
  if (read.size === 0) return tree;
  return tree.with(
    new Map(
      files.flatMap(([path, file]) => {
        const content = file && read.get(file);
        return content ? [[path, { content, mode: file.mode }]] : [];
      }),
    ),
  );
}

/** The bytes of those files that are deferred. */
export async function readContents(
  port: Pick<RevisionPort, 'readContents'> | undefined,
  files: Iterable<RevisionFile | undefined>,
): Promise<Map<RevisionFile, Uint8Array>> {
  const deferred = [...files].filter((file) => file?.deferred) as DeferredFile[];
  if (deferred.length === 0) return new Map();
  const contents = await port?.readContents(deferred.map((file) => file.deferred));
  return new Map(
    deferred.map((file) => {
      const { oid, size } = file.deferred;
      const content = contents?.get(oid);
      if (content?.length === size) return [file, content];
      throw new RevisionPortError('ENGINE_FAILED', `The store could not read the file ${oid}.`);
    }),
  );
}

type DeferredFile = RevisionFile & { readonly deferred: DeferredContent };
