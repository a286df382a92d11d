/*
 * Runs print jobs against a simulated printer, from the finished container to the completed run,
 * and checks what keeps a program from starting. `jobOf` builds a two-colour program and stores it
 * as an artifact; most tests then complete its configuration, prepare it and look at the checks or
 * start it. The later tests call the readers of program facts and the matching of trays directly,
 * without a printer.
 */
import { referenceEngineLine, writeBambuContainer } from '@zorlen/bambu-studio-plugin/container';
import { isPlainRecord, type JsonValue } from '@zorlen/core';
import { assert, describe, expect, onTestFinished, test, vi } from 'vitest';
import { openPrintingRoom, type PrintingRoom } from '../fixtures/printing-room.ts';
import { readBambuSliceFacts, readProducer, safeMemberName } from '../job-facts.ts';
import { externalSlot } from '../models/device-values.ts';
import { bambuSubmissionConfiguration } from '../models/manifest.ts';
import { spool } from '../simulator/trays.ts';
import { colorDistance, nearestTrays } from './trays.ts';

/**
 * Shared by all tests and not aborted by any of them.
 */
const { signal } = new AbortController();
const encode = (text: string) => new TextEncoder().encode(text);
/**
 * `M73` carries the progress: `P50 R5` means half done with five minutes left, which the first
 * test expects as a fraction of 0.5 and 300,000 ms.
 */
const printing = ['M620 S0A', 'G1 X1 E1', 'M73 P50 R5 ; half', 'G1 X2 E1', 'M73 P100 R0'];
/**
 * Writes a small program with two filaments, PLA and PETG. Settings passed in replace single lines
 * of its configuration block, so that a test can spoil one fact and leave the others right.
 */
const program = (settings: Record<string, string> = {}) => {
  const all = {
    curr_bed_type: 'Textured PEI Plate',
    filament_colour: '#202020;#ff6a13',
    filament_diameter: '1.75,1.75',
    filament_type: 'PLA;PETG',
    nozzle_diameter: '0.4,0.4',
    printer_model: 'Bambu Lab X1 Carbon',
    ...settings,
  };
  return encode(
    [
      '; HEADER_BLOCK_START',
      '; BambuStudio 01.07.07.89',
      '; total estimated time: 10m 0s',
      '; total layer number: 40',
      '; HEADER_BLOCK_END',
      '; CONFIG_BLOCK_START',
      ...Object.entries(all).map(([name, value]) => `; ${name} = ${value}`),
      '; CONFIG_BLOCK_END',
      'G28',
      ...printing,
      '',
    ].join('\n'),
  );
};
/**
 * Three grams each, which is why the two filaments of `jobOf` add up to “6 g”.
 */
const used = (id: number, type: string) => ({ id, type, usedMetres: 1, usedGrams: 3 });

/**
 * `ask` builds the argument that both `completeConfiguration` and `prepare` take, so a test can
 * feed the result of the first into the second.
 */
function jobOf({ harness, session }: PrintingRoom, settings?: Record<string, string>) {
  const { jobs } = session;
  assert(jobs.type === 'supported' && jobs.delivery === 'stored');
  const filaments = [used(1, 'PLA'), used(2, 'PETG')];
  const container = writeBambuContainer({ gcode: program(settings), filaments });
  const artifact = harness.addArtifact('out/Cable clip.gcode.3mf', container);
  const ask = (configuration: JsonValue = {}) => ({ artifact, configuration, signal });
  return { jobs, artifact, ask };
}

