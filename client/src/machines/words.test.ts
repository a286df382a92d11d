/*
 * Pins the exact words that people read about jobs, runs, machines and material. The tests build
 * just the few fields that matter, mostly forced into the type by a cast, and compare whole
 * strings or lists, so a changed separator or order fails too. Small helpers such as `wordsWhen`
 * and `restOf` vary some of those fields from case to case, so that the difference between
 * neighbouring lines is the rule under test.
 */
import type { MachineDirectoryEntry, MachineJob } from '@zorlen/runtime/machines';
import { expect, test } from 'vitest';
import {
  stateOf,
  wordsOfEnded,
  wordsOfFacts,
  wordsOfJob,
  wordsOfRest,
  wordsOfValue,
} from './words.ts';

test('a job tells what its program does, also where something else was chosen', () => {
  // The program has `bedLeveling` false, the configuration true: the 'No' expected below means
  // that the program's facts win. `timelapse` is no fact of the program, so the choice counts.
  const job = {
    program: { name: 'part', facts: { process: 'fff', layers: 40, bedLeveling: false } },
    configuration: { bedLeveling: true, timelapse: true },
  } as unknown as MachineJob;
  const hint = 'Prints that Qiv slices itself don’t do it.'; // stands beside the choice
  const tick = { input: { kind: 'tick' }, isRequired: false, hint } as const;
  const fields = [
    { name: 'bedLeveling', label: 'Level the bed first', ...tick },
    { name: 'timelapse', label: 'Record a time-lapse', ...tick },
  ];
  // 'Layers' gets its label without a field, `process` gets no line, and the hint mustn't show up.
  expect(wordsOfFacts(job, fields)).toEqual([
    { label: 'Layers', words: '40' },
    { label: 'Level the bed first', words: 'No' },
    { label: 'Record a time-lapse', words: 'Yes' },
  ]);
});

test('a program that was run to its end tells what it needed', () => {
  // 90 * 60,000 ms is the '1 h 30 min' below. What is unknown drops out together with its
  // separator, and a cancelled run tells neither time nor weight, though its program has both.
  const program = { estimatedDuration: 90 * 60_000, facts: { filamentWeight: '25 g' } };
  const endedAs = (outcome: string, of: object = program) =>
    wordsOfEnded({ state: 'started', program: of, run: { outcome } } as unknown as MachineJob);
  expect(endedAs('completed')).toBe('Done · 1 h 30 min · 25 g');
  expect(endedAs('completed', { facts: {} })).toBe('Done');
  expect(endedAs('cancelled')).toBe('Cancelled');
});

test('nobody is told that a program runs on a machine that was lost, nor that none does', () => {
  const state = { status: 'unknown', reason: 'Another app holds it.' };
  const now = new Date().toISOString();
  const job = {
    machineId: 'mill',
    state: 'started',
    updatedAt: now,
    program: {},
    run: { runId: 'r', outcome: 'running' },
  } as MachineJob;
  // Without `run` the snapshot has no run at all. By default it was observed just now, with
  // nothing remaining.
  const wordsWhen = (
    connection: string,
    run?: string,
    { jobs = [] as MachineJob[], observedAt = now, remaining = 0 } = {},
  ) => {
    const runs = run && { run: { state: run, progress: { remaining } } };
    const snapshot = { connection, state, observedAt, activities: [], ...runs };
    return stateOf({ machineId: 'mill', snapshot } as unknown as MachineDirectoryEntry, jobs).words;
  };
  expect(wordsWhen('disconnected', 'running')).toBe('Not connected, may still run');
  expect(wordsWhen('disconnected', 'completed')).toBe('Not connected');
  // What a mill whose link broke says to the next one, until it has noticed.
  expect(wordsWhen('occupied', 'running')).toBe('In use elsewhere, may still run');
  expect(wordsWhen('occupied')).toBe('In use elsewhere: Another app holds it.');
  // The snapshot shows no run here: the started job alone is enough for the doubt, which takes the
  // place of the reason.
  expect(wordsWhen('occupied', undefined, { jobs: [job] })).toBe('In use elsewhere, may still run');
  expect([wordsOfJob(job), wordsOfJob(job, true)]).toEqual(['Runs', 'May still run']);

  // The printer is off since its print has ended.
  const hour = 60 * 60 * 1000;
  // Seen 48 hours ago with 0 remaining, the run counts as over. With 40 hours remaining it would
  // have ended 8 hours ago and yet may still run, so the rule leaves a margin beyond the time
  // remaining.
  const observedAt = new Date(Date.now() - 48 * hour).toISOString();
  expect(wordsWhen('disconnected', 'running', { observedAt })).toBe('Not connected');
  const isLong = { observedAt, remaining: 40 * hour };
  expect(wordsWhen('disconnected', 'running', isLong)).toBe('Not connected, may still run');
});

