const COLLECTION = 0x74746366; // "ttcf"
const PACKED = 0x774f4646; // "wOFF"

/** A copy of a font's file for libraries that read neither collections (.ttc), of which it has the first font, nor .woff. */
export function copySingleFont(file: Uint8Array): ArrayBuffer {
  const { buffer } = Uint8Array.from(file);
  const view = new DataView(buffer);
  const kind = file.length >= 16 && view.getUint32(0);
  if (kind === PACKED) return unpackTables(view);
  if (kind === COLLECTION) {
    const directory = view.getUint32(12);
    const tables = view.getUint16(directory + 4);
    new Uint8Array(buffer).copyWithin(0, directory, directory + 12 + 16 * tables); // its places count from the file's start
  }
  return buffer;
}

function unpackTables(file: DataView<ArrayBuffer>): ArrayBuffer {
  const { inflateSync } = process.getBuiltinModule('node:zlib');
  const tables = Array.from({ length: file.getUint16(12) }, (_, index) => {
    const entry = 44 + 20 * index;
    const [tag, packed] = [
      new Uint8Array(file.buffer, entry, 4),
      new Uint8Array(file.buffer, file.getUint32(entry + 4), file.getUint32(entry + 8)),
    ];
    const isPacked = packed.length < file.getUint32(entry + 12);
    return [String.fromCharCode(...tag), isPacked ? inflateSync(packed) : packed] as const;
  });
  return joinTables(tables).buffer;
}

/** The file of a font with these tables, whose tags have four letters. */
export function joinTables(
  tables: Iterable<readonly [tag: string, bytes: Uint8Array]>,
): Uint8Array<ArrayBuffer> {
  const sorted = [...tables].toSorted(([one], [other]) => (one < other ? -1 : 1));
  const header = 12 + 16 * sorted.length;
  const file = new Uint8Array(sorted.reduce((end, [, bytes]) => end + bytes.length, header));
  const view = new DataView(file.buffer);
  const hasCubicCurves = sorted.some(([tag]) => tag === 'CFF ');
  view.setUint32(0, hasCubicCurves ? 0x4f54544f : 0x10000);
  view.setUint16(4, sorted.length);
  let end = header;
  for (const [index, [tag, bytes]] of sorted.entries()) {
    const entry = 12 + 16 * index;
    new TextEncoder().encodeInto(tag, file.subarray(entry));
    view.setUint32(entry + 8, end);
    view.setUint32(entry + 12, bytes.length);
    file.set(bytes, end);
    end += bytes.length;
  }
  return file;
}
