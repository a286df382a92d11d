/*
 * Tests slicing from the model to the finished program, once with Bambu Studio replaced by a
 * function and once with the built-in slicer. Solids are made from simple shapes with round
 * measures, so that volumes, layer counts and positions can be worked out by hand and compared
 * with the toolpath. Two numbers return throughout: models are centred on a plate of 256 mm, so
 * their middle lies at 128, and layers are 0.2 mm high unless a test says otherwise.
 */
import {
  readBambuContainer,
  readBambuContainerProducer,
} from '@zorlen/bambu-studio-plugin/container';
import type { BambuStudioSlicer } from '@zorlen/bambu-studio-plugin/remote';
import { CodedError } from '@zorlen/core';
import type { SlicerOptions } from '@zorlen/runtime';
import { assert, describe, expect, test } from 'vitest';
import { isPrinted, linesOf, printedVolume, slice, transcode } from './fixtures/sliced.ts';
import { box, cylinder, glbOf, inverted, prism } from './fixtures/solids.ts';
import type { TriangleMesh } from './mesh/triangle-model.ts';
import { parseGcode } from './toolpath/index.ts';
import { transcodeToProgram } from './transcode.ts';

/**
 * Nothing keeps its controller, so this signal never aborts.
 */
const signal = new AbortController().signal;

