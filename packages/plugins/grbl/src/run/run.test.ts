/*
 * Runs whole jobs on a simulated Grbl controller and checks what reaches the machine, what the
 * person is told and where everything ends. Most tests take the same path: open a homed workshop,
 * load a program, wait until the controller is held, press Play, and wait for a state of the run.
 * Without the wait for the hold, Play could be pressed before there is anything to let go on.
 * Results are read from the simulator itself as well as from the reports, so a wrong report can't
 * hide a wrong move. Places there count from the machine's own zero, so X1 in a program ends at
 * 101.
 */
import assert from 'node:assert/strict';
import { eventually } from '@zorlen/core/testing';
import type { MachineSnapshot } from '@zorlen/runtime/machines';
import type { Position } from '@zorlen/runtime/machines/gcode';
import { onTestFinished, test, vi } from 'vitest';
import { GrblController } from '../controller/controller.ts';
import { openWorkshop, type Workshop } from '../fixtures/workshop.ts';
import { grblRealtime } from '../protocol/realtime.ts';
import { grblDemoProgram } from '../simulator/demo-program.ts';

const positionOf = ({ components }: MachineSnapshot) => {
  const motion = components.find(({ componentId }) => componentId === 'motion')?.value;
  return motion?.kind === 'motion' ? motion.position.machine : undefined;
};
/**
 * The button on the machine's lid. Going on from the screen is another action, and before the
 * start it doesn't replace this one.
 */
const play = 'controller:grbl-simulator.lid.press';
const zero = { x: 100, y: 100, z: -40 };

async function openReadyWorkshop(): Promise<Workshop> {
  const shop = await openWorkshop();
  await shop.home();
  // Written straight into the simulator. The plugin doesn't hear of it through this, so tests that
  // need it known at once select the offset first.
  shop.grbl.offsets.set('G54', zero);
  return shop;
}

/** Waits until the controller tells again that it is on hold: watchers only hear of what changes. */
async function untilHeld({ grbl }: Workshop): Promise<void> {
  const { promise, resolve } = Promise.withResolvers<void>();
  const forget = grbl.onLine((line) => {
    // Grbl reports "Hold:0" when it has come to rest and can go on, and "Hold:1" while it is still
    // slowing down.
    if (line.startsWith('<Hold:0')) resolve();
  });
  await promise;
  // Without this, the listener would stay on the simulator for the rest of the test.
  forget();
}

test('a program waits for Play and for its second bit, and ends', async () => {
  const shop = await openReadyWorkshop();
  const { grbl, use } = shop;
  assert.equal((await shop.load(grblDemoProgram())).status, 'accepted');
  const waiting = await shop.untilRun('starting');
  assert.equal(waiting.run?.stage, 'Waiting for Play on the controller');
  // Before the start somebody has to be at the machine, so resuming from afar is refused.
  const resumed = await use('controller:run.resume');
  assert.equal(resumed.status === 'rejected' && resumed.code, 'MACHINE_ACTION_PERSON_REQUIRED');
  // A run that still waits for Play already keeps other jobs out.
  const again = await shop.load('G0X1');
  assert.equal(again.status === 'rejected' && again.code, 'MACHINE_ACTION_RUN_ACTIVE');
  await shop.until(({ state }) => state.status === 'held');
  // Up to here the router hasn't started and the bit hasn't left the top.
  assert.deepEqual([grbl.spindle, grbl.machine.z], ['M5', 0]);

  await use(play);
  const paused = await shop.untilRun('paused');
  assert.deepEqual(paused.run?.paused, { by: 'program', reason: 'Tool change: fit bit T2' });
  // The counter rests at 63 during the change: feed first waits for the answers to what it has
  // sent, and takes up the line with the change only after it.
  assert.equal(paused.run?.progress.counters[0]?.current, 63);
  // The bit change goes on by its own two prompts. Resuming past them would cut with a bit whose
  // height nobody has measured.
  const early = await use('controller:run.resume');
  assert.equal(early.status === 'rejected' && early.message, 'Finish the bit change first.');
  await shop.answer('continue');
  await shop.answer('done');
  const { run } = await shop.untilRun('completed');
  assert.equal(run?.progress.fraction, 1);
  // The simulated bit kept its length, so measuring again has to give the same zero.
  assert.deepEqual(grbl.offsets.get('G54'), zero);
});

