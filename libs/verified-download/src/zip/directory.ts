import { refused } from '../archive-error.ts';

/** A file or folder, as the central directory of a zip archive tells it. */
export interface ZipMember {
  readonly name: string;
  readonly flags: number;
  readonly method: number;
  /** The CRC-32 of the unpacked bytes. */
  readonly crc: number;
  readonly size: number;
  readonly compressedSize: number;
  readonly localOffset: number;
  /** Permissions, where the archive was made on a system that has them. */
  readonly mode?: number;
  readonly symlink: boolean;
  readonly directory: boolean;
}

const endSignature = Buffer.from('PK\x05\x06', 'latin1');
const END_BYTES = 22;
const MOST_COMMENT_BYTES = 0xffff;
const zip64LocatorSignature = 0x07064b50;
const ZIP64_LOCATOR_BYTES = 20;
const zip64EndSignature = 0x06064b50;
const ZIP64_END_BYTES = 56;
const recordSignature = 0x02014b50;
const RECORD_BYTES = 46;
const zip64ExtraId = 1;
const IN_ZIP64 = 0xffffffff; // the true value stands in the zip64 extra field
const unixHost = 3;
const fileTypeBits = 0o170000;
const symlinkType = 0o120000;

/** The members in their order. Of a zip archive nothing else says reliably what is in it. */
export function readZipDirectory(archive: Uint8Array, maximumEntries: number): ZipMember[] {
  const bytes = Buffer.from(archive.buffer, archive.byteOffset, archive.byteLength);
  const { count, start } = findEnd(bytes);
  if (count > maximumEntries) {
    throw refused('limit', `Zip archive has more than ${maximumEntries} entries.`);
  }
  const members: ZipMember[] = [];
  let offset = start;
  for (let index = 0; index < count; index += 1) {
    const corrupt = () => refused('malformed', `Zip central directory record ${index} is corrupt.`);
    if (!has(bytes, offset, RECORD_BYTES, recordSignature)) throw corrupt();
    const nameEnd = offset + RECORD_BYTES + bytes.readUInt16LE(offset + 28);
    const extraEnd = nameEnd + bytes.readUInt16LE(offset + 30);
    const end = extraEnd + bytes.readUInt16LE(offset + 32);
    if (end > bytes.length) throw corrupt();

    const sizes = readSizes(bytes, offset, bytes.subarray(nameEnd, extraEnd));
    if (!sizes) throw corrupt();
    const name = bytes.toString('utf8', offset + RECORD_BYTES, nameEnd);
    const attributes = bytes.readUInt16LE(offset + 40); // the high half: what Unix knows of a file
    const isUnix = bytes[offset + 5] === unixHost && attributes !== 0;
    members.push({
      name,
      flags: bytes.readUInt16LE(offset + 8),
      method: bytes.readUInt16LE(offset + 10),
      crc: bytes.readUInt32LE(offset + 16),
      ...sizes,
      ...(isUnix && { mode: attributes & 0o7777 }),
      symlink: isUnix && (attributes & fileTypeBits) === symlinkType,
      directory: name.endsWith('/'),
    });
    offset = end;
  }
  return members;
}

function findEnd(bytes: Buffer): { readonly count: number; readonly start: number } {
  const end = bytes.lastIndexOf(endSignature, bytes.length - END_BYTES);
  if (bytes.length < END_BYTES || end < 0 || end < bytes.length - END_BYTES - MOST_COMMENT_BYTES) {
    throw refused('malformed', 'Zip end of central directory not found.');
  }
  const locator = end - ZIP64_LOCATOR_BYTES;
  if (locator < 0 || bytes.readUInt32LE(locator) !== zip64LocatorSignature) {
    return { count: bytes.readUInt16LE(end + 10), start: bytes.readUInt32LE(end + 16) };
  }
  const zip64End = Number(bytes.readBigUInt64LE(locator + 8));
  if (!has(bytes, zip64End, ZIP64_END_BYTES, zip64EndSignature)) {
    throw refused('malformed', 'Zip64 end of central directory is missing.');
  }
  return {
    count: Number(bytes.readBigUInt64LE(zip64End + 32)),
    start: Number(bytes.readBigUInt64LE(zip64End + 48)),
  };
}

/** Whether so many bytes are there, and begin with the signature. */
export function has(bytes: Buffer, offset: number, length: number, signature: number): boolean {
  return offset + length <= bytes.length && bytes.readUInt32LE(offset) === signature;
}

type Sizes = Pick<ZipMember, 'size' | 'compressedSize' | 'localOffset'>;

/** Returns nothing when a number that should stand in the extra field doesn't. */
function readSizes(bytes: Buffer, record: number, extra: Buffer): Sizes | undefined {
  const large = zip64Numbers(extra);
  const read = (offset: number) => {
    const value = bytes.readUInt32LE(record + offset);
    return value === IN_ZIP64 && large ? large.shift() : value;
  };
  const size = read(24); // in the order of the extra field, not of the record
  const compressedSize = read(20);
  const localOffset = read(42);
  if (size === undefined || compressedSize === undefined || localOffset === undefined) {
    return undefined;
  }
  return { size, compressedSize, localOffset };
}

function zip64Numbers(extra: Buffer): number[] | undefined {
  for (let offset = 0; offset + 4 <= extra.length;) {
    const start = offset + 4;
    const end = start + extra.readUInt16LE(offset + 2);
    if (extra.readUInt16LE(offset) === zip64ExtraId) {
      const block = extra.subarray(start, end);
      const count = Math.floor(block.length / 8);
      return Array.from({ length: count }, (_, at) => Number(block.readBigUInt64LE(at * 8)));
    }
    offset = end;
  }
  return undefined;
}
