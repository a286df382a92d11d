/*
 * Tests the container code through its public exports, with small archives built in memory. Some
 * come from writeBambuContainer and are read back; others are zipped by hand, to leave members
 * out, add forbidden names or damage single bytes. Refusals are recognised by their code, which is
 * the whole message of the error. The later groups cover what is read out of the program's text:
 * its filament colours and its producer, with the limits on how far either is searched.
 */
import { md5Hex, sha256Hex } from '@zorlen/core';
import { strToU8, zipSync, type Zippable } from 'fflate';
import { assert, describe, test } from 'vitest';
import {
  assertSliceFacts,
  configScanBytes,
  maximumFilamentColors,
  producerOf,
  readBambuContainer,
  readBambuContainerProducer,
  referenceEngineLine,
  writeBambuContainer,
} from './index.ts';

const plate = 'Metadata/plate_1.gcode';
const studioHead = '; HEADER_BLOCK_START\n; BambuStudio 01.07.07.89\n; HEADER_BLOCK_END\n';
/**
 * The two items have their attributes in opposite order, so both orders have to be understood.
 */
const sliceInfo = (client: string) =>
  `<config><header><header_item key="X-BBL-Client-Type" value="${client}"/>` +
  `<header_item value="02.01" key="X-BBL-Client-Version"/></header></config>`;

/**
 * Members keep the order in which they are given, so a bad one listed before the program is met
 * first.
 */
const pack = (members: Readonly<Record<string, string>>, options: Zippable = {}) =>
  zipSync({
    ...options,
    ...Object.fromEntries(Object.entries(members).map(([name, text]) => [name, strToU8(text)])),
  });

describe('a container', () => {
  test('comes back as it was written', () => {
    const gcode = strToU8(`${studioHead}; filament_colour = #00ae42;#FFFFFFFF\nG28\n`);
    // No clientVersion is given, so the version expected below can only come from the program's
    // header.
    const archive = writeBambuContainer({
      gcode,
      filaments: [{ id: 1, type: 'PLA', color: '#00AE42', usedMetres: 1, usedGrams: 3 }],
      plate: { bed_type: 'textured_plate' },
    });
    const read = readBambuContainer(archive);
    assert.deepEqual(read.gcode, gcode);
    // The writer stores the MD5 in upper case and the reader lowers it.
    assert.equal(read.recordedMd5, md5Hex(gcode));
    assert.isTrue(read.md5Verified);
    assert.equal(read.bedType, 'textured_plate');
    assert.deepEqual(read.filamentColors, ['#00AE42', '#FFFFFF']);
    assert.deepInclude(read.members, {
      name: plate,
      length: gcode.length,
      digest: `sha256:${sha256Hex(gcode)}`,
    });
    assert.deepEqual(readBambuContainerProducer(archive), {
      name: 'Bambu Studio',
      version: '01.07.07.89',
    });
  });

  test('may lack everything but its program, and record a wrong MD5', () => {
    const read = readBambuContainer(pack({ 'Metadata/': '', [plate]: 'G28\n' }));
    // Absent values must be missing keys, as a key holding undefined would fail this comparison.
    // The folder "Metadata/" isn't listed as a member.
    assert.deepEqual(
      { ...read, members: read.members.map(({ name }) => name) },
      { gcode: strToU8('G28\n'), md5Verified: false, filamentColors: [], members: [plate] },
    );
    // A wrong MD5 is reported and not refused; it is trimmed and lowered before it is compared.
    const wrong = readBambuContainer(pack({ [plate]: 'G28\n', [`${plate}.md5`]: ' ABC \n' }));
    assert.include(wrong, { recordedMd5: 'abc', md5Verified: false });
  });

  // A valid program beside each bad member, so that the refusal can only be due to that member.
  const good = { [plate]: 'G28\n' };
  // The archive without its first 20 bytes still has its end record, but the directory offset in
  // it now points 20 bytes too far. "a/B" and "A/b" collide because names are compared in lower
  // case.
  test.for<[string, string, Uint8Array]>([
    ['nothing', 'SLICER_CONTAINER_LIMIT', new Uint8Array()],
    ['another file', 'SLICER_CONTAINER_INVALID', strToU8('G28\n'.repeat(20))],
    ['half an archive', 'SLICER_CONTAINER_INVALID', pack(good).subarray(20)],
    ['no program', 'SLICER_CONTAINER_PLATE_MISSING', pack({ 'a.txt': 'a' })],
    ['an empty program', 'SLICER_CONTAINER_PLATE_INVALID', pack({ [plate]: '' })],
    ['a way out', 'SLICER_CONTAINER_MEMBER_INVALID', pack({ 'Metadata/../a': '', ...good })],
    ['a rooted name', 'SLICER_CONTAINER_MEMBER_INVALID', pack({ '/abs': '', ...good })],
    ['an empty segment', 'SLICER_CONTAINER_MEMBER_INVALID', pack({ 'a//b': '', ...good })],
    ['a backslash', 'SLICER_CONTAINER_MEMBER_INVALID', pack({ 'dir\\file': '', ...good })],
    ['one name in two cases', 'SLICER_CONTAINER_LIMIT', pack({ 'a/B': '1', 'A/b': '2', ...good })],
  ])('with %s fails with %s', ([, code, archive]) => {
    assert.throws(() => readBambuContainer(archive), TypeError, new RegExp(`^${code}$`));
  });

  // A program that is cut or changed would be printed.
  test.for<[string, (archive: Uint8Array, directory: number) => void]>([
    ['declares too little', (archive, directory) => (archive[directory + 24]! -= 1)],
    ['declares too much', (archive, directory) => (archive[directory + 24]! += 1)],
    ['has another checksum', (archive, directory) => (archive[directory + 16]! ^= 1)],
    ['has a flipped bit', (archive) => (archive[30 + plate.length + 4]! ^= 1)],
  ])('whose program %s is refused', ([, damage]) => {
    // Stored and deflated members are unpacked in different ways, and both must notice the damage.
    // The program has 21 bytes: if 20 are declared, the buffer for inflating has room for 21 and
    // so shows the surplus.
    for (const level of [0, 6] as const) {
      const archive = zipSync({ [plate]: strToU8('G1 X10 Y10 E1\nG1 X20\n') }, { level });
      // The end record takes the last 22 bytes and has the directory's offset at its byte 16,
      // hence 6 from the end. In the directory entry, the checksum starts at byte 16 and the
      // unpacked length at byte 24.
      const directory = new DataView(archive.buffer).getUint32(archive.length - 6, true);
      damage(archive, directory);
      assert.throws(() => readBambuContainer(archive), /^SLICER_CONTAINER_INVALID$/);
    }
  });
});

