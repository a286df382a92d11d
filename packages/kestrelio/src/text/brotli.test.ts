/*
 * Checks the Brotli decoder from three sides. Streams from Node's own encoder must come back byte
 * for byte, short streams written out bit by bit must fail with the expected message, and the
 * changes of dictionary words are tried on their own. `bits` packs ones and zeros into bytes,
 * while `header` and `oneType` bring the decoder as far as its first prefix code, so that a case
 * needs to add just the bits it is about.
 */
import { readFileSync } from 'node:fs';
import { brotliCompressSync, constants } from 'node:zlib';
import { expect, test } from 'vitest';
import { _transform, decodeBrotli } from './brotli.ts';
import { _words } from './brotli-dictionary.ts';

const { BROTLI_PARAM_LGWIN, BROTLI_PARAM_MODE, BROTLI_PARAM_QUALITY } = constants;

test('decodes what the reference encoder makes, in each of its ways', () => {
  const source = readFileSync(new URL('brotli-tables.ts', import.meta.url));
  // Each value stands eight times in a row, because `at >> 3` changes at every eighth byte. This
  // gives short runs between changing values.
  const bytes = Uint8Array.from({ length: 60_000 }, (_, at) => Math.imul(at >> 3, 40_503) >>> 8);
  const words = Buffer.from(
    ' The time of the Download. this IS available, http://www.example.com/ ',
  );
  for (const data of [Buffer.alloc(0), Buffer.alloc(70_000, 7), words, source, bytes]) {
    for (const quality of [0, 1, 4, 9, 10, 11]) {
      for (const [mode, window] of [
        [0, 10],
        [1, 16],
        [2, 22],
      ] as const) {
        const params = {
          [BROTLI_PARAM_QUALITY]: quality,
          [BROTLI_PARAM_MODE]: mode,
          [BROTLI_PARAM_LGWIN]: window,
        };
        const decoded = decodeBrotli(brotliCompressSync(data, { params }));
        expect(Buffer.compare(decoded, data), `quality ${quality}, mode ${mode}`).toBe(0);
      }
    }
  }
});

/** Bytes whose bits, lowest first, are the given ones. */
const bits = (text: string) =>
  Uint8Array.from(text.replaceAll(' ', '').match(/.{1,8}/g)!, (byte) =>
    parseInt([...byte].toReversed().join(''), 2),
  );
const header = '0 1 0 00 0000000000000000'; // the last meta-block, of one byte
const oneType = '0 0 0 00 0000 00 0 0'; // one type of each block, one code for each

// The digits stand in the order in which the decoder reads them. In the first case 1 asks for
// another size than 16, 000 for one of the special sizes, and 100 reads as 1, which `#windowBits`
// refuses.
test.for([
  ['a window that is no size', bits('1 000 100'), 'an invalid window size'],
  [
    'an end in the middle',
    brotliCompressSync(Buffer.from('cut short')).subarray(0, 6),
    'the data ends early',
  ],
  ['a reserved bit', bits('0 0 11 1'), 'a reserved bit that is set'],
  [
    'padding that holds something',
    bits('0 0 00 0000000000000000 1 1'),
    'padding bits that are not zero',
  ],
  ['stored bytes that are missing', bits('0 0 00 1111000000000000 1'), 'the data ends early'],
  [
    'a length with a needless zero',
    bits('0 0 10 00000000000000000000'),
    'an invalid length of a meta-block',
  ],
  [
    'metadata with a needless zero',
    bits('0 0 11 0 01 0000000000000000'),
    'an invalid length of metadata',
  ],
  [
    'a symbol told twice',
    bits(`${header} ${oneType} 10 10 00000001 00000001`),
    'a simple prefix code with invalid symbols',
  ],
  [
    'no lengths of codes',
    bits(`${header} ${oneType} 00 ${'00'.repeat(18)}`),
    'an incomplete code of code lengths',
  ],
] as const)('refuses %s', ([, data, message]) => {
  expect(() => decodeBrotli(data)).toThrow(message);
});

test('changes words by the rules of the standard', () => {
  const word = new TextEncoder().encode('caf\u00e9');
  const shown = (bytes: Uint8Array, index: number) =>
    new TextDecoder().decode(_transform(bytes, index));
  expect(shown(_words().subarray(0, 4), 0)).toBe('time');
  expect(shown(word, 2)).toBe(' caf\u00e9 ');
  // The last letter is the bytes c3 a9. Flipping the bit of value 32 in the second one gives c3
  // 89, its capital.
  expect(shown(word, 44)).toBe('CAF\u00c9');
  // A word may end within a character, which then stays as it is.
  expect([..._transform(word.subarray(0, 4), 44)]).toEqual([67, 65, 70, 0xc3]);
});
