/*
 * Pins the exact wording that outcomeText, parameterSignature and runText produce, so any change
 * of a word or a separator fails here. The outcome cases share one cut-down entry and three
 * remedies, while the signature and run cases build their own input.
 */
import type { MachineRemedy, MachineRun } from '@zorlen/runtime/machines';
import { expect, test } from 'vitest';
import { outcomeText, parameterSignature, runText } from './texts.ts';

/**
 * Holds just the descriptor part that remedyText reads; the cast lets the fragment pass as a full
 * entry. One action needs a person and one doesn't, so both wordings of an action remedy get
 * exercised.
 */
const entry = {
  descriptor: {
    capabilities: {
      actions: [
        {
          componentId: 'motion',
          id: 'motion.home',
          label: 'Home',
          safety: { authority: 'person', attended: true, interlocks: [] },
        },
        {
          componentId: 'run',
          id: 'run.resume',
          label: 'Resume',
          safety: { authority: 'agent', attended: false, interlocks: [] },
        },
      ],
    },
  },
} as never;
/**
 * Parts set to 'none' are left out of the sentence, and so is the absent emission.
 */
const rests = {
  motion: 'halts',
  spindle: 'none',
  heaters: 'none',
  position: 'may-be-lost',
  recovery: [],
} as const;
const home: MachineRemedy = { type: 'action', componentId: 'motion', action: 'motion.home' };
const resume: MachineRemedy = { type: 'action', componentId: 'run', action: 'run.resume' };
const look: MachineRemedy = { type: 'person', instruction: 'look at the bit' };

// The second case sets emission to 'none' to show that it reads like an absent one, and its three
// remedies must keep their order.
test.for([
  [rests, 'Leaves motion halts, position may be lost.'],
  [
    {
      ...rests,
      spindle: 'stops',
      emission: 'none',
      position: 'kept',
      recovery: [home, look, resume],
    },
    'Leaves motion halts, spindle stops, position kept; to recover: a person: “Home” in the Machines panel, then a person: look at the bit, then Resume (machine_action run run.resume).',
  ],
] as const)('%o is told as an outcome', ([outcome, text]) => {
  expect(outcomeText(outcome, entry)).toBe(text);
});

const feed = { type: 'number', 'x-qiv-unit': 'mm/min', minimum: 1, maximum: 3000 };
// In the anyOf case the integer has a minimum but no maximum, so no range is printed, and the
// empty schema falls through to 'value'.
test.for<[schema: any, signature: string]>([
  [{ type: 'object', properties: {} }, '{}'],
  [{ type: 'object', properties: { feed }, required: ['feed'] }, '{feed: number mm/min 1..3000}'],
  [{ type: 'object', properties: { on: { type: 'boolean' } } }, '{on?: boolean}'],
  [{ type: 'array', items: { enum: ['x', 'y'] } }, '"x"|"y"[]'],
  [{ anyOf: [{ const: 1 }, { type: 'integer', minimum: 2 }, {}] }, '1 | number | value'],
  [undefined, 'value'],
])('%o has a signature', ([schema, signature]) => {
  expect(parameterSignature(schema)).toBe(signature);
});

// The fraction 0.256 rounds to 26%, and 3,900,000 ms are 65 minutes, hence 1 h 5 min.
test('a run is told with its pause, its progress and where it came from', () => {
  const run: MachineRun = {
    runId: 'r1',
    origin: 'external',
    delivery: 'stored',
    state: 'paused',
    paused: { by: 'machine', reason: 'out of filament' },
    program: { name: 'box' },
    progress: {
      basis: 'executed',
      fraction: 0.256,
      remaining: 3_900_000,
      counters: [{ id: 'layer', label: 'Layer', current: 5, total: 20 }],
    },
    stage: 'Cooling',
  };
  expect(runText(run)).toBe(
    'Run r1: box paused (paused by machine: out of filament), 26%, Layer 5/20, 1 h 5 min left; Cooling; not started from Qiv.',
  );
});
