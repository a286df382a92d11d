/*
 * Drives whole sessions against a simulated mill, from homing to the end of a program. A test acts
 * through the room as a person or an agent would, then waits for a report that shows the effect,
 * since an accepted receipt may come long before the mill has done the thing. The simulator behind
 * the room is read and set directly, to put the tool somewhere, to bring about a fault, or to see
 * what the mill really did. Most tests home the mill first, because an unhomed one is blocked.
 */
import assert from 'node:assert/strict';
import { setImmediate } from 'node:timers/promises';
import { eventually } from '@zorlen/core/testing';
import type { MachineSnapshot } from '@zorlen/runtime/machines';
import { test } from 'vitest';
import { enterMillRoom, openMillRoom } from '../fixtures/mill-room.ts';
import { createSimulatedCarvera } from '../simulated-carvera.ts';
import { createCarveraSimulator } from '../simulator/simulator.ts';

const motionOf = ({ components }: MachineSnapshot) => {
  // Gives undefined while there is no position of the right kind, so a wait built on it goes on
  // instead of throwing.
  const value = components.find(({ group }) => group === 'position')?.value;
  return value?.kind === 'motion' ? value : undefined;
};
const promptOf = ({ activities }: MachineSnapshot) => activities.at(-1)?.awaiting?.promptId;
/**
 * Each pair goes 1 mm towards minus X and back, so the tool ends where it began. The second move
 * keeps F60, a millimetre a second, so 200 pairs are 400 seconds of cutting: time enough to pause
 * or cancel.
 */
const rows = (count: number) => `G21 G91\n${'G1 X-1 F60\nG1 X1\n'.repeat(count)}`;

test('a person homes the mill, sets a zero, and runs a program', async () => {
  const room = await openMillRoom();
  const first = await room.until(({ connection }) => connection === 'connected');
  // The link is up but the mill hasn't been homed, so the first check blocks and the zero below is
  // refused too.
  assert.equal(first.checks[0]?.state, 'blocked');
  const early = await room.use('motion:offset.set', { axes: ['x', 'y', 'z'] });
  assert.equal(early.status, 'rejected');
  await room.home();
  room.simulator.controller.position = { x: -300, y: -200, z: -60 };
  const set = await room.use('motion:offset.set', { axes: ['x', 'y', 'z'] });
  assert.equal(set.status, 'accepted');
  await room.until((report) => motionOf(report)?.workOffset.origin?.['x'] === -300);

  const program = [
    'G21 G90',
    'T1 M6',
    'M3 S10000',
    'G0 X0 Y0 Z5',
    'G1 Z-1 F200',
    'G1 X50 F900',
    'G2 X50 Y0 I-10 J0',
    'M5',
    'M30',
  ].join('\r\n');
  const prepared = await room.prepare(program);
  assert(prepared.status === 'ready', JSON.stringify(prepared));
  // The arc ends where it starts, so it is a full circle. Its centre is X40 Y0 and its radius 10,
  // which gives Y from -10 to 10, while X stays within 0 to 50.
  assert.deepEqual(prepared.program.facts['extents'], {
    x: { min: 0, max: 50 },
    y: { min: -10, max: 10 },
    z: { min: -1, max: 5 },
  });
  assert.match(prepared.remoteName!, /^\/sd\/gcodes\/sign-[0-9a-f]{8}\.nc$/);
  const receipt = await room.start(program, 'one');
  // The run takes its id from the operation, which is how the tests below know their own run.
  assert.equal(receipt.status === 'accepted' && receipt.runId, 'qiv-one');
  await room.until(({ activities }) => activities.some(({ kind }) => kind === 'tool-change'));
  const done = await room.untilRun('completed');
  assert.equal(done.run?.program?.name, 'sign.nc');
  // The start can still be looked up by its operation after the run is over.
  const again = await room.session.reconcile({ operationId: 'one', kind: 'start' });
  assert.equal(again.status, 'accepted');

  // The zero lies at machine X -300, so X301 would be machine X 1, beyond the end of the travel.
  const tooWide = await room.prepare('G21 G90\nG0 X301');
  assert.equal(tooWide.status, 'blocked');
  // Blank lines hold nothing to check, so this is refused outright; a blocked program does have
  // checks to show.
  assert.equal((await room.prepare('\n \n')).status, 'refused');
});

