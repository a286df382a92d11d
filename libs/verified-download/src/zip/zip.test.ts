/*
 * Exercises the zip, wheel and CSV readers on archives built in memory. The tables pair a broken
 * input with part of the message it must cause. Most broken archives are built from wrong header
 * values, and a few are patched or cut after building, where the bytes themselves have to be
 * wrong.
 */
import { createHash } from 'node:crypto';
import { expect, test } from 'vitest';
import { zipOf, type ZipFile } from '../testing/index.ts';
import { parseCsv } from './csv.ts';
import { readZipEntries } from './entries.ts';
import { readWheel } from './wheel.ts';

/**
 * The cases for 'limit' go just one beyond these: 11 entries, and a declared size of 1001.
 */
const limits = { maximumEntries: 10, maximumUnpackedBytes: 1000 };
const textOf = (bytes: Uint8Array) => new TextDecoder().decode(bytes);

test('reads files below the stripped folder, in the order of the directory', async () => {
  // The folder's method 12 would be refused for a file. 'beside' has no folder to strip, so it is
  // reported as skipped.
  const files: ZipFile[] = [
    { name: 'top/', method: 12 },
    { name: 'top/b', text: 'b'.repeat(100), mode: 0o100755 },
    { name: 'top/a', text: 'a', method: 0, isZip64: true },
    { name: 'beside' },
  ];
  const archive = zipOf(files, 'x'.repeat(65_535));
  const { entries, skipped } = await readZipEntries(archive, { ...limits, stripComponents: 1 });
  // The file type bits are gone from the mode: 0o100755 is read as 0o755.
  expect(entries.map(({ bytes, ...entry }) => ({ ...entry, text: textOf(bytes) }))).toEqual([
    { path: 'b', text: 'b'.repeat(100), mode: 0o755 },
    { path: 'a', text: 'a' },
  ]);
  expect(skipped).toEqual(['beside']);
});

/**
 * The text has 4 bytes, so the declared sizes 3 and 5 below fall on either side of it.
 */
const [one] = [{ name: 'a', text: 'text' }];
/**
 * Patches a finished archive. The first 4 bytes are the signature of the local header, offset 26
 * holds its name length, and 12 bytes before the end stands the total count of entries, which then
 * claims 2 where there is 1.
 */
const changed = (change: (bytes: Buffer) => void) => {
  const bytes = Buffer.from(zipOf([one!]));
  change(bytes);
  return bytes;
};
test.each([
  ['encryption', zipOf([{ ...one!, flags: 1 }]), 'is encrypted'],
  ['zip-symlink', zipOf([{ ...one!, mode: 0o120777 }]), 'is a symlink'],
  ['compression-method', zipOf([{ ...one!, method: 12 }]), 'uses compression method 12'],
  ['duplicate-path', zipOf([one!, one!]), 'appears twice'],
  ['unsafe-path', zipOf([{ name: '../evil' }]), 'has an unsafe path'],
  ['limit', zipOf([{ ...one!, size: 1001 }]), 'unpacks to more than 1000 bytes'],
  [
    'limit',
    zipOf(Array.from({ length: 11 }, (_, at) => ({ name: `${at}` }))),
    'more than 10 entries',
  ],
  ['malformed', zipOf([{ ...one!, size: 3 }]), 'does not inflate to its declared size'],
  ['malformed', zipOf([{ ...one!, size: 5 }]), 'does not match its recorded size'],
  ['malformed', zipOf([{ ...one!, crc: 1 }]), 'does not match its recorded size and CRC-32'],
  ['malformed', changed((bytes) => bytes.fill(0, 0, 4)), 'has no local header'],
  ['malformed', changed((bytes) => bytes.writeUInt16LE(9999, 26)), 'is truncated'],
  [
    'malformed',
    changed((bytes) => bytes.writeUInt16LE(2, bytes.length - 12)),
    'record 1 is corrupt',
  ],
  ['malformed', zipOf([one!]).subarray(0, -1), 'end of central directory not found'],
  ['malformed', new Uint8Array(), 'end of central directory not found'],
])('refuses an archive for its %s', async (reason, archive, message) => {
  // One promise serves both expectations, so the archive is read once.
  const reading = readZipEntries(archive, limits);
  await expect(reading).rejects.toMatchObject({ reason });
  await expect(reading).rejects.toThrow(message);
});

const info = 'solid-1.0.dist-info';
/**
 * The name is quoted because a path may contain a comma. `text.length` equals the byte count only
 * while the texts are ASCII.
 */
const rowOf = (name: string, text: string) =>
  `"${name}",sha256=${createHash('sha256').update(text).digest('base64url')},${text.length}`;

/**
 * Without a `record`, a matching list is made, in which RECORD has neither hash nor size for
 * itself. RECORD comes last among the members, which the expected order of entries relies on.
 */
function wheelOf(files: Record<string, string>, record = ''): Uint8Array {
  const rows = Object.entries(files).map(([name, text]) => rowOf(name, text));
  const list = record || [...rows, `${info}/RECORD,,`].join('\r\n');
  const members = Object.entries({ ...files, [`${info}/RECORD`]: list });
  return zipOf(members.map(([name, text]) => ({ name, text })));
}

test('reads a wheel, and tells what belongs to the interpreter', async () => {
  const archive = wheelOf({
    'solid/a,b.py': 'code',
    'solid-1.0.data/purelib/pure.py': 'pure',
    'solid-1.0.data/scripts/run': '#!python',
  });
  const { entries, data } = await readWheel(archive, limits);
  expect(entries.map(({ path }) => path)).toEqual(['solid/a,b.py', 'pure.py', `${info}/RECORD`]);
  expect(data.map(({ path }) => path)).toEqual(['bin/run']);
});

// In the second case the added '1' turns the size from 1 into 11 while the hash stays right. The
// last two have two `.dist-info` folders, and a single one without a version.
test.each([
  [wheelOf({ a: 'a' }, rowOf('a', 'b')), "'a' does not match its RECORD hash"],
  [wheelOf({ a: 'a' }, `${rowOf('a', 'a')}1`), "'a' does not match its RECORD size"],
  [wheelOf({ a: 'a' }, 'b,,'), "'a' has no hashed RECORD row"],
  [wheelOf({ a: 'a' }, 'a,sha256=aa=,1'), 'not a sha256/384/512 base64url hash without padding'],
  [wheelOf({ a: 'a' }, 'a,b,c,d'), 'has a malformed row: ["a","b","c","d"]'],
  [wheelOf({ a: 'a' }, 'a,,\na,,'), "lists 'a' twice"],
  [wheelOf({ 'other-2.dist-info/METADATA': '' }), 'directory; found 2'],
  [zipOf([{ name: 'solid.dist-info/RECORD' }]), 'directory; found 1'],
])('refuses a wheel that is not as it says (%#)', async (archive, message) => {
  await expect(readWheel(archive, limits)).rejects.toThrow(message);
});

// Blank lines give no row, a lone carriage return ends one, and a quote inside an unquoted cell is
// kept. Text after a closing quote is added to the cell.
test.each([
  [
    'a,"b,""c"""d\r\n\r\ne,',
    [
      ['a', 'b,"c"d'],
      ['e', ''],
    ],
  ],
  ['a"b\r"x\ny",1', [['a"b'], ['x\ny', '1']]],
  ['\n', []],
])('reads the CSV %j', (text, rows) => expect(parseCsv(text)).toEqual(rows));
