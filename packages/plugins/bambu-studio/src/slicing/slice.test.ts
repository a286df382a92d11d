import { existsSync, mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { strFromU8, unzipSync } from 'fflate';
import { afterAll, assert, describe, expect, test } from 'vitest';
import { readBambuContainer, readBambuContainerProducer } from '../container/index.ts';
import { installStandIn } from '../testing/index.ts';
import { overlaps, placeClearOfTower, presetRect } from './plate-geometry.ts';
import { measurePlate } from './prime-tower.ts';
import { forCommandLine, sliceWithBambuStudio, type SliceRequest } from './slice.ts';
import { stlFootprint } from './stl.ts';

const folder = mkdtempSync(join(tmpdir(), 'qiv-slicing-'));
afterAll(() => rmSync(folder, { recursive: true, force: true }));
// Must be set before the first slice, because tmpdir() looks it up on each call; both the slices
// and leftovers() then use this folder.
process.env['TMPDIR'] = folder; // slices of others come and go in the common one
const install = installStandIn(folder);

const selection = {
  printer: 'Bambu Lab X1 Carbon 0.4 nozzle',
  process: '0.20mm Standard @BBL X1C',
  filaments: ['Generic PLA @BBL X1C'],
  plate: 'textured-pei',
};

/** One triangle, over a square of that size. */
function stlOf(size: number, x = 0, y = 0): Uint8Array {
  // A binary STL has a header of 80 bytes, a count of 4 and 50 bytes for each triangle, which
  // makes 134 for one.
  const stl = new Uint8Array(134);
  const view = new DataView(stl.buffer);
  view.setUint32(80, 1, true);
  // The nine numbers are three corners: (x, y, 0), (x + size, y, 0) and (x, y + size, 5). They
  // start at byte 96, after the triangle's normal, which stays zero.
  for (const [index, value] of [x, y, 0, x + size, y, 0, x, y + size, 5].entries()) {
    view.setFloat32(96 + index * 4, value, true);
  }
  return stl;
}

/**
 * Fields in the request replace the defaults whole, so a test that changes one part of the
 * selection has to spread the rest.
 */
const slice = (request: Partial<SliceRequest> = {}) =>
  sliceWithBambuStudio({
    install,
    selection,
    parts: [{ stl: stlOf(20) }],
    signal: new AbortController().signal,
    ...request,
  });

describe('slicing with Bambu Studio', () => {
  test('gives its program, with the person’s settings', async () => {
    const { archive } = await slice({ settings: { wall_loops: 4 } });
    const { gcode, bedType, md5Verified } = readBambuContainer(archive);
    // Reads the archive back with the project's own container reader, which also compares the
    // checksum.
    assert.isTrue(md5Verified);
    assert.equal(bedType, 'Textured PEI Plate');
    assert.include(new TextDecoder().decode(gcode), '; wall_loops = 4\n');
    assert.deepEqual(readBambuContainerProducer(archive), {
      name: 'Bambu Studio',
      version: '02.00.00.95',
    });
  });

  test('tells nobody how the person’s own print server is reached', async () => {
    const dataDir = join(folder, 'data');
    const machines = join(dataDir, 'user', '1234', 'machine');
    mkdirSync(machines, { recursive: true });
    const access = {
      print_host: 'printers.home',
      printhost_apikey: 'a-key',
      printhost_password: 'a-password',
    };
    // The preset inherits from the stock printer and adds a start code of its own. That code must
    // turn up in the archive, or the absence of the access data would prove nothing.
    const own = { inherits: selection.printer, machine_start_gcode: 'G28 ; mine', ...access };
    writeFileSync(join(machines, 'Mine.json'), JSON.stringify(own));
    const { archive } = await slice({
      install: { ...install, dataDir },
      selection: { ...selection, printer: 'Mine' },
    });
    // Unpacks each member, since the compressed bytes would hide a text that is there.
    const members = Object.values(unzipSync(archive)).map((member) => strFromU8(member));
    const text = members.join('\n');
    assert.include(text, 'G28 ; mine');
    for (const secret of Object.values(access)) assert.notInclude(text, secret);
  });

  test('moves a model of several colours clear of its prime tower', async () => {
    // The second part starts at x = 20, where the first ends, so together they are 40 wide.
    const parts = [
      { stl: stlOf(20), color: '#FF0000' },
      { stl: stlOf(20, 20), color: '#00ff00' },
    ];
    const { archive } = await slice({ parts });
    // Colours come out in capitals, in the order of the parts.
    assert.deepEqual(readBambuContainer(archive).filamentColors, ['#FF0000', '#00FF00']);
    const { tower, arranged } = measurePlate(archive)!;
    assert.equal(tower.minX, 110); // where the first run had it
    // Uses the same 5 mm that decides in the slicing whether a second run is needed.
    assert.isFalse(overlaps(tower, arranged, 5));
    assert.closeTo(arranged.maxX - arranged.minX, 40, 0.01); // the parts stay together

    // At 240 mm, no side of the tower has room for the parts, so the move fails before a second
    // run.
    const large = parts.map((part) => ({ ...part, stl: stlOf(240) }));
    await expect(slice({ parts: large })).rejects.toThrow(
      /prime tower do not fit on the Bambu Lab X1 Carbon 0.4 nozzle plate together/,
    );
    const stubborn = slice({ parts, selection: { ...selection, process: 'zz center' } });
    await expect(stubborn).rejects.toThrow('it put the model into its prime tower');
  });

  // Each row has a title, the changed part of the request, the error code without its common
  // prefix, and the message. A plain text must match in full, a pattern in part.
  test.for<[string, Partial<SliceRequest>, string, string | RegExp]>([
    [
      'an unknown plate',
      { selection: { ...selection, plate: 'glass' } },
      'PRESET_NOT_FOUND',
      'Bambu Studio has no plate "glass".',
    ],
    [
      'no filament',
      { selection: { ...selection, filaments: [] } },
      'PRESET_NOT_FOUND',
      'A slice needs at least one filament.',
    ],
    ['no part', { parts: [] }, 'SLICE_FAILED', 'A slice needs at least one part.'],
    [
      'a colour too short',
      { parts: [{ stl: stlOf(1), color: '#12345' }] },
      'SETTINGS_INVALID',
      'The filament colour "#12345" is not #RRGGBB.',
    ],
    [
      'a wrong setting',
      { settings: { wall_loops: 2.5 } },
      'SETTINGS_INVALID',
      /"wall_loops" expects a whole number/,
    ],
    [
      'a model that it refuses',
      { selection: { ...selection, process: 'zz complain' } },
      'SLICE_FAILED',
      'Bambu Studio could not slice: The model is above the plate.',
    ],
    [
      'no file in the end',
      { selection: { ...selection, process: 'zz forget' } },
      'SLICE_FAILED',
      'Bambu Studio ended without a print program.',
    ],
    [
      'no program',
      { install: { ...install, executable: join(folder, 'gone') } },
      'SLICE_FAILED',
      /^Bambu Studio could not start: .*ENOENT/,
    ],
    [
      'a program that hangs',
      { selection: { ...selection, process: 'zz hang' }, sliceTimeout: 300 },
      'TIMEOUT',
      /did not finish slicing within 0.3 seconds/,
    ],
  ])('with %s tells so', async ([, request, code, message]) => {
    await expect(slice(request)).rejects.toMatchObject({
      code: `BAMBU_STUDIO_${code}`,
      message: typeof message === 'string' ? message : expect.stringMatching(message),
    });
  });

  test('ends with its caller, and leaves nothing behind', async () => {
    const abort = new AbortController();
    // Folders that are there already are noted first, so that just those of this run are judged.
    const before = leftovers();
    const slicing = slice({
      selection: { ...selection, process: 'zz hang' },
      signal: abort.signal,
    });
    // Waits until the run has made its folder; an abort before that would not show that it gets
    // removed.
    await expect.poll(() => leftovers().length).toBeGreaterThan(before.length);
    const ours = leftovers().filter((name) => !before.includes(name));
    // The reason is a plain string, which reaches the caller as the message of an Error.
    abort.abort('closed');
    await expect(slicing).rejects.toThrow('closed');
    // Holds as soon as the promise has rejected, because the run waits for the program's end and
    // then removes its folder.
    expect(ours.some((name) => existsSync(join(tmpdir(), name)))).toBe(false);
  });
});

function leftovers(): string[] {
  return readdirSync(tmpdir()).filter((name) => name.startsWith('qiv-bambu-studio-slice-'));
}

describe('the plate', () => {
  test('is a rectangle around its corners', () => {
    const bed = { minX: 0, minY: 0, maxX: 256, maxY: 256 };
    assert.deepEqual(presetRect(['0x0', '256x0', 'x', '256x256', '0x256']), bed);
    // Corners on one line span no area, and a text that isn't in a list has no corners.
    assert.isUndefined(presetRect(['0x0', '10x0', '20x0']));
    assert.isUndefined(presetRect('0x0'));
  });

  test('has the parts on the nearest free side of the tower', () => {
    const square = (x: number, y: number, size: number) => ({
      minX: x,
      minY: y,
      maxX: x + size,
      maxY: y + size,
    });
    const surroundings = {
      bed: square(0, 0, 256),
      exclusions: [],
      tower: square(200, 200, 35),
      arranged: square(100, 100, 50),
      footprint: square(0, 0, 50),
      clearance: 5,
    };
    // The parts would start at (100, 100). Right of the tower, x = 200 + 35 + 5 = 240 leaves no
    // room for 50 on a bed of 256; left of it, x = 200 - 5 - 50 = 145. Below the tower, y = 145 is
    // just as near, 45 away, and the stable sort keeps the left side first.
    assert.deepEqual(placeClearOfTower(surroundings), { dx: 145, dy: 100 });
    const exclusions = [square(140, 90, 20)];
    // The excluded square covers 140 to 160 by 90 to 110 and so blocks the place on the left; the
    // equally near one at y = 145 is taken.
    assert.deepEqual(placeClearOfTower({ ...surroundings, exclusions }), { dx: 100, dy: 145 });
    // With a size of 200, the left side would begin at 200 - 5 - 200 = -5, off the bed, and the
    // other sides fail likewise.
    assert.isUndefined(placeClearOfTower({ ...surroundings, footprint: square(0, 0, 200) }));
  });

  test('covers what a part covers', () => {
    // The triangle fills half of its square, but the footprint is the rectangle around it.
    assert.deepEqual(stlFootprint(stlOf(20, 5)), { minX: 5, minY: 0, maxX: 25, maxY: 20 });
  });
});

test('a preset for another printer is written as one for this', () => {
  const written = forCommandLine({ compatible_printers: ['Q'] }, 'mine', 'P');
  assert.deepEqual(written, {
    compatible_printers: ['Q', 'P'],
    name: 'mine',
    from: 'system',
    instantiation: 'true',
  });
  // An empty list stays empty: the printer is added just to a list that names others.
  const { compatible_printers: all } = forCommandLine({ compatible_printers: [] }, 'mine', 'P');
  assert.deepEqual(all, []);
});