test('a program is checked against the travel with the length of each of its tools', async () => {
  const room = await openMillRoom();
  await room.home();
  const { controller } = room.simulator;
  // The order matters: tool 1 has to come last, to be in the spindle when the zero is set.
  for (const tool of [6, 1]) {
    await room.use('tools:tool.change', { tool });
    await room.until(({ state }) => controller.tool === tool && state.status === 'ready');
  }
  controller.position = { x: -100, y: -100, z: -10 };
  await room.use('motion:offset.set', { axes: ['x', 'y', 'z'] });
  await room.until((report) => motionOf(report)?.workOffset.origin?.['z'] === -10);

  // Tool 6 is half a millimetre longer than tool 1, which the zero was set with.
  const reaches = { 'T1 M6\nG0 Z9.8': 'ready', 'T6 M6\nG0 Z9.8': 'blocked' } as const;
  // With the zero at machine Z -10, Z9.8 is -0.2 for tool 1, which fits. Tool 6 has to stand 0.5
  // higher, at 0.3, which is out of the travel.
  for (const [program, status] of Object.entries(reaches)) {
    assert.equal((await room.prepare(program)).status, status, program);
  }
  // The length is applied from each tool change on: tool 6 reaches -0.1 at Z9.4 and tool 1 reaches
  // -0.2 at Z9.8, so both fit in one program.
  const bothTools = 'T6 M6\nG0 Z9.4\nT1 M6\nG0 Z9.8';
  assert.equal((await room.prepare(bothTools)).status, 'ready');
  await room.start(bothTools);
  await room.untilRun('completed');
});

test('somebody fits a tool when the mill asks, each time anew', async () => {
  const room = await openMillRoom();
  await room.home();
  // The number rises with each request, so an answer meant for an earlier one can't release a
  // later one.
  for (const promptId of ['tool-wait-1', 'tool-wait-2']) {
    await room.use('tools:makera.tool.fit');
    await room.until((report) => promptOf(report) === promptId);
    const stale = { promptId: 'tool-wait-0', answer: 'fitted' };
    const refused = await room.use('tools:interaction.respond', stale);
    assert.equal(refused.status === 'rejected' && refused.code, 'MACHINE_ACTION_PROMPT_STALE');
    // The stale answer has left the prompt open, so the right one is still taken.
    const answer = await room.use('tools:interaction.respond', { promptId, answer: 'fitted' });
    assert.equal(answer.status, 'accepted');
    await room.until(({ state }) => state.status === 'ready');
  }
  const changing = await room.use('tools:tool.change', { tool: 3 });
  const activityId = changing.status === 'accepted' ? changing.activityId : undefined;
  // Found by its id, because the two fittings before it may still be in the report as succeeded.
  const changed = await room.until(({ activities }) =>
    activities.some((one) => one.activityId === activityId && one.state === 'succeeded'),
  );
  assert.deepEqual(
    changed.activities.at(-1)?.steps.map(({ state }) => state),
    Array(3).fill('done'),
  );

  // Without a paired probe, the mill halts when it is asked for.
  await room.use('tools:tool.change', { tool: 0 });
  const halted = await room.until(({ state }) => state.status === 'alarm');
  assert.equal(halted.alerts[0]?.code, 'H12');
  await room.use('controller:controller.unlock');
  await room.until(({ state }) => state.status === 'ready');
  room.simulator.faults.failPairing = true;
  // The same command is given again below with the fault gone, so only the fault can be the cause
  // of this refusal.
  assert.equal((await room.use('probe:makera.probe.pair')).status, 'rejected');
  room.simulator.faults.failPairing = false;
  assert.equal((await room.use('probe:makera.probe.pair')).status, 'accepted');
});