test('a program is stored, started with the right filaments, paused by the agent and finished', async () => {
  const room = await openPrintingRoom();
  const { jobs, artifact, ask } = jobOf(room);
  // Slots count from 0, so the mapping `[1, 2]` is what people read as A2 and A3 in the facts
  // below.
  const submission = await jobs.completeConfiguration!(ask());
  assert.deepInclude(submission, {
    amsMapping: [1, 2], // the black PLA, and the PETG
    expectedModel: 'X1C',
    expectedBedType: 'textured-pei',
    expectedMaterials: [
      { slot: 1, materialId: 'PLA' },
      { slot: 2, materialId: 'PETG' },
    ],
  });
  const prepared = await jobs.prepare(ask(submission));
  assert(prepared.status === 'ready', JSON.stringify(prepared));
  assert.equal(prepared.program.facts['filaments'], 'PLA from A2, PETG from A3');
  assert.equal(prepared.program.facts['filamentWeight'], '6 g');
  // The header's “10m 0s” in milliseconds.
  assert.equal(prepared.program.estimatedDuration, 600_000);
  const remoteName = prepared.remoteName!;
  const stored = await jobs.transfer({ operationId: 'transfer', artifact, remoteName, signal });
  assert(stored.status === 'accepted');
  const { transferId } = stored;
  const started = await jobs.start({
    operationId: 'start',
    artifact,
    submission,
    providerData: prepared.providerData,
    ...(transferId !== undefined && { transferId }),
    signal,
  });
  assert(started.status === 'accepted' && started.runId !== undefined);
  // Several messages may have a `print` body. The one with an `md5` is the one that starts the
  // program, and the last of them is wanted.
  const sent = room.simulator.requests.findLast(
    (one) => isPlainRecord(one) && isPlainRecord(one['print']) && 'md5' in one['print'],
  );
  expect(sent).toMatchObject({
    print: { use_ams: true, ams_mapping: [1, 2], bed_type: 'textured_plate' },
  });

  // The run must be recognised as the one that `start` announced before it is paused; otherwise
  // the pause might meet a printer that isn't printing yet.
  await room.until(({ run }) => run?.runId === started.runId && run?.origin === 'qiv');
  await room.use('controller:run.pause', {}, { by: 'agent' });
  const { run } = await room.until(({ state }) => state.status === 'held');
  assert.deepInclude(run?.paused, { by: 'agent' });
  await room.use('controller:run.resume');
  room.pass(420);
  const half = await room.until((report) => report.run?.progress.fraction === 0.5);
  assert.deepInclude(half.run?.progress, { remaining: 300_000 });
  room.pass(300);
  await room.until((report) => report.run?.state === 'completed');
  // Asking again about the same operation finds the run it started, even though that has ended by
  // now.
  const again = await room.session.reconcile({ operationId: 'start', kind: 'start' });
  assert.propertyVal(again, 'runId', started.runId);
});

test('a program of the built-in slicer is for the printer that it was made for', async () => {
  // Without the maker's name in front, the model must still be recognised as the X1C.
  const { jobs, ask } = jobOf(await openPrintingRoom(), { printer_model: 'X1 Carbon' });
  assert.propertyVal(await jobs.completeConfiguration!(ask()), 'expectedModel', 'X1C');
  assert.propertyVal(await jobs.prepare(ask()), 'status', 'ready');
});

test('a printer that says yes and does nothing has not started a program', async () => {
  vi.useFakeTimers();
  // Registered at once, so that real timers come back even if an assertion below fails.
  onTestFinished(() => void vi.useRealTimers());
  const { jobs, artifact, ask } = jobOf(
    await openPrintingRoom('X1C', { faults: ['ack-but-ignore'] }),
  );
  const submission = await jobs.completeConfiguration!(ask());
  const prepared = await jobs.prepare(ask(submission));
  assert(prepared.status === 'ready');
  const { providerData, remoteName } = prepared;
  // Not awaited here: the clock stands still until it is advanced below, so an `await` would wait
  // for a timeout that can't come.
  const starting = jobs.start({
    operationId: 'start',
    artifact,
    submission,
    providerData,
    remoteName: remoteName!,
    signal,
  });
  await vi.advanceTimersByTimeAsync(30_000);
  // The printer's yes isn't enough. Without a run in its reports the outcome keeps this reason.
  assert.propertyVal(await starting, 'reason', 'no-run-shown');
});

