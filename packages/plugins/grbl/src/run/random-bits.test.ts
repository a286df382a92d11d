/*
 * Plays random days in a simulated workshop and checks that no program cuts too deep or with a bit
 * that it doesn't name. Each seed draws a series of steps, such as bit changes, probing, setting
 * or choosing a zero, and runs. A wrapped advance of the simulator notes each cut with the bit
 * that is really fitted, which attend changes while it plays the person at the machine. Before a
 * run, makeReady presses the buttons that the checks offer, and the run is then held to the noted
 * cuts. An alarm is cleared by homing before the next step.
 */
import assert from 'node:assert/strict';
import { createRandom, eventually, trialSeeds } from '@zorlen/core/testing';
import type { MachineReceipt, MachineSnapshot } from '@zorlen/runtime/machines';
import { linearAxes, type Position } from '@zorlen/runtime/machines/gcode';
import { test } from 'vitest';
import { openWorkshop } from '../fixtures/workshop.ts';

const STEPS = 20;
/**
 * The program and the final check share this depth. Bit 2 sticks out 12 mm further than bit 1, so
 * from a zero that was found with bit 1 it would cut 14 mm deep instead of 2.
 */
const DEPTH = 2;
const MOST_PRESSES = 20; // some are broken off
const SOFT = 0.01; // millimetres: places are told with three decimals

/** How far each bit sticks out. */
const lengths: Readonly<Record<number, number>> = { 1: 0, 2: 12, 3: -9 };
const bits = [1, 2, 3];

/** Where the stock of each zero lies, and its top. */
const stocks: Readonly<Record<string, Position>> = {
  G54: { x: 100, y: 100, z: -60 },
  G55: { x: 400, y: 100, z: -40 },
};
const offsets = Object.keys(stocks);
/**
 * 250 lies halfway between the two stocks at 100 and 400, so each place belongs to exactly one of
 * them.
 */
const zeroAt = ({ x }: Position) => (x < 250 ? 'G54' : 'G55');
const stockTop = (place: Position) => stocks[zeroAt(place)]!.z;

/** Cuts once into the stock of the zero that is chosen, and lifts the bit again. */
const cut = `G53G0Z0\nG0X0Y0\nG0Z5\nG1Z-${DEPTH}F3000\nG0Z5`;

/** Whether what the machine accepted to do is over. A later report tells of it first. */
const isDone =
  (receipt: MachineReceipt) =>
  (report: MachineSnapshot): boolean =>
    receipt.status !== 'accepted' ||
    receipt.activityId === undefined ||
    (report.activities[0]?.activityId === receipt.activityId && !isBusy(report));

/**
 * Looks at the first activity alone. Without one, nothing is going on.
 */
const isBusy = ({ activities: [now] }: MachineSnapshot) =>
  now?.state === 'in-progress' || now?.state === 'needs-person';

