/*
 * Checks which bytes count as binary, and how much of a file is read to find its facts. The
 * sources lie in memory, and the number of bytes read shows which way a measurement took: the
 * head, the whole file, or one after the other. The last test leaves out streaming.
 */
import { expect, test } from 'vitest';
import { bufferToStream } from '../byte-stream.ts';
import { measureContentFacts, seemsBinary } from './content-facts.ts';

// The NUL cases sit on both sides of the head's end: index 511 still counts, index 512 no longer
// does. A byte order mark outweighs any NUL.
test.for<[what: string, bytes: number[], binary: boolean]>([
  ['nothing', [], false],
  ['a NUL byte', [65, 0, 65], true],
  ['a NUL byte as the 512th', [...Array<number>(511).fill(65), 0], true],
  ['a NUL byte after that', [...Array<number>(512).fill(65), 0], false],
  ['UTF-16 text with its mark', [0xff, 0xfe, 65, 0], false],
  ['UTF-16 text without it', [65, 0, 66, 0], true],
  ['UTF-32 text with its mark', [0, 0, 0xfe, 0xff, 0, 0, 0, 65], false],
])('%s', ([, bytes, binary]) => {
  expect(seemsBinary(Uint8Array.from(bytes))).toBe(binary);
});

const text = new TextEncoder().encode('0123456\n'.repeat(75)); // 600 bytes, 76 lines
const image = new Uint8Array(600);

test.for([
  [
    'a short text is read whole',
    text.subarray(0, 16),
    {},
    16,
    { contentKind: 'text', lineCount: 3 },
  ],
  ['a longer one only at its start', text, {}, 512, { contentKind: 'text' }],
  [
    'unless its lines count',
    text,
    { lineCount: true },
    1112,
    { contentKind: 'text', lineCount: 76 },
  ],
  ['and it is not too long', text, { lineCount: true, byteCap: 599 }, 512, { contentKind: 'text' }],
  ['a binary file never is', image, { lineCount: true }, 512, { contentKind: 'binary' }],
] as const)('%s', async ([, bytes, options, bytesRead, facts]) => {
  // Counting lines costs the head and then the whole file: 512 + 600 = 1112. The 16 bytes fit into
  // a head, so they are read once.
  const measured = measureContentFacts(sourceOf(bytes), { path: 'a', size: bytes.length }, options);
  expect(await measured).toEqual({ facts, bytesRead });
});

test('a source that reads only whole files is not asked for one that is too long', async () => {
  // Without `readFileStream` there is no reading just the head, so the cap decides between all 600
  // bytes and none.
  const { readFile } = sourceOf(image);
  const file = { path: 'a', size: image.length };
  const binary = { facts: { contentKind: 'binary' }, bytesRead: 600 };
  expect(await measureContentFacts({ readFile }, file, { byteCap: 600 })).toEqual(binary);
  expect(await measureContentFacts({ readFile }, file, { byteCap: 599 })).toEqual({ bytesRead: 0 });
});

function sourceOf(bytes: Uint8Array) {
  return {
    readFile: (async () => bytes) as never,
    readFileStream: (_path: string, options?: object) => bufferToStream(bytes, options),
  };
}
