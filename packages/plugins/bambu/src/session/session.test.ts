/*
 * Drives whole printer sessions and checks what they report and how they answer actions. Most
 * tests open a printing room with a simulated printer: an action goes in through its helper, time
 * is moved on by hand, and a wait on the reports shows what came of it. Because reports arrive
 * asynchronously, a test waits for a condition before it reads state. The model check builds its
 * own link instead, and the last test asks the runtime's action check about the manifest without
 * any session.
 */
import { Topic } from '@zorlen/core';
import { checkMachineAction, type MachineDirectoryEntry } from '@zorlen/runtime/machines';
import { createDriverHarness } from '@zorlen/runtime/machines/testing';
import { assert, expect, onTestFinished, test, vi } from 'vitest';
import { openPrintingRoom } from '../fixtures/printing-room.ts';
import { bambuA1MiniMachine, bambuMachine } from '../printers.ts';
import { openBambuSession } from './session.ts';

/**
 * Builds the address of a slot as actions take it. The unit comes from the first letter, so 'a2'
 * lies in 'ams-a', while 'external' is both unit and slot.
 */
const slot = (slotId: string) => ({
  slot: { unitId: slotId === 'external' ? slotId : `ams-${slotId[0]}`, slotId },
});

test('a printer tells its state, its temperatures and its filaments', async () => {
  const { until } = await openPrintingRoom();
  const { state, components } = await until(() => true);
  assert.deepEqual(state, { status: 'ready', native: 'IDLE' });
  // Components are looked up by id, so the test doesn't depend on their order in the report.
  const values = new Map(components.map(({ componentId, value }) => [componentId, value]));
  const nozzle = values.get('nozzle');
  assert(nozzle?.kind === 'readings');
  assert.equal(nozzle.values[0]?.value.value, 24);
  const filament = values.get('filament');
  assert(filament?.kind === 'material-system');
  // A slot can be known from a tag, from what a person entered, or not at all; in the last case no
  // material is told either.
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
  // One step is active and the rest wait. The third belongs to a person, which is why the activity
  // later stops and asks.
  assert.deepEqual(
    begun.activities[0]?.steps.map(({ state, actor }) => [state, actor]),
    [
      ['active', 'machine'],
      ['todo', 'machine'],
      ['todo', 'person'],
      ['todo', 'machine'],
    ],
  );
  // The machine's own steps need time; only after them does the activity wait for an answer.
  pass(60);
  const asking = await until(({ activities }) => activities[0]?.awaiting !== undefined);
  const { awaiting } = asking.activities[0]!;
  assert.deepEqual(
    awaiting!.answers.map(({ label }) => label),
    ['Done, it comes out', 'Not yet, try again'],
  );
  const { promptId } = awaiting!;
  await use('filament:interaction.respond', { promptId, answer: 'retry' });
  // The retry has already used up this prompt, so a second answer with the same id must be refused
  // and not be taken for an answer to the next question.
  const late = await use('filament:interaction.respond', { promptId, answer: 'done' });
  assert.propertyVal(late, 'code', 'MACHINE_ACTION_PROMPT_STALE');
  pass(30);
  // Waiting for just any prompt could match a report that still shows the old one, so the id has
  // to differ as well.
  const again = await until(
    ({ activities: [now] }) => now?.awaiting !== undefined && now.awaiting.promptId !== promptId,
  );
  const next = again.activities[0]!.awaiting!.promptId;
  await use('filament:interaction.respond', { promptId: next, answer: 'done' });
  pass(40);
  // A finished load leaves the list of activities, and only then is the external spool expected as
  // the current one.
  const { components } = await until(({ activities }) => activities.length === 0);
  const filament = components.find(({ componentId }) => componentId === 'filament')!.value;
  assert(filament.kind === 'material-system');
  assert.deepEqual(filament.current, { unitId: 'external', slotId: 'external' });
});

test('a filament is measured, and what was measured is saved and used', async () => {
  const { until, use, pass, simulator } = await openPrintingRoom('A1 mini');
  // Nothing has been measured yet, so there is no value to save and the action fails on its
  // precondition.
  const early = await use('filament:material.calibration.save', slot('a2'));
  assert.propertyVal(early, 'code', 'MACHINE_ACTION_PRECONDITION_FAILED');
  const measure = { ...slot('a2'), method: 'pressure-advance' };
  assert.equal((await use('filament:material.calibration.run', measure)).status, 'accepted');
  const measuring = await until(({ activities }) => activities.length > 0);
  assert.isUndefined(measuring.run); // no program of anybody's
  pass(300);
  // The result is told in the message of the ended activity, so the activity has to stay visible
  // after it succeeded.
  const { activities } = await until(({ activities: [now] }) => now?.message !== undefined);
  assert.deepInclude(activities[0], { state: 'succeeded', message: 'A2: 0.02' });

  await use('filament:material.calibration.save', { ...slot('a2'), name: 'Black' });
  // The component for profiles is waited for, since it shows up in a report only after the save
  // has reached the printer and come back.
  const { components } = await until((report) =>
    report.components.some(({ componentId }) => componentId === 'profiles'),
  );
  const profiles = components.find(({ componentId }) => componentId === 'profiles')!.value;
  assert(profiles.kind === 'readings');
  assert.equal(profiles.values[0]?.label, '1: Black');
  await use('filament:material.calibration.select', { ...slot('a2'), profile: 1 });
  // The simulator counts trays from 0, so slot a2 is tray 1.
  assert.equal(simulator.trays.get(1)?.profile, 1);
  const unknown = await use('filament:material.calibration.delete', { profile: 9 });
  assert.propertyVal(unknown, 'message', 'The printer has no profile 9.');
});

