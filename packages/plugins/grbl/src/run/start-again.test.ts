/*
 * Makes small groove programs from a seed, runs them in a simulated workshop and interrupts them
 * after a random length of travel, four rounds for each seed. The wrapped advance method sees each
 * simulated move: it adds to the travel that decides when to cancel, and collects sideways moves
 * in the stock that lie outside a groove. The test passes when that collection is still empty
 * after the last round.
 */
import assert from 'node:assert/strict';
import { eventually } from '@zorlen/core/testing';
import type { Position } from '@zorlen/runtime/machines/gcode';
import { test } from 'vitest';
import { openWorkshop } from '../fixtures/workshop.ts';

/** The same row of numbers below 1 for each seed. */
function randomOf(seed: number): () => number {
  // The seed must not be 0, or each value would be 0. The products stay far below 2^53, so the
  // arithmetic is exact and a failing seed repeats exactly.
  let state = seed;
  return () => {
    state = (state * 48_271) % 2_147_483_647;
    return state / 2_147_483_647;
  };
}

const zero = { x: 100, y: 100, z: -40 };

/** Grooves along X, each at a Y of its own, as several programs begin them. */
function programOf(random: () => number) {
  const beginnings = ['', 'G0Z5\n', 'G53G0Z-1\n', 'G91G28Z0\nG90\n', 'G91\nG0Z3\nG90\n'];
  const grooves = Array.from({ length: 3 }, (_, index) => {
    const [from, to] = [random() * 80, random() * 80].map((place) => Math.round(place));
    // Places run from 0 to 80 and the end gets 90 more, so a groove is at least 10 long and runs
    // towards higher X.
    return { from: from!, to: to! + 90, y: index * 10, depth: 1 + Math.round(random() * 4) };
  });
  const lines = grooves.map(
    ({ from, to, y, depth }) => `G0X${from}Y${y}\nZ2\nG1Z-${depth}F2000\nX${to}F2000\nG0Z5`,
  );
  const beginning = beginnings[Math.floor(random() * beginnings.length)]!;
  return { grooves, text: `G90G21\n${beginning}${lines.join('\n')}\nM30` };
}

test.for([1, 7, 23])(
  'a program that is stopped anywhere and started again cuts nothing but its grooves (%i)',
  async (seed) => {
    const random = randomOf(seed);
    const { grooves, text } = programOf(random);
    const shop = await openWorkshop({ speed: 20 }); // slow enough to be stopped on the way
    await shop.home();
    const { grbl, use } = shop;
    grbl.offsets.set('G54', zero);
    await use('motion:offset.select', { workOffset: 'G54' }); // Qiv hears where that is

    const damage: string[] = [];
    let way = 0;
    // Both ends must lie on the same groove, so a cut across from Y 0 to Y 10 counts as damage.
    const isGroove = (from: Position, to: Position) =>
      grooves.some(
        ({ y, ...groove }) =>
          [from, to].every((place) => Math.abs(place.y - zero.y - y) < 0.01) &&
          Math.min(from.x, to.x) > zero.x + groove.from - 0.01 &&
          Math.max(from.x, to.x) < zero.x + groove.to + 0.01,
      );
    const advance = grbl.advance.bind(grbl);
    grbl.advance = (block, milliseconds) => {
      const from = grbl.machine;
      const isFinished = advance(block, milliseconds);
      const to = grbl.machine;
      way += Math.hypot(to.x - from.x, to.y - from.y, to.z - from.z);
      const isSideways = to.x !== from.x || to.y !== from.y;
      // The lower end decides, so a slanting move that only ends in the stock counts too. Straight
      // plunges have no sideways part and pass.
      const isInStock = Math.min(from.z, to.z) < zero.z - 0.01;
      if (isSideways && isInStock && !isGroove(from, to)) {
        damage.push(`${block.kind} from ${JSON.stringify(from)} to ${JSON.stringify(to)}`);
      }
      return isFinished;
    };

    for (let stop = 0; stop < 4; stop += 1) {
      await eventually(async () => {
        const receipt = await shop.load(text);
        if (receipt.status === 'rejected' && /Raise it first/.test(receipt.message)) {
          await use('motion:motion.step', { axis: 'z', distance: 10, feed: 1000 });
        }
        assert.equal(receipt.status, 'accepted');
      });
      await shop.until(({ state }) => state.status === 'held');
      const end = way + random() * 500;
      await use('controller:grbl-simulator.lid.press');
      const hasEnded = () => shop.reports.at(-1)?.run?.state === 'completed';
      await eventually(() => assert(way >= end || hasEnded()));
      await use('controller:run.cancel'); // refused where the program has just ended
      await shop.until(({ run }) => run?.state === 'cancelled' || run?.state === 'completed');
    }
    assert.deepEqual(damage, []);
  },
);
