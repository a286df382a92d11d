import type { MachineJob } from '@zorlen/runtime/machines';
import { expect, test } from 'vitest';
import { oldPrograms } from './old-programs.ts';

const now = Date.parse('2026-01-10T12:00:00.000Z');
const hoursAgo = (hours: number) => now - hours * 60 * 60 * 1000;
const call = (digit: number) => `${digit}0000000-0000-4000-8000-000000000000`;

test.for([
  ['of a job that was withdrawn two days ago', 'print-', { state: 'withdrawn', hours: 48 }, true],
  ['of a job that was withdrawn an hour ago', 'print-', { state: 'withdrawn', hours: 1 }, false],
  ['of a job that still waits', 'print-', { state: 'awaiting-approval', hours: 48 }, false],
  ['of a job that still runs', 'print-', { state: 'started', hours: 48 }, false],
  ['that no printer took', 'print-', undefined, true],
  ['as earlier versions named it', '', { state: 'failed', hours: 48 }, true],
  ['of the agent', '', { state: 'failed', hours: 48, by: 'agent' }, false],
  ['of which nobody knows whose it is', '', undefined, false],
] as const)('a program %s is deleted or stays', ([, prefix, job, isDeleted]) => {
  const own = `${prefix}${call(1)}`;
  const folders = [`${own}__bracket.js-gcode.3mf`, `${own}-filaments__bracket.js-gcode.3mf`];
  const others = ['call_7-slice__bracket.js-gcode.3mf', 'sync-conflicts'];
  const listed = [...folders, ...others].map((name) => ({ name, mtimeMs: hoursAgo(50) }));
  const jobs = job && [
    {
      state: job.state,
      updatedAt: new Date(hoursAgo(job.hours)).toISOString(),
      requestedBy: { kind: 'by' in job ? job.by : 'user' },
      artifact: { path: `.qiv/artifacts/${folders[1]}/bracket.gcode.3mf` },
    } as MachineJob,
  ];
  expect(oldPrograms(listed, jobs ?? [], now)).toEqual(isDeleted ? folders : []);
});

test('a program that has just been written stays, also before its job is there', () => {
  const name = `print-${call(2)}__bracket.js-gcode.3mf`;
  expect(oldPrograms([{ name, mtimeMs: hoursAgo(1) }], [], now)).toEqual([]);
});