describe('slicing through Bambu Studio', () => {
  // Hides the imported `slice` within this block. Leaving out `slicer` stands for a computer
  // without Bambu Studio.
  const slice = (
    glb: Uint8Array,
    slicer?: BambuStudioSlicer,
    bambuStudio?: SlicerOptions['bambuStudio'],
  ) =>
    transcodeToProgram(
      {
        from: 'glb',
        to: 'gcode.3mf',
        files: [{ name: 'model.glb', bytes: glb, mimeType: 'model/gltf-binary' }],
        options: { engine: 'bambu-studio', preset: 'fine', bambuStudio },
      },
      { signal },
      { sliceWithBambuStudio: slicer },
    );
  // Red lies under blue and they touch at a height of 2 mm, yet each is a closed solid of its own.
  const red = { ...box([0, 0, 0], [10, 10, 2]), color: '#FF0000' };
  const blue = { ...box([0, 0, 2], [10, 10, 4]), color: '#0000FF' };

  test('hands over each colour as a part, unless they share a solid', async () => {
    // Notes what each call was asked for, to be compared at the end in the order of the calls.
    const asked: { colors: unknown[]; preset: unknown }[] = [];
    const slicer: BambuStudioSlicer = async ({ preset }, parts) => {
      asked.push({ colors: parts.map(({ color }) => color), preset });
      return new Uint8Array(3);
    };
    assert.include(await slice(glbOf(red, blue), slicer), { success: true });
    // Six indices are two triangles, so blue is no longer closed by itself. The two colours then
    // have to be handed over as one part, in red.
    const half = { ...blue, indices: blue.indices.subarray(6) };
    const merged = await slice(glbOf(red, half), slicer);
    assert.match(merged.issues[0]!.message, /only on surfaces.*2 colours/);
    const single = await slice(glbOf(red, blue), slicer, { singleFilament: true });
    assert.match(single.issues[0]!.message, /^One filament was chosen, so the model's 2 colours/);
    // Two parts only in the first call. The open solid and the choice of a single filament both
    // end in one part with the first colour.
    assert.deepEqual(asked, [
      { colors: ['#FF0000', '#0000FF'], preset: 'fine' },
      { colors: ['#FF0000'], preset: 'fine' },
      { colors: ['#FF0000'], preset: 'fine' },
    ]);
  });

  test('tells why it can’t', async () => {
    const absent = await slice(glbOf(red));
    assert.match(
      absent.issues[0]!.message,
      /needs the Qiv desktop app with Bambu Studio installed/,
    );
    // The message of a `CodedError` has to come out as an issue of the result, not as a rejected
    // promise.
    const failed = await slice(glbOf(red), async () => {
      throw new CodedError('BAMBU_STUDIO_TIMEOUT', 'It took too long.');
    });
    assert.equal(failed.issues[0]!.message, 'It took too long.');
  });
});

describe('the built-in slicer', () => {
  // Reads the container back rather than comparing bytes. Plate and material have to show up in
  // the settings as well as in the commands: PETG HF is printed at 245 °C.
  test('packs the program as printers take it', async () => {
    const options = { plate: 'textured-pei', material: 'PETG HF' };
    const cube = { ...box([0, 0, 0], [10, 10, 4]), color: '#00AE42' };
    const result = await transcode(glbOf(cube), options, 'gcode.3mf');
    assert(result.success);
    const { name, bytes } = result.data[0]!;
    assert.equal(name, 'model.gcode.3mf');
    const container = readBambuContainer(bytes);
    assert.include(container, { md5Verified: true, bedType: 'Textured PEI Plate' });
    assert.deepEqual(container.filamentColors, ['#00AE42']);
    assert.deepEqual(readBambuContainerProducer(bytes), { name: '@zorlen/slicer reference' });
    const text = new TextDecoder().decode(container.gcode);
    assert.include(text, '; filament_type = PETG HF\n');
    assert.include(text, 'M109 S245\n');
  });

  test('tells printers of Bambu Lab where the commands are, and how far they got', async () => {
    const result = await transcode(glbOf(box([0, 0, 0], [40, 40, 4])), {}, 'gcode.3mf');
    assert(result.success);
    const { gcode } = readBambuContainer(result.data[0]!.bytes);
    const text = new TextDecoder().decode(gcode);
    // Takes everything between the two marks. The end mark must be the last line of the program.
    const [, commands] = /EXECUTABLE_BLOCK_START\n([^]*)\n; EXECUTABLE_BLOCK_END\n$/.exec(text)!;
    // With the commands taken out, no line may be left that starts with anything but a semicolon.
    assert.notMatch(text.replace(commands!, ''), /^[^;\n]/m);
    // P is the share done in percent, R the minutes left.
    const told = Array.from(commands!.matchAll(/^M73 P(\d+) R(\d+)$/gm), ([, share, left]) => ({
      share: Number(share),
      left: Number(left),
    }));
    // Minutes are rounded up: 601 seconds would be told as 11.
    assert.deepEqual(told[0], {
      share: 0,
      left: Math.ceil(parseGcode(text).headerEstimate!.seconds / 60),
    });
    assert.deepEqual(told.at(-1), { share: 100, left: 0 });
    // Sorting by rising share, then by falling time, must change nothing. So progress never goes
    // back.
    assert.deepEqual(
      told,
      told.toSorted((one, other) => one.share - other.share || other.left - one.left),
    );
    expect(told.length).above(50);
    // Layers are told from 1 on: 4 mm in layers of 0.2 mm make 20.
    const layers = Array.from(commands!.matchAll(/^M73 L(\d+)$/gm), ([, layer]) => Number(layer));
    assert.deepEqual(
      layers,
      Array.from({ length: 20 }, (_, index) => index + 1),
    );
  });

  test('fills a solid with as much plastic as it has room for', async () => {
    const { toolpath, issues } = await slice([box([0, 0, 0], [30, 20, 4])], { infillDensity: 1 });
    assert.deepEqual(issues, []);
    assert.lengthOf(toolpath.layers, 20);
    // The solid has 2,400 mm³, so between 2,280 and 2,448 mm³ may be printed. The first bound
    // finds gaps, the second too much plastic.
    expect(printedVolume(linesOf(toolpath)) / (30 * 20 * 4)).within(0.95, 1.02);
    assert.deepEqual(toolpath.coverage.unknown, 0);
  });

  test('closes tops and bottoms, also of steps, and saves plastic between them', async () => {
    // The lower step is 20 mm wide and 10 high; the upper one stands on its left half and ends at
    // 14. They overlap by 1 mm, so that they form one body.
    const steps = [box([0, 0, 0], [20, 20, 10]), box([0, 0, 9], [10, 20, 14])];
    const { toolpath } = await slice(steps, { layerHeight: 0.2, infillDensity: 0.1 });
    // Adds up the filament of the infill in one half of a layer. The step's edge at x = 10 lies at
    // 128 on the plate, so a line belongs to the left if its middle is below that.
    const infillOf = (layer: number, isLeft: boolean) =>
      linesOf(toolpath)
        .filter((line) => line.layer === layer && line.kind === 'infill' && isPrinted(line))
        .filter(({ from, to }) => (from[0]! + to[0]!) / 2 < 128 === isLeft)
        .reduce((sum, { filament }) => sum + filament, 0);
    // The bottom layer is closed, and serves as the measure for the others.
    const full = infillOf(0, true);
    // Layer 25 starts at 5 mm, far from any top or bottom, where sparse infill is enough.
    expect(infillOf(25, true)).below(full / 4);
    expect(infillOf(49, false)).above(full * 0.8); // the top of the lower step
    expect(infillOf(49, true)).below(full / 4); // it goes on upwards
    // Layer 69 is the last one: 70 layers of 0.2 mm reach 14 mm.
    expect(infillOf(69, true)).above(full * 0.8);
  });

  test('prints in the middle of the plate and on it, inside the outline', async () => {
    // Far from the origin and below zero on purpose: neither the place nor the height in the file
    // may matter.
    const { toolpath } = await slice([box([100, 50, -7], [120, 60, -3])]);
    const walls = linesOf(toolpath).filter((line) => line.kind === 'outer-wall' && isPrinted(line));
    const along = (axis: number) => walls.flatMap(({ from, to }) => [from[axis]!, to[axis]!]);
    // A width of 20 mm around 128 starts at 118, and the middle of the outer wall's line runs
    // 0.225 mm inside. In y, 10 mm end at 133, which gives 132.775.
    expect(Math.min(...along(0))).closeTo(118.225, 0.001);
    expect(Math.max(...along(1))).closeTo(132.775, 0.001);
    // Heights are those of the nozzle, so the lowest wall is at 0.2, the top of the first layer,
    // and not at 0.
    expect(Math.min(...along(2))).closeTo(0.2, 0.001);
    expect(Math.max(...along(2))).closeTo(4, 0.001);
  });

  // In the second case the bed options say 900 mm, so the test only passes if the known printer's
  // volume wins over them.
  const buildVolume = { width: 30, depth: 20, height: 10 };
  test.for<[string, Partial<SlicerOptions>]>([
    ['a bed and a height of one’s own', { bedWidth: 30, bedDepth: 20, buildHeight: 10 }],
    ['a known printer', { buildVolume, bedWidth: 900, bedDepth: 900, buildHeight: 900 }],
  ])('never leaves what the printer reaches: %s', async ([, options]) => {
    // The model fills the volume exactly and leaves no room beside or above it for other moves.
    const { toolpath } = await slice([box([0, 0, 0], [30, 20, 10])], options);
    for (const { to } of linesOf(toolpath)) {
      // The extra 0.001 allows for the rounding of 32-bit positions.
      expect(to.every((value, axis) => value >= 0 && value <= [30, 20, 10.001][axis]!)).toBe(true);
    }
  });

  test('stands on the plate by its surface, whatever else its file has', async () => {
    const solid = box([0, 0, 0], [20, 10, 4]);
    // Adds a corner at -50 that no triangle uses. If it counted for the lowest point, the solid
    // would no longer stand on the plate.
    const positions = Float32Array.from([...solid.positions, 0, 0, -50]);
    const { toolpath } = await slice([{ ...solid, positions }]);
    assert.lengthOf(toolpath.layers, 20);
  });

  test('moves around holes, and never draws threads across them', async () => {
    // Turned inside out, a box takes its space away from the solid around it.
    const hole = inverted(box([-5, -5, 0], [5, 5, 2]));
    const { toolpath } = await slice([box([-20, -20, 0], [20, 20, 2]), hole]);
    // The hole reaches 5 mm from the middle; 4.9 leaves room for moves right along its edge.
    const isInHole = ([x, y]: readonly number[]) =>
      Math.abs(x! - 128) < 4.9 && Math.abs(y! - 128) < 4.9;
    // Only moves that end at the layer's own height or below. Lifted ones may cross the hole, as
    // they touch nothing.
    const lowered = linesOf(toolpath).filter(
      ({ layer, to }) => to[2]! <= toolpath.layers[layer]!.z! + 0.001,
    );
    assert.isNotEmpty(lowered);
    for (const { from, to } of lowered) {
      // Looks at points along the way, a twentieth of it apart, since a move can cross the hole
      // with both ends outside.
      for (let share = 0; share <= 1; share += 0.05) {
        const point = from.map((value, axis) => value + (to[axis]! - value) * share);
        assert.isFalse(isInHole(point), `${from} to ${to}`);
      }
    }
    // (1,600 - 100) × 2 = 3,000 mm³ is all the room there is.
    expect(printedVolume(linesOf(toolpath))).below((40 * 40 - 10 * 10) * 2);
  });

  test('draws its skirt around a part that is nearly closed, and not inside', async () => {
    // Four walls and a bit around a square of 60 mm, with a gap of only 2 mm on the right, between
    // 29 and 31.
    const { toolpath } = await slice([
      box([0, 0, 0], [60, 5, 2]),
      box([0, 0, 0], [5, 60, 2]),
      box([0, 55, 0], [60, 60, 2]),
      box([55, 0, 0], [60, 29, 2]),
      box([55, 31, 0], [60, 60, 2]),
    ]);
    const skirt = linesOf(toolpath).filter((line) => line.kind === 'skirt' && isPrinted(line));
    assert.isNotEmpty(skirt);
    for (const { to } of skirt) {
      // The ring ends 30 mm from the middle. The larger of the two distances is above 34 only
      // outside it, so a skirt within the ring fails.
      expect(Math.max(Math.abs(to[0]! - 128), Math.abs(to[1]! - 128))).above(34);
    }
  });

  test('takes bodies that overlap for one', async () => {
    const apart = await slice([box([0, 0, 0], [20, 10, 4])], { infillDensity: 1 });
    // Both share the space from x = 8 to 12. Printed twice, it would add up to 4 × 10 × 4 = 160
    // mm³, far more than the 1 mm³ allowed below.
    const crossed = [box([0, 0, 0], [12, 10, 4]), box([8, 0, 0], [20, 10, 4])];
    const { toolpath } = await slice(crossed, { infillDensity: 1 });
    expect(printedVolume(linesOf(toolpath))).closeTo(printedVolume(linesOf(apart.toolpath)), 1);
  });

  test('closes an open surface, and says so', async () => {
    const whole = box([0, 0, 0], [20, 10, 4]);
    const open = { ...whole, indices: whole.indices.subarray(0, -6) }; // without one of its sides
    const { toolpath, issues } = await slice([open]);
    assert.match(issues[0]!.message, /has holes/);
    const { toolpath: expected } = await slice([whole]);
    // Besides the warning, the closed surface has to print like the whole one.
    expect(printedVolume(linesOf(toolpath))).closeTo(printedVolume(linesOf(expected)), 1);
  });

  // The height is the top of the first layer in the air: a lid that begins at 10 mm is reported at
  // 10.2.
  const airAt = (height: number) =>
    new RegExp(`^At a height of ${height} mm something begins in the air.*Turn the model`);
  // A box that is open at the top, with a floor of 1 mm and walls of the given thickness.
  const hollow = (thickness: number, size = 30) => [
    box([0, 0, 0], [size, size, 10]),
    inverted(box([thickness, thickness, 1], [size - thickness, size - thickness, 10])),
  ];
  const leftOutAt = (height: number) =>
    new RegExp(`^Walls thinner than 0.3 mm are left out, first at a height of ${height} mm\\.$`);
  // Unlike the two above, this height is where the first layer that leans out too far begins, not
  // its top.
  const leansFrom = (height: number) =>
    new RegExp(`^From a height of ${height} mm on a wall leans out too far.*Turn the model`);
  /** Cylinders that are wider by as much with each layer, as a funnel is sliced. */
  const funnel = (wider: number) =>
    Array.from({ length: 12 }, (_, at) =>
      cylinder(8 + at * wider, [1 + at / 5, at === 11 ? 6 : 1.2 + at / 5]),
    );
  // Like the funnel, but only one side moves outwards, by `wider` with each layer of 0.2 mm.
  const leaning = (wider: number) =>
    Array.from({ length: 12 }, (_, at) => {
      // The last step goes on straight up to 6 mm, so that the widest layer isn't the top.
      const top = at === 11 ? 6 : 1.2 + at / 5;
      return box([0, 0, 1 + at / 5], [15 + at * wider, 15, top]);
    });
  // Lays a solid on its side by passing the axes round: the point (1, 2, 3) becomes (3, 1, 2), and
  // is then shifted by `place`. Passing round turns without mirroring, so the triangles still face
  // outwards.
  const laid = (upright: TriangleMesh, place: readonly number[] = [0, 0, 0]) => ({
    ...upright,
    positions: upright.positions.map(
      (_, at) => upright.positions[at - (at % 3) + [2, 0, 1][at % 3]!]! + place[at % 3]!,
    ),
  });
  // A round tunnel along x, through the middle of a block 30 mm high. Its 96 corners come close to
  // a circle.
  const lyingHole = (radius: number) => {
    const corners = Array.from({ length: 96 }, (_, at) => {
      const angle = (2 * Math.PI * at) / 96;
      return [radius * Math.cos(angle), radius * Math.sin(angle)] as const;
    });
    return [box([0, 0, 0], [30, 40, 30]), inverted(laid(prism(corners, [0, 30]), [0, 20, 15]))];
  };
  // The outline of a house, 20 mm wide with walls of 5 mm and its ridge at `height`, drawn out to
  // a length of 30 mm. With 15.15 the ridge ends between two layers.
  const roofOf = (height: number) => {
    const gable = [[0, 0] as const, [20, 0] as const, [20, 5] as const, [10, height] as const];
    return [laid(prism([...gable, [0, 5]], [0, 30]))];
  };
  // A frame around a shaft of 40 mm that is open to the plate, with a lid on top. A lid of 45 mm
  // still rests on 2.5 mm at each side, but its middle hangs in the air.
  const holeUnder = (lid: number) => [
    box([0, 0, 0], [60, 60, 10]),
    inverted(box([10, 10, 0], [50, 50, 10])),
    box([30 - lid / 2, 30 - lid / 2, 10], [30 + lid / 2, 30 + lid / 2, 12]),
  ];
  // Each case has its solids and the one message expected, or undefined where nothing may be said.
  // Many come in pairs around a limit: a funnel may grow by 0.4 mm a layer but not by 0.8, a foot
  // of 6 mm carries 70 mm but not 80, and a lid closes 16 mm but not 36.
  test.for<[string, TriangleMesh[], RegExp | undefined]>([
    ['a lid that is as wide as what it covers', holeUnder(60), airAt(10.2)],
    ['a lid that is smaller', holeUnder(45), airAt(10.2)],
    ['a steep funnel', [cylinder(8, [0, 1]), ...funnel(0.4)], undefined],
    ['a flat funnel', [cylinder(8, [0, 1]), ...funnel(0.8)], leansFrom(1.2)],
    ['a nearly level funnel', [cylinder(8, [0, 1]), ...funnel(1.9)], leansFrom(1.2)],
    [
      'a narrow wall that leans out',
      [box([0, 0, 0], [15, 15, 1]), ...leaning(0.8)],
      leansFrom(1.2),
    ],
    ['a lying hole of 20 mm', lyingHole(10), undefined],
    ['a box with thin walls', hollow(0.4), undefined],
    ['a box with walls like paper', hollow(0.2), leftOutAt(1.2)],
    [
      'a thin wall of one layer',
      [box([0, 0, 0], [9, 9, 1]), box([4, 0, 1], [4.2, 9, 1.2])],
      leftOutAt(1.2),
    ],
    ['a roof', roofOf(15), undefined], // whose top layer has no more than its ridge
    ['a roof that ends within a layer', roofOf(15.15), undefined],
    ['a pin', [box([0, 0, 0], [5, 5, 1]), cylinder(0.25, [0, 4], [2, 2])], undefined],
    ['a table', [cylinder(5, [0, 10]), box([-40, -25, 10], [40, 25, 12])], airAt(10.2)],
    ['a rim', [cylinder(5, [0, 4]), cylinder(8, [4, 6])], airAt(4.2)],
    [
      'a chamfer',
      Array.from({ length: 10 }, (_, at) => cylinder(5 + at / 4, [at / 4, 3])),
      undefined,
    ],
    [
      'a gate',
      [box([0, 0, 0], [3, 5, 6]), box([13, 0, 0], [16, 5, 6]), box([0, 0, 5], [16, 5, 6])],
      undefined,
    ],
    [
      'a part in inches',
      [box([0, 0, 0], [2, 1.5, 0.5])],
      /only 2 × 1\.5 × 0\.5 mm.*"Unit of the file"/,
    ],
    ['a tower', [box([0, 0, 0], [20, 6, 80])], /foot that is only 6 mm wide.*no brim/],
    ['a low tower', [box([0, 0, 0], [20, 6, 70])], undefined],
    [
      'a high table on small feet',
      [[0, 0] as const, [30, 0] as const, [0, 20] as const].map(([x, y]) =>
        box([x, y, 0], [x + 3, y + 3, 80]),
      ),
      undefined,
    ],
    ['a small lid', [...hollow(2, 20), box([0, 0, 9], [20, 20, 10])], undefined],
    ['a wide lid', [...hollow(2, 40), box([0, 0, 9], [40, 40, 10])], airAt(9.2)],
  ])('tells what of %s can’t be printed', async ([, solids, message]) => {
    const { issues } = await slice(solids);
    // The count matters as much as the text: a second warning about the same fault fails too.
    assert.lengthOf(issues, message ? 1 : 0);
    if (message) assert.match(issues[0]!.message, message);
  });

  // Options, the bed temperature expected, and the warning, if any. A temperature that was set by
  // hand is used as it is and brings no warning, even on the Cool Plate.
  test.for<[Partial<SlicerOptions>, number, RegExp | undefined]>([
    [{ plate: 'cool' }, 35, /^For the Cool Plate, the bed is heated to 35 °C only\..*come loose/],
    [{ plate: 'supertack', material: 'PLA-CF' }, 45, /^For the Supertack Plate.*45 °C/],
    [{ plate: 'textured-pei' }, 60, undefined],
    [{ plate: 'cool', bedTemperature: 50 }, 50, undefined],
    [
      { plate: 'cool', material: 'PETG HF' },
      75,
      /^PETG isn't made for the Cool Plate\. Lay another/,
    ],
    [{ plate: 'supertack', material: 'PETG' }, 75, undefined],
    [{ plate: 'engineering' }, 60, undefined],
  ])('heats the bed as its plate wants it: %o', async ([options, bed, message]) => {
    const result = await transcode(glbOf(box([0, 0, 0], [10, 10, 1])), options);
    assert(result.success);
    // The line breaks on both sides make sure that it is the whole command: "M190 S35" would also
    // be found in "M190 S350".
    expect(new TextDecoder().decode(result.data[0]!.bytes)).toContain(`\nM190 S${bed}\n`);
    assert.lengthOf(result.issues, message ? 1 : 0);
    if (message) assert.match(result.issues[0]!.message, message);
  });

  test('goes on printing from one line of sparse infill to the next', async () => {
    const hole = inverted(cylinder(8, [0, 10]));
    const { toolpath } = await slice([box([-20, -20, 0], [20, 20, 10]), hole]);
    // Layer 25 of 50, halfway up, where the infill is sparse.
    const ofLayer = linesOf(toolpath).filter(({ layer }) => layer === 25);
    const infill = ofLayer.filter((line) => line.kind === 'infill' && isPrinted(line));
    for (const { from, to } of infill) {
      // The middle of the line, measured from the middle of the plate, which is also the middle of
      // the hole.
      const middle = [0, 1].map((axis) => (from[axis]! + to[axis]!) / 2 - 128);
      expect(Math.hypot(middle[0]!, middle[1]!)).above(8.5); // around the hole, not over its walls
    }
    // An infill line begins anew if the line before it wasn't printed. This relies on infill never
    // being the first line of its layer, as there would be no line before it.
    const begins = ofLayer.filter(
      (line, index) => infill.includes(line) && !isPrinted(ofLayer[index - 1]!),
    );
    expect(begins.length).below(8);
  });

  test('tells which colours are lost', async () => {
    const parts = ['#FF0000', '#0000FF'].map((color, index) => ({
      ...box([0, 0, index], [10, 10, index + 1]),
      color,
    }));
    const { issues } = await slice(parts);
    assert.match(issues[0]!.message, /2 colours \(#FF0000, #0000FF\) print as one, in #FF0000\.$/);
    // The hint at Bambu Studio may only come for a printer it serves; for another, the message has
    // to end after the colour.
    for (const [printerModel, to, end] of [
      ['X1 Carbon', 'gcode.3mf', /in #FF0000\. With Bambu Studio installed, each/],
      ['Another maker’s', 'gcode', /in #FF0000\.$/],
    ] as const) {
      const forPrinter = await transcode(glbOf(...parts), { printerModel }, to);
      assert.match(forPrinter.issues[0]!.message, end);
    }
  });

  const cube = box([0, 0, 0], [10, 10, 10]);
  // The first twelve numbers are four corners, shrunk to a fiftieth: a side of 10 mm becomes 0.2
  // mm, too small to hold on the plate.
  const tip = {
    ...cube,
    positions: cube.positions.map((value, at) => (at < 12 ? value / 50 : value)),
  };
  // Every case has to fail as a whole, with a message that names the measure or option at fault.
  // The model name with a line break is refused because its second line would read as a command.
  test.for<[string, TriangleMesh, Partial<SlicerOptions>, RegExp]>([
    [
      'a model larger than the plate',
      box([0, 0, 0], [300, 10, 5]),
      {},
      /300 × 10 × 5 mm.*256.*"Bed width"/,
    ],
    [
      'a model larger than a known printer',
      box([0, 0, 0], [5, 5, 11]),
      { buildVolume },
      /builds 30 × 20 × 10 mm\. Turn the model/,
    ],
    ['a sheet', box([0, 0, 0], [0.1, 30, 30]), {}, /thinner than 0.3 mm everywhere/],
    ['a part in metres', box([0, 0, 0], [0.02, 0.03, 0.02]), {}, /0\.02 × 0\.03 × 0\.02 mm.*"Unit/],
    ['a flat model', box([0, 0, 0], [30, 30, 0]), {}, /^This model is flat\./],
    ['a model on its tip', tip, {}, /touches the plate with less than a line.*`rotate\(/],
    ['an unknown preset', cube, { preset: 'best' }, /no quality preset "best".*standard/],
    ['high layers', cube, { layerHeight: 3 }, /layerHeight must lie between 0.04 and 0.32 mm/],
    ['a cold nozzle', cube, { nozzleTemperature: 20 }, /nozzleTemperature/],
    ['a material it knows nothing of', cube, { material: 'PEEK' }, /how hot "PEEK" is printed/],
    ['a material with a command', cube, { printerModel: 'X1\nM500' }, /must be a plain name/],
  ])('refuses %s by name', async ([, solid, options, message]) => {
    const result = await transcode(glbOf(solid), options);
    assert.isFalse(result.success);
    assert.match(result.issues[0]!.message, message);
  });

  test('stops when nobody waits for it any more', async () => {
    const abort = new AbortController();
    // 200 mm in layers of 0.04 mm are 5,000 full layers, far more work than can be done before the
    // abort.
    const files = [
      {
        name: 'a.glb',
        bytes: glbOf(box([0, 0, 0], [200, 200, 200])),
        mimeType: 'model/gltf-binary',
      },
    ];
    // Not awaited here, so that the abort comes while it is under way.
    const slicing = transcodeToProgram(
      { from: 'glb', to: 'gcode', files, options: { infillDensity: 1, layerHeight: 0.04 } },
      { signal: abort.signal },
    );
    abort.abort(new Error('closed'));
    // It must reject with the very reason of the abort, not return a result with issues.
    await expect(slicing).rejects.toThrow('closed');
  });
});
