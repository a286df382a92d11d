/*
 * Checks the simulated mill by letting its time pass in steps, so that minutes of milling take no
 * real time. Most cases drive the controller directly with G-code and look at its state between
 * steps; the last one goes through the byte stream that clients use.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { SimulatedController } from './controller.ts';
import { createCarveraSimulator } from './simulator.ts';

/** How long the mill works until it rests again, and the phases that the tool changer shows. */
function changeTool(from: number, to: number) {
  // A new mill each time, with the tool put in by hand, so that no case depends on another.
  const mill = new SimulatedController();
  mill.tool = from;
  mill.run(`M6T${to}`);
  const phases = new Set<number>();
  let duration = 0;
  for (; mill.state === 'Run'; duration += 100) {
    mill.step(100);
    if (mill.atc !== undefined) phases.add(mill.atc);
  }
  return { duration, phases: [...phases].join(''), tool: mill.tool, halt: mill.halt };
}

// Even a change to the same tool takes one step of 100 ms. Putting a tool back adds 2500 and
// fetching one 4500, which makes 7100 for both.
for (const [from, to, duration, phases] of [
  [2, 2, 100, ''],
  [-1, 2, 4600, '23'],
  [2, -1, 2600, '1'],
  [2, 3, 7100, '123'],
] as const) {
  test(`changing T${from} to T${to} takes ${duration} ms`, () => {
    assert.deepEqual(changeTool(from, to), { duration, phases, tool: to, halt: undefined });
  });
}

test('the mill halts for what it can’t do, and nothing of it goes on afterwards', () => {
  for (const [line, halt] of [
    ['M6T7', 6],
    ['M6T0', 12],
    ['G0X1', 10],
    ['G0X-361', 10],
  ] as const) {
    const mill = new SimulatedController();
    mill.run(line);
    mill.step(100);
    assert.equal(mill.halt, halt, line);
    assert.equal(mill.state, 'Alarm');
    // The state is Idle and not Run once the halt is lifted, which shows that the queue was
    // emptied.
    mill.halt = undefined;
    assert.equal(mill.state, 'Idle');
  }
});

test('a line that comes while a program plays takes its turn', () => {
  const mill = new SimulatedController();
  // Forty lines of "G91G1X-1F60": 1 mm takes one second, or two at scale 2, so that 3 seconds
  // reach -1.5 and the whole takes 80.
  mill.play('G1X-60F60\n'.repeat(40).replaceAll('G1X-60', 'G91G1X-1'), 2);
  mill.step(3000);
  assert.equal(mill.position.x, -1.5, 'the program takes twice as long');
  mill.run('M821');
  mill.step(1000);
  assert.equal(mill.switches.light, false);
  // That makes 68 seconds in all: the light is on while the program still has 12 seconds to go.
  mill.step(64_000);
  assert.equal(mill.switches.light, true);
  assert.equal(mill.state, 'Run');
});

test('a program’s pause comes before all that stands behind it', () => {
  const mill = new SimulatedController();
  mill.play('G1 X-1 F600\nM600\nG1 X-2\nG1 X-3', 1);
  // The limit on the steps ends the loop if the pause never comes.
  for (let steps = 0; mill.state !== 'Pause' && steps < 100; steps += 1) mill.step(100);
  assert.deepEqual([mill.state, mill.position.x, mill.player?.line], ['Pause', -1, 2]);
  mill.player!.suspend = 'none';
  mill.step(10_000);
  assert.deepEqual([mill.state, mill.position.x], ['Idle', -3]);
});

test('one client is served at a time', async () => {
  const simulator = createCarveraSimulator();
  const first = simulator.open();
  const second = simulator.open();
  assert.equal((await second.readable[Symbol.asyncIterator]().next()).done, true);
  await assert.rejects(second.write(new Uint8Array()), { code: 'CARVERA_SIMULATOR_CLOSED' });
  // Closing the refused stream must not free the place of the first, whose next write still has to
  // work.
  await second.close();
  await first.write(new Uint8Array());
  await first.close();
  await simulator.open().write(new Uint8Array());
});
