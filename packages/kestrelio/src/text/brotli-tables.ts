/*
 * The tables of RFC 7932.
 */

/** Lengths are told by a code, which stands for the least length, and by so many further bits. */
export interface LengthCodes {
  readonly bases: readonly number[];
  readonly extraBits: readonly number[];
}

const insertLengths: LengthCodes = lengthCodes(
  0,
  [0, 0, 0, 0, 0, 0, 1, 1, 2, 2, 3, 3, 4, 4, 5, 5, 6, 7, 8, 9, 10, 12, 14, 24],
);

const copyLengths: LengthCodes = lengthCodes(
  2,
  [0, 0, 0, 0, 0, 0, 0, 0, 1, 1, 2, 2, 3, 3, 4, 4, 5, 5, 6, 7, 8, 9, 10, 24],
);

export const blockLengths: LengthCodes = lengthCodes(
  1,
  [2, 2, 2, 2, 3, 3, 3, 3, 4, 4, 4, 4, 5, 5, 5, 5, 6, 6, 7, 8, 9, 10, 11, 12, 13, 24],
);

/** Each code begins where the one before ends. */
function lengthCodes(first: number, extraBits: readonly number[]): LengthCodes {
  const bases = [first];
  for (const bits of extraBits.slice(0, -1)) bases.push(bases.at(-1)! + 2 ** bits);
  return { bases, extraBits };
}

/** The first insert length and copy length of each 64 commands. */
const commandCells = [
  [0, 0],
  [0, 8],
  [0, 0],
  [0, 8],
  [8, 0],
  [8, 8],
  [0, 16],
  [16, 0],
  [8, 16],
  [16, 8],
  [16, 16],
] as const;

/** Both lengths of each command, as base and extra bits, and what the copy's length tells of its distance. */
export const _COMMANDS: Int32Array = Int32Array.from(
  commandCells.flatMap(([firstInsert, firstCopy], cell) =>
    Array.from({ length: 64 }, (_, command) => {
      const insert = firstInsert + (command >>> 3);
      const copy = firstCopy + (command & 7);
      return [
        insertLengths.bases[insert]!,
        insertLengths.extraBits[insert]!,
        copyLengths.bases[copy]!,
        copyLengths.extraBits[copy]!,
        cell < 2 ? -1 : Math.min(copy, 3), // -1: the distance is the last one again
      ];
    }).flat(),
  ),
);

/** The order in which the 18 lengths of codes are told. */
export const codeLengthOrder = [1, 2, 3, 4, 0, 5, 17, 6, 16, 7, 8, 9, 10, 11, 12, 13, 14, 15];

/** The fixed code of those lengths, by the next four bits: how many bits it takes, and the length. */
export const codeLengthBits = [2, 2, 2, 3, 2, 2, 2, 4, 2, 2, 2, 3, 2, 2, 2, 4];
export const codeLengthValues = [0, 4, 3, 2, 0, 4, 3, 1, 0, 4, 3, 2, 0, 4, 3, 5];

/** What kind of character each of the first 128 is when it stands before a literal. */
const utf8Kinds = [
  0, 0, 0, 0, 0, 0, 0, 0, 0, 4, 4, 0, 0, 4, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 8,
  12, 16, 12, 12, 20, 12, 16, 24, 28, 12, 12, 32, 12, 36, 12, 44, 44, 44, 44, 44, 44, 44, 44, 44,
  44, 32, 32, 24, 40, 28, 12, 12, 48, 52, 52, 52, 48, 52, 52, 52, 48, 52, 52, 52, 52, 52, 48, 52,
  52, 52, 52, 52, 48, 52, 52, 52, 52, 52, 24, 12, 28, 12, 12, 12, 56, 60, 60, 60, 56, 60, 60, 60,
  56, 60, 60, 60, 60, 60, 56, 60, 60, 60, 60, 60, 56, 60, 60, 60, 60, 60, 24, 12, 28, 12, 0,
];

const range = (from: number, to: number) => (byte: number) => byte >= from && byte <= to;
const [isDigit, isUpper, isLower] = [range(48, 57), range(65, 90), range(97, 122)];

/** What the byte before the last one tells in texts. */
function utf8Earlier(byte: number): number {
  if (byte > 127) return byte < 224 ? 0 : 2;
  if (isLower(byte)) return 3;
  if (isDigit(byte) || isUpper(byte)) return 2;
  return byte > 32 && byte < 127 ? 1 : 0;
}

const signedKind = (byte: number) =>
  [1, 16, 64, 128, 192, 240, 255].findLastIndex((least) => byte >= least) + 1;