test('a bit change leaves a program in inches, relative and within an arc as it found it', async () => {
  const shop = await openReadyWorkshop();
  // In inches: X1 Y1, then a half circle to X2, the change, another to X3, and at last an absolute
  // move to Y2. The line after the change names no motion, so feed has to put G2 before it, as the
  // change itself moves in other modes.
  const { grbl } = shop;
  // Two half circles, with the bit changed between them.
  const program = 'G20\nG0X1Y1\nG91\nG2X1I.5F40\nT2M6\nX1I.5\nG90\nG1Y2';
  await shop.load(program);
  await shop.until(({ state }) => state.status === 'held');
  await shop.use(play);
  await shop.answer('continue');
  await shop.answer('done');
  await shop.untilRun('completed');
  assert.deepEqual(grbl.offsets.get('G54'), zero);
  const { x, y } = grbl.machine;
  // Back to inches from the zero, rounded so that the sum of the arcs doesn't fail by a tiny
  // fraction.
  const work = [x - zero.x, y - zero.y].map((value) => Number((value / 25.4).toFixed(4)));
  assert.deepEqual(work, [3, 2]);
  // A feed of 40 inches a minute is 1016 mm a minute. A change that left the controller in
  // millimetres would show here.
  assert.deepEqual([grbl.scale, grbl.feed], [25.4, 40 * 25.4]);
});

test.for([40, 75, 100])(
  'a bit change after a pocket cuts as deep as before, with the stock %i mm below the top',
  async (depth) => {
    // The pocket is there from the start, 10 mm below the rest, since the simulator asks this
    // function for the height and nothing is carved.
    const isPocket = ({ x, y }: Position) => x > 120 && x < 180 && y > 120 && y < 180;
    const stockTop = (place: Position) => (isPocket(place) ? -depth - 10 : -depth);
    const shop = await openWorkshop({ stockTop });
    await shop.home();
    const { grbl, use } = shop;
    grbl.machine = { x: 100, y: 100, z: 0 };
    // The zero is set from the place that was told last, so the new one has to arrive first.
    await shop.until((report) => positionOf(report)?.['x'] === 100);
    assert.equal((await use('motion:offset.set', { axes: ['x', 'y'] })).status, 'accepted');
    await use('touch-plate:probe.run');
    await shop.answer('continue');
    await shop.answer('done');

    await shop.until(({ state }) => state.status === 'ready');
    // X50 Y50 is 150, 150 on the machine, within the pocket. The bit is changed at X60, where
    // probing straight down would find the floor and put the zero 10 mm too low.
    await shop.load('G0X50Y50Z5\nG1Z-10F2000\nG1X60\nG0Z5\nT2M6\nG0Z5\nG1Z-1F2000');
    await shop.until(({ state }) => state.status === 'held');
    await use(play);
    const asked = await shop.until(({ activities: [now] }) => now?.awaiting !== undefined);
    // The machine has gone back to where Z was first found, outside the pocket, and asks for the
    // plate there.
    assert.deepEqual(grbl.machine, { x: 100, y: 100, z: -5 });
    assert.match(asked.activities[0]?.awaiting?.label ?? '', /the plate under it\.$/);
    await shop.answer('continue');
    await shop.answer('done');
    await shop.untilRun('completed');
    // It returns to X60 Y50 and cuts 1 mm below the old top: with the stock at 40 mm, that is -41
    // and not -51.
    assert.deepEqual(grbl.machine, { x: 160, y: 150, z: -depth - 1 });
  },
);

test('after a cancel the position is still known, and nothing of the program comes any more', async () => {
  const shop = await openReadyWorkshop();
  const { grbl, use } = shop;
  // At 1 mm a minute each of these moves takes over an hour and a half, so the job can't end
  // before it is cancelled.
  await shop.load(`G0X100\nF1\n${'G1X200\nG1X100\n'.repeat(200)}`);
  await shop.until(({ state }) => state.status === 'held');
  await use(play);
  await shop.untilRun('running');
  assert.equal((await use('controller:run.pause')).status, 'accepted');
  const paused = await shop.untilRun('paused');
  assert.deepEqual(paused.run?.paused, { by: 'person', reason: 'Paused from Qiv' });
  await use('controller:run.resume');
  await shop.untilRun('running');
  assert.equal((await use('controller:run.cancel')).status, 'accepted');
  const { components } = await shop.untilRun('cancelled');
  const motion = components.find(({ componentId }) => componentId === 'motion')?.value;
  // A reset in the middle of a move costs Grbl its position, so this holds only if the machine was
  // at rest before.
  assert.equal(motion?.kind === 'motion' && motion.trust, 'kept');
  // Neither unread bytes nor planned moves are left that could still be carried out.
  assert.deepEqual([grbl.rx, grbl.planner.length, grbl.state], ['', 0, 'Idle']);
});

test('of two jobs that are started at once, one runs', async () => {
  const shop = await openReadyWorkshop();
  // Neither waits for the other, so the second comes while the first is still being taken on.
  // Either may win, hence the sorted comparison below.
  const receipts = await Promise.all([shop.load('G0X1'), shop.load('G0X2')]);
  const codes = receipts.map((one) => (one.status === 'rejected' ? one.code : one.status));
  assert.deepEqual(codes.toSorted(), ['MACHINE_ACTION_RUN_ACTIVE', 'accepted']);
});

/** Begins a program that takes long, with the router on. */
async function openBusyWorkshop(): Promise<Workshop> {
  const shop = await openReadyWorkshop();
  // The slow feed keeps the machine moving for as long as a test needs it.
  await shop.load(`S9000M3\nF1\n${'G1X200\nG1X100\n'.repeat(200)}`);
  await shop.until(({ state }) => state.status === 'held');
  await shop.use(play);
  // Both have to be true: the router is on and the machine is moving, so that stopping has
  // something to stop.
  await shop.until(() => shop.grbl.spindle === 'M3' && shop.grbl.state === 'Run');
  return shop;
}

