import { inflateSync } from 'fflate';

export interface ZipMember {
  readonly name: string;
  /** What the archive says of the unpacked member; `unpackMember` holds it to that. */
  readonly length: number;
  readonly crc: number;
  readonly method: number;
  readonly packedLength: number;
  /** Where the member's local header stands. */
  readonly offset: number;
}

const STORED = 0;
const DEFLATED = 8;

const LOCAL_HEADER = 0x04034b50;
const DIRECTORY_ENTRY = 0x02014b50;
const DIRECTORY_END = 0x06054b50;
const DIRECTORY_END_64 = 0x06064b50;
const DIRECTORY_END_64_LOCATOR = 0x07064b50;
const SIZES_64 = 0x0001;
const IN_EXTRA_FIELD = 0xffffffff;

/**
 * The members in the order of the archive's directory, none of them unpacked yet. The zip library reads archives
 * too, but checks no CRC-32 and cuts a member that declares too little, and here a damaged file would be printed.
 */
export function* zipMembers(archive: Uint8Array): Generator<ZipMember> {
  const view = viewOf(archive);
  let { count, offset } = findDirectory(view);
  for (; count > 0; count -= 1) {
    if (view.getUint32(offset, true) !== DIRECTORY_ENTRY) throw damaged();
    const nameEnd = offset + 46 + view.getUint16(offset + 28, true);
    const extraEnd = nameEnd + view.getUint16(offset + 30, true);
    const isUtf8 = (view.getUint16(offset + 8, true) & 0x800) !== 0;
    yield {
      name: decodeName(archive.subarray(offset + 46, nameEnd), isUtf8),
      method: view.getUint16(offset + 10, true),
      crc: view.getUint32(offset + 16, true),
      ...readSizes(view, offset, nameEnd, extraEnd),
    };
    offset = extraEnd + view.getUint16(offset + 32, true);
  }
}

/** The member's bytes, which may be a part of the archive's. Fails unless they are just what was declared. */
export function unpackMember(archive: Uint8Array, member: ZipMember): Uint8Array {
  const packed = packedBytes(archive, member);
  const bytes = member.method === STORED ? packed : inflate(packed, member.length);
  if (bytes.length !== member.length || crc32(bytes) !== member.crc) throw damaged(member.name);
  return bytes;
}

export function packedBytes(archive: Uint8Array, member: ZipMember): Uint8Array {
  const view = viewOf(archive);
  const { offset, method, packedLength, name } = member;
  if (view.getUint32(offset, true) !== LOCAL_HEADER) throw damaged(name);
  if (method !== STORED && method !== DEFLATED) {
    throw new Error(`${name} is packed by the unknown method ${method}`);
  }
  const start = offset + 30 + view.getUint16(offset + 26, true) + view.getUint16(offset + 28, true);
  if (start + packedLength > archive.length) throw damaged(name);
  return archive.subarray(start, start + packedLength);
}

function findDirectory(view: DataView): { count: number; offset: number } {
  // A comment of up to 65,535 bytes may follow.
  const first = Math.max(0, view.byteLength - 22 - 0xffff);
  for (let end = view.byteLength - 22; end >= first; end -= 1) {
    if (view.getUint32(end, true) !== DIRECTORY_END) continue;
    if (end >= 20 && view.getUint32(end - 20, true) === DIRECTORY_END_64_LOCATOR) {
      const end64 = readUint64(view, end - 12);
      if (view.getUint32(end64, true) === DIRECTORY_END_64) {
        return { count: readUint64(view, end64 + 32), offset: readUint64(view, end64 + 48) };
      }
    }
    return { count: view.getUint16(end + 10, true), offset: view.getUint32(end + 16, true) };
  }
  throw new Error('This is no zip archive');
}

function readSizes(view: DataView, entry: number, extraStart: number, extraEnd: number) {
  const sizes = {
    length: view.getUint32(entry + 24, true),
    packedLength: view.getUint32(entry + 20, true),
    offset: view.getUint32(entry + 42, true),
  };
  for (let extra = extraStart; extra + 4 <= extraEnd;) {
    let next = extra + 4;
    if (view.getUint16(extra, true) === SIZES_64) {
      for (const field of ['length', 'packedLength', 'offset'] as const) {
        if (sizes[field] !== IN_EXTRA_FIELD) continue;
        sizes[field] = readUint64(view, next);
        next += 8;
      }
    }
    extra += 4 + view.getUint16(extra + 2, true);
  }
  return sizes;
}

/** Bounded by the member's declared length: one byte more shows that there is more. */
function inflate(packed: Uint8Array, length: number): Uint8Array {
  return inflateSync(packed, { out: new Uint8Array(length + 1) });
}

function decodeName(bytes: Uint8Array, isUtf8: boolean): string {
  return new TextDecoder(isUtf8 ? 'utf-8' : 'latin1').decode(bytes);
}

const crcTable = Uint32Array.from({ length: 256 }, (_, byte) => {
  let crc = byte;
  for (let bit = 0; bit < 8; bit += 1) crc = crc & 1 ? (crc >>> 1) ^ 0xedb88320 : crc >>> 1;
  return crc;
});

function crc32(bytes: Uint8Array): number {
  let crc = 0xffffffff;
  for (let index = 0; index < bytes.length; index += 1) {
    crc = crcTable[(crc ^ bytes[index]!) & 0xff]! ^ (crc >>> 8);
  }
  return ~crc >>> 0;
}

function readUint64(view: DataView, offset: number): number {
  return Number(view.getBigUint64(offset, true));
}

function viewOf(bytes: Uint8Array): DataView {
  return new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
}

function damaged(name = 'The archive'): Error {
  return new Error(`${name} is damaged`);
}
