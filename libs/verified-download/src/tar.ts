import { promisify } from 'node:util';
import { gunzip } from 'node:zlib';
import { codeOf, concatBytes } from '@zorlen/core';
import { extract } from 'tar-stream';
import { refused, type ArchiveError } from './archive-error.ts';
import { entrySegments } from './entry-segments.ts';
import { resolveLinkTarget } from './link-target.ts';

export interface TarEntry {
  /** The path from the archive's root, without what was stripped. */
  readonly path: string;
  /** Empty for links. */
  readonly bytes: Uint8Array;
  readonly mode?: number;
  /** Where the link leads, as the link itself tells it: relative to its folder. */
  readonly symlinkTarget?: string;
}

export interface TarOptions {
  readonly maximumUnpackedBytes?: number;
  readonly maximumEntries?: number;
  /** How many leading folders are dropped. What lies above them is left out. */
  readonly stripComponents?: number;
  /** "contained" takes links that stay inside the archive, and refuses others. Without it, links are left out. */
  readonly links?: 'contained';
}

const headerBytes = 512;
const endBytes = 10_240; // archives are filled up to whole records

/** Unpacks a tar archive that is compressed with gzip. */
export async function readTarGzipEntries(
  bytes: Uint8Array,
  options: TarOptions = {},
): Promise<{ readonly entries: readonly TarEntry[] }> {
  const { maximumUnpackedBytes = Infinity, maximumEntries = Infinity } = options;
  // Each entry has a header, perhaps another two for a long name, and is filled up to whole blocks.
  const maxOutputLength = maximumUnpackedBytes + maximumEntries * 6 * headerBytes + endBytes;
  try {
    const inflated = await promisify(gunzip)(
      bytes,
      Number.isFinite(maxOutputLength) ? { maxOutputLength } : {},
    );
    return await readTarEntries(inflated, options);
  } catch (error) {
    if (codeOf(error) === 'ERR_BUFFER_TOO_LARGE') throw tooLarge(maximumUnpackedBytes);
    throw error;
  }
}

/** The files of a tar archive. Of two with the same path, the later one counts. */
export async function readTarEntries(
  archive: Uint8Array,
  {
    maximumUnpackedBytes = Infinity,
    maximumEntries = Infinity,
    stripComponents = 0,
    links,
  }: TarOptions = {},
): Promise<{ readonly entries: readonly TarEntry[] }> {
  const entries = new Map<string, TarEntry>();
  let unpackedBytes = 0;
  let count = 0;
  const members = extract();
  members.end(archive);
  for await (const member of members) {
    const { name, type, size = 0, mode, linkname } = member.header;
    count += 1;
    if (count > maximumEntries) {
      throw refused('limit', `Tar archive has more than ${maximumEntries} entries.`);
    }
    unpackedBytes += size;
    if (unpackedBytes > maximumUnpackedBytes) throw tooLarge(maximumUnpackedBytes);

    const path = entrySegments(name, 'Tar').slice(stripComponents).join('/');
    const isFile = type === 'file' || type === 'contiguous-file';
    const isLink = links === 'contained' && (type === 'symlink' || type === 'link');
    if (path === '' || !(isFile || isLink)) {
      member.resume();
      continue;
    }
    const bytes = joined(await Array.fromAsync(member as AsyncIterable<Uint8Array>));
    const permissions = mode === undefined ? {} : { mode: mode & 0o7777 };
    if (isFile) entries.set(path, { path, bytes, ...permissions });
    else if (type === 'link') {
      const source = entrySegments(linkname ?? '', 'Tar')
        .slice(stripComponents)
        .join('/');
      const linked = entries.get(source);
      if (!linked) throw refused('escaping-link', `Tar link '${name}' leads to no file.`, name);
      entries.set(path, { ...linked, path });
    } else {
      const symlinkTarget = linkname ?? '';
      if (resolveLinkTarget(path, symlinkTarget) === undefined) {
        throw refused('escaping-link', `Tar link '${name}' leads out of the archive.`, name);
      }
      entries.set(path, { path, bytes, ...permissions, symlinkTarget });
    }
  }
  return { entries: [...entries.values()] };
}

/** Copies nothing where the archive has the bytes in one piece, as nearly always. */
function joined(chunks: readonly Uint8Array[]): Uint8Array {
  const [first] = chunks;
  if (!first || chunks.length > 1) return concatBytes(chunks);
  return new Uint8Array(first.buffer, first.byteOffset, first.byteLength);
}

function tooLarge(maximumBytes: number): ArchiveError {
  return refused('limit', `Tar archive unpacks to more than ${maximumBytes} bytes.`);
}
