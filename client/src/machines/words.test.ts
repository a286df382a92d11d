import type { MachineJob } from '@zorlen/runtime/machines';
import { expect, test } from 'vitest';
import { wordsOfFacts } from './words.ts';

test('a job tells what its program does, also where something else was chosen', () => {
  const job = {
    program: { name: 'part', facts: { process: 'fff', layers: 40, bedLeveling: false } },
    configuration: { bedLeveling: true, timelapse: true },
  } as unknown as MachineJob;
  const tick = { input: { kind: 'tick' }, isRequired: false } as const;
  const fields = [
    { name: 'bedLeveling', label: 'Level the bed first', ...tick },
    { name: 'timelapse', label: 'Record a time-lapse', ...tick },
  ];
  expect(wordsOfFacts(job, fields)).toEqual([
    { label: 'Layers', words: '40' },
    { label: 'Level the bed first', words: 'No' },
    { label: 'Record a time-lapse', words: 'Yes' },
  ]);
});