test('the probe finds the top of the stock, and misses it without harm to the zero', async () => {
  const room = await openMillRoom();
  await room.home();
  const { controller } = room.simulator;
  const early = await room.use('probe:probe.run');
  // Pairing isn't done yet either, but the tool is what the refusal names.
  assert.match(early.status === 'rejected' ? early.message : '', /Change to tool 0 first/);
  await room.use('probe:makera.probe.pair');
  await room.use('tools:tool.change', { tool: 0 });
  await room.until(({ state }) => controller.tool === 0 && state.status === 'ready');
  // Waits for the activity of this very attempt, as an earlier one stays in the report for a
  // while, and gives the message it ended with.
  const probe = async (state: string) => {
    const receipt = await room.use('probe:probe.run');
    assert(receipt.status === 'accepted', JSON.stringify(receipt));
    const { activityId } = receipt;
    const { activities } = await room.until((report) =>
      report.activities.some((one) => one.activityId === activityId && one.state === state),
    );
    return activities.at(-1)?.message;
  };
  controller.position = { x: -100, y: -100, z: -50 };
  await probe('succeeded');
  // The probe starts at -50 and touches at -60, which becomes the zero. It is then lifted by 5, to
  // the -55 awaited below.
  const set = await room.until((report) => motionOf(report)?.workOffset.origin?.['z'] === -60);
  // Only Z is set by probing, so X keeps the origin it had.
  assert.equal(motionOf(set)?.workOffset.origin?.['x'], 0);
  await room.until(({ state }) => state.status === 'ready' && controller.position.z === -55);

  // The start is now below the -60 where the probe touched before, so it finds nothing on its way
  // down.
  controller.position = { x: -100, y: -100, z: -70 };
  assert.equal(await probe('failed'), 'The probe touched nothing.');
  await room.until(({ state }) => state.status === 'alarm');
  // The zero of the first probing is still there, because the line that sets it is sent only after
  // a touch.
  assert.equal(controller.offsets.get('G54')?.z, -60);
});

test('a program is cut slower while it runs', async () => {
  const room = await openMillRoom();
  await room.home();
  await room.start(rows(200));
  await room.untilRun('running');
  assert.equal((await room.use('feed:level.set', { ratio: 0.5 })).status, 'accepted');
  await room.until(({ components }) =>
    components.some(({ value }) => value.kind === 'level' && value.ratio === 0.5),
  );
});

test('a program is paused, goes on, and is cancelled; one started at the mill is shown as well', async () => {
  const room = await openMillRoom();
  await room.home();
  await room.start(rows(200), 'two');
  await room.untilRun('running');
  await room.use('controller:run.pause', {}, { by: 'agent' });
  const paused = await room.untilRun('paused');
  // Who paused is remembered from the command, as the status says only that the mill is paused.
  assert.deepEqual(paused.run?.paused, { by: 'agent', reason: 'Paused from Qiv' });
  await room.use('controller:run.resume');
  await room.untilRun('running');
  await room.use('controller:run.cancel');
  const cancelled = await room.untilRun('cancelled');
  assert.equal(cancelled.run?.runId, 'qiv-two');
  // The text about queued moves belongs to a run that is still finishing, and must be gone once
  // the run has ended.
  assert.equal(cancelled.run.stage, undefined);

  await room.until(({ state }) => state.status === 'ready');
  await room.start(rows(200), 'three');
  await room.untilRun('running');
  await room.use('controller:run.pause');
  await room.untilRun('paused');
  await room.use('controller:run.cancel');
  // This one is cancelled out of a pause, and the pause must not stay on the ended run.
  const { run } = await room.untilRun('cancelled');
  assert.deepEqual([run?.runId, run?.paused], ['qiv-three', undefined]);

  // Played on the controller itself, past the driver, so the run is known only from the statuses.
  room.simulator.controller.play(rows(100), 1);
  const external = await room.until(({ run }) => run?.origin === 'external');
  assert.match(external.run!.runId, /^external-1-\d+$/);
  const busy = await room.jog({ axis: 'x', direction: -1, feed: 600 });
  // A jog gives either a hold or a receipt with a code, hence the check for the field before it is
  // read.
  assert.equal('code' in busy && busy.code, 'MACHINE_ACTION_RUN_ACTIVE');
});

