import { mapInLanes } from '@zorlen/core';
import { refused } from '../archive-error.ts';
import { entrySegments } from '../entry-segments.ts';
import { readZipDirectory, type ZipMember } from './directory.ts';
import { assertSupportedMember, readZipMember } from './member.ts';

export interface ZipEntry {
  /** The path from the archive's root, without what was stripped. */
  readonly path: string;
  readonly bytes: Uint8Array;
  readonly mode?: number;
}

export interface ZipOptions {
  readonly maximumEntries: number;
  readonly maximumUnpackedBytes: number;
  /** How many leading folders are dropped. */
  readonly stripComponents?: number;
}

const INFLATED_AT_ONCE = 8;

/** The files of a zip archive, and the names of those that lay above the stripped folders. */
export async function readZipEntries(
  archive: Uint8Array,
  { maximumEntries, maximumUnpackedBytes, stripComponents = 0 }: ZipOptions,
): Promise<{ readonly entries: readonly ZipEntry[]; readonly skipped: readonly string[] }> {
  const members = readZipDirectory(archive, maximumEntries);
  assertDirectoryWithinLimits(members, maximumUnpackedBytes);
  const files: { readonly path: string; readonly member: ZipMember }[] = [];
  const skipped: string[] = [];
  for (const member of members) {
    const path = entrySegments(member.name, 'Zip').slice(stripComponents).join('/');
    assertSupportedMember(member);
    if (member.directory) continue;
    if (path === '') skipped.push(member.name);
    else files.push({ path, member });
  }
  const entries = await mapInLanes(files, INFLATED_AT_ONCE, async ({ path, member }) => {
    const bytes = await readZipMember(archive, member);
    return { path, bytes, ...(member.mode !== undefined && { mode: member.mode }) };
  });
  return { entries, skipped };
}

/** Refuses too large an archive before anything is unpacked: a small archive can hold more than a disk. */
function assertDirectoryWithinLimits(
  members: readonly ZipMember[],
  maximumUnpackedBytes: number,
): void {
  const names = new Set<string>();
  let unpackedBytes = 0;
  for (const { name, size } of members) {
    if (names.has(name))
      throw refused('duplicate-path', `Zip member '${name}' appears twice.`, name);
    names.add(name);
    unpackedBytes += size;
  }
  if (unpackedBytes > maximumUnpackedBytes) {
    throw refused('limit', `Zip archive unpacks to more than ${maximumUnpackedBytes} bytes.`);
  }
}