test('who closes the connection leaves no router turning, and nothing that Play would go on with', async () => {
  const { grbl, session } = await openBusyWorkshop();
  await session.close();
  // Moves left in the planner would start with the next press of Play, with nobody connected to
  // watch them.
  assert.deepEqual([grbl.spindle, grbl.rx, grbl.planner.length], ['M5', '', 0]);
});

test('a reset that noise swallows is repeated, and a stop that wasn’t heard is not told as one', async () => {
  // With one reset lost, the repeated one stops the router. With two lost, the cancel has given
  // up, and must say that it doesn't know rather than that it worked.
  for (const [swallowed, status, spindle] of [
    [1, 'accepted', 'M5'],
    [2, 'unknown', 'M3'],
  ] as const) {
    const { grbl, use } = await openBusyWorkshop();
    const reset = grbl.reset.bind(grbl);
    let count = 0;
    grbl.reset = () => {
      count += 1;
      // The first ones are counted and dropped, and later ones reach the real reset.
      if (count > swallowed) reset();
    };
    assert.equal((await use('controller:run.cancel')).status, status);
    assert.equal(grbl.spindle, spindle);
  }
});

test('an idle machine whose router turns on is not told as stopped', async () => {
  const { grbl, session } = await openReadyWorkshop();
  // Switched on without any job, so being idle is no proof that the router stands still.
  grbl.spindle = 'M3';
  const hear = grbl.realtime.bind(grbl);
  const { feedHold, reset } = grblRealtime;
  // For a hold or a reset this gives true without passing the byte on, so the sender sees nothing
  // amiss while the machine hears nothing.
  grbl.realtime = (byte) => byte === feedHold || byte === reset || hear(byte);
  const { signal } = new AbortController();
  assert.equal((await session.stop({ operationId: 'unheard', signal })).status, 'unknown');
  assert.equal(grbl.spindle, 'M3');
  // Once the bytes arrive again, the same call has to stop the router and may say so.
  grbl.realtime = hear;
  assert.equal((await session.stop({ operationId: 'heard', signal })).status, 'accepted');
  assert.equal(grbl.spindle, 'M5');
});

test('after a program that never switches them off, the router and the coolant are off', async () => {
  const shop = await openReadyWorkshop();
  await shop.load('S9000M3\nM8\nG0X1');
  await shop.until(({ state }) => state.status === 'held');
  await shop.use(play);
  await shop.untilRun('completed');
  // The program leaves both on. That they are off comes from the M5M9 that feed sends at the end.
  assert.deepEqual([shop.grbl.machine.x, shop.grbl.spindle, shop.grbl.flood], [101, 'M5', false]);
});

test('a program that can’t be fed on ends with the router off', async () => {
  // Taken before the spy replaces it. Looked up later, it would be the spy, which would call
  // itself without end.
  const { transmit } = GrblController.prototype;
  const broken = vi.spyOn(GrblController.prototype, 'transmit');
  // The spy sits on the prototype that all controllers share, so it would break later tests if it
  // stayed.
  onTestFinished(() => broken.mockRestore());
  // A plain function and not an arrow, since the real transmit needs the controller as its "this".
  broken.mockImplementation(function send(this: GrblController, line) {
    if (line === 'G0X7') throw new Error('Out of paper');
    return transmit.call(this, line);
  });
  const shop = await openReadyWorkshop();
  await shop.load('S9000M3\nG0X1\nG0X7');
  await shop.until(({ state }) => state.status === 'held');
  await shop.use(play);
  const { run } = await shop.untilRun('failed');
  assert.equal(run?.stage, 'Out of paper');
  // The run may be told as failed before the router has been switched off, so this waits for it.
  await shop.until(() => shop.grbl.spindle === 'M5');
});

test('a bit change whose modes get lost on the line ends the run, which would go on in others', async () => {
  const shop = await openReadyWorkshop();
  const { grbl } = shop;
  const say = grbl.say.bind(grbl);
  grbl.say = (line) => {
    // "[GC:" begins Grbl's answer about its current modes. Without it, nobody can put back the
    // inches that the program relies on.
    if (!line.startsWith('[GC:')) say(line);
  };
  await shop.load('G20\nG0X1\nT2M6\nX2');
  await shop.until(({ state }) => state.status === 'held');
  await shop.use(play);
  const { activities } = await shop.untilRun('cancelled');
  assert.equal(activities[0]?.message, 'The controller did not answer.');
  // X1 was one inch, 25.4 mm. The X2 after the change never ran, as in millimetres it would have
  // gone elsewhere.
  assert.equal(grbl.machine.x, zero.x + 25.4);
});