describe('a program isn’t started', () => {
  // Each row spoils one thing and names the single check that must block. With `[2, 2]` both
  // filaments point at the PETG in slot 2, so only the first, which is PLA, is wrong.
  for (const [reason, settings, configuration, check] of [
    ['for another printer', { printer_model: 'Bambu Lab A1 mini' }, {}, 'model'],
    ['for another nozzle', { nozzle_diameter: '0.6' }, {}, 'nozzle'],
    ['with a filament that no slot has', { filament_type: 'PLA;TPU' }, {}, 'filament-2'],
    ['with a slot of another material', {}, { amsMapping: [2, 2] }, 'filament-1'],
    ['on another plate', {}, { operatorConfirmedBedType: 'cool' }, 'plate'],
  ] as const) {
    test(reason, async () => {
      const { jobs, ask } = jobOf(await openPrintingRoom(), settings);
      // The configuration goes to `prepare` as it is, without being completed first, so the checks
      // must also work on a nearly empty one.
      const prepared = await jobs.prepare(ask(configuration));
      assert(prepared.status === 'blocked');
      const blocked = prepared.checks.filter(({ state }) => state === 'blocked');
      // Compares the whole list, so a second check that blocks by mistake fails the test too.
      assert.deepEqual(
        blocked.map(({ id }) => id),
        [check],
      );
    });
  }

  test('beyond the plate, when it was made for no printer in particular', async () => {
    const { harness, session } = await openPrintingRoom('A1 mini');
    assert(session.jobs.type === 'supported');
    // The plate is 180 mm wide. A model that reaches to 170 only calls for attention, while one
    // that reaches to 200 is blocked. The advice depends on the maker: the line of the built-in
    // slicer leads to the hint about “Bed width”.
    for (const [reach, maker, detail] of [
      [170, '', /doesn’t say which printer/],
      [200, '', /beyond the plate\. Slice it for this printer/],
      [200, referenceEngineLine, /beyond the plate\. Export it .*180 mm as “Bed width”/],
    ] as const) {
      // The program has no configuration block, so only the bounding box is left to judge by.
      const container = writeBambuContainer({
        gcode: encode(`${maker}\nG28\n`),
        filaments: [],
        plate: { bbox_objects: [{ name: 'model', bbox: [60, 60, reach, 100] }] },
      });
      const artifact = harness.addArtifact(`${reach}.gcode.3mf`, container);
      const prepared = await session.jobs.prepare({ artifact, configuration: {}, signal });
      assert(prepared.status !== 'refused');
      const check = prepared.checks.find(({ id }) => id === 'model');
      assert.equal(check!.state, reach > 180 ? 'blocked' : 'attention');
      assert.match(check!.detail!, detail);
    }
  });

  test('when it is damaged', async () => {
    const { harness, session } = await openPrintingRoom();
    assert(session.jobs.type === 'supported');
    const artifact = harness.addArtifact('bad.gcode.3mf', 'no archive');
    // A file that can't be read makes `prepare` reject, whereas a readable program that doesn't
    // fit is answered with a blocked check.
    await expect(
      session.jobs.prepare({ artifact, configuration: {}, signal }),
    ).rejects.toMatchObject({ code: 'MACHINE_JOB_ARTIFACT_INVALID' });
  });

  // Settings beyond reason count as a damaged file, not as a blocked check. The first is a name of
  // 600,000 characters, the second a list of 1,000 filaments.
  test.for<[string, Record<string, string>]>([
    ['a printer’s name without an end', { printer_model: 'X1 '.repeat(200_000) }],
    ['more filaments than there are trays', { filament_type: 'PLA;'.repeat(1000) }],
    ['a nozzle that can’t be', { nozzle_diameter: '-1' }],
  ])('when its settings tell of %s', async ([, settings]) => {
    const { harness, session } = await openPrintingRoom();
    assert(session.jobs.type === 'supported');
    const container = writeBambuContainer({ gcode: program(settings), filaments: [] });
    const artifact = harness.addArtifact('odd.gcode.3mf', container);
    await expect(
      session.jobs.prepare({ artifact, configuration: {}, signal }),
    ).rejects.toMatchObject({ code: 'MACHINE_JOB_ARTIFACT_INVALID' });
  });
});

