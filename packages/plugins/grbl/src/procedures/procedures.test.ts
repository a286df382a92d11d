/*
 * Drives probing, bit changes, stops, jogs, steps and timed runs of the router through the driver,
 * and compares the outcome with the state of a simulated controller and the lines it received. A
 * test opens a workshop, homes it, applies actions named as component:action, and answers the
 * questions they raise. Procedures go on after their action has returned, so the tests wait for a
 * snapshot before they compare. The test on answers builds an activity by itself, without a
 * controller, and the last one leaves out homing because it is about a machine that was not homed.
 */
import assert from 'node:assert/strict';
import type { MachineSnapshot } from '@zorlen/runtime/machines';
import { onTestFinished, test, vi } from 'vitest';
import { openWorkshop } from '../fixtures/workshop.ts';
import { GrblActivity } from '../controller/activity.ts';

/**
 * Looks at the first activity of the snapshot, and gives undefined when there is none.
 */
const stepsOf = ({ activities: [now] }: MachineSnapshot) => now?.steps.map(({ state }) => state);
const isReady = ({ state }: MachineSnapshot) => state.status === 'ready';

test('probing finds the stock under the plate, with other offsets upon its zero', async () => {
  const shop = await openWorkshop();
  await shop.home();
  const { grbl, use } = shop;
  // An offset that lies upon the work coordinate system's own: probeZ has to take these 2 mm off
  // the zero it writes.
  grbl.g92 = { x: 0, y: 0, z: 2 };
  await use('touch-plate:probe.run');
  await shop.answer('continue');
  const asked = await shop.until(({ activities: [now] }) => now?.steps[2]?.state === 'active');
  assert.deepEqual(stepsOf(asked), ['done', 'done', 'active']);
  await shop.answer('done');
  await shop.until(({ activities: [now] }) => now?.state === 'succeeded');
  // probeZ writes -25 - 15 - 2 = -42, and with the 2 of G92 upon it the zero comes to -40.
  assert.equal(grbl.workOffset.z, -40); // the plate was touched at -25, and is 15 thick
  // The lift of 5 mm after the contact at -25.
  assert.equal(grbl.machine.z, -20);
  // Probing and lifting are relative moves, so a G91 left behind would make the next program run
  // from wherever the bit stands.
  assert.equal(grbl.isAbsolute, true);
});

test('a bit change that is called off leaves the bit, and the router off', async () => {
  const shop = await openWorkshop();
  await shop.home();
  await shop.use('tools:tool.change', { tool: 2 });
  const asked = await shop.until(({ activities: [now] }) => now?.awaiting !== undefined);
  const jog = await shop.use('motion:motion.home');
  // A rejected receipt gives its message; any other makes the left side false, so the comparison
  // fails too.
  assert.equal(jog.status === 'rejected' && jog.message, 'Finish changing to bit T2 first.');
  assert.deepEqual(stepsOf(asked), ['done', 'active', 'todo', 'todo']);
  await shop.answer('cancel');
  const ended = await shop.until(({ activities: [now] }) => now?.state === 'failed');
  assert.equal(ended.activities[0]?.message, 'Cancelled.');
  // The step that was waiting for the person counts as skipped, like those after it.
  assert.deepEqual(stepsOf(ended), ['done', 'skipped', 'skipped', 'skipped']);
  // Taken from the earlier snapshot, since the prompt is gone once the activity has ended.
  const { promptId } = asked.activities[0]!.awaiting!;
  const late = await shop.use('controller:interaction.respond', { promptId, answer: 'continue' });
  assert.equal(late.status, 'rejected');
  assert.equal(shop.grbl.spindle, 'M5');
});

test('a bit change starts the router again that it stopped', async () => {
  const shop = await openWorkshop();
  await shop.home();
  // Set on the simulator directly, so the router already turns when the bit change begins.
  shop.grbl.spindle = 'M3';
  await shop.use('tools:tool.change', { tool: 2 });
  const asked = await shop.until(({ activities: [now] }) => now?.awaiting !== undefined);
  assert.match(asked.activities[0]!.awaiting!.label, /on the G54 stock’s top/); // none was found yet
  assert.equal(shop.grbl.spindle, 'M5');
  await shop.answer('continue');
  await shop.answer('done');
  await shop.until(({ activities: [now] }) => now?.state === 'succeeded');
  assert.equal(shop.grbl.spindle, 'M3');
});