const contextTable = (last: (byte: number) => number, earlier: (byte: number) => number) =>
  Uint8Array.from({ length: 512 }, (_, at) => (at < 256 ? last(at) : earlier(at - 256)));

/** The contexts of each mode: the context of a literal is the entry of the last byte, or that of the byte before it at 256. */
export const _CONTEXTS: readonly Uint8Array[] = [
  contextTable(
    (byte) => byte & 63,
    () => 0,
  ),
  contextTable(
    (byte) => byte >>> 2,
    () => 0,
  ),
  contextTable((byte) => utf8Kinds[byte] ?? (byte < 192 ? byte & 1 : 2 + (byte & 1)), utf8Earlier),
  contextTable((byte) => signedKind(byte) << 3, signedKind),
];

/** How many bits number the dictionary's words of each length. */
export const wordCountBits = [
  0, 0, 0, 0, 10, 10, 11, 11, 10, 10, 10, 10, 10, 9, 9, 8, 7, 7, 8, 7, 7, 6, 6, 5, 5,
];

/** What transforms put before and after a word. */
export const affixes = [
  ' ',
  ', ',
  ' of the ',
  ' of ',
  's ',
  '.',
  ' and ',
  ' in ',
  '"',
  ' to ',
  '">',
  '\n',
  '. ',
  ']',
  ' for ',
  ' a ',
  ' that ',
  "'",
  ' with ',
  ' from ',
  ' by ',
  '(',
  '. The ',
  ' on ',
  ' as ',
  ' is ',
  'ing ',
  '\n\t',
  ':',
  'ed ',
  '="',
  ' at ',
  'ly ',
  ',',
  "='",
  '.com/',
  '. This ',
  ' not ',
  'er ',
  'al ',
  'ful ',
  'ive ',
  'less ',
  'est ',
  'ize ',
  '\u00a0',
  'ous ',
  ' the ',
  'e ',
  '',
];

/** Three numbers for each transform: the affix before the word, the kind of change, and the affix after it. */
export const transforms = [
  49, 0, 49, 49, 0, 0, 0, 0, 0, 49, 12, 49, 49, 10, 0, 49, 0, 47, 0, 0, 49, 4, 0, 0, 49, 0, 3, 49,
  10, 49, 49, 0, 6, 49, 13, 49, 49, 1, 49, 1, 0, 0, 49, 0, 1, 0, 10, 0, 49, 0, 7, 49, 0, 9, 48, 0,
  0, 49, 0, 8, 49, 0, 5, 49, 0, 10, 49, 0, 11, 49, 3, 49, 49, 0, 13, 49, 0, 14, 49, 14, 49, 49, 2,
  49, 49, 0, 15, 49, 0, 16, 0, 10, 49, 49, 0, 12, 5, 0, 49, 0, 0, 1, 49, 15, 49, 49, 0, 18, 49, 0,
  17, 49, 0, 19, 49, 0, 20, 49, 16, 49, 49, 17, 49, 47, 0, 49, 49, 4, 49, 49, 0, 22, 49, 11, 49, 49,
  0, 23, 49, 0, 24, 49, 0, 25, 49, 7, 49, 49, 1, 26, 49, 0, 27, 49, 0, 28, 0, 0, 12, 49, 0, 29, 49,
  20, 49, 49, 18, 49, 49, 6, 49, 49, 0, 21, 49, 10, 1, 49, 8, 49, 49, 0, 31, 49, 0, 32, 47, 0, 3,
  49, 5, 49, 49, 9, 49, 0, 10, 1, 49, 10, 8, 5, 0, 21, 49, 11, 0, 49, 10, 10, 49, 0, 30, 0, 0, 5,
  35, 0, 49, 47, 0, 2, 49, 10, 17, 49, 0, 36, 49, 0, 33, 5, 0, 0, 49, 10, 21, 49, 10, 5, 49, 0, 37,
  0, 0, 30, 49, 0, 38, 0, 11, 0, 49, 0, 39, 0, 11, 49, 49, 0, 34, 49, 11, 8, 49, 10, 12, 0, 0, 21,
  49, 0, 40, 0, 10, 12, 49, 0, 41, 49, 0, 42, 49, 11, 17, 49, 0, 43, 0, 10, 5, 49, 11, 10, 0, 0, 34,
  49, 10, 33, 49, 0, 44, 49, 11, 5, 45, 0, 49, 0, 0, 33, 49, 10, 30, 49, 11, 30, 49, 0, 46, 49, 11,
  1, 49, 10, 34, 0, 10, 33, 0, 11, 30, 0, 11, 1, 49, 11, 33, 49, 11, 21, 49, 11, 12, 0, 11, 5, 49,
  11, 34, 0, 11, 12, 0, 10, 30, 0, 11, 34, 0, 10, 34,
];
