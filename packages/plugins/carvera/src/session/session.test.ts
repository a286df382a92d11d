import assert from 'node:assert/strict';
import { test } from 'vitest';
import { openMillRoom } from '../fixtures/mill-room.ts';

test('a person homes the mill, sets a zero, and runs a program', async () => {
  const room = await openMillRoom();
  const first = await room.until(({ connection }) => connection === 'connected');
  assert.equal(first.checks[0]?.state, 'blocked');
  await room.home();
  room.simulator.controller.position = { x: -300, y: -200, z: -60 };
  const set = await room.use('motion:offset.set', { axes: ['x', 'y', 'z'] });
  assert.equal(set.status, 'accepted');
  await room.until(
    ({ components }) =>
      components[0]?.value.kind === 'motion' &&
      components[0].value.workOffset.origin?.['x'] === -300,
  );
  const program =
    'G21 G90\nT1 M6\nM3 S10000\nG0 Z5\nG0 X0 Y0\nG1 Z-1 F200\nG1 X50 F900\nG1 Y30\nM5\nM30\n';
  const prepared = await room.prepare(program);
  assert(prepared.status === 'ready', JSON.stringify(prepared));
  const receipt = await room.start(program, 'one');
  assert.deepEqual(receipt.status === 'accepted' && receipt.runId, 'qiv-one');
  await room.until(({ activities }) => activities.some(({ kind }) => kind === 'tool-change'));
  const done = await room.untilRun('completed');
  assert.equal(done.run?.program?.name, 'sign.nc');
});
