/*
 * Reads a file whole and describes it by its SHA-256 digest, its length and the place it comes
 * from. Digest and length are taken from the same bytes, so they agree with each other.
 */
import { createHash } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import { basename, relative, sep } from 'node:path';
import type { DependencyFile, DependencyOrigin } from '../contract.ts';

/** Describes a file of a package for its manifest. Without an origin it ships in the package's folder. */
export async function pinFile(
  path: string,
  place: Pick<DependencyFile, 'format' | 'destination' | 'unpackedByteLength'> &
    ({ readonly folder: string } | { readonly origin: DependencyOrigin }),
): Promise<DependencyFile> {
  const bytes = await readFile(path);
  const { format, destination, unpackedByteLength } = place;
  // A file "wheels/a.whl" below the folder gets that path with forward slashes on Windows too.
  return {
    name: basename(path),
    integrity: `sha256-${createHash('sha256').update(bytes).digest('base64')}`,
    byteLength: bytes.length,
    format,
    origin:
      'origin' in place
        ? place.origin
        : { kind: 'packagePath', path: relative(place.folder, path).split(sep).join('/') },
    destination,
    ...(unpackedByteLength !== undefined && { unpackedByteLength }),
  };
}
