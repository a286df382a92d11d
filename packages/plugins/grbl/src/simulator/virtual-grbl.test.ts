/*
 * Checks the simulated controller from the outside: bytes go in, and the lines it says are
 * compared. The tests share a bench that switches the controller's own timer off and advances it
 * in steps of 10 ms, so the results don't depend on real time. The last test goes through the byte
 * stream instead, to see that closing it ends a pending read.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { grblRealtime } from '../protocol/realtime.ts';
import { createVirtualGrblStream } from './stream.ts';
import { VirtualGrbl, type VirtualGrblOptions } from './virtual-grbl.ts';

/** A controller whose time passes only when the test says so. */
function bench(options?: VirtualGrblOptions) {
  const grbl = new VirtualGrbl(options);
  let said: string[] = [];
  grbl.onLine((line) => said.push(line));
  // Power on gives the greeting and sets the first state; power off right after it only stops the
  // timer. The controller goes on answering, but time stands still until wait is called.
  grbl.powerOn();
  grbl.powerOff();
  // Hands over what was said since the last call and starts an empty list, so each check sees only
  // its own answers.
  const heard = () => {
    const lines = said;
    said = [];
    return lines;
  };
  const greeting = heard();
  return {
    grbl,
    greeting,
    /** What it says at once to lines, or to a realtime command. */
    say(text: string) {
      grbl.receive(new TextEncoder().encode(text));
      return heard();
    },
    press(command: keyof typeof grblRealtime) {
      grbl.receive(Uint8Array.of(grblRealtime[command]));
      return heard();
    },
    /** What it says in so many seconds. */
    wait(seconds: number) {
      for (let step = 0; step < seconds * 100; step += 1) grbl.step(10);
      return heard();
    },
  };
}
const atHome = { physical: { x: 0, y: 0, z: 0 } };

test('it wants to be homed or unlocked, and homing takes the way to the switches', () => {
  const { greeting, say, press, wait } = bench({ homingSwitches: true });
  assert.deepEqual(greeting, ["Grbl 1.1h ['$' for help]", "[MSG:'$H'|'$X' to unlock]"]);
  assert.match(say('?')[0]!, /^<Alarm\|/);
  assert.deepEqual(say('G0X1\n$J=G91X1F100\n'), ['error:9', 'error:9']);
  assert.deepEqual([say('$H\n'), say('?')], [[], []]);
  // The bit starts 400, 420 and 30 mm from home, about 581 mm in a straight line. At 3000 mm a
  // minute plus half a second that takes 12.1 seconds, so the answer falls in the thirteenth.
  assert.deepEqual(wait(12), []);
  assert.deepEqual(wait(1), ['ok']);
  assert.match(say('?')[0]!, /^<Idle\|MPos:0.000,0.000,0.000\|/);
  // The reset sets both counters to zero. Offsets go first and hold back the overrides, which then
  // come with the second report.
  press('reset');
  const [first, second] = [say('?')[0]!, say('?')[0]!];
  assert.deepEqual([first.includes('WCO'), first.includes('Ov')], [true, false]);
  assert.deepEqual([second.includes('WCO'), second.includes('Ov')], [false, true]);
});

test('on hold it answers no line before Play', () => {
  const { say, press } = bench();
  press('feedHold');
  assert.match(say('?')[0]!, /^<Hold:0\|/);
  assert.deepEqual(say('G54\nG0X1\n'), []);
  assert.deepEqual(press('cycleStart'), ['ok', 'ok']);
});

test('what finds its buffer full is lost', () => {
  const { say, press } = bench();
  press('feedHold');
  say(`${'G4P0\n'.repeat(25)}G4\nG4P0\n`); // 125 bytes, and only "G4\n" still fits
  const answers = press('cycleStart');
  assert.deepEqual([answers.length, answers.at(-1)], [26, 'error:28']);
});