test('where a program waits, it says what there is to do, and goes on from here and at the machine', async () => {
  const shop = await openReadyWorkshop();
  const { grbl, use } = shop;
  // The words may stand on the line of the M0 itself or on one before it, and both ways are tried.
  await shop.load('G0X1\nM0 (Turn the part)\nG0X2\n(Remove the clamp)\nM0\nG0X3');
  await shop.until(({ state }) => state.status === 'held');
  await use(play);
  for (const [message, goOn] of [
    ['Turn the part', 'controller:run.resume'],
    ['Remove the clamp', play],
  ] as const) {
    await shop.until(({ run }) => run?.paused?.reason === message);
    // The reason is told with the answer to the line before the M0, so the machine may still be
    // moving then. Going on has to wait until it holds.
    await untilHeld(shop);
    assert.equal((await use(goOn)).status, 'accepted');
  }
  await shop.untilRun('completed');
  assert.equal(grbl.machine.x, zero.x + 3);
});

test('a refused line pauses the run until somebody lets it go on, also at the machine', async () => {
  const shop = await openReadyWorkshop();
  const { use } = shop;
  await shop.load('G0X1\n(the next line is wrong)\nG1X5\nG0X2\nG0X3');
  await shop.until(({ state }) => state.status === 'held');
  await use(play);
  const first = await shop.untilRun('paused');
  assert.deepEqual(first.run?.paused, {
    by: 'machine',
    reason: 'Line 3: No feed rate has been set.',
  });
  assert.deepEqual(
    first.alerts.map(({ code, remedies }) => [code, remedies?.length]),
    [['error:22', 2]],
  );
  await untilHeld(shop);
  await use(play);
  const { run } = await shop.untilRun('completed');
  assert.equal(run?.progress.counters[0]?.total, 4);
  // Going on means after the refused line: X5 is left out, and X2 and X3 follow.
  assert.equal(shop.grbl.machine.x, zero.x + 3);
});

test('an answer that is lost on the line pauses the run, and it can go on', async () => {
  const shop = await openReadyWorkshop();
  const { grbl, use } = shop;
  await shop.load('G0X1\nG0X2\nG0X3');
  await shop.until(({ state }) => state.status === 'held');
  const say = grbl.say.bind(grbl);
  // Put in place after the hold, so that no answer from the time before Play is lost. It takes
  // itself off again with the first "ok".
  grbl.say = (line) => {
    if (line !== 'ok') return say(line);
    grbl.say = say; // only the first one is lost
  };
  await use(play);
  const { run } = await shop.untilRun('paused');
  assert.match(run?.paused?.reason ?? '', /was lost$/);
  await untilHeld(shop);
  assert.equal((await use('controller:run.resume')).status, 'accepted');
  await shop.untilRun('completed');
  // The later lines still arrive at their places, so one lost answer hasn't put the rest out of
  // step.
  assert.equal(grbl.machine.x, zero.x + 3);
});

// Each row names bits in comments alone. T1 comes before any move to the work and mustn't pause
// the run, and the move with G53 in the second row doesn't count as one. T2 comes after such a
// move and must.
test.for([
  '( M6 T1 )\nG0X1\n( M6 T2 )\nG0X2',
  'G53G0Z-5\r\nM0 ;T1\r\nG0X1\r\nM0 ;T2\r\nG0X2\r\n',
  'G0X1\nM00 (T2)\nG0X2',
])('a bit change that is told to people alone pauses the job, too: %j', async (program) => {
  const shop = await openReadyWorkshop();
  await shop.load(program);
  await shop.until(({ state }) => state.status === 'held');
  await shop.use(play);
  const { run } = await shop.untilRun('paused');
  assert.deepEqual(run?.paused, { by: 'program', reason: 'Tool change: fit bit T2' });
});

test('the router and the coolant wait for Play, and never start after a cancel', async () => {
  const shop = await openReadyWorkshop();
  await shop.load('T1M6\nS18000M3\nG0X1');
  await shop.until(({ state }) => state.status === 'held');
  await shop.use('controller:run.cancel');
  await shop.untilRun('cancelled');
  // Looks through all lines that the controller has received, as a router that was switched on and
  // off again would leave M5 behind too.
  assert.equal(
    shop.grbl.lines.some((line) => line.includes('M3')),
    false,
  );
  assert.equal(shop.grbl.spindle, 'M5');
});

