import { measureCapacityDomain, revisionReserveFloorBytes } from '@zorlen/filesystem/capacity';
import type { ListedEntry } from '../capture/listing.ts';
import { readingOf } from '../capture/readings.ts';
import { RevisionPortError } from '../contract/errors.ts';
import type { RevisionPort } from '../contract/port.ts';
import { lyingOf, type ImmutableRevisionTree } from '../contract/tree.ts';
import { mayBePointerSize } from '../large-objects/policy.ts';

/** Models and texts are saved as long as anything fits at all. */
const alwaysTriedBytes = 16 * 1024 * 1024;

export interface RoomOptions {
  readonly port: Pick<RevisionPort, 'listTree'>;
  /** Where the history lies. */
  readonly folder: string;
  readonly head: string | undefined;
  /** What was captured before. */
  readonly captured: ImmutableRevisionTree | undefined;
}

/** Fails before any of these files is read, if the history's copies of them would fill the disk. */
export async function assertRoomFor(
  files: readonly ListedEntry[],
  { port, folder, head, captured }: RoomOptions,
): Promise<void> {
  if (bytesOf(files) <= alwaysTriedBytes) return;
  const disk = await measureCapacityDomain({ kind: 'volume', path: folder });
  if (disk.outcome !== 'measured') return;
  const { freeBytes, totalBytes } = disk;
  const reserve = Math.min(revisionReserveFloorBytes, totalBytes / 10);
  // What takes less than half of the room may go below the reserve: one new scan mustn't keep all texts unsaved.
  const isTooMuch = (bytes: number) =>
    bytes > Math.max(alwaysTriedBytes, freeBytes / 2) && freeBytes - bytes < reserve;
  if (!isTooMuch(bytesOf(files))) return;

  const inHead = head === undefined ? [] : await port.listTree(head);
  const recorded = new Map(inHead.map(({ path, size }) => [path, size]));
  const isStored = ({ path, size, mtimeMs }: ListedEntry) => {
    const known = captured?.file(path);
    const reading = known && readingOf(lyingOf(known));
    const sizeInHead = recorded.get(path);
    return (
      (reading?.size === size && reading.mtimeMs === mtimeMs) ||
      (sizeInHead !== undefined && (sizeInHead === size || mayBePointerSize(sizeInHead)))
    );
  };
  const bytes = bytesOf(files.filter((file) => !isStored(file)));
  if (!isTooMuch(bytes)) return;
  const message = `The new files take ${megabytes(bytes)} in the history, and only ${megabytes(freeBytes)} are free on the disk.`;
  throw new RevisionPortError('DISK_FULL', message);
}

function bytesOf(files: readonly ListedEntry[]): number {
  return files.reduce((sum, { size }) => sum + size, 0);
}

function megabytes(bytes: number): string {
  return `${Math.round(bytes / 1e6)} MB`;
}
