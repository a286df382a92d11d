/*
 * Vets one zip member and unpacks it. The check for support has to come before the read, because
 * reading takes every method but stored for deflate. Sizes, offset and checksum come from the
 * directory's record; the local header only tells where the data starts.
 */
import { promisify } from 'node:util';
import { crc32, inflateRaw } from 'node:zlib';
import { ArchiveError, refused } from '../archive-error.ts';
import { has, type ZipMember } from './directory.ts';

const localSignature = 0x04034b50;
const LOCAL_BYTES = 30;
const encryptedFlag = 1;
const stored = 0;
const deflated = 8;

export function assertSupportedMember({ name, flags, method, symlink, directory }: ZipMember) {
  const unsupported = (
    reason: 'encryption' | 'zip-symlink' | 'compression-method',
    problem: string,
  ) =>
    new ArchiveError('UNSUPPORTED_FEATURE', `Zip member '${name}' ${problem}`, {
      reason,
      path: name,
    });
  if ((flags & encryptedFlag) !== 0) throw unsupported('encryption', 'is encrypted.');
  if (symlink) throw unsupported('zip-symlink', 'is a symlink.');
  // A directory may name any method, since it passes here without its data being read.
  if (!directory && method !== stored && method !== deflated) {
    const problem = `uses compression method ${method}; only stored and deflate are read.`;
    throw unsupported('compression-method', problem);
  }
}

/** The unpacked bytes of a member that is supported. */
export async function readZipMember(archive: Uint8Array, member: ZipMember): Promise<Uint8Array> {
  const { name, size, compressedSize, localOffset, method, crc } = member;
  const malformed = (problem: string, cause?: unknown) =>
    refused('malformed', `Zip member '${name}' ${problem}`, name, cause);
  // Shares the archive's memory. The offset matters when the archive is itself a slice of a larger
  // buffer.
  const bytes = Buffer.from(archive.buffer, archive.byteOffset, archive.byteLength);
  if (!has(bytes, localOffset, LOCAL_BYTES, localSignature)) {
    throw malformed('has no local header.');
  }
  // Writers that stream leave the sizes open here, so only the lengths of name and extra field count.
  const start =
    localOffset +
    LOCAL_BYTES +
    bytes.readUInt16LE(localOffset + 26) +
    bytes.readUInt16LE(localOffset + 28);
  // `subarray` would quietly shorten a range that runs past the end.
  if (start + compressedSize > bytes.length) throw malformed('is truncated.');
  const data = bytes.subarray(start, start + compressedSize);
  // Output beyond the declared size rejects, so 4 bytes declared as 3 fail here, but declared as 5
  // fail below. zlib takes no limit of 0, hence the 1 for empty members.
  const unpacked =
    method === stored
      ? new Uint8Array(data)
      : await inflate(data, { maxOutputLength: Math.max(size, 1) }).catch((error: unknown) => {
          throw malformed('does not inflate to its declared size.', error);
        });
  if (unpacked.length !== size || crc32(unpacked) !== crc) {
    throw malformed('does not match its recorded size and CRC-32.');
  }
  return unpacked;
}

const inflate = promisify(inflateRaw);
