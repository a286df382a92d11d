import type { TreeItem } from '../contract/tree.ts';
import type { ListedEntry } from './listing.ts';

/** What the disk said of a file or link just before it was read. */
export interface FileReading extends Pick<ListedEntry, 'size' | 'mtimeMs' | 'ctimeMs'> {
  /** Milliseconds since 1970. */
  readonly readAt: number;
  /** Set where the form in which the file is stored depended on the head's: Git's id of that, or null if it had none. */
  readonly storedOver?: string | null;
}

const readings = new WeakMap<TreeItem, FileReading>();

/** Notes when the file or link was as the disk has it, so that a later capture needn't read it. */
export function noteReading(item: TreeItem, reading: FileReading): void {
  readings.set(item, reading);
}

/** What a capture noted of the file or link, or nothing when none has read it. */
export function readingOf(item: TreeItem): FileReading | undefined {
  return readings.get(item);
}
