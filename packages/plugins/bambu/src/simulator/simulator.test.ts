/*
 * Runs small G-code programs on the simulated printer and checks its fans, heaters and loaded
 * tray, and what the room reports. Each test wraps its lines in a container, starts it in a
 * printing room, and then lets time pass between its checks. One program runs to its end; the
 * other is held for want of filament and resumed.
 */
import { writeBambuContainer } from '@zorlen/bambu-studio-plugin/container';
import { assert, test } from 'vitest';
import { openPrintingRoom } from '../fixtures/printing-room.ts';
import { prepareProgram } from '../fixtures/run-program.ts';
import { noSlot } from '../models/device-values.ts';

const containerOf = (...lines: readonly string[]) => {
  const head = [
    '; HEADER_BLOCK_START',
    '; BambuStudio 02.00.00.00',
    '; total estimated time: 10m 0s',
    '; HEADER_BLOCK_END',
    '; CONFIG_BLOCK_START',
    '; filament_type = PLA;PETG',
    '; CONFIG_BLOCK_END',
  ];
  // The empty string at the end gives the last line its newline.
  const gcode = new TextEncoder().encode([...head, ...lines, ''].join('\n'));
  return writeBambuContainer({ gcode, filaments: [] });
};

test('a simulated printer heats, cools and changes filament as its program says', async () => {
  const room = await openPrintingRoom();
  const { simulator, pass } = room;
  const container = containerOf(
    'M1002 judge_flag g29_before_print_flag',
    'M622 J1',
    '  M106 P2 S255 ; only when the bed is levelled',
    'M623',
    'M1002 judge_flag extrude_cali_flag',
    'M622 J1',
    '  M106 P3 S255',
    'M623',
    'M140 S55',
    'M109 S230',
    'M620 S0A',
    'G1 X1 Y1 E1',
    'M73 P50 R5',
    'M104 S260',
    'M620 S1A',
    'G1 X2 Y2 E.5',
    'M620 S255',
    'M73 P100 R0',
  );
  // Filament 0 is printed from slot 1 and filament 1 from slot 2, so S0A loads tray 1 and S1A tray
  // 2.
  const { start } = await prepareProgram(room, container, {
    amsMapping: [1, 2],
    flowCalibration: false,
  });
  assert.equal((await start()).status, 'accepted');
  pass(121);
  // P2 at S255 gives round(255 / 255 × 15) = 15. The P3 line stands in the block for flow
  // calibration, which wasn't chosen, so that fan stays at 0.
  assert.deepEqual(simulator.fans, { part: 0, auxiliary: 15, chamber: 0 });
  assert.deepEqual([simulator.bed.target, simulator.nozzle.target], [55, 230]);
  assert.equal(simulator.loadedTray, 1);
  pass(420);
  assert.equal(simulator.nozzle.target, 260);
  assert.equal(simulator.loadedTray, 2);
  pass(180);
  await room.until(({ run }) => run?.state === 'completed');
  assert.equal(simulator.loadedTray, noSlot);
});

test('a simulated printer waits where no filament comes, until there is some', async () => {
  const room = await openPrintingRoom();
  const { simulator, pass, until, use } = room;
  const { start } = await prepareProgram(room, containerOf('G1 X1 E1', 'M73 P50 R5', 'G1 X2 E1'));
  assert.equal((await start()).status, 'accepted');
  pass(130);
  const { run } = await until(({ state }) => state.status === 'held');
  assert.deepEqual(run?.paused, { by: 'machine', reason: 'Filament has run out' });
  await use('controller:run.resume');
  // Nothing was loaded in between, so the resumed print is held again.
  await until(({ state }) => state.status === 'held');
  simulator.loadedTray = 0;
  await use('controller:run.resume');
  pass(301);
  // The half comes from M73 P50, which the program reaches only once its first extruding move has
  // got filament.
  await until((report) => report.run?.progress.fraction === 0.5);
});