test('a program isn’t started once somebody has changed a spool that it needs', async () => {
  const room = await openPrintingRoom();
  const { jobs, artifact, ask } = jobOf(room);
  const submission = await jobs.completeConfiguration!(ask());
  const prepared = await jobs.prepare(ask(submission));
  assert(prepared.status === 'ready');
  // Slot 2 is A3, which the submission has chosen for the PETG. The change comes after `prepare`,
  // so only a fresh look in `start` can notice it.
  room.simulator.trays.set(2, spool('ABS', 'F95D1AFF'));
  room.simulator.push();
  const { providerData, remoteName } = prepared;
  const start = { operationId: 'start', artifact, submission, providerData, signal };
  const receipt = await jobs.start({ ...start, remoteName: remoteName! });
  assert.deepInclude(receipt, {
    status: 'rejected',
    message: 'There is ABS in A3, and the program needs PETG.',
  });
  // The refusal must come before anything is stored on the printer.
  assert.isEmpty(room.simulator.writes);
});

test('nothing starts beside a fault that stops the printer, or from the AMS and beside it', async () => {
  const { harness, session, simulator } = await openPrintingRoom();
  assert(session.jobs.type === 'supported');
  simulator.trays.set(externalSlot, spool('PLA', 'F2F2F2FF'));
  simulator.push();
  // The alert's id is made of these two numbers in groups of four digits: `0300-0100` from `attr`
  // and `0001-0001` from `code`.
  const fault = { command: 'push_status', hms: [{ attr: 0x0300_0100, code: 0x0001_0001 }] };
  simulator.messages.emit(JSON.stringify({ print: fault }));
  const container = writeBambuContainer({ gcode: program(), filaments: [used(1, 'PLA')] });
  const artifact = harness.addArtifact('one.gcode.3mf', container);
  // The first filament comes from the external spool and the second from the AMS, the mixture that
  // blocks `filament-1`.
  const configuration = { amsMapping: [externalSlot, 2] };
  const prepared = await session.jobs.prepare({ artifact, configuration, signal });
  assert(prepared.status === 'blocked');
  const blocked = prepared.checks.filter(({ state }) => state === 'blocked');
  assert.deepEqual(
    blocked.map(({ id }) => id),
    ['alert-0300-0100-0001-0001', 'filament-1'],
  );
});

test('people are asked for the plate, and not for what the program tells', () => {
  const { inputSchema } = bambuSubmissionConfiguration.manifest.legacyProjection;
  const { properties } = inputSchema as { properties: object };
  assert.containsAllKeys(properties, ['amsMapping', 'operatorConfirmedBedType']);
  assert.doesNotHaveAnyKeys(properties, ['expectedModel', 'expectedBedType']);
});

test('what callers expect of a program counts for nothing', async () => {
  const { jobs, ask } = jobOf(await openPrintingRoom('A1 mini'));
  // The program names an X1 Carbon, so the caller's “A1 mini” contradicts it and must not be taken
  // over.
  const completed = await jobs.completeConfiguration!(
    ask({ expectedModel: 'A1 mini', amsMapping: [2, 'x'], timelapse: true }),
  );
  // An entry that isn't a number becomes -1 and isn't dropped, because the place in the list says
  // which filament it belongs to.
  assert.deepInclude(completed, { amsMapping: [2, -1], timelapse: true });
  assert.notProperty(completed, 'expectedModel');
});

