/*
 * Exercises the Grbl controller over a simulated serial line. What the controller writes is read
 * from the far end of that line, whereas its incoming lines are parsed and handed to it directly,
 * without passing through the stream. The helpers open a controller, wait for a single byte and
 * carry out homing; the tests build on them to cover buffering, reported state, runs, stops and
 * receipts.
 */
import assert from 'node:assert/strict';
import { machineManifestOf } from '@zorlen/runtime/machines';
import { createDriverHarness, type TestStream } from '@zorlen/runtime/machines/testing';
import { onTestFinished, test } from 'vitest';
import { grblSubmissionConfiguration, longMillManifest } from '../manifest.ts';
import { parseGrblLine } from '../protocol/lines.ts';
import { stateOf } from '../report.ts';
import { GrblRun } from './run.ts';
import { GrblController, pollInterval } from './controller.ts';
import { openGrblSession } from '../session/session.ts';

const manifest = machineManifestOf(
  {
    ...longMillManifest(undefined),
    identity: { typeId: 'test.grbl', vendor: 'Test', model: 'test', displayName: 'Test router' },
    qualifications: [],
  },
  grblSubmissionConfiguration.manifest,
);

/** A controller's line, at whose other end the test sits. */
async function plugIn(bootTimeout = 60_000) {
  // The boot timeout defaults to a minute, longer than these tests need, so only a test that
  // shortens it sees it run out.
  const harness = createDriverHarness({ serialPorts: [] });
  const { signal } = new AbortController();
  const limits = { maximumReadBytes: 1e9, maximumWriteBytes: 1e9 };
  const request = { path: '/dev/ttyUSB0', baudRate: 115_200, ...limits, signal };
  const stream = await harness.connectionServices.openSerial!(request);
  const runtime = harness.connectionServices;
  const options = { stream, runtime, manifest, id: 'test', name: 'Router', signal, bootTimeout };
  return { options, harness, wire: await harness.nextStream() };
}

async function openController() {
  const { options, wire } = await plugIn();
  const controller = new GrblController(options);
  onTestFinished(() => controller.close());
  return {
    controller,
    wire,
    // Handled synchronously, so an assertion right after it already sees the effect.
    hear: (...lines: string[]) => {
      for (const line of lines) controller.handle(parseGrblLine(line));
    },
  };
}

async function nextByteOf(wire: TestStream, byte: string): Promise<void> {
  for (let heard: Uint8Array | undefined; ;) {
    // Chunks that aren't exactly this byte, such as status queries, are read and passed over. An
    // ended stream fails the test instead of looping.
    heard = await wire.read();
    assert.ok(heard, `never heard ${byte}`);
    if (new TextDecoder().decode(heard) === byte) return;
  }
}

test('a port where nobody answers is closed again', async () => {
  const { options, wire } = await plugIn(50);
  await assert.rejects(openGrblSession(options), {
    code: 'MACHINE_UNAVAILABLE',
    message: 'No Grbl controller answered on this port.',
  });
  await wire.closed;
});

test('lines are written as far as the buffer goes, and one that never fits holds up no other', async () => {
  const { controller, wire, hear } = await openController();
  // Each long line has 63 characters, 64 with a line ending, so the two together take 128 bytes,
  // the size of Grbl's receive buffer. The short third line has to wait for a reply.
  const long = controller.transmit(`G1X${'1'.repeat(60)}`);
  const next = controller.transmit(`G1Y${'2'.repeat(60)}`);
  const last = controller.transmit('G4P0');
  // Both are refused while no reply has come in yet, so they can't be waiting behind the queued
  // lines. The second is refused for its "!", which Grbl acts on as a feed hold wherever it stands
  // in the stream.
  assert.deepEqual(await controller.send('x'.repeat(200)), { type: 'error', code: 11 });
  assert.deepEqual(await controller.send('G0X1!'), { type: 'error', code: 1 });
  await Promise.all([long.sent, next.sent]);
  assert.match((await wire.readLine())!, /^G1X/);
  assert.match((await wire.readLine())!, /^G1Y/);
  // Replies carry no name and belong to the lines in the order of sending: the ok to the first,
  // the error to the second.
  hear('ok', 'error:22');
  assert.deepEqual(await long.reply, { type: 'ok' });
  assert.deepEqual(await next.reply, { type: 'error', code: 22 });
  assert.equal(await wire.readLine(), 'G4P0');
  // The greeting means that Grbl has restarted and forgotten its buffer, so the line still open is
  // answered with a reset.
  hear("Grbl 1.1h ['$' for help]");
  assert.deepEqual(await last.reply, { type: 'reset' });
  controller.lost();
  assert.deepEqual(await controller.send('G0X1'), { type: 'closed' });
});

test('it keeps what the controller says', async () => {
  const { controller, hear } = await openController();
  // Only a work position is reported, so the machine position is that plus the offset: 1 + 10
  // gives x = 11.
  hear("[MSG:'$H'|'$X' to unlock]", '$22=1', '<Alarm|WPos:1.000,2.000,3.000|WCO:10.000,0,0>');
  assert.deepEqual(controller.machine, { x: 11, y: 2, z: 3 });
  assert.equal(controller.isHomingRequired, true);
  assert.equal(stateOf(controller).reason, 'Homing is required after the controller restarted.');
  assert.equal(controller.offsetRevision, 1);
  // The offset differs from the last by 0.0000005, which doesn't count as a change, so the
  // revision stays at 1.
  hear('[MSG:Caution: Unlocked]', '<Idle|MPos:0,0,0|WCO:10.0000005,0,0>');
  assert.deepEqual([controller.isHomingRequired, controller.offsetRevision], [false, 1]);
  // A whole millimetre does count and raises the revision to 2. T0 is read as no tool.
  hear('<Idle|MPos:0,0,0|WCO:11,0,0>', '[GC:G0 G55 T0]');
  assert.deepEqual([controller.offsetRevision, controller.tool], [2, undefined]);
  // The first tool number is kept: T4 in the later report doesn't replace T3.
  hear('[GC:G0 G56 T3]', '[GC:G0 G56 T4]');
  assert.deepEqual([controller.workOffset, controller.tool], ['G56', 3]);
  // Setting 13 switches Grbl's reports to inches, so 1.000 has to arrive as 25.4 mm.
  hear('$13=1', '<Idle|MPos:1.000,0,0>');
  assert.equal(controller.machine.x, 25.4);
});