test('after a cancelled cut, a program that begins sideways waits until the tool is raised', async () => {
  const room = await openMillRoom();
  await room.home();
  const { controller } = room.simulator;
  // A cancelled mill still runs the moves that are queued.
  const row = Array.from({ length: 60 }, (_, at) => `X${59 - at} F60`);
  // The first move goes sideways before anything raises the tool, which is what makes its height
  // matter. The cut then goes from X59 to X0 at Z-2, a second for each millimetre, so a cancel
  // finds many moves queued at full depth.
  const program = ['G0 X60 Y20', 'Z10', 'G1 Z-2 F300', ...row, 'G0 Z10', 'M30'].join('\n');
  // Gives the detail of the check on the bit if there is one, else the status, so one call can be
  // compared with both "ready" and a refusal.
  const stateOf = async () => {
    const prepared = await room.prepare(program);
    const checks = prepared.status === 'refused' ? [] : prepared.checks;
    return checks.find(({ id }) => id === 'bit')?.detail ?? prepared.status;
  };
  // The zero lies on the stock, or on the table below it.
  for (const [z, detail] of [
    [-60, /^The bit is 2 mm below the zero, .*Raise it first\.$/],
    [-63, /^The bit is still where the last job was stopped, .*Raise it first\.$/],
  ] as const) {
    // Position and zero are put back, since the round before has changed both.
    controller.position = { x: -300, y: -200, z: -50 };
    controller.offsets.set('G54', { x: -300, y: -200, z: -60 });
    await eventually(async () => assert.equal(await stateOf(), 'ready'));
    await room.start(program);
    // The zero at -60 and a depth of 2 make -62. Waiting for it makes sure that the cancel leaves
    // the bit in the cut.
    await eventually(() => assert.equal(controller.position.z, -62));
    await room.use('controller:run.cancel');
    await room.untilRun('cancelled');
    // Against a zero of -60 the bit at -62 is 2 mm too low. Against -63 it is 1 mm above, so its
    // height alone would let it pass, and only the memory of the stopped job holds it back.
    controller.offsets.set('G54', { x: -300, y: -200, z });
    await eventually(async () => assert.match(await stateOf(), detail));
    // From -62 this goes to -52, above either zero, and the same program is ready again.
    await room.use('motion:motion.step', { axis: 'z', distance: 10, feed: 600 });
    await eventually(async () => assert.equal(await stateOf(), 'ready'));
  }
});

test('the tool’s height is judged from the zero that the program chooses', async () => {
  const room = await openMillRoom();
  await room.home();
  const { controller } = room.simulator;
  controller.position = { x: -300, y: -200, z: -50 };
  controller.offsets.set('G54', { x: -300, y: -200, z: -60 });
  // At machine Z -50 the bit is 10 mm above the zero of G54 but 5 mm below that of G55.
  controller.offsets.set('G55', { x: -200, y: -200, z: -45 });
  // The position was set behind the driver’s back, so the test waits until a report shows it
  // before a program is judged.
  await room.until((report) => motionOf(report)?.position.machine?.['z'] === -50);
  const statusOf = async (program: string, workOffset: string) =>
    (await room.prepare(program, { workOffset })).status;
  // The form says one zero and the program the other. The program wins both times, or these two
  // results would be swapped.
  assert.equal(await statusOf('G54\nG0 X1', 'G55'), 'ready');
  assert.equal(await statusOf('G55\nG0 X1', 'G54'), 'blocked');
});

test('a place is told from the zero that the program runs from', async () => {
  const room = await openMillRoom();
  await room.home();
  const { controller } = room.simulator;
  controller.offsets.set('G55', { x: -100, y: 0, z: 0 });
  // The form isn't told of G55; only the first line of the program chooses it, and the report has
  // to follow.
  await room.start(`G55\n${'G1 X-9 F600\nX-1\n'.repeat(40)}`);
  await room.until(
    (report) => report.run?.state === 'running' && motionOf(report)?.workOffset.id === 'G55',
  );
  await room.use('controller:run.cancel');
});

