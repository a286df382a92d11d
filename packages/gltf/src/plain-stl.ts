const HEADER_LENGTH = 84; // 80 bytes of any text, then the number of triangles
const TRIANGLE_LENGTH = 50;
const COMMA = 44;
const POINT = 46;
const ZERO = 48;
const NINE = 57;
const LOWER_CASE = 32; // the bit that "E" lacks and "e" has
const E = 101;
const LONGEST_VECTOR = 200; // letters; a damaged file may have a million numbers without a word between them

/**
 * A binary STL file as the format has it: one block, its number of triangles, and nothing behind them. Some programs never
 * write the number, add bytes of their own, or write a block for each body or for holes. Texts get decimal points, and
 * damaged files stay as they are.
 */
export function plainStl(bytes: Uint8Array): Uint8Array {
  if (isStlText(bytes)) return withDecimalPoints(bytes);
  if (bytes.length < HEADER_LENGTH) return bytes;
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  const told = view.getUint32(HEADER_LENGTH - 4, true);
  const there = Math.floor((bytes.length - HEADER_LENGTH) / TRIANGLE_LENGTH);
  const end = HEADER_LENGTH + told * TRIANGLE_LENGTH;
  if (told > there || end === bytes.length) return bytes;
  if (told === 0)
    return joinBlocks(bytes, [HEADER_LENGTH, HEADER_LENGTH + there * TRIANGLE_LENGTH]);
  return joinBlocks(bytes, [HEADER_LENGTH, end], ...(findBlocks(view, end) ?? []));
}

/** Three corners for each triangle of a text or a plain binary file. */
export function readStlCorners(bytes: Uint8Array): Float32Array {
  if (!isPlainStl(bytes)) return readTextCorners(bytes);
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  const count = view.getUint32(HEADER_LENGTH - 4, true);
  const corners = new Float32Array(count * 9);
  for (let triangle = 0; triangle < count; triangle += 1) {
    const start = HEADER_LENGTH + triangle * TRIANGLE_LENGTH + 12; // behind the normal
    for (let part = 0; part < 9; part += 1) {
      corners[triangle * 9 + part] = view.getFloat32(start + part * 4, true);
    }
  }
  return corners;
}

/** Whether it is a plain binary file. Some begin with "solid", as texts do: their length tells. */
export function isPlainStl(bytes: Uint8Array): boolean {
  if (bytes.length < HEADER_LENGTH) return false;
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  const count = view.getUint32(HEADER_LENGTH - 4, true);
  return bytes.length === HEADER_LENGTH + count * TRIANGLE_LENGTH;
}

function readTextCorners(bytes: Uint8Array): Float32Array {
  const text = new TextDecoder().decode(bytes);
  const vertices = text.matchAll(/vertex\s+(\S+)\s+(\S+)\s+(\S+)/gi);
  return Float32Array.from(
    [...vertices].flatMap(([, x, y, z]) => [Number(x), Number(y), Number(z)]),
  );
}

/** A binary file without normals. */
export function writeStlCorners(corners: ArrayLike<number>): Uint8Array {
  const count = corners.length / 9;
  const bytes = new Uint8Array(HEADER_LENGTH + count * TRIANGLE_LENGTH);
  const view = new DataView(bytes.buffer);
  view.setUint32(HEADER_LENGTH - 4, count, true);
  for (let at = 0; at < corners.length; at += 1) {
    const start = HEADER_LENGTH + Math.floor(at / 9) * TRIANGLE_LENGTH + 12;
    view.setFloat32(start + (at % 9) * 4, corners[at]!, true);
  }
  return bytes;
}

/** Binary files may begin with the same word, and texts with comments. */
export function isStlText(bytes: Uint8Array): boolean {
  const start = new TextDecoder().decode(bytes.subarray(0, 5000));
  return /^\s*solid\b[^]*\b(?:facet\s+normal|endsolid)\b/im.test(start);
}

/** Computers that are set to German or French write "vertex 9,37 0 38,5" in some programs. Readers may take 9 for that. */
function withDecimalPoints(bytes: Uint8Array): Uint8Array {
  let plain: Uint8Array | undefined;
  for (let at = bytes.indexOf(COMMA); at !== -1; at = bytes.indexOf(COMMA, at + 1)) {
    if (!isDigit(bytes[at - 1]) || !isDigit(bytes[at + 1]) || !isInVector(bytes, at)) continue;
    plain ??= bytes.slice();
    plain[at] = POINT;
  }
  return plain ?? bytes;
}

function isDigit(letter = 0): boolean {
  return letter >= ZERO && letter <= NINE;
}

/** Names of solids may have commas, too. */
function isInVector(bytes: Uint8Array, at: number): boolean {
  const earliest = Math.max(0, at - LONGEST_VECTOR);
  let end = at; // of the word before the numbers
  while (end > earliest && (bytes[end - 1]! <= NINE || (bytes[end - 1]! | LOWER_CASE) === E)) {
    end -= 1;
  }
  const word = String.fromCharCode(...bytes.subarray(Math.max(0, end - 6), end));
  return /^(?:vertex|normal)$/i.test(word);
}

type Block = readonly [start: number, end: number];

/** Where triangles lie in further blocks, if these take up the whole rest of the file. */
function findBlocks(view: DataView, from: number): Block[] | undefined {
  const blocks: Block[] = [];
  for (let at = from; at < view.byteLength; at = blocks.at(-1)![1]) {
    const start = at + HEADER_LENGTH;
    if (start > view.byteLength) return undefined;
    blocks.push([start, start + view.getUint32(start - 4, true) * TRIANGLE_LENGTH]);
  }
  return blocks.at(-1)?.[1] === view.byteLength ? blocks : undefined;
}

function joinBlocks(bytes: Uint8Array, ...blocks: readonly Block[]): Uint8Array {
  const length = blocks.reduce((sum, [start, end]) => sum + end - start, HEADER_LENGTH);
  const joined = new Uint8Array(length);
  joined.set(bytes.subarray(0, HEADER_LENGTH));
  const count = (length - HEADER_LENGTH) / TRIANGLE_LENGTH;
  new DataView(joined.buffer).setUint32(HEADER_LENGTH - 4, count, true);
  let at = HEADER_LENGTH;
  for (const [start, end] of blocks) {
    joined.set(bytes.subarray(start, end), at);
    at += end - start;
  }
  return joined;
}