test('an alarm in the middle of a bit change ends the run, and the next one moves to its places', async () => {
  const shop = await openReadyWorkshop();
  const { grbl, use } = shop;
  await shop.load('G0X10\nT2M6\nG0X20');
  await shop.until(({ state }) => state.status === 'held');
  await use(play);
  await shop.until(({ activities: [now] }) => now?.awaiting !== undefined);
  grbl.drift = { ...grbl.drift, z: 120 }; // so far above the plate that the probe misses it
  await shop.answer('continue');
  const failed = await shop.untilRun('failed');
  assert.equal(failed.run?.stage, 'The probe did not touch the plate.');
  assert.equal(failed.activities[0]?.state, 'failed');
  // A probe that missed must leave the old zero alone.
  assert.deepEqual(grbl.offsets.get('G54'), zero);
  // The broken change has left the controller in relative mode, which the next program doesn't
  // know of.
  assert.equal(grbl.isAbsolute, false);

  await use('controller:controller.unlock');
  await shop.until(({ state }) => state.status === 'ready');
  // This program names no mode. It is refused at first, since Z hasn't been found since the bit
  // change began.
  const early = await shop.load('Z10\nX30');
  assert.match(
    early.status === 'rejected' ? early.message : '',
    /^The bit was changed after the Z/,
  );
  await use('motion:offset.set', { axes: ['z'] });
  await shop.load('Z10\nX30');
  await shop.until(({ state }) => state.status === 'held');
  await use(play);
  await shop.untilRun('completed');
  // X30 is taken as a place and not as a step from where the change ended, so the relative mode
  // didn't reach this job.
  assert.equal(grbl.machine.x, zero.x + 30);
});

test('a program that asks for a bit change without naming one tells nothing of the bit', async () => {
  const shop = await openReadyWorkshop();
  // The M6 comes before any move, so feed doesn't stop for it but notes a bit without a number.
  // What is fitted is then unknown, and isn't taken to be T0.
  await shop.load('M6\nG0X1');
  await shop.until(({ state }) => state.status === 'held');
  await shop.use(play);
  await shop.untilRun('completed');
  const prepared = await shop.prepare('T1M6\nG0X2');
  assert(prepared.status !== 'refused');
  const { detail } = prepared.checks.find(({ id }) => id === 'first-bit') ?? {};
  assert.match(detail ?? '', /Qiv doesn’t know which one is fitted\.$/);
});

test('a program that only names its bit is compared with the fitted one, which then counts as that', async () => {
  const shop = await openReadyWorkshop();
  const run = async (program: string) => {
    // Prepared before the run, since the run itself changes which bit counts as fitted.
    const prepared = await shop.prepare(program);
    await shop.load(program);
    await shop.until(({ state }) => state.status === 'held');
    await shop.use(play);
    await shop.untilRun('completed');
    assert(prepared.status !== 'refused');
    return prepared.checks.find(({ id }) => id === 'first-bit')?.detail;
  };
  await run('T1M6\nG0X1');
  assert.match((await run('T3\nG0X2')) ?? '', /begins with bit T3, and T1 was fitted last\./);
  // The T3 before had no M6, but running the program was enough for it to count as fitted.
  assert.equal(await run('T3\nG0X3'), undefined);
});

test.for(['T3\nG0X2', 'T3M6\nG0X2'])(
  'whoever calls off %j before Play is told of its bit the next time as well',
  async (program) => {
    const shop = await openReadyWorkshop();
    await shop.load('T1M6\nG0X1');
    await shop.until(({ state }) => state.status === 'held');
    await shop.use(play);
    await shop.untilRun('completed');
    await shop.load(program);
    // The line with the bit sends nothing and is counted at once, before Play. So feed is already
    // past it when the run is called off, and still mustn't have noted the bit.
    await shop.until(({ run }) => run?.progress.counters[0]?.current === 1);
    await shop.use('controller:run.cancel');
    await shop.untilRun('cancelled');
    const prepared = await shop.prepare(program);
    assert(prepared.status !== 'refused');
    const { detail } = prepared.checks.find(({ id }) => id === 'first-bit') ?? {};
    assert.match(detail ?? '', /T1 was fitted last/);
  },
);

test('whoever lets another bit cut from the old Z zero is told of it until Z is found with that bit', async () => {
  const shop = await openReadyWorkshop();
  await shop.use('motion:offset.select', { workOffset: 'G54' }); // Qiv hears where that lies
  const run = async (tool: string) => {
    const program = `${tool}\nG53G0Z0\nG0X1\nZ5`;
    const prepared = await shop.prepare(program);
    // Another bit is worth a warning but doesn't block, so each of these programs can be run.
    assert(prepared.status === 'ready');
    await shop.load(program);
    await shop.until(({ state }) => state.status === 'held');
    await shop.use(play);
    await shop.untilRun('completed');
    const bits = prepared.checks.filter(({ id }) => ['first-bit', 'zero-bit'].includes(id));
    // Cuts each text down to its sentence about the bit, so that a row shows which warnings came
    // and in which order.
    return bits.map(({ detail }) => /T\d was fitted [^.]*\./.exec(detail!)?.[0]);
  };
  const setZ = () => shop.use('motion:offset.set', { axes: ['z'] });
  await shop.use('tools:tool.change', { tool: 2 });
  await shop.answer('continue');
  await shop.answer('done');
  await shop.until(({ state }) => state.status === 'ready');
  assert.deepEqual(await run('T2M6'), []);
  // One warning and not two: whoever is asked to fit T1 is asked to probe with it as well, so the
  // zero isn't complained of separately.
  assert.deepEqual(await run('T1M6'), ['T2 was fitted last.']);
  const isOfOther = 'T1 was fitted after the Z zero of G54 was found.';
  // T1 now counts as fitted, but the zero is still that of T2. Running the program has settled the
  // first question and not the second.
  assert.deepEqual(await run('T1M6'), [isOfOther]);
  // A program that names no bit is compared by the one that is fitted.
  assert.deepEqual(await run(''), [isOfOther]);
  await setZ();
  assert.deepEqual(await run('T1M6'), []);

  await setZ(); // with T3, which was fitted by hand
  assert.deepEqual(await run('T3M6'), ['T1 was fitted last.']);
  // Z was set between the two jobs, so it counts for the bit that the next program took, and
  // nothing is left to tell.
  assert.deepEqual(await run('T3M6'), []);
});