test('no spindle is started with no tool in it, but where the laser takes its place', async () => {
  const room = await openMillRoom();
  const { controller } = room.simulator;
  await room.home();
  const statusOf = async (program: string) => (await room.prepare(program)).status;
  const noTool = 'The spindle holds no tool. Change to one first.';
  const prepared = await room.prepare('M3 S9000\nG0 X-1');
  assert(prepared.status !== 'refused');
  // The check before a program and the refusal by hand below give the same sentence.
  assert.equal(prepared.checks.find(({ state }) => state === 'blocked')?.detail, noTool);
  const byHand = await room.use('spindle:spindle.set', { on: true });
  assert.equal(byHand.status === 'rejected' && byHand.message, noTool);
  assert.equal(await statusOf('T1 M6\nM3 S9000'), 'ready');
  // What counts is what the spindle holds when M3 comes: tool 1 has been put away for tool 0 by
  // then.
  assert.equal(await statusOf('T1 M6\nT0 M6\nM3 S9000'), 'blocked');
  assert.equal(await statusOf('M321\nM3 S100\nG0 X-1'), 'ready');

  controller.run('M3 S9000'); // as another application would
  await room.until(({ state }) => state.status === 'alarm');
  // Here the driver had no chance to refuse, and the mill halted by itself.
  assert.equal(controller.halt, 1);
});

test('programs run one after the other, and a cancelled one ends its queued moves first', async () => {
  const room = await openMillRoom();
  await room.home();
  const { controller } = room.simulator;
  for (const operationId of ['one', 'two']) {
    assert.equal((await room.start(rows(3), operationId)).status, 'accepted');
    await room.until(({ run }) => run?.runId === `qiv-${operationId}` && run.state === 'completed');
    // A completed run isn't enough to go on: the next start is refused until the mill is idle.
    await room.until(({ state }) => state.status === 'ready');
  }
  // The moves after the first are 8 mm at 60 mm a minute, so 8 seconds each, and they pile up in
  // the queue.
  await room.start(`G90\n${'G1 X-9 F60\nX-1\n'.repeat(40)}`, 'three');
  await room.until(({ run }) => run?.progress.counters[0]?.current === 3);
  await room.use('controller:run.cancel');
  // The run is finishing from the cancel on, and cancelled only when the queue has been worked
  // off, as the two queue lengths below show.
  const { run } = await room.until((report) => report.run?.state === 'finishing');
  assert.match(run?.stage ?? '', /^Running the queued moves/);
  assert.ok(controller.queue.length > 1);
  await room.untilRun('cancelled');
  assert.equal(controller.queue.length, 0);
});

test('a stop gets through while a program is sent, and nothing starts after it', async () => {
  const room = await openMillRoom();
  await room.home();
  const { controller, files } = room.simulator;
  const { signal } = new AbortController();
  // Not awaited, since the stop has to come in the middle. The program is about 8.5 MB, under the
  // limit of 64, and long enough to still be on its way.
  const sending = room.transfer(rows(500_000));
  await eventually(() => assert.equal(room.simulator.isTakingProgram(), true));
  const homing = await room.use('motion:motion.home');
  assert.equal(homing.status === 'rejected' && homing.message, 'A program is being sent.');
  const stop = { operationId: 'stop', signal };
  const stopped = await room.session.stop(stop);
  assert.equal(stopped.status, 'accepted');
  assert.equal((await sending).status, 'rejected');
  assert.equal(controller.halt, 1);
  // The half that had arrived is not kept as a file.
  assert.equal(files.size, 0);
  await room.until(({ state }) => state.status === 'alarm');
  // With the halt taken away by hand, a stop that was really sent a second time would show as a
  // new halt.
  controller.halt = undefined;
  assert.deepEqual(await room.session.stop(stop), stopped); // known, so nothing is sent again
  assert.equal(controller.halt, undefined);
  await room.home();

  await room.start(rows(200));
  await room.session.stop({ operationId: 'stop again', signal });
  // A run that is ended by a stop counts as cancelled, just like one that was cancelled by
  // command.
  const after = await room.untilRun('cancelled');
  assert.equal(after.checks[0]?.state, 'blocked', 'it wants to be homed');
});