test('a machine at work tells how much is left of what, as far as that is known', () => {
  const job = { program: { name: 'plate.gcode.3mf' }, run: { runId: 'r' } } as MachineJob;
  const restOf = (run: object, connection = 'connected') => {
    const snapshot = { connection, run: { state: 'running', progress: {}, ...run } };
    return wordsOfRest({ snapshot } as unknown as MachineDirectoryEntry, [job]);
  };
  const progress = { remaining: 21 * 60_000 };
  const program = { name: 'qiv-model-7.gcode' }; // as the file is called on the printer
  // The run id 'r' leads to the job, whose name goes before the one on the run. An id that no job
  // has gives the time without a name.
  expect(restOf({ runId: 'r', program, progress })).toBe('21 min left of plate.gcode.3mf');
  expect(restOf({ runId: 'begun at the printer', progress })).toBe('21 min left');
  expect(restOf({ runId: 'r' })).toBe('plate.gcode.3mf');
  // Neither an ended run nor a machine that isn't connected has a rest to tell, the latter even
  // with 21 minutes on record.
  expect(restOf({ runId: 'r', state: 'completed' })).toBe('');
  expect(restOf({ runId: 'r', progress }, 'disconnected')).toBe('');
});

test('a milling job tells how far it goes from its zero, and with which bits', () => {
  const facts = {
    process: 'milling',
    extents: { x: { min: 0, max: 100 }, z: { min: -3.5, max: 5 } },
    tools: [{ number: 1 }, { number: 4 }],
  };
  const job = { program: { name: 'sign', facts }, configuration: {} } as unknown as MachineJob;
  // An axis without extents, here Y, is left out, and the unit comes once at the end.
  expect(wordsOfFacts(job, [])).toEqual([
    { label: 'From the zero', words: 'X 0 to 100, Z -3.5 to 5 mm' },
    { label: 'Tools', words: 'T1, T4' },
  ]);
});

test('a router on hold is at work while it drives to the place for a bit change', () => {
  const wordsWhen = (activity: string, run?: object) => {
    // The state is the same in all three cases, so activity and run decide: 'Working' takes both
    // an activity in progress and a run.
    const state = { status: 'held', reason: 'Tool change: fit bit T2' };
    const snapshot = { connection: 'connected', state, activities: [{ state: activity }], run };
    return stateOf({ snapshot } as unknown as MachineDirectoryEntry).words;
  };
  const run = { state: 'paused', progress: {} };
  expect(wordsWhen('in-progress', run)).toBe('Working: Tool change: fit bit T2');
  expect(wordsWhen('needs-person', run)).toBe('On hold: Tool change: fit bit T2');
  // Somebody has pressed the pause button while it homes or probes.
  expect(wordsWhen('in-progress')).toBe('On hold: Tool change: fit bit T2');
});

test('slots are named as the checks of jobs name them, with what is left on their spools', () => {
  const slotOf = (slotId: string) => ({ unitId: 'ams-a', slotId });
  const labels = ['A1', 'A2', 'A3', 'A4'].map((label) => ({ id: label.toLowerCase(), label }));
  const units = [{ id: 'ams-a', label: 'AMS A', kind: 'feeder', slots: labels }] as const;
  const material = { materialType: 'PETG' };
  // A4 is empty and isn't named at all. A3 is loaded at 0 %, and that figure is left unsaid; when
  // A3 is in use, only this stands in its brackets.
  const slots = [
    { slot: slotOf('a1'), state: 'loaded', material, remainingPercent: 78 },
    { slot: slotOf('a2'), state: 'loaded', material, remainingPercent: 4 },
    { slot: slotOf('a3'), state: 'loaded', material, remainingPercent: 0 },
    { slot: slotOf('a4'), state: 'empty' },
  ] as const;
  const wordsWith = (current: string) =>
    wordsOfValue({ kind: 'material-system', slots, current: slotOf(current) }, { units });
  expect(wordsWith('a2')).toBe('A1 PETG (78 % left), A2 PETG (in use, 4 % left), A3 PETG');
  expect(wordsWith('a3')).toBe('A1 PETG (78 % left), A2 PETG (4 % left), A3 PETG (in use)');
});