test.for(trialSeeds(8, 11, 16))(
  'no program cuts deeper than it says, or with another bit, unless Qiv has said so (seed %i)',
  async (seed) => {
    const random = createRandom(seed);
    const pick = <Item>(items: readonly Item[]): Item => items[random(items.length)]!;
    const chance = (percent: number) => random(100) < percent;
    const shop = await openWorkshop({ speed: 1000, stockTop });
    const { grbl, use, until } = shop;
    // The bit that is really in the router. It changes in attend alone, also when a bit change is
    // called off, so it can differ from what the checks believe.
    let fitted = 1;
    let cuts: { readonly depth: number; readonly tool: number }[] = [];
    // Bound before it is replaced, since the wrapper below still needs the real step. It measures
    // after that step, when the tip has reached its new height.
    const advance = grbl.advance.bind(grbl);
    grbl.advance = (block, milliseconds) => {
      const isDone = advance(block, milliseconds);
      const isProbing = block.kind === 'probe'; // it ends at the plate, however far the step would have gone
      const depth = stockTop(grbl.physical) - grbl.tip;
      if (!isProbing && depth > 0) cuts.push({ depth, tool: fitted });
      return isDone;
    };

    /** Waits until Qiv knows where the bit stands. Nobody is faster than that at a real machine. */
    const untilPlaceIsTold = () =>
      until(({ components }) =>
        components.some(
          ({ value }) =>
            value.kind === 'motion' &&
            linearAxes.every(
              (axis) => Math.abs(value.position.machine![axis]! - grbl.machine[axis]) < SOFT,
            ),
        ),
      );
    // Puts the machine there without a move, at the top of Z, and waits for the report, as what
    // follows counts from the place that was told last.
    const moveAbove = async (zero: string) => {
      grbl.machine = { ...stocks[zero]!, z: 0 };
      await untilPlaceIsTold();
    };

    /** Does what the machine asks for until all is over. Who breaks off may have changed the bit, or not. */
    const attend = async (isOver: (report: MachineSnapshot) => boolean, wanted: number) => {
      // The prompt that was answered last is kept, because a report may still show it for a while
      // and it would be answered twice.
      for (let answered = ''; ;) {
        const isAsked = ({ activities: [now] }: MachineSnapshot) =>
          now?.awaiting !== undefined && now.awaiting.promptId !== answered;
        const report = await until((one) => isOver(one) || isAsked(one));
        if (isOver(report)) return;
        const { promptId, answers, label } = report.activities[0]!.awaiting!;
        answered = promptId;
        await untilPlaceIsTold();
        const asksForBit = answers.some(({ id }) => id === 'continue');
        const here = zeroAt(grbl.physical);
        // A label that names no zero counts as asking for the stock below the bit.
        const [stock = here] = /G5\d/.exec(label) ?? [];
        const breaksOff = chance(25);
        // A prompt for the other stock is always called off. Of the rest, a quarter is broken off:
        // half of those by cancelling, the other half by answering and then resetting.
        const isCalledOff = stock !== here || (breaksOff && chance(50));
        const answer = isCalledOff ? 'cancel' : asksForBit ? 'continue' : 'done';
        // Even a cancelled change leaves the new bit fitted half of the time, so nobody can tell
        // from the answer which one it is.
        if (asksForBit && wanted > 0 && (answer !== 'cancel' || chance(50))) {
          fitted = wanted;
          grbl.bitLength = lengths[wanted]!;
        }
        await use('controller:interaction.respond', { promptId, answer });
        if (stock !== here) await moveAbove(stock);
        if (breaksOff && answer !== 'cancel') await use('controller:controller.reset');
      }
    };
    const isAtRest = (report: MachineSnapshot) =>
      !isBusy(report) && ['ready', 'alarm'].includes(report.state.status);

    /** Does what the checks say of the bit and its height, and gives whether the program may start then. */
    const makeReady = async (program: string, workOffset: string, first = 0): Promise<boolean> => {
      // One button is pressed in each round, and the job is prepared anew, since a press can bring
      // up the next check.
      for (let presses = 0; presses < MOST_PRESSES; presses += 1) {
        const prepared = await shop.prepare(program, { workOffset });
        assert(prepared.status !== 'refused');
        const check = prepared.checks.find(({ id }) => ['first-bit', 'zero-bit'].includes(id));
        if (!check) return prepared.status === 'ready';
        const { detail = '', remedy } = check;
        // Some checks offer no button, such as that for a program that goes on from a second zero
        // after its bit change. Such a program isn't run.
        if (remedy?.type !== 'action') return false;
        const { componentId, action, parameters } = remedy;
        // Matches only once the zero is chosen. Before that the text says "Choose G54, move", in
        // lower case, so the first round selects the zero and the next one moves there.
        const [, zero] = /(G5\d) was found\..* Move the bit above its stock/.exec(detail) ?? [];
        if (zero !== undefined) await moveAbove(zero);
        const tool = action === 'tool.change' ? first : 0;
        const chosen = tool > 0 ? { tool } : parameters;
        const receipt = await eventually(async () => {
          const answer = await use(`${componentId}:${action}`, chosen); // refused while the controller restarts
          assert.equal(answer.status, 'accepted', JSON.stringify(answer));
          return answer;
        });
        await attend(isDone(receipt), tool);
        const { state } = await until(isAtRest);
        if (state.status === 'alarm') return false;
      }
      assert.fail(`However often its buttons are pressed, this isn’t ready:\n${program}`);
    };

    const steps: Record<string, () => Promise<unknown>> = {
      async changesTheBit() {
        const tool = pick(bits);
        await attend(isDone(await use('tools:tool.change', { tool })), tool);
      },
      async probes() {
        await moveAbove(grbl.active);
        await attend(isDone(await use('touch-plate:probe.run')), 0);
      },
      async setsZ() {
        await moveAbove(grbl.active);
        // Lowers the tip onto the stock: without drift, bit 2 stands at -60 + 12 = -48 above the
        // stock of G54.
        grbl.machine = {
          ...grbl.machine,
          z: stockTop(grbl.physical) + grbl.bitLength - grbl.drift.z,
        };
        await use('motion:offset.set', { axes: ['z'] });
        // Raised again, or the next program would start with its bit on the stock.
        grbl.machine = { ...grbl.machine, z: 0 };
      },
      choosesAZero: () => use('motion:offset.select', { workOffset: pick(offsets) }),
      async runs() {
        const first = chance(60) ? pick(bits) : undefined;
        const second = chance(40) ? pick(bits) : undefined;
        const workOffset = pick(offsets);
        const program = [
          first === undefined ? '' : `T${first}M6`,
          cut,
          chance(20) ? `${pick(offsets)}\n${cut}` : '',
          second === undefined ? '' : `T${second}M6\n${cut}`,
          second !== undefined && chance(20) ? `${pick(offsets)}\n${cut}` : '',
        ].join('\n');
        if (!(await makeReady(program, workOffset, first))) return;
        // Emptied only now, so that nothing from an earlier step or from getting ready counts
        // against this program.
        cuts = [];
        await eventually(async () => {
          const receipt = await shop.load(program, { workOffset });
          assert.equal(receipt.status, 'accepted', JSON.stringify(receipt));
        });
        await until(({ state }) => state.status === 'held');
        await use('controller:grbl-simulator.lid.press');
        await attend(({ run }) => run?.endedAt !== undefined, second ?? 0);
        for (const { depth, tool } of cuts) {
          assert.ok(
            depth < DEPTH + SOFT,
            `It cuts ${depth} mm deep, from ${workOffset}:\n${program}`,
          );
          // A program that doesn't name its first bit cuts with whatever is fitted, so its bits
          // can't be judged.
          const isNamed = first === undefined || [first, second].includes(tool);
          assert.ok(isNamed, `It cuts with T${tool}:\n${program}`);
        }
      },
    };
    await shop.home();
    for (const [zero, place] of Object.entries(stocks)) grbl.offsets.set(zero, place);
    await use('motion:offset.select', { workOffset: 'G54' }); // Qiv hears where they lie
    for (let step = 0; step < STEPS; step += 1) {
      await steps[pick(Object.keys(steps))]!();
      const { state } = await until(isAtRest);
      if (state.status !== 'alarm') continue;
      await use('motion:motion.home');
      await until((report) => isAtRest(report) && report.state.status === 'ready');
    }
  },
);
