// Prints what feeding a long program costs, and how full the controller's buffer stays meanwhile.

import assert from 'node:assert/strict';
import { createPushQueue } from '@zorlen/rpc';
import { machineManifestOf, type ByteStream } from '@zorlen/runtime/machines';
import { createDriverHarness } from '@zorlen/runtime/machines/testing';
import { openGrblSession } from '../session/session.ts';
import { grblSubmissionConfiguration, longMillManifest } from '../manifest.ts';

const LINES = 100_000;
/**
 * One byte takes ten bits on the wire, with its start and stop bit.
 */
const BYTES_PER_SECOND = 11_520; // of a serial line at 115,200 baud

/** A controller that answers one line after the other, as soon as the driver has had its turn. */
function quickController() {
  const said = createPushQueue<Uint8Array>();
  const say = (line: string) => said.push(new TextEncoder().encode(`${line}\r\n`));
  const buffered: string[] = [];
  // While last is empty nothing is measured, so the fill before the start doesn't count.
  const controller = { isHeld: false, lowestFill: 128, last: '' };
  let rest = '';
  let used = 0;
  // Answers one line a turn and queues itself again, which lets the driver write in between. The
  // fill is taken before the line leaves. Once the last line is in the buffer, measuring ends,
  // since a buffer that runs empty at the end says nothing about the feeding.
  const answer = (): void => {
    if (controller.isHeld || buffered.length === 0) return;
    const isEnding = buffered.includes(controller.last);
    if (controller.last !== '' && !isEnding) {
      controller.lowestFill = Math.min(controller.lowestFill, used);
    }
    if (isEnding) controller.last = '';
    used -= buffered.shift()!.length + 1;
    say('ok');
    setImmediate(answer);
  };
  const stream: ByteStream = {
    readable: said.iterable,
    async write(bytes) {
      // Only a write into an empty buffer starts the answers; otherwise a second chain would run
      // beside the first and answer two lines a turn.
      const wasIdle = buffered.length === 0;
      for (const character of new TextDecoder().decode(bytes)) {
        // Realtime characters are picked out before lines are put together, so they take no room
        // in the buffer.
        if (character === '?') say(`<${controller.isHeld ? 'Hold:0' : 'Idle'}|MPos:0,0,0|FS:0,0>`);
        else if (character === '!') controller.isHeld = true;
        else if (character !== '\n') rest += character;
        else {
          buffered.push(rest);
          used += rest.length + 1;
          rest = '';
        }
      }
      if (wasIdle) setImmediate(answer);
    },
    close: async () => said.close(),
  };
  // The chain of answers ended at the hold, so it has to be started again here.
  const play = () => {
    controller.isHeld = false;
    setImmediate(answer);
  };
  return { controller, stream, play };
}

const staying = setInterval(() => undefined, 1000); // the driver's own timers keep no process alive
const program = Array.from({ length: LINES }, (_, index) => `X${(index % 500) / 10}Y${index % 7}`);
// The other lines reach X49.9 at most, so this text marks the end without doubt.
program.push('X999');
const { controller, stream, play } = quickController();
const harness = createDriverHarness();
const { signal } = new AbortController();
const identity = { typeId: 'bench', vendor: 'Bench', model: 'bench', displayName: 'Bench' };
const manifest = { ...longMillManifest(undefined), identity, qualifications: [] };
const session = await openGrblSession({
  stream,
  runtime: harness.connectionServices,
  manifest: machineManifestOf(manifest, grblSubmissionConfiguration.manifest),
  id: 'bench',
  name: 'Bench',
  signal,
});
assert(session.jobs.type === 'supported');
const artifact = harness.addArtifact('long.nc', program.join('\n'));
const started = await session.jobs.start({
  operationId: 'one',
  artifact,
  submission: {},
  providerData: {},
  signal,
});
assert.equal(started.status, 'accepted');

/**
 * Counts the whole process from here, the simulated controller's work included.
 */
const before = process.cpuUsage();
// Has to be set before play, or the first answers would go unmeasured.
controller.last = 'X999';
play();
for await (const report of session.observe({ signal })) {
  if (report.type === 'snapshot' && report.snapshot.run?.state === 'completed') break;
}
const { user, system } = process.cpuUsage(before);
await session.close();
clearInterval(staying);

const seconds = (user + system) / 1e6;
/**
 * Calculated from the program's length; no serial line takes part.
 */
const onWire = artifact.length / BYTES_PER_SECOND;
console.log(
  `${LINES} lines: ${seconds.toFixed(1)} s of a core, ${onWire.toFixed(0)} s on the wire`,
);
// 1.5 s of processor time against 75 s on the wire prints 2.0 %.
console.log(`share of a core while feeding: ${((100 * seconds) / onWire).toFixed(1)} %`);
console.log(`buffer of 128 bytes, lowest fill: ${controller.lowestFill} bytes`);