test.for([true, false])(
  'with the bit on the zero, programs don’t draw a line there before they raise it (homing switches: %s)',
  async (homingSwitches) => {
    // Without homing the position isn't trusted, but the bit's height above a zero that was just
    // set can still be judged.
    const shop = await openWorkshop({ homingSwitches });
    if (homingSwitches) await shop.home();
    await shop.use('motion:motion.step', { axis: 'z', distance: -10, feed: 3000 });
    await shop.until((report) => positionOf(report)?.['z'] === -10);
    // All three axes become zero where the bit stands, so a move sideways would drag it over the
    // stock.
    await shop.use('motion:offset.set', { axes: ['x', 'y', 'z'] });
    const program = 'G0X10\nZ5\nG1Z-1F100';
    const prepared = await shop.prepare(program);
    assert(prepared.status === 'blocked');
    const { detail } = prepared.checks.find(({ id }) => id === 'bit')!;
    assert.equal(
      detail,
      'The bit stands on the zero, and the program first moves sideways. Raise it first.',
    );
    assert.equal((await shop.load(program)).status, 'rejected');
    // Moving by the machine's own places is no way around it, as the bit still goes sideways
    // before it rises.
    assert.equal((await shop.prepare('G53G0X-10\nG0Z5')).status, 'blocked');
    // Programs that look alike but may start from the zero: the first one's sideways move goes
    // nowhere, and the others have a purpose there or go to a stored place first.
    const others = [
      `G0X0Y0\nZ5\n${program}`,
      'G28\nG0X10\nZ5',
      'G1Z-1F100\nX10', // a cut from where the bit stands
      'G0X10\nG1Y5F100\nG0Z-1\nG1X0', // a laser that was focused there
      'G91\nG38.2X10F100\nG0X-2\nZ10',
    ];
    for (const other of others) assert.equal((await shop.prepare(other)).status, 'ready', other);
  },
);

test('a job is prepared with what stands against it', async () => {
  const shop = await openWorkshop();
  const states = async (program: string) => {
    const prepared = await shop.prepare(program);
    assert(prepared.status !== 'refused');
    // The whole list is compared in its order, so this also holds prepareJob to the order in which
    // it lists the checks.
    return [prepared.status, ...prepared.checks.map(({ id, state }) => `${id} ${state}`)];
  };
  // Before homing the position isn't trusted. The travel is therefore unknown, not blocked.
  assert.deepEqual(await states('G0X1'), [
    'blocked',
    'position blocked',
    'alarm blocked',
    'dialect passed',
    'travel unknown',
    'idle passed',
  ]);
  await shop.home();
  assert.equal((await states(grblDemoProgram()))[0], 'blocked'); // its zero lies at the travel's end
  await shop.use('motion:offset.set', { axes: ['x', 'y'] });
  // The bit change comes after the first move, so it asks for attention during the job and not for
  // a bit to be fitted beforehand.
  assert.deepEqual(await states('G0X1Y1\nT1M6'), [
    'ready',
    'position passed',
    'alarm passed',
    'dialect passed',
    'tool-changes attention',
    'travel passed',
    'idle passed',
  ]);
  // G92 shifts all work places, so X1 now lies 900 mm further on, beyond the travel.
  shop.grbl.g92 = { x: 900, y: 0, z: 0 }; // an earlier program has left it
  await shop.use('motion:offset.select', { workOffset: 'G54' });
  assert.ok((await states('G0X1Y1')).includes('travel blocked'));

  const lowered = { axis: 'z', distance: -10, feed: 3000 };
  assert.equal((await shop.use('motion:motion.step', lowered)).status, 'accepted');
  await shop.until((report) => positionOf(report)?.['z'] === -10);
  // The travel is still blocked, which means that the zero is wrong, and a height measured from it
  // would mean nothing.
  const unset = await states('G0X1Y1');
  assert.ok(!unset.includes('bit blocked'), 'who lowers the bit to set the zero needn’t raise it');
});