test('a stop that the mill doesn’t hear isn’t called done, nor its program cancelled', async () => {
  const { signal } = new AbortController();
  // The mill answers nothing in either case, so the receipt can only be "unknown". What differs is
  // whether the stop reached it, and that shows only once there is a link again.
  const tryWith = async (hears: boolean) => {
    const room = await openMillRoom();
    await room.home();
    await room.start(rows(20));
    await room.untilRun('running');
    const { simulator } = room;
    simulator.faults.isSilent = true; // and it works on without being asked for its status
    simulator.faults.isDeaf = !hears;
    const stopping = room.session.stop({ operationId: 'stop', signal });
    assert.equal((await stopping).status, 'unknown');
    // Nobody asks for the status now, so the controller is stepped by hand until it has no program
    // left.
    while (simulator.controller.player) simulator.controller.step(1000);
    // The order matters: the mill must hear again before the link drops, or the new link would
    // find it deaf.
    simulator.faults.isDeaf = false;
    simulator.drop(); // the next link hears it
    simulator.faults.isSilent = false;
    const after = await room.until(({ run }) => run?.endedAt !== undefined);
    // If the stop went unheard, the program may have run to its end unseen, so calling it
    // cancelled would be untrue.
    assert.equal(after.run?.state, hears ? 'cancelled' : 'unknown');
    const again = await room.session.stop({ operationId: 'again', signal });
    assert.equal(again.status, 'accepted');
  };
  const tryByHand = async () => {
    const room = await openMillRoom();
    const { controller, faults } = room.simulator;
    // Put in directly, because the spindle isn't started without a tool.
    controller.tool = 1;
    await room.home();
    await room.use('spindle:spindle.set', { on: true, seconds: 600 });
    await room.until(({ state }) => state.status === 'active');
    faults.isSilent = true;
    faults.isDeaf = true;
    const unheard = await room.use('spindle:spindle.set', { on: false });
    assert.equal(unheard.status, 'unknown');
    faults.isSilent = false;
    faults.isDeaf = false;
    // The command that got no answer doesn't stand in the way of giving it again.
    const heard = await room.use('spindle:spindle.set', { on: false });
    assert.equal(heard.status, 'accepted');
    assert.equal(room.simulator.controller.spindle.current, 0);
  };
  // They can run side by side because each opens a room of its own; the signal that two of them
  // share is never aborted.
  await Promise.all([tryWith(true), tryWith(false), tryByHand()]);
});

test('a program that arrives damaged, or not at all, isn’t started', async () => {
  const room = await openMillRoom();
  await room.home();
  room.simulator.faults.damagePacket = true;
  const damaged = await room.transfer(rows(10));
  assert.equal(damaged.status === 'rejected' && damaged.code, 'MACHINE_ACTION_PROVIDER_REJECTED');
  // Left running so that the link can be dropped halfway.
  const sending = room.transfer(rows(500_000));
  await eventually(() => assert.equal(room.simulator.isTakingProgram(), true));
  room.simulator.drop();
  const dropped = await sending;
  assert.match(dropped.status === 'rejected' ? dropped.message : '', /link dropped/);
  assert.equal(room.simulator.files.size, 0);
  const back = await room.until(({ connection }) => connection === 'connected');
  // Losing the link doesn't cost the homing, while a stop does.
  assert.equal(back.checks[0]?.state, 'passed', 'it still knows where it is');
});

test('a link that drops while the mill is asked about itself is opened again', async () => {
  const simulator = createCarveraSimulator({ stepPerAsk: 250 });
  let opened = 0;
  const open = () => {
    const stream = simulator.open();
    opened += 1;
    // Only the first stream is tampered with, so the second attempt can succeed.
    if (opened > 1) return stream;
    let written = 0;
    // The first write goes through. From the second on, the link is dropped before the bytes are
    // passed to the stream, so the mill is lost between two questions.
    const write = async (bytes: Uint8Array) => {
      written += 1;
      if (written > 1) simulator.drop();
      await setImmediate(); // by then the end of the link has been heard
      return stream.write(bytes);
    };
    return { ...stream, write };
  };
  const provider = createSimulatedCarvera(async () => ({ ...simulator, open }), 10)();
  const room = await enterMillRoom(provider, simulator);
  // The second opening comes without anybody asking for it, and the homing that follows proves
  // that the new link works.
  await eventually(() => assert.equal(opened, 2));
  await room.home();
});

