import assert from 'node:assert/strict';
import { test } from 'vitest';
import { openWorkshop } from '../fixtures/workshop.ts';
import { grblDemoProgram } from '../simulator/demo-program.ts';

test('a program starts at the press of Play, waits for its second bit, and ends', async () => {
  const shop = await openWorkshop();
  await shop.home();
  await shop.use('motion:offset.set', { axes: ['x', 'y', 'z'] });
  shop.grbl.offsets.set('G54', { x: 100, y: 100, z: -40 });
  const receipt = await shop.load(grblDemoProgram());
  assert.equal(receipt.status, 'accepted');
  await shop.untilRun('starting');
  assert.equal(shop.grbl.spindle, 'M5');
  await shop.use('controller:grbl-simulator.lid.press');
  const paused = await shop.untilRun('paused');
  console.log(JSON.stringify(paused.run), paused.activities);
  await shop.answer('continue');
  await shop.answer('done');
  const done = await shop.untilRun('completed');
  console.log(JSON.stringify(done.run), shop.grbl.offsets);
});
