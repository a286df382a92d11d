const COLLECTION = 0x74746366; // "ttcf"

/** A copy of a font's file for libraries that read no collections (.ttc): it begins with the first font of one. */
export function copySingleFont(file: Uint8Array): ArrayBuffer {
  const { buffer } = Uint8Array.from(file);
  const view = new DataView(buffer);
  if (file.length >= 16 && view.getUint32(0) === COLLECTION) {
    const directory = view.getUint32(12);
    const tables = view.getUint16(directory + 4);
    new Uint8Array(buffer).copyWithin(0, directory, directory + 12 + 16 * tables); // its places count from the file's start
  }
  return buffer;
}
