/*
 * Holds the decoder against zlib's own output and against streams that are broken in one
 * particular way. Good data are packed by `deflateSync` and must come back byte for byte. Broken
 * ones are either a changed copy of a packed text or a block spelled out bit by bit through
 * `stream`, and must fail with the expected message.
 */
import { deflateSync } from 'node:zlib';
import { expect, test } from 'vitest';
import { ZlibError } from './bits.ts';
import { inflate } from './inflate.ts';

const text = Buffer.from('Engraved in steel, engraved in oak, engraved in slate. '.repeat(40));
/**
 * More than the 65,535 bytes that a stored block can hold, so that level 0 needs several blocks.
 */
const noise = Uint8Array.from({ length: 70_000 }, (_, at) => Math.imul(at, 2_654_435_761) >>> 24);

/** A final block of the given bits, each text told as it stands in the standard, after a zlib header. */
function stream(...bits: string[]): Uint8Array {
  // At least 64 zero bits follow, so that a case fails for its own reason and not because the data
  // run out.
  const all = bits.join('').padEnd(8 * Math.ceil((bits.join('').length + 64) / 8), '0');
  // Deflate fills bytes from the lowest bit up, so the first bit of eight is the last digit:
  // '11000000' becomes 3.
  const bytes = all.match(/.{8}/g)!.map((byte) => parseInt([...byte].toReversed().join(''), 2));
  return Uint8Array.of(0x78, 0x01, ...bytes);
}
/**
 * Numbers are sent lowest bit first, unlike prefix codes: 2 in four bits is '0100'.
 */
const number = (value: number, width: number) =>
  [...value.toString(2).padStart(width, '0')].toReversed().join('');

test('decodes what zlib makes, at each level and by each strategy', () => {
  for (const data of [Buffer.alloc(0), Buffer.from('a'), Buffer.alloc(600, 7), text, noise]) {
    for (const [level, strategy] of [0, 1, 6, 9].flatMap((one) =>
      [0, 1, 2, 3, 4].map((s) => [one, s]),
    )) {
      const packed = deflateSync(data, { level: level!, strategy: strategy! });
      // Bytes after the stream must not disturb the result.
      const decoded = inflate(Buffer.concat([packed, Buffer.from('what follows')]));
      expect(Buffer.compare(decoded, data), `level ${level}, strategy ${strategy}`).toBe(0);
    }
  }
});

const packed = deflateSync(text);
/**
 * A negative place counts from the end. `with` copies, so `packed` stays whole for the other
 * cases.
 */
const changed = (at: number, byte: number) => packed.with(at < 0 ? packed.length + at : at, byte);
/**
 * The start of a final block of type 2, whose counts are sent less 257 and less 1.
 */
const dynamic = (literals: number, distances: number) =>
  ['1', '01', number(literals - 257, 5), number(distances - 1, 5)] as const;

// The headers 0x881c and 0x78bb are multiples of 31, so that the window and the dictionary alone
// are at fault. In the last case symbol 18 is sent twice, for 11 + 127 and 11 + 109 zeros, which
// fill all 257 + 1 lengths and leave the end of the block without a code.
test.for([
  ['nothing', Uint8Array.of(), 'incomplete or truncated stream'],
  ['a wrong check of the header', changed(1, 0x9d), 'incorrect header check'],
  ['a window of 64 KB', Uint8Array.of(0x88, 0x1c), 'incorrect header check'],
  ['a dictionary', Uint8Array.of(0x78, 0xbb), 'a stream that needs a preset dictionary'],
  ['no check at the end', packed.subarray(0, -1), 'incomplete or truncated stream'],
  ['data that end early', packed.subarray(0, 60), 'incomplete or truncated stream'],
  ['a wrong check at the end', changed(-1, packed.at(-1)! ^ 1), 'incorrect data check'],
  ['an unknown kind of block', stream('1', '11'), 'invalid block type'],
  [
    'a stored length without its complement',
    stream('1', '00', '00000'),
    'invalid stored block lengths',
  ],
  [
    'a copy before any byte',
    stream('1', '10', '0000001', '00000'),
    'invalid distance too far back',
  ],
  ['a length that has no meaning', stream('1', '10', '11000110'), 'invalid literal/length code'],
  [
    'a distance that has no meaning',
    stream('1', '10', '00110000', '0000001', '11110'),
    'invalid distance code',
  ],
  ['too many symbols', stream(...dynamic(287, 1)), 'too many length or distance symbols'],
  ['no code for lengths', stream(...dynamic(257, 1), number(15, 4)), 'invalid code'],
  [
    'too many short codes',
    stream(...dynamic(257, 1), '0000', '100100100100'),
    'invalid code lengths set',
  ],
  [
    'a repeat of nothing',
    stream(...dynamic(257, 1), '0000', '100000000100', '1'),
    'invalid bit length repeat',
  ],
  [
    'a block without an end',
    stream(...dynamic(257, 1), '0000', '000000100100', '1', '1111111', '1', number(109, 7)),
    'invalid code -- missing end-of-block',
  ],
] as const)('refuses %s', ([, data, message]) => {
  expect(() => inflate(data)).toThrow(new ZlibError(message));
});