test('a mill set to inches is shown and checked in millimetres', async () => {
  const room = await openMillRoom({ inches: true });
  await room.home();
  // These are 2 inches and 1 inch, so a value that was left unconverted would show as -2 or -1.
  room.simulator.controller.position = { x: -50.8, y: -25.4, z: -25.4 };
  await room.use('motion:offset.set', { axes: ['x', 'y', 'z'] });
  const set = await room.until((report) => motionOf(report)?.workOffset.origin?.['x'] === -50.8);
  assert.deepEqual(motionOf(set)?.position.machine, { x: -50.8, y: -25.4, z: -25.4 });
  // From the zero at -50.8, X50 ends at -0.8, inside the travel, and X51 at 0.2, outside it.
  assert.equal((await room.prepare('G21 G90\nG0 X50')).status, 'ready');
  assert.equal((await room.prepare('G21 G90\nG0 X51')).status, 'blocked');

  // The mill is left in inches and relative moves, and the program names neither units nor mode,
  // so it would inherit both.
  room.simulator.controller.run('G20 G91'); // as somebody may have left it
  assert.equal((await room.prepare('G0 X10\nG0 X20')).status, 'ready');
  await room.start('G0 X10\nG0 X20');
  await room.untilRun('completed');
  // Taken as absolute millimetres, X20 ends 20 from the zero. Relative moves would have ended at
  // 30, and inches far beyond.
  assert.equal(room.simulator.controller.position.x, 20 - 50.8);
});

test('a jog goes on while it is renewed, keeps to the travel, and no further after a stop', async () => {
  const room = await openMillRoom();
  await room.home();
  const { controller } = room.simulator;
  const outwards = await room.jog({ axis: 'x', direction: 1, feed: 600 });
  assert('extend' in outwards);
  await outwards.release();
  // After homing, X can't go any further outwards, so the hold is granted but no move is queued
  // for it.
  assert.equal(controller.queue.length, 0, 'it stands at the end of its travel');

  const hold = await room.jog({ axis: 'x', direction: -1, feed: 5000 });
  assert('extend' in hold);
  // Only one hold is given at a time, even for another axis.
  const second = await room.jog({ axis: 'y', direction: -1, feed: 600 });
  assert.equal('code' in second, true);
  // Each retry renews the hold, and that is what keeps the mill moving until it is past -100.
  await eventually(async () => {
    await hold.extend();
    assert(controller.position.x < -100);
  });
  await room.session.stop({ operationId: 'stop', signal: new AbortController().signal });
  await room.until(({ state }) => state.status === 'alarm');
  await room.use('controller:controller.unlock');
  await room.until(({ state }) => state.status === 'ready');
  const { x } = controller.position;
  // The hold is older than the stop. Renewing it must not move the mill, even though the mill is
  // unlocked and ready again.
  await hold.extend();
  await hold.extend();
  assert.equal(controller.position.x, x);
  assert.equal((await hold.release()).status, 'accepted');
});

test('a tap moves the mill by a hair, and a step by its length, no further than the travel', async () => {
  const room = await openMillRoom();
  await room.home();
  const { controller } = room.simulator;
  const step = (distance: number) =>
    room.use('motion:motion.step', { axis: 'z', distance, feed: 600 });
  // The small steps follow at once without waiting for the mill to rest, and none may be lost: 10
  // + 3 × 0.1 = 10.3.
  for (const distance of [-10, -0.1, -0.1, -0.1]) {
    assert.equal((await step(distance)).status, 'accepted');
  }
  assert.equal(controller.position.z.toFixed(3), '-10.300');
  await room.until(({ state }) => state.status === 'ready');
  const tap = await room.jog({ axis: 'z', direction: -1, feed: 600 });
  assert('extend' in tap, JSON.stringify(tap));
  // Released at once, the jog still moves 0.5 mm, from -10.3 to -10.8.
  await tap.release();
  await room.until(() => controller.queue.length === 0);
  assert.equal(controller.position.z.toFixed(3), '-10.800');
  assert.equal((await step(10)).status, 'accepted');
  // The step before ended at -0.8, so a full 10 mm would leave the travel. The step is accepted
  // but cut short at the end.
  assert.equal((await step(10)).status, 'accepted');
  // Nothing is left of the travel now, so even a tenth is refused. The mill never ran into its
  // limit, as the missing halt shows.
  const beyond = await step(0.1);
  assert.equal(beyond.status === 'rejected' && beyond.message, 'Z is at its end.');
  assert.equal(controller.halt, undefined);
});