describe('the facts of a program', () => {
  test('are found at its end, too, and tell which filaments it uses', () => {
    // Puts 2.4 million characters of moves before the settings, so that reading only the beginning
    // would miss them.
    const late = encode(`${'G1 X1\n'.repeat(400_000)}${new TextDecoder().decode(program())}`);
    // Ids in the slice information count from 1, so `id="2"` marks the PETG and leaves the PLA
    // unused.
    const { filaments, nozzleDiameter } = readBambuSliceFacts(late, encode('<filament id="2" />'));
    assert.equal(nozzleDiameter, 0.4);
    assert.deepEqual(filaments, [
      { type: 'PLA', color: '#202020', diameter: 1.75, used: false },
      { type: 'PETG', color: '#FF6A13', diameter: 1.75, used: true },
    ]);
  });

  test('are those of the plate that is printed', () => {
    // The plates weigh 10 g and 20 g and use one filament each. A weight of 30 g or two used
    // filaments would mean that they had been mixed.
    const plates = [1, 2].map(
      (number) => `<plate>
        <metadata key="index" value="${number}"/>
        <filament id="${number}" used_g="${number * 10}"/>
      </plate>`,
    );
    const { filaments, weight } = readBambuSliceFacts(program(), encode(plates.join('\n')));
    assert.deepEqual([weight, filaments.map(({ used }) => used)], [10, [true, false]]);
  });

  test('don’t keep the host from stopping a machine, however odd they are', () => {
    const odd = encode('<filament '.repeat(100_000)); // would take a minute, were each read to the end
    // No tag here is complete, and the filament still counts as used, so the facts err towards
    // needing it.
    assert.isTrue(readBambuSliceFacts(program(), odd).filaments[0]?.used);
  });

  test('name Bambu Studio only where the slicer itself says so', () => {
    const client = (type: string) =>
      encode(`<header_item key="X-BBL-Client-Type" value="${type}"/>`);
    const producer = { name: 'Bambu Studio', version: '01.07.07.89' };
    // The program's header names Bambu Studio in both cases, so the client type alone makes the
    // difference.
    assert.deepEqual(readProducer(program(), client('slicer')), producer as never);
    assert.isUndefined(readProducer(program(), client('other')));
  });

  test('come from members that stay in their archive', () => {
    assert.equal(safeMemberName('Metadata/'), 'Metadata/');
    // Empty parts, dots, a leading slash and backslashes are all refused; the slash at the end of
    // a directory's name is the one exception.
    for (const name of ['a//b', './a', '/a', 'a\\b', '', '/', '../a']) {
      assert.throws(() => safeMemberName(name), 'BAMBU_ARCHIVE_MEMBER_INVALID');
    }
  });
});

test('colours differ by their channels, whatever their opacity', () => {
  // Red and blue each differ by a full channel and green by nothing, which makes 2. Small letters
  // and the opacity `80` change nothing.
  assert.equal(colorDistance('#FF0000', '#0000ff80'), 2);
  // A colour that isn't written in hexadecimal has no distance, which is not the same as a
  // distance of 0.
  assert.isUndefined(colorDistance('red', '#000000'));
});

test('filaments of different colours get trays of their own, as far as there are any', () => {
  // White is in slot 0, red in slot 1 and black in slot 2; the results below are these slots in
  // the order of the filaments.
  const trays = ['#FFFFFF', '#FF0000', '#000000'].map((color, slot) => ({
    slot,
    color,
    state: 'loaded' as const,
    materialId: 'PLA',
  }));
  const traysFor = (...colors: readonly string[]) =>
    nearestTrays(
      colors.map((color) => ({ type: 'PLA', color, used: color !== '' })),
      trays,
    );
  assert.deepEqual(traysFor('#FFAAAA', '#FFFFFF'), [1, 0]); // pink is nearer to white than to red
  // Equal colours share a tray, and a filament that isn't used gets -1 but keeps its place.
  assert.deepEqual(traysFor('#FFFFFF', '', '#FFFFFF'), [0, -1, 0]);
  // Four colours meet three trays. White, red and black match exactly, so the light grey has none
  // left for itself and shares the nearest, white.
  assert.deepEqual(traysFor('#FFFFFF', '#EEEEEE', '#FF0000', '#000000'), [0, 0, 1, 2]);
});
