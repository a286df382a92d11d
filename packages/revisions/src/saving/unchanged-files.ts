import { fileNameOf } from '@zorlen/core';
import { noteReading } from '../capture/readings.ts';
import type { RevisionPort } from '../contract/port.ts';
import { ImmutableRevisionTree, type RevisionFile } from '../contract/tree.ts';
import { attributesFileName } from '../large-objects/attributes.ts';
import { mayBePointerSize, largeObjectThresholdBytes } from '../large-objects/policy.ts';
import { isDeferrable } from '../merge/deferred.ts';
import { createPace } from '../objects/pace.ts';
import { isSameFile, type CompareRecord, type FileNow } from '../records/compare.ts';

/**
 * The files of a checkout that nobody has changed since they were the same as the head's. The next capture needn't read them,
 * so it takes as long as the others need. Small files are left out: they are read sooner than looked up.
 */
export async function unchangedFiles(
  port: Pick<RevisionPort, 'listTree' | 'readRevision' | 'readTree'>,
  { head, treeId, files }: CompareRecord,
  now: ReadonlyMap<string, FileNow>,
): Promise<ImmutableRevisionTree | undefined> {
  const revision = head === undefined ? undefined : await port.readRevision(head);
  if (head === undefined || revision?.receipt.treeId !== treeId) return undefined;
  const readAt = new Map(
    files.flatMap((file) => (isSameFile(file, now.get(file[0])) ? [[file[0], file[3]]] : [])),
  );
  // Other attributes can make other records of the same files.
  const isAttributes = (path: string) => fileNameOf(path) === attributesFileName;
  const paths = [...files.map(([path]) => path), ...now.keys()];
  if (paths.some((path) => isAttributes(path) && !readAt.has(path))) return undefined;

  const wanted = [...readAt.keys()].filter((path) => {
    return isDeferrable({ path, size: now.get(path)!.size });
  });
  const found = new Map<string, RevisionFile>();
  const pace = createPace();
  const large: string[] = [];
  for (const { path, oid, mode, size } of await port.listTree(head, { paths: wanted })) {
    await pace();
    const sizeNow = now.get(path)!.size;
    if (size === sizeNow) {
      found.set(path, Object.freeze({ content: nothing, mode, deferred: { oid, size } }));
    } else if (mayBePointerSize(size) && sizeNow > largeObjectThresholdBytes) large.push(path);
  }
  const pointers =
    large.length > 0 && (await port.readTree(head, { paths: large, largeObjects: 'local' }));
  for (const path of pointers ? large : []) {
    const file = pointers && pointers.file(path);
    if (file && file.largeObject?.size === now.get(path)!.size) found.set(path, file);
  }
  for (const [path, file] of found) {
    noteReading(file, { ...now.get(path)!, readAt: readAt.get(path)! });
    await pace();
  }
  return new ImmutableRevisionTree().with(found);
}

const nothing = new Uint8Array();
