/*
 * Tries oldPrograms on the two folders of one print, once for each fate of its job, among folders
 * that must stay in any case.
 */
import type { MachineJob } from '@zorlen/runtime/machines';
import { expect, test } from 'vitest';
import { oldPrograms } from './old-programs.ts';

const now = Date.parse('2026-01-10T12:00:00.000Z');
const call = '10000000-0000-4000-8000-000000000000';
/**
 * The job names just the second folder, yet both are expected, as they share a call.
 */
const own = [`${call}__bracket.js-gcode.3mf`, `${call}-filaments__bracket.js-gcode.3mf`];
/**
 * A call without a job, a name that isn't a UUID, and no call at all.
 */
const others = [
  `2${call.slice(1)}__bracket.js-gcode.3mf`,
  'call_7-slice__bracket.js-gcode.3mf',
  'sync-conflicts',
];

test.for([
  ['was withdrawn two days ago', { state: 'withdrawn', hours: 48 }, true],
  ['was withdrawn an hour ago', { state: 'withdrawn', hours: 1 }, false],
  ['still waits', { state: 'awaiting-approval', hours: 48 }, false],
  ['still runs', { state: 'started', hours: 48 }, false],
  ['the agent has asked for', { state: 'failed', hours: 48, by: 'agent' }, false],
] as const)('the program of a job that %s is deleted or stays', ([, job, isDeleted]) => {
  const jobOf = (folder: string) =>
    ({
      state: job.state,
      updatedAt: new Date(now - job.hours * 60 * 60 * 1000).toISOString(),
      requestedBy: { kind: 'by' in job ? job.by : 'user' },
      artifact: { path: `${folder}/bracket.gcode.3mf` },
    }) as MachineJob;
  // The job in "out" lies elsewhere and mustn't influence the result.
  const jobs = [jobOf(`.qiv/artifacts/${own[1]}`), jobOf('out')];
  expect(oldPrograms([...own, ...others], jobs, now)).toEqual(isDeleted ? own : []);
});