test('whoever worked from another zero is told that the program runs from the usual one', async () => {
  const shop = await openReadyWorkshop();
  const warningOf = async (workOffset: string, program = 'G0X1Y1') => {
    const prepared = await shop.prepare(program, { workOffset });
    assert(prepared.status !== 'refused');
    return prepared.checks.find(({ id }) => id === 'overlooked-zero')?.detail;
  };
  assert.equal(await warningOf('G54'), undefined);
  await shop.use('motion:offset.select', { workOffset: 'G55' });
  const overlooked = /^The G55 zero was used last, .* runs from that of G54\.$/;
  assert.match((await warningOf('G54')) ?? '', overlooked);
  assert.equal(await warningOf('G55'), undefined);
  assert.equal(await warningOf('G54', 'G55\nG0X1Y1'), undefined, 'the program chooses it itself');

  await shop.use('motion:offset.select', { workOffset: 'G54' });
  assert.equal(await warningOf('G54'), undefined);
  shop.grbl.offsets.set('G55', zero);
  // G55 is what each of the two jobs works from, once by the form and once by the program.
  for (const [ofForm, program] of [
    ['G55', 'G0X1Y1\nM30'],
    ['G54', 'G55\nG0X1Y1\nM30'],
  ] as const) {
    await shop.load(program, { workOffset: ofForm });
    await shop.until(({ state }) => state.status === 'held');
    await shop.use(play);
    await shop.untilRun('completed');
    // M30 puts Grbl back to G54, so the active offset no longer tells which zero was used. The
    // plugin has to remember it.
    assert.equal(shop.grbl.active, 'G54');
    // Z is set anew for each bit, so this doesn't show that somebody has moved on to G54. Setting
    // X and Y does.
    await shop.use('motion:offset.set', { axes: ['z'] });
    assert.match((await warningOf('G54')) ?? '', overlooked);
    await shop.use('motion:offset.set', { axes: ['x', 'y'] });
    assert.equal(await warningOf('G54'), undefined);
  }
});

test('a program that chooses its zero itself is not said to run from another one', async () => {
  const shop = await openReadyWorkshop();
  const told = async (program: string, workOffset: string) => {
    const prepared = await shop.prepare(program, { workOffset });
    assert(prepared.status !== 'refused');
    const ids = ['overlooked-zero', 'work-offset'];
    const check = prepared.checks.find(({ id }) => ids.includes(id));
    // Without an instruction for a person the text ends in "false", which none of the patterns
    // matches.
    return `${check?.detail} ${check?.remedy?.type === 'person' && check.remedy.instruction}`;
  };
  const usual = 'G28G91Z0\nG90\nG54\nG0X1Y1';
  await shop.use('motion:offset.select', { workOffset: 'G55' });
  const remedy = /To run it from G55, write that into the program instead of G54/;
  assert.match(await told(usual, 'G54'), remedy);
  // The form says G55 but the program chooses G54 before it moves, so the choice in the form has
  // no effect.
  assert.match(await told(usual, 'G55'), /nothing runs from that of G55/);
  assert.match(await told(usual, 'G55'), remedy);
  // G55 was used last and the program chooses it too, so there is no reason to send anybody to
  // G54.
  assert.doesNotMatch(await told('G55\nG0X1Y1', 'G54'), /To run it from G54/);
  // Here the first move does run from G55, so this is told as a change on the way.
  assert.match(await told('G0X1Y1\nG54\nX2', 'G55'), /changes from the G55 zero to that of G54/);
});

test('positions are told from the zero that the program has chosen', async () => {
  const shop = await openReadyWorkshop();
  shop.grbl.offsets.set('G55', { x: 200, y: 0, z: 0 });
  // The program's G54 wins over the G55 of the form. X1 is 101 from the one and would be 201 from
  // the other. The M0 keeps the job open while the place is read.
  await shop.load('G54\nG0X1Y1\nM0', { workOffset: 'G55' });
  await shop.until(({ state }) => state.status === 'held');
  await shop.use(play);
  const there = await shop.until((report) => positionOf(report)?.['x'] === zero.x + 1);
  const motion = there.components.find(({ componentId }) => componentId === 'motion')?.value;
  assert.equal(motion?.kind === 'motion' && motion.workOffset?.id, 'G54');
});