test('a probe stops at the plate; one that misses leaves the parser relative, and locked', () => {
  const { grbl, say, wait, press } = bench(atHome);
  // The plate's top is at -40 + 15 = -25, half way down this move, and is reached after 1.5
  // seconds.
  say('G91G38.2Z-50F1000\n');
  assert.deepEqual(wait(2), ['[PRB:0.000,0.000,-25.000:1]', 'ok']);
  assert.match(say('?')[0]!, /Pn:P/);
  say('G0Z5\nG0Z-5\n'); // a program ends just as high, with the plate taken away
  wait(1);
  assert.doesNotMatch(say('?')[0]!, /Pn:P/);
  say('G0Z5\n');
  wait(1);
  say('G38.2Z-1F1000\n');
  assert.deepEqual(wait(1), ['[PRB:0.000,0.000,-21.000:0]', 'ALARM:5', 'ok']);
  // Locked, it refuses G90, so the distance mode is still relative after the unlocking.
  assert.deepEqual(say('G90\n$X\n$G\n').slice(0, 2), ['error:9', '[MSG:Caution: Unlocked]']);
  assert.deepEqual([grbl.isAbsolute, grbl.motion], [false, '38.2']);
  assert.deepEqual(press('feedHold'), []);
});

test('a reset in motion costs a little of the position, and a limit switch all hearing', () => {
  const { grbl, say, press, wait } = bench(atHome);
  say('$J=G91G21X100F1000\n');
  wait(1);
  assert.equal(press('reset')[0], 'ALARM:3');
  const lost = [grbl.drift.x, grbl.drift.y].map((value) => value.toFixed(2));
  assert.deepEqual([grbl.state, ...lost], ['Alarm', '0.37', '-0.21']);
  // The reset left y at -0.21, which is already beyond its lower end, so the alarm comes as soon
  // as the jog moves with hard limits on.
  say('$X\n$21=1\n$J=G91G21X-50F4000\n');
  assert.ok(wait(1).includes('ALARM:1'));
  // After a hard limit neither a status request nor an unlock is answered; only a reset helps.
  assert.deepEqual(say('?$X\n'), []);
  assert.match(press('reset')[0]!, /^Grbl/);
});

/**
 * Each line goes to a fresh controller without homing switches, which is why $H is refused. The
 * last one has 95 characters, more than the 79 allowed.
 */
const answers: readonly (readonly [line: string, reply: string])[] = [
  ['$J=G91G21X10', 'error:16'],
  ['$5', 'error:3'],
  ['$H', 'error:5'],
  ['M6', 'error:20'],
  ['M7', 'error:20'],
  ['G1X5', 'error:22'],
  ['G2X5Y5F100', 'error:35'],
  ['G10L2X5', 'error:28'],
  ['(only a comment)', 'ok'],
  [`G0X0.${'0'.repeat(90)}`, 'error:11'],
];
test.for(answers)('it answers %j with %j', ([line, reply]) => {
  assert.deepEqual(bench(atHome).say(`${line}\n`), [reply]);
});

test('it tells its build, and works through arcs, dwells and pauses in order', () => {
  const { grbl, say, press, wait } = bench(atHome);
  assert.deepEqual(say('$I\n'), ['[VER:1.1h.20190830:LongMill]', '[OPT:V,15,128]', 'ok']);
  say('G0X70Y30\nG2X70Y30I-20J0F2000\nM0\nG4P0.5\n');
  // The way to the start takes about 1.1 seconds and the full circle about 3.8, so by now M0 holds
  // the machine where the circle closed.
  wait(20);
  assert.equal(grbl.state, 'Hold');
  assert.deepEqual(grbl.machine, { x: 70, y: 30, z: 0 });
  assert.deepEqual(press('cycleStart'), ['ok']);
  assert.deepEqual([wait(0.3), wait(0.3)], [[], ['ok']]);
});

test('its stream ends for a reader that waits when it is closed', async () => {
  const stream = createVirtualGrblStream(new VirtualGrbl());
  const reading = Array.fromAsync(stream.readable);
  // The stream is closed before its delayed power on, so not even the greeting is read.
  await stream.close();
  assert.deepEqual(await reading, []);
});
