import assert from 'node:assert/strict';
import { createRandom, eventually, trialSeeds } from '@zorlen/core/testing';
import type { MachineReceipt, MachineSnapshot } from '@zorlen/runtime/machines';
import { test } from 'vitest';
import { openWorkshop } from '../fixtures/workshop.ts';

const STEPS = 20;
const STOCK_TOP = -60;
const DEPTH = 2;
const SOFT = 0.01; // millimetres: places are told with three decimals

/** How far each bit sticks out. */
const lengths: Readonly<Record<number, number>> = { 1: 0, 2: 12, 3: -9 };
const bits = [1, 2, 3];
const offsets = ['G54', 'G55'];

/** Cuts once, and lifts the bit again. */
const cut = `G0Z5\nG1Z-${DEPTH}F3000\nG0Z5`;

/** Whether what the machine accepted to do is over. A later report tells of it first. */
const isDone =
  (receipt: MachineReceipt) =>
  (report: MachineSnapshot): boolean =>
    receipt.status !== 'accepted' ||
    (report.activities[0]?.activityId === receipt.activityId && !isBusy(report));

const isBusy = ({ activities: [now] }: MachineSnapshot) =>
  now?.state === 'in-progress' || now?.state === 'needs-person';

test.for(trialSeeds(19, 21, 92))(
  'no program cuts deeper than it says, or with another bit, unless Qiv has said so (seed %i)',
  async (seed) => {
    const random = createRandom(seed);
    const pick = <Item>(items: readonly Item[]): Item => items[random(items.length)]!;
    const chance = (percent: number) => random(100) < percent;
    const shop = await openWorkshop({ speed: 1000, stockTop: STOCK_TOP });
    const { grbl, use, until } = shop;
    let fitted = 1;
    let cuts: { readonly depth: number; readonly tool: number }[] = [];
    const advance = grbl.advance.bind(grbl);
    grbl.advance = (block, milliseconds) => {
      const isDone = advance(block, milliseconds);
      const isProbing = block.kind === 'probe'; // it ends at the plate, however far the step would have gone
      if (!isProbing && grbl.tip < STOCK_TOP)
        cuts.push({ depth: STOCK_TOP - grbl.tip, tool: fitted });
      return isDone;
    };

    /** Does what the machine asks for until all is over. Who breaks off may have changed the bit, or not. */
    const attend = async (isOver: (report: MachineSnapshot) => boolean, wanted: number) => {
      for (let answered = ''; ;) {
        const isAsked = ({ activities: [now] }: MachineSnapshot) =>
          now?.awaiting !== undefined && now.awaiting.promptId !== answered;
        const report = await until((one) => isOver(one) || isAsked(one));
        if (isOver(report)) return;
        const { promptId, answers } = report.activities[0]!.awaiting!;
        answered = promptId;
        const asksForBit = answers.some(({ id }) => id === 'continue');
        const breaksOff = chance(25);
        const answer = breaksOff && chance(50) ? 'cancel' : asksForBit ? 'continue' : 'done';
        if (asksForBit && wanted > 0 && (answer !== 'cancel' || chance(50))) {
          fitted = wanted;
          grbl.bitLength = lengths[wanted]!;
        }
        await use('controller:interaction.respond', { promptId, answer });
        if (breaksOff && answer !== 'cancel') await use('controller:controller.reset');
      }
    };
    const isAtRest = (report: MachineSnapshot) =>
      !isBusy(report) && ['ready', 'alarm'].includes(report.state.status);

    const steps: Record<string, () => Promise<unknown>> = {
      async changesTheBit() {
        const tool = pick(bits);
        await attend(isDone(await use('tools:tool.change', { tool })), tool);
      },
      async probes() {
        await attend(isDone(await use('touch-plate:probe.run')), 0);
      },
      async setsZ() {
        grbl.machine = { ...grbl.machine, z: STOCK_TOP + grbl.bitLength - grbl.drift.z };
        await use('motion:offset.set', { axes: ['z'] });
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
        const prepared = await shop.prepare(program, { workOffset });
        assert(prepared.status !== 'refused');
        const isWarned = prepared.checks.some(({ id }) => ['first-bit', 'zero-bit'].includes(id));
        if (prepared.status === 'blocked' || isWarned) return;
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
          const isNamed = first === undefined || [first, second].includes(tool);
          assert.ok(isNamed, `It cuts with T${tool}:\n${program}`);
        }
      },
    };
    await shop.home();
    for (let step = 0; step < STEPS; step += 1) {
      await steps[pick(Object.keys(steps))]!();
      const { state } = await until(isAtRest);
      if (state.status !== 'alarm') continue;
      await use('motion:motion.home');
      await until((report) => isAtRest(report) && report.state.status === 'ready');
    }
  },
);