test('after a bit change, what the checks say finds the height of the program’s own stock among two', async () => {
  // The right stock is 20 mm higher than the left one, so a height found on one is wrong for the
  // other.
  const shop = await openWorkshop({ stockTop: ({ x }) => (x < 250 ? -60 : -40) });
  await shop.home();
  const { grbl, use } = shop;
  const moveTo = async (x: number) => {
    grbl.machine = { x, y: 100, z: 0 };
    await shop.until((report) => positionOf(report)?.['x'] === x);
  };
  const finish = async () => {
    await shop.answer('continue');
    await shop.answer('done');
    await shop.until(
      ({ activities: [now], state }) => now?.state === 'succeeded' && state.status === 'ready',
    );
  };
  grbl.offsets.set('G54', { x: 100, y: 100, z: -60 });
  grbl.offsets.set('G55', { x: 400, y: 100, z: -40 });
  await use('motion:offset.select', { workOffset: 'G55' });
  await moveTo(400);
  // The new bit is 7 mm longer. The change probes above the right stock and so corrects G55 alone,
  // from -40 to -33.
  grbl.bitLength = 7;
  await use('tools:tool.change', { tool: 2 });
  await finish();

  // Runs from G54, whose height is still that of the old bit. Cutting 2 mm from there would go 9
  // mm deep.
  const program = 'G0X10Y0\nG1Z-2F3000';
  const pressWhatIsOffered = async () => {
    const prepared = await shop.prepare(program);
    assert(prepared.status === 'blocked');
    const { detail, remedy } = prepared.checks.find(({ state }) => state === 'blocked')!;
    assert(remedy?.type === 'action');
    // Presses just what the check offers: first it selects G54, and the second time, once that is
    // chosen, it probes.
    await use(`${remedy.componentId}:${remedy.action}`, remedy.parameters);
    return detail;
  };
  const why = 'The bit was changed after the Z zero of G54 was found.';
  assert.equal(
    await pressWhatIsOffered(),
    `${why} Choose G54, move the bit above its stock, and probe Z there.`,
  );
  await moveTo(100);
  assert.equal(
    await pressWhatIsOffered(),
    `${why} Move the bit above its stock, and probe Z there.`,
  );
  await finish();
  assert.equal((await shop.load(program)).status, 'accepted');
  await shop.until(({ state }) => state.status === 'held');
  await use(play);
  await shop.untilRun('completed');
  // The tip ends 2 mm below the left stock at -60, and G55 has kept the height from the bit
  // change.
  assert.deepEqual([grbl.tip, grbl.offsets.get('G55')?.z], [-62, -33]);
});

test('after a stop in the cut, a program that begins sideways waits until the bit is raised', async () => {
  const shop = await openReadyWorkshop(); // its bit stands 40 mm above the zero
  await shop.use('motion:offset.select', { workOffset: 'G54' }); // Qiv hears where that is
  // The cut back to X0 runs at 10 mm a minute and so takes six minutes, which leaves time to stop
  // in the middle of it.
  const program = 'G90G21\nG0X60Y20\nZ10\nG1Z-2F3000\nX0F10\nG0Z10\nM30';
  assert.equal((await shop.load(program)).status, 'accepted');
  await shop.until(({ state }) => state.status === 'held');
  await shop.use(play);
  await shop.untilRun('running');
  // Waits until the bit is below the zero and has gone more than 1 mm sideways, so that it is
  // stopped in the cut and not on its way down.
  await eventually(() =>
    assert.ok(shop.grbl.machine.x < zero.x + 59 && shop.grbl.machine.z < zero.z),
  );
  assert.equal((await shop.use('controller:run.cancel')).status, 'accepted');
  await shop.untilRun('cancelled');

  const bitCheckOf = async (text: string) => {
    const prepared = await shop.prepare(text);
    assert(prepared.status !== 'refused');
    return prepared.checks.find(({ id }) => id === 'bit');
  };
  const check = await bitCheckOf(program);
  assert.match(check?.detail ?? '', /^The bit is 2 mm below the zero, .*Raise it first\.$/);
  // X9000 lies beyond the travel, so the zero counts as wrong. The bit is then judged by where the
  // last job stopped, not by its height above the zero.
  const farAway = await bitCheckOf('G0X9000'); // whoever then looks for a better zero
  assert.match(farAway?.detail ?? '', /^The bit is still where the last job was stopped, /);
  assert.equal((await shop.load(program)).status, 'rejected');
  const { remedy } = check!;
  assert(remedy?.type === 'action');
  // Tried again until it is taken, since the controller needs a moment after the cancel.
  await eventually(async () => {
    const { componentId, action, parameters } = remedy;
    assert.equal((await shop.use(`${componentId}:${action}`, parameters)).status, 'accepted');
  });
  await eventually(async () => assert.equal((await shop.load(program)).status, 'accepted'));
});

test('the bit’s height is judged from the zero that the program chooses', async () => {
  const shop = await openReadyWorkshop();
  shop.grbl.offsets.set('G55', { ...zero, z: -5 });
  await shop.use('motion:offset.select', { workOffset: 'G54' }); // Qiv hears where they lie
  // At -10 the bit is 30 mm above the zero of G54 and 5 mm below that of G55, so the same height
  // is fine for one and blocked for the other.
  await shop.use('motion:motion.step', { axis: 'z', distance: -10, feed: 3000 });
  await shop.until((report) => positionOf(report)?.['z'] === -10);
  const isReady = async (program: string, workOffset: string) =>
    (await shop.prepare(program, { workOffset })).status === 'ready';
  assert.equal(await isReady('G54\nG0X1', 'G55'), true);
  assert.equal(await isReady('G55\nG0X1', 'G54'), false);
  // Loading refuses for the same reason as preparing, so skipping the preparation doesn't get
  // around the check.
  const refused = await shop.load('G55\nG0X1', { workOffset: 'G54' });
  assert.match(refused.status === 'rejected' ? refused.message : '', /^The bit is 5 mm below/);
  assert.equal((await shop.load('G54\nG0X1', { workOffset: 'G55' })).status, 'accepted');
});
