/*
 * Checks, against a simulated printer, how preparing and starting a program depend on the filament
 * in its nozzle. The tests open a printing room, prepare a container in it and look at the checks
 * and the submission that come back. In between they change what is loaded, either with the
 * `material.load` action or by writing the simulator's trays and pushing a report. The first test
 * follows one program from a blocked preparation through a refused start to the end of its run;
 * the other two look at the choice of a slot and at the external spool.
 */
import { writeBambuContainer } from '@zorlen/bambu-studio-plugin/container';
import { isPlainRecord } from '@zorlen/core';
import { assert, expect, test } from 'vitest';
import { transcode } from '../../../slicer/src/fixtures/sliced.ts';
import { box, glbOf } from '../../../slicer/src/fixtures/solids.ts';
import { openPrintingRoom, type PrintingRoom } from '../fixtures/printing-room.ts';
import { prepareProgram } from '../fixtures/run-program.ts';
import { externalSlot, noSlot } from '../models/device-values.ts';
import { spool } from '../simulator/trays.ts';

/** A cube, as the built-in slicer prints it. */
async function sliceCube(material: string) {
  const options = { material, printerModel: 'X1 Carbon', infillDensity: 0.1 };
  const result = await transcode(glbOf(box([0, 0, 0], [10, 10, 10])), options, 'gcode.3mf');
  assert(result.success);
  return Uint8Array.from(result.data[0]!.bytes);
}

const slot = (slotId: string) => ({ slot: { unitId: 'ams-a', slotId } });
/**
 * Moves the simulated clock on by 600 and then waits for a report that says ready. A filament
 * change makes the state active, so waiting for ready keeps the next step from meeting a busy
 * printer.
 */
const load = async ({ use, pass, until }: PrintingRoom, slotId: string) => {
  await use('filament:material.load', slot(slotId));
  pass(600);
  await until(({ state }) => state.status === 'ready');
};

test('a program that loads no filament waits until the right one is in the nozzle, and prints with it', async () => {
  const room = await openPrintingRoom();
  const petg = await sliceCube('PETG');
  const { preparation: waiting } = await prepareProgram(room, petg);
  assert.deepEqual(
    waiting.checks.filter(({ state }) => state === 'blocked'),
    [
      {
        id: 'filament-1',
        label: 'Filament 1: PETG',
        source: 'observed',
        state: 'blocked',
        detail: 'Load A3 first.',
        remedy: {
          type: 'action',
          componentId: 'filament',
          action: 'material.load',
          parameters: { slot: { unitId: 'ams-a', slotId: 'a3' } },
        },
      },
    ],
  );

  await load(room, 'a3');
  // The same bytes are prepared again, because a preparation holds the checks of its own moment
  // and the first one stays blocked.
  const { preparation, submission, start } = await prepareProgram(room, petg);
  assert.equal(preparation.status, 'ready');
  // The program has no commands for either, whatever was chosen.
  const leftOut = { bedLeveling: false, flowCalibration: false };
  assert.deepInclude(submission, leftOut);
  assert.deepInclude(preparation.program.facts, leftOut);

  await load(room, 'a1'); // by somebody else, while the program is on its way
  // The start looks at the printer afresh: the preparation was ready, but A1 is in the nozzle by
  // now, so it is refused with the sentence that the preparation used.
  assert.deepInclude(await start(), { status: 'rejected', message: 'Load A3 first.' });
  await load(room, 'a3');
  assert.equal((await start('again')).status, 'accepted');
  room.pass(121);
  const { components, run } = await room.until(({ run: now }) => now?.state === 'running');
  const nozzle = components.find(({ componentId }) => componentId === 'nozzle')?.value;
  assert(nozzle?.kind === 'readings');
  assert.equal(nozzle.values[0]?.target?.value, 245);
  assert.equal(run?.progress.counters[0]?.current, 1);
  // Dividing by 2000 halves the duration and turns milliseconds into the seconds that `pass`
  // counts: 600,000 ms would give 300 s.
  room.pass(preparation.program.estimatedDuration! / 2000);
  const half = await room.until((report) => report.run!.progress.fraction! > 0);
  assert.closeTo(half.run!.progress.fraction!, 0.5, 0.02);
  room.pass(preparation.program.estimatedDuration! / 2000);
  const done = await room.until((report) => report.run?.state === 'completed');
  assert.equal(done.run?.progress.fraction, 1);
});

test('a model without colours is printed with what is in the nozzle, if the material suits', async () => {
  const room = await openPrintingRoom();
  room.simulator.trays.set(externalSlot, spool('PLA', 'F2F2F2FF'));
  const pla = await sliceCube('PLA');
  // Pairs of what is loaded and the slot that should be chosen. With nothing loaded, or with PETG,
  // the choice falls on slot 0.
  for (const [loaded, chosen] of [
    [noSlot, 0],
    [1, 1],
    [2, 0], // PETG
    [externalSlot, externalSlot],
  ] as const) {
    room.simulator.loadedTray = loaded;
    room.simulator.push();
    const { preparation, submission } = await prepareProgram(room, pla);
    assert(isPlainRecord(submission));
    assert.deepEqual(submission['amsMapping'], [chosen]);
    // Choosing a slot doesn't load it: rows one and three choose slot 0 while it isn't in the
    // nozzle, so they stay blocked.
    assert.equal(preparation.status, loaded === chosen ? 'ready' : 'blocked');
  }
});

test('no program loads the external spool', async () => {
  const room = await openPrintingRoom();
  room.simulator.trays.set(externalSlot, spool('PLA', 'F2F2F2FF'));
  room.simulator.push();
  const settings = '; CONFIG_BLOCK_START\n; filament_type = PLA\n; CONFIG_BLOCK_END\nM620 S0A\n';
  const gcode = new TextEncoder().encode(`; BambuStudio 02.00.00.00\n${settings}`);
  const container = writeBambuContainer({ gcode, filaments: [] });
  const check = async (place: number) => {
    const { preparation } = await prepareProgram(room, container, { amsMapping: [place] });
    return preparation.checks.find(({ id }) => id === 'filament-1');
  };
  expect(await check(0)).toMatchObject({ state: 'passed' });
  // Programs from elsewhere are spared the look at the nozzle for AMS slots, but not for the
  // external spool.
  expect(await check(externalSlot)).toMatchObject({ detail: 'Load the external spool first.' });
});