test('what a report tells in another form isn’t known, and harms nothing else', async () => {
  const { until, simulator, session } = await openPrintingRoom();
  // Nearly every member has the wrong type, shape or length. The bed isn't mentioned at all, so
  // its earlier value must survive, while the nozzle's is dropped.
  const report = {
    command: 'push_status',
    gcode_state: 7,
    nozzle_temper: 'hot',
    ams: { ams: [{ tray: 'none' }], tray_now: {} },
    hms: 'x'.repeat(10_000),
    cooling_fan_speed: '15',
  };
  // A message that isn't even JSON goes first: the session has to get over it and still read the
  // next one.
  simulator.messages.emit('{"print": nonsense');
  simulator.messages.emit(JSON.stringify({ print: report }));
  const { state, components } = await until((now) => now.state.status === 'unknown');
  assert.deepEqual(state, { status: 'unknown' });
  // No stop was ever sent under this id, and a state that can't be read proves nothing, so the
  // outcome stays unknown instead of being called accepted.
  const stopped = await session.reconcile({ operationId: 'stop', kind: 'stop' });
  assert.equal(stopped.status, 'unknown');
  const ids = components.map(({ componentId }) => componentId);
  assert.notInclude(ids, 'nozzle');
  assert.include(ids, 'bed');
});

test('a spool without temperatures is loaded at those of its material', async () => {
  const { use, simulator } = await openPrintingRoom();
  // Zeros stand for a spool that tells no temperatures. The push is needed for the session to
  // learn of the changed tray before it loads.
  simulator.trays.set(1, { ...simulator.trays.get(1), nozzle: [0, 0] });
  simulator.push();
  await use('filament:material.load', slot('a2'));
  // The spool in a2 is PLA, so the last request carries 215 degrees as its target and not the 0 of
  // the tray.
  expect(simulator.requests.at(-1)).toMatchObject({ print: { tar_temp: 215 } });
});

test('what was asked for and never began is not shown for ever', async () => {
  // Only these two timers are faked; everything else that is asynchronous keeps running, or the
  // waits below would hang. The real ones come back even when the test fails.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  const { use, until, pass } = await openPrintingRoom('X1C', { faults: ['ack-but-ignore'] });
  await use('controller:calibration.run');
  await until(({ activities }) => activities.length === 1);
  // The activity shows up on the strength of the request alone. With no sign of a beginning, it
  // has to be gone after 120 seconds.
  pass(120);
  await until(({ activities }) => activities.length === 0);
});

test('another model than the chosen one isn’t driven', async () => {
  const { clock, log } = createDriverHarness().connectionServices;
  const messages = new Topic<Uint8Array>({ name: 'printer' });
  const tell = (message: object) =>
    messages.emit(new TextEncoder().encode(JSON.stringify(message)));
  // What this module tells of itself belongs to another model than the X1C that the session is
  // opened for.
  const module = { name: 'ota', sn: '01P00A000000001', sw_ver: '01.07.00.00', project_name: 'C12' };
  const opening = openBambuSession({
    model: 'X1C',
    name: 'Printer',
    manifest: bambuMachine().manifest,
    link: {
      ended: new Promise(() => undefined),
      subscribe: (handler) => messages.subscribe(handler),
      // Answers at once, a question about the version with the module and anything else with an
      // idle status. The greeting is thus complete, and the opening fails because of the model,
      // not for want of a reply.
      async publish(message) {
        if ('info' in message) {
          tell({ info: { command: 'get_version', sequence_id: '0', module: [module] } });
        } else tell({ print: { command: 'push_status', gcode_state: 'IDLE' } });
      },
      upload: () => Promise.reject(new Error('Nothing is stored.')),
      close: async () => undefined,
    },
    form: 'b',
    runtime: { clock, log },
    readArtifact: () => Promise.reject(new Error('There is no program.')),
    stillCapture: { type: 'unsupported' },
    signal: new AbortController().signal,
  });
  await expect(opening).rejects.toMatchObject({ code: 'BAMBU_MODEL_MISMATCH' });
});

test('what was never tried on a real printer is for the agent, too, once a person has allowed it', () => {
  const capabilities = bambuA1MiniMachine().manifest;
  // Asks for an agent with nobody attending. Pausing needs an active machine and resuming a held
  // one, so the state follows the action; the cast allows an entry with just the members given
  // here.
  const verdictOf = (action: string, testing: boolean) =>
    checkMachineAction({
      entry: {
        name: 'Printer',
        testing,
        descriptor: { capabilities },
        snapshot: {
          connection: 'connected',
          state: { status: action === 'run.pause' ? 'active' : 'held' },
          run: { state: 'running', runId: 'r1' },
          components: [],
          availability: [],
          alerts: [],
        },
      } as unknown as MachineDirectoryEntry,
      componentId: 'controller',
      action,
      caller: 'agent',
      attended: false,
      now: 0,
    });
  // Without the permission to test, the action is refused as untested. With it, pausing is free
  // for the agent, but resuming still needs a person's approval.
  expect(verdictOf('run.pause', false)).toMatchObject({ code: 'MACHINE_ACTION_UNTESTED' });
  expect(verdictOf('run.pause', true)).toEqual({ status: 'available' });
  expect(verdictOf('run.resume', true)).toEqual({ status: 'approval-required' });
});