test('a stop in the middle of a procedure ends it, and nobody is asked any more', async () => {
  const shop = await openWorkshop({ speed: 1, physical: { x: 0, y: 0, z: 0 } });
  await shop.home();
  await shop.use('tools:tool.change', { tool: 2 });
  const { signal } = new AbortController();
  // Sent without waiting for a question, so the stop meets the procedure on its way.
  await shop.session.stop({ operationId: 'stop', signal });
  const ended = await shop.until(({ activities: [now] }) => now?.state === 'failed');
  assert.equal(ended.activities[0]?.message, 'Stopped.');
  assert.equal(ended.activities[0]?.awaiting, undefined);
});

test('answers go to the question that is asked, once, and the first end is kept', async () => {
  const steps = [['Wait', 'person']] as const;
  const facts = { activityId: 'probing-1', kind: 'probing', label: 'Probing' } as const;
  const activity = new GrblActivity({ ...facts, componentId: 'touch-plate', steps }, () => {});
  const answer = activity.ask('Ready?', [{ id: 'yes', label: 'Yes', role: 'confirm' }]);
  // Made of the activity's id and a count that begins at 1.
  const promptId = 'probing-1-prompt-1';
  // A wrong prompt and an answer that isn't among the options are both turned down, and the
  // question stays open.
  assert.deepEqual(
    [activity.respond('other', 'yes'), activity.respond(promptId, 'no')],
    [false, false],
  );
  assert.deepEqual(
    [activity.respond(promptId, 'yes'), activity.respond(promptId, 'yes')],
    [true, false],
  );
  assert.equal(await answer, 'yes');
  const open = activity.ask('Sure?', [{ id: 'yes', label: 'Yes', role: 'confirm' }]);
  activity.finish('failed', 'Stopped.');
  activity.finish('succeeded');
  // Ending an activity answers its open question with cancel, so a procedure that awaits it isn't
  // left hanging. probeWithPerson then calls finish with its own message, which must not replace
  // the first one.
  assert.equal(await open, 'cancel');
  assert.deepEqual([activity.view.state, activity.view.message], ['failed', 'Stopped.']);
});

test('a jog queues no more than its bound, keeps to the travel, and ends when it is let go', async () => {
  const shop = await openWorkshop({ speed: 1, physical: { x: 0, y: 0, z: 0 } });
  await shop.home();
  const { grbl } = shop;
  const jogs = () => grbl.lines.filter((line) => line.startsWith('$J=')).length;
  const isAtRest = () => shop.until((report) => isReady(report) && grbl.state === 'Idle');
  const now = Math.ceil(performance.now()); // whole, so that two moves fill the bound exactly
  // With the clock standing still, queued moves don't run out between renewals.
  const clock = vi.spyOn(performance, 'now').mockReturnValue(now);
  onTestFinished(() => clock.mockRestore());
  const press = async () => {
    const jog = await shop.jog({ axis: 'x', direction: 1, feed: 600 });
    assert('extend' in jog, JSON.stringify(jog));
    return jog;
  };

  const jog = await press();
  // 600 mm a minute are 10 mm a second, and half of the 1000 ms bound gives 5 mm.
  assert.equal(grbl.lines.at(-1), '$J=G91G21X5F600');
  for (let renewal = 0; renewal < 4; renewal += 1) await jog.extend();
  // The first move and one renewal fill 500 + 500 = 1000 ms; the other three renewals would exceed
  // the bound and send nothing.
  assert.equal(jogs(), 2);
  // 400 of the 1000 ms are still queued, and 400 + 500 fits the bound again.
  clock.mockReturnValue(now + 600);
  await jog.extend();
  assert.equal(jogs(), 3);
  await jog.release();
  // A renewal that arrives after the release must not set the axis moving again.
  await jog.extend();
  assert.equal(jogs(), 3);
  await isAtRest();

  // Near the end of the travel the last move is shorter.
  for (const [left, lines] of [
    [9, ['X5', 'X3.998']],
    [0.3, ['X0.298']],
    [0, []],
  ] as const) {
    // The new place is seen because a jog asks for a fresh report before it begins. Moves end
    // 0.002 mm before the limit: 9 mm give 5 and 3.998, and 0.3 gives 0.298. With nothing left the
    // hold still begins, but no line is sent.
    grbl.machine = { x: 792 - left, y: 0, z: 0 };
    const before = jogs();
    const held = await press();
    for (let renewal = 0; renewal < 4; renewal += 1) await held.extend();
    const sent = lines.map((way) => `$J=G91G21${way}F600`);
    assert.deepEqual(grbl.lines.filter((line) => line.startsWith('$J=')).slice(before), sent);
    await held.release();
    await isAtRest();
  }
  // The letter passes as a parameter but isn't one of the linear axes, so a refusal is returned
  // instead of an exception.
  const refused = await shop.jog({ axis: 'a', direction: 1, feed: 600 });
  assert.equal('message' in refused && refused.message, 'The LongMill has no A axis.');
});

