import { crc32, deflateRawSync } from 'node:zlib';

export interface ZipFile {
  readonly name: string;
  readonly text?: string;
  readonly mode?: number;
  /** Stored as it is when 0; packed by default. */
  readonly method?: number;
  readonly flags?: number;
  /** What the archive says in place of the truth. */
  readonly size?: number;
  readonly crc?: number;
  /** Tells the place of the file in the extra field. */
  readonly isZip64?: boolean;
}

/** A zip archive as programs write it that stream: the local headers have no sizes. */
export function zipOf(files: readonly ZipFile[], comment = ''): Uint8Array {
  const locals: Buffer[] = [];
  const records: Buffer[] = [];
  let offset = 0;
  for (const { name, text = '', mode, method = 8, flags = 0, isZip64 = false, ...told } of files) {
    const bytes = Buffer.from(text);
    const data = method === 8 ? deflateRawSync(bytes) : bytes;
    const path = Buffer.from(name);
    const { size = bytes.length, crc = crc32(bytes) } = told;
    const local = Buffer.alloc(30);
    local.writeUInt32LE(0x04034b50, 0);
    local.writeUInt16LE(path.length, 26);

    const extra = Buffer.alloc(isZip64 ? 12 : 0);
    const record = Buffer.alloc(46);
    record.writeUInt32LE(0x02014b50, 0);
    record[5] = mode === undefined ? 0 : 3;
    record.writeUInt16LE(flags, 8);
    record.writeUInt16LE(method, 10);
    record.writeUInt32LE(crc, 16);
    record.writeUInt32LE(data.length, 20);
    record.writeUInt32LE(size, 24);
    record.writeUInt16LE(path.length, 28);
    record.writeUInt16LE(extra.length, 30);
    record.writeUInt16LE(mode ?? 0, 40);
    record.writeUInt32LE(isZip64 ? 0xffffffff : offset, 42);
    if (isZip64) {
      extra.writeUInt16LE(1, 0);
      extra.writeUInt16LE(8, 2);
      extra.writeBigUInt64LE(BigInt(offset), 4);
    }
    locals.push(local, path, data);
    records.push(record, path, extra);
    offset += local.length + path.length + data.length;
  }
  const end = Buffer.alloc(22);
  end.writeUInt32LE(0x06054b50, 0);
  end.writeUInt16LE(files.length, 10);
  end.writeUInt32LE(offset, 16);
  end.writeUInt16LE(comment.length, 20);
  return Buffer.concat([...locals, ...records, end, Buffer.from(comment)]);
}