async function home({ controller, wire, hear }: Awaited<ReturnType<typeof openController>>) {
  controller.homeCycle();
  assert.equal(await wire.readLine(), '$H');
  hear('ok');
  assert.equal(await controller.waitFor(() => controller.trust === 'homed', 10_000), true);
}

test('a restart that nobody asked for ends the run, and the trust in the position', async () => {
  const opened = await openController();
  const { controller, hear } = opened;
  const run = new GrblRun({ runId: 'one', name: 'a.nc', total: 9, now: () => controller.now() });
  controller.run = run;
  await home(opened);
  // G55 is set first so that the fall back to G54, Grbl's default after a reset, can be seen.
  hear('[GC:G0 G55]', "Grbl 1.1h ['$' for help]");
  assert.deepEqual([run.state, run.stage], ['cancelled', 'The controller was reset.']);
  assert.equal(run.feeding.aborted, true);
  assert.deepEqual([controller.trust, controller.workOffset], ['lost', 'G54']);
});

test('an alarm ends the run; a lost connection leaves nobody knowing', async () => {
  const opened = await openController();
  const { controller, hear } = opened;
  const newRun = () =>
    new GrblRun({ runId: 'one', name: 'a.nc', total: 9, now: () => controller.now() });
  const [first, second] = [newRun(), newRun()];
  controller.run = first;
  await home(opened);
  // After an alarm the run is known to have failed. After a lost connection, further down, the
  // machine may have gone on, so the outcome is 'unknown'.
  hear('ALARM:1');
  assert.deepEqual([first.state, controller.trust], ['failed', 'lost']);
  controller.run = second;
  controller.lost();
  assert.equal(second.state, 'unknown');
  assert.equal(second.stage, 'The connection was lost while the job was being fed.');
  // The wait asks for a minute but has to give up at once, since no report can come from a lost
  // controller.
  assert.equal(await controller.waitFor(() => false, 60_000), false);
});

test('it halts only once two reports show the machine at rest', async () => {
  const opened = await openController();
  const { controller, wire, hear } = opened;
  await home(opened);
  const halting = controller.halt();
  assert.equal(controller.halt(), halting); // whoever presses stop twice gets the same
  await nextByteOf(wire, '!');
  // Hold:1 means that the machine is still slowing down, Hold:0 that the hold is complete.
  hear('<Hold:1|MPos:1,0,0>');
  const isReset = nextByteOf(wire, '\u0018');
  // Repeats the same resting report, four to a poll interval, until the reset byte is seen.
  const reporting = setInterval(() => hear('<Hold:0|MPos:2,0,0>'), pollInterval / 4);
  await isReset;
  clearInterval(reporting);
  // One idle report after the greeting isn't enough to end the stop; the second, below, ends it.
  // The line sent in between must come back as unsent.
  hear("Grbl 1.1h ['$' for help]", '<Idle|MPos:2,0,0>');
  // Sent now, it would switch the router on while the stop is still told as one.
  const late = controller.send('M3S18000');
  hear('<Idle|MPos:2,0,0>');
  assert.equal(await halting, true);
  assert.deepEqual(await late, { type: 'unsent' });
  // The machine stood still before the reset, so its position remains known.
  assert.equal(controller.trust, 'kept');
});

test('a machine that doesn’t hear the hold is reset while it moves', async () => {
  const { controller, wire, hear } = await openController();
  let reports = 0;
  // Each report shows a new position and never a hold, as if the "!" had been lost.
  const moving = setInterval(() => {
    reports += 1;
    hear(`<Run|MPos:${reports},0,0>`);
  }, pollInterval);
  onTestFinished(() => clearInterval(moving));
  hear('<Run|MPos:0,0,0>');
  const halting = controller.halt();
  await nextByteOf(wire, '\u0018');
  // Bounds the patience: the reset has to come before the tenth report.
  assert.ok(reports < 10, `It moved on for ${reports} reports.`);
  hear("Grbl 1.1h ['$' for help]");
  // The reset was sent without rest having been seen, so the stop gives false.
  assert.equal(await halting, false);
});

test('an effect is confirmed by a newer report only', async () => {
  const { controller, hear } = await openController();
  hear('<Idle|MPos:0,0,0>');
  const check = controller.after(() => controller.status?.state === 'Idle');
  // The idle report from before the check was made doesn't count, although it already meets the
  // condition. The same line heard again confirms it.
  assert.deepEqual(check(), { status: 'pending' });
  hear('<Idle|MPos:0,0,0>');
  assert.deepEqual(check(), { status: 'confirmed' });
  // Counting from 0 to 256 stores 257 receipts, one more than are kept, so number 0 is gone and
  // number 1 is still there.
  for (let count = 0; count <= 256; count += 1) {
    controller.receipts.remember(`operation ${count}`, controller.accepted());
  }
  const kept = [0, 1].map((count) => controller.receipts.get(`operation ${count}`)?.status);
  assert.deepEqual(kept, [undefined, 'accepted']);
});