test('a step moves an axis by its length, each from where the last one ended, and no further than the travel', async () => {
  const shop = await openWorkshop({ speed: 10 });
  await shop.home();
  const { grbl } = shop;
  const step = (axis: string, distance: number) =>
    shop.use('motion:motion.step', { axis, distance, feed: 600 });
  // The short steps follow at once, so one is asked for while the last may still be moving.
  for (const distance of [-10, -0.1, -0.1, -0.1]) {
    assert.equal((await step('z', distance)).status, 'accepted');
  }
  await shop.until(() => grbl.state === 'Idle');
  assert.equal(grbl.machine.z.toFixed(3), '-10.300');
  assert.equal((await step('z', 10)).status, 'accepted');
  assert.equal((await step('z', 10)).status, 'accepted');
  const beyond = await step('z', 0.1);
  assert.equal(beyond.status === 'rejected' && beyond.message, 'Z is at its end.');
  // From -10.3 the first step leads to -0.3, and the second is cut to 0.298, which leaves nothing
  // for the third.
  assert.equal(grbl.machine.z.toFixed(3), '-0.002');
});

test('the router that is switched on by hand goes off by itself, or sooner', async () => {
  const shop = await openWorkshop({ speed: 10 });
  await shop.home();
  const { grbl, use } = shop;
  const isOff = () => shop.until(() => grbl.spindle === 'M5');
  await use('router:spindle.set', { on: true, seconds: 600 });
  assert.equal(grbl.spindle, 'M3');
  const refused = await use('motion:offset.set', { axes: ['x'] });
  assert.match(refused.status === 'rejected' ? refused.message : '', /on a timed run/);
  // Otherwise it would start again by itself once the first time is over.
  assert.equal((await use('router:spindle.set', { on: true })).status, 'rejected');
  await use('router:spindle.set', { on: false });
  await isOff();
  assert.equal((await use('motion:offset.set', { axes: ['x'] })).status, 'accepted');
  await use('router:spindle.set', { on: true, seconds: 5 });
  await isOff();
  // The time is kept by the controller's own lines: the router starts, the controller dwells 5
  // seconds, then M5 stops it.
  assert.deepEqual(grbl.lines.slice(-3), ['M3S18000', 'G4P5', 'M5']);
});

test('after a limit switch was hit, the controller hears again, and is homed', async () => {
  const shop = await openWorkshop();
  await shop.home();
  const { grbl } = shop;
  // Setting 21 turns on Grbl's hard limits, so that touching a switch raises an alarm.
  grbl.settings.set(21, 1);
  const jog = await shop.jog({ axis: 'x', direction: -1, feed: 600 }); // its end is near
  assert('extend' in jog);
  assert.equal(grbl.lines.at(-1)?.startsWith('$J='), false);
  // Handed straight to the simulator, past the driver, which has just held back a jog in this
  // direction.
  grbl.receive(new TextEncoder().encode('$J=G91G21X-5F600\n'));
  const alarm = await shop.until(({ alerts: [first] }) => first?.code === 'ALARM:1');
  assert.deepEqual(alarm.alerts[0]?.severity, 'fatal');
  // After a hard limit Grbl takes no lines until it is reset, so homing can only succeed once the
  // controller hears again.
  assert.equal((await shop.use('motion:motion.home')).status, 'accepted');
  const homed = await shop.until(isReady);
  assert.deepEqual([homed.activities[0]?.state, homed.alerts], ['succeeded', []]);
});

test.for([true, false])(
  'no zero is set that homing would move (with homing switches: %s)',
  async (homingSwitches) => {
    const { use, until } = await openWorkshop({ homingSwitches });
    await until(({ state }) => state.status === (homingSwitches ? 'alarm' : 'ready'));
    // Unlocking ends the alarm without homing: the machine is ready but doesn't know its place.
    if (homingSwitches) await use('controller:controller.unlock');
    await until(isReady);
    const expected = homingSwitches ? 'rejected' : 'accepted';
    // A later homing would shift the coordinates under a zero set now. Without homing switches
    // that can't happen, so the zero is accepted.
    assert.equal((await use('motion:offset.set', { axes: ['x', 'y', 'z'] })).status, expected);
    assert.equal((await use('tools:tool.change', { tool: 2 })).status, expected);
  },
);
