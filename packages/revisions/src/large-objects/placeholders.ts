import type { ImmutableRevisionTree, LfsPointer, RevisionFile } from '../contract/tree.ts';
import { largeObjectVerdict, type AttributesReading } from './attributes.ts';
import { readLfsPointer } from './pointer.ts';
import { attributesIn } from './policy.ts';

/** A file that stands for a large object whose bytes are still to come. */
export interface LargeObjectPlaceholder {
  readonly object: LfsPointer;
  /** What lies there in place of the bytes. */
  readonly content: Uint8Array;
  /** An earlier version of the file, if that lies there. */
  readonly onDisk?: RevisionFile;
}

export interface PlaceholderWriter {
  /** Puts an object of the project's store in place of a placeholder. False where something else lies there by now. */
  fillPlaceholder(
    path: string,
    /** Its bytes, or the SHA-256 of them. */
    placeholder: Uint8Array | string,
    object: LfsPointer,
  ): Promise<boolean>;
}

/** The placeholders in a checkout, by their paths. Git puts bytes only where the attributes say so, and so do we. */
export function placeholdersIn(
  tree: ImmutableRevisionTree,
  reading?: AttributesReading,
): Map<string, LargeObjectPlaceholder> {
  const found = new Map<string, LargeObjectPlaceholder>();
  for (const { path, content, largeObject, onDisk } of tree.entries()) {
    const object = largeObject ? undefined : readLfsPointer(content);
    if (object && object.size > 0) found.set(path, { object, content, ...(onDisk && { onDisk }) });
  }
  if (found.size === 0) return found;
  const isTracked = largeObjectVerdict(attributesIn(tree), reading);
  for (const path of found.keys()) if (isTracked(path) !== true) found.delete(path);
  return found;
}
