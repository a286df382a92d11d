import { assert, test } from 'vitest';
import { openPrintingRoom } from '../fixtures/printing-room.ts';

const slot = (slotId: string) => ({
  slot: { unitId: slotId === 'external' ? slotId : `ams-${slotId[0]}`, slotId },
});

test('a printer tells its state, its temperatures and its filaments', async () => {
  const { until } = await openPrintingRoom();
  const { state, components } = await until(() => true);
  assert.deepEqual(state, { status: 'ready', native: 'IDLE' });
  const values = new Map(components.map(({ componentId, value }) => [componentId, value]));
  const nozzle = values.get('nozzle');
  assert(nozzle?.kind === 'readings');
  assert.equal(nozzle.values[0]?.value.value, 24);
  const filament = values.get('filament');
  assert(filament?.kind === 'material-system');
  assert.deepEqual(
    filament.slots.map((one) => [one.slot.slotId, one.identifiedBy, one.material?.materialType]),
    [
      ['a1', 'tag', 'PLA'],
      ['a2', 'person', 'PLA'],
      ['a3', 'person', 'PETG'],
      ['a4', 'unset', undefined],
      ['external', 'unset', undefined],
    ],
  );
});

test('loading the external spool goes step by step, and asks whether the filament comes out', async () => {
  const { until, use, pass } = await openPrintingRoom();
  const receipt = await use('filament:material.load', slot('external'));
  assert.equal(receipt.status, 'accepted');
  const begun = await until(({ activities }) => activities.length > 0);
  assert.equal(begun.state.status, 'active');
  assert.deepEqual(
    begun.activities[0]?.steps.map(({ state, actor }) => [state, actor]),
    [
      ['active', 'machine'],
      ['todo', 'machine'],
      ['todo', 'person'],
      ['todo', 'machine'],
    ],
  );
  pass(60);
  const asking = await until(({ activities }) => activities[0]?.awaiting !== undefined);
  const { awaiting } = asking.activities[0]!;
  assert.deepEqual(
    awaiting!.answers.map(({ label }) => label),
    ['Done, it comes out', 'Not yet, try again'],
  );
  const { promptId } = awaiting!;
  await use('filament:interaction.respond', { promptId, answer: 'retry' });
  const late = await use('filament:interaction.respond', { promptId, answer: 'done' });
  assert.propertyVal(late, 'code', 'MACHINE_ACTION_PROMPT_STALE');
  pass(30);
  const again = await until(
    ({ activities: [now] }) => now?.awaiting !== undefined && now.awaiting.promptId !== promptId,
  );
  const next = again.activities[0]!.awaiting!.promptId;
  await use('filament:interaction.respond', { promptId: next, answer: 'done' });
  pass(40);
  const { components } = await until(({ activities }) => activities.length === 0);
  const filament = components.find(({ componentId }) => componentId === 'filament')!.value;
  assert(filament.kind === 'material-system');
  assert.deepEqual(filament.current, { unitId: 'external', slotId: 'external' });
});
