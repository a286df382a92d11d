import { join } from 'node:path';
import { storeBytes, unusable, viewLimits } from './store-files.ts';

/** The index names other files that a view doesn't have ("link"), or leaves out entries ("sdir"). */
const unusableIndexExtensions: ReadonlySet<string> = new Set(['link', 'sdir']);

/** Bytes that Git can read in a view as they are. */
export async function viewIndex(
  gitDirectory: string,
): Promise<Buffer | typeof unusable | undefined> {
  const bytes = await storeBytes(join(gitDirectory, 'index'), viewLimits.indexBytes);
  if (!Buffer.isBuffer(bytes)) return bytes;
  const extensions = indexExtensions(bytes);
  return extensions && !extensions.some((name) => unusableIndexExtensions.has(name))
    ? bytes
    : unusable;
}

/** The names of an index's extensions in their order. Nothing when the bytes are no index. */
export function indexExtensions(bytes: Buffer): string[] | undefined {
  if (bytes.length < 12 || bytes.toString('latin1', 0, 4) !== 'DIRC') return undefined;
  const version = bytes.readUInt32BE(4);
  if (version < 2 || version > 4) return undefined;
  const entries = bytes.readUInt32BE(8);
  for (const idBytes of [20, 32]) {
    const end = bytes.length - idBytes;
    let at = indexEntriesEnd(bytes, { version, entries, idBytes, end });
    if (at === undefined) continue;
    const names: string[] = [];
    while (at + 8 <= end) {
      names.push(bytes.toString('latin1', at, at + 4));
      at += 8 + bytes.readUInt32BE(at + 4);
    }
    if (at === end) return names;
  }
  return undefined;
}

export interface IndexShape {
  readonly version: number;
  readonly entries: number;
  /** The length of an object's id, and of the checksum. */
  readonly idBytes: number;
  /** Where the checksum begins. */
  readonly end: number;
}

/** Where the extensions begin, unless the entries run past the end. */
export function indexEntriesEnd(
  bytes: Buffer,
  { version, entries, idBytes, end }: IndexShape,
): number | undefined {
  const statBytes = 40;
  const isExtended = 0x4000;
  let at = 12;
  for (let entry = 0; entry < entries; entry += 1) {
    const start = at;
    at += statBytes + idBytes + 2;
    if (at > end) return undefined;
    if (version >= 3 && (bytes.readUInt16BE(at - 2) & isExtended) !== 0) at += 2;
    if (version === 4) {
      while (at < end && bytes[at]! >= 128) at += 1; // how much of the former path it shares
      at += 1;
    }
    const pathEnd = bytes.indexOf(0, at);
    if (pathEnd < 0 || pathEnd >= end) return undefined;
    // An entry is filled up with one to eight zeros.
    at = version === 4 ? pathEnd + 1 : start + (Math.floor((pathEnd - start) / 8) + 1) * 8;
    if (at > end) return undefined;
  }
  return at;
}
