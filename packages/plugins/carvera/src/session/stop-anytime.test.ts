/*
 * Tests starts, stops and link faults against each other in random order on simulated mills. Each
 * seed gets a room of its own and twelve steps, with short random waits between them. After a stop
 * that was accepted, the controller must be idle at once and still be so a little later. At the
 * end the faults are mended, and the last report must agree with the controller on whether a
 * program runs.
 */
import assert from 'node:assert/strict';
import { setTimeout as wait } from 'node:timers/promises';
import { createRandom, eventually } from '@zorlen/core/testing';
import { test } from 'vitest';
import { openMillRoom } from '../fixtures/mill-room.ts';

const { signal } = new AbortController();

/** Starts programs, stops the mill and disturbs the link in any order. */
async function tryMill(seed: number): Promise<void> {
  const roll = createRandom(seed);
  const room = await openMillRoom();
  await room.home();
  const { session, simulator } = room;
  const { controller, faults } = simulator;
  const done: string[] = [`seed ${seed}`];
  const starting: Promise<unknown>[] = [];
  // Asks the simulated controller itself and not the session's reports, which are under test here.
  const isAtWork = () => controller.player !== undefined || controller.queue.length > 0;
  const mend = () => Object.assign(faults, { isSilent: false, isDeaf: false });

  const start = () => {
    const program = `G21 G91\n${'G1 X-1 F60\nG1 X1\n'.repeat(5 + roll(300))}`;
    // Isn't awaited here, so that stops and faults can fall into the middle of a start. The
    // promises are gathered and awaited at the end.
    starting.push(room.start(program).catch(() => undefined)); // often it isn't ready for one
  };
  const stop = async () => {
    const { status } = await session.stop({ operationId: `stop-${done.length}`, signal });
    done.push(status);
    // Any other status promises nothing about the mill, so there is nothing to check.
    if (status !== 'accepted') return;
    assert.equal(isAtWork(), false, done.join(', '));
    await wait(roll(100)); // nor does anything begin that was on its way
    assert.equal(isAtWork(), false, done.join(', '));
    if (roll(2) === 0) return;
    mend();
    await eventually(async () =>
      assert.equal((await room.use('motion:motion.home')).status, 'accepted'),
    );
    await eventually(() => assert.equal(controller.state, 'Idle'));
  };
  const steps = [start, start, start, simulator.drop, mend, stop, stop];
  const faulty = [() => (faults.isSilent = true), () => (faults.isDeaf = true)];
  for (let count = 0; count < 12; count += 1) {
    // Repeated entries weigh the choice: of the nine, three are starts and two are stops.
    const step = [...steps, ...faulty][roll(steps.length + faulty.length)]!;
    // The two fault functions stand directly in an array and so have an empty name.
    done.push(step.name || 'fault');
    await step();
    await wait(roll(100));
  }
  mend();
  await Promise.all(starting);
  await eventually(() => {
    const { connection, run } = room.reports.at(-1)!;
    const isShown = run !== undefined && run.endedAt === undefined;
    assert.deepEqual([connection, isShown], ['connected', controller.player !== undefined]);
  });
}

test('whatever fails meanwhile, nothing goes on after a stop that was told as done, and a run is shown as long as it lasts', async () => {
  await Promise.all([1, 2, 3, 4, 5, 6, 7, 8].map(tryMill));
});