describe('the filament colours', () => {
  const colorsOf = (gcode: string) => readBambuContainer(pack({ [plate]: gcode })).filamentColors;
  const setting = (value: string) => `; filament_colour = ${value}\n`;
  // A line has 6 bytes and the repeat count is rounded down to 174,763, which gives 1,048,578
  // bytes, 2 more than the scanned window.
  const filling = 'G1 X1\n'.repeat(configScanBytes / 6 + 1);

  test('are all read or none', () => {
    assert.deepEqual(colorsOf(setting('#aabbcc; #001122')), ['#AABBCC', '#001122']);
    // One unreadable entry empties the whole list.
    assert.deepEqual(colorsOf(setting('#AABBCC;red')), []);
    const many = (count: number) => setting(Array(count).fill('#000000').join(';'));
    assert.lengthOf(colorsOf(many(maximumFilamentColors)), maximumFilamentColors);
    assert.lengthOf(colorsOf(many(maximumFilamentColors + 1)), 0);
  });

  test('are found at the end of a long program, and no cut line is taken for them', () => {
    // The setting lies behind the first window here, so only the search of the last 64 KiB can
    // find it.
    assert.deepEqual(colorsOf(filling + setting('#AABBCC')), ['#AABBCC']);
    // The line has 36 characters, and 27 of them fit into the window, up to the end of "#AABBCC".
    // Read as it stands, that would pass for a single filament. The filling behind it keeps the
    // line out of the tail window too.
    const line = setting('#AABBCC;#001122');
    const start = `${';'.repeat(configScanBytes - line.length + 8)}\n`; // the window ends behind the first colour
    assert.deepEqual(colorsOf(start + line + filling), []);
  });
});

describe('the producer', () => {
  // A version in the program goes before the one in the slice info, which serves where the program
  // has none. The reference line counts whatever the client type, but not behind a command or 64
  // lines of comments.
  test.for<[string, string, unknown]>([
    [studioHead, 'slicer', { name: 'Bambu Studio', version: '01.07.07.89' }],
    ['; BambuStudio\r\n', 'slicer', { name: 'Bambu Studio', version: '02.01' }],
    [studioHead, 'other', undefined],
    [`;\n\n${referenceEngineLine} \n`, 'other', { name: '@zorlen/slicer reference' }],
    [`G28\n${referenceEngineLine}\n`, 'slicer', undefined],
    [`${';\n'.repeat(64)}${referenceEngineLine}\n`, 'slicer', undefined],
  ])('of %j by a client of type %s', ([head, client, producer]) => {
    assert.deepEqual(producerOf(head, sliceInfo(client)), producer);
    const archive = pack({ [plate]: head, 'Metadata/slice_info.config': sliceInfo(client) });
    assert.deepEqual(readBambuContainerProducer(archive), producer);
  });

  test('is read without the rest of the program, and is absent where nothing can be read', () => {
    const archive = pack({ [plate]: `${referenceEngineLine}\n${'G1 X1 Y2 E3\n'.repeat(50_000)}` });
    // The directory entry and end record take only the last 90 bytes, so the member is still
    // found. Unpacking it whole and checking it would fail.
    archive.fill(0, archive.length - 600, archive.length - 400); // the program's end is damaged
    assert.deepEqual(readBambuContainerProducer(archive), { name: '@zorlen/slicer reference' });
    assert.isUndefined(readBambuContainerProducer(strToU8('no archive')));
    assert.isUndefined(readBambuContainerProducer(new Uint8Array()));
  });
});

test('facts that no slicer writes are refused', () => {
  const facts = { filamentTypes: ['PLA'], filamentDiameters: [1.75] };
  // Must pass without an error, so that each refusal below is due to the one field that is
  // changed.
  assertSliceFacts({ ...facts, printerModel: 'Bambu Lab X1 Carbon', nozzleDiameter: 0.4 });
  for (const wrong of [{ printerModel: 'a\nb' }, { nozzleDiameter: 0 }, { filamentTypes: [''] }]) {
    assert.throws(() => assertSliceFacts({ ...facts, ...wrong }), /SETTING_INVALID/);
  }
});
