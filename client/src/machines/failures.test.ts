/*
 * Checks which ends of a job bring up a notice, what it says, and when it goes away again. A small
 * page feeds job states through signals to tellFailures and reads the notice after each. Notices
 * are shared by the whole module, so they are cleared before each test.
 */
import { signal } from '@preact/signals';
import type { MachineJob } from '@zorlen/runtime/machines';
import { beforeEach, expect, onTestFinished, test } from 'vitest';
import { closeNotice, notice } from '../notice/state.ts';
import { tellFailures } from './failures.ts';

type Progress = Partial<Pick<MachineJob, 'jobId' | 'state' | 'failure'>> & {
  readonly outcome?: string;
};

/** A page that sees a job go through these states, one after the other. */
function pageSeeing(...seen: readonly Progress[]) {
  const jobs = signal<readonly MachineJob[]>([]);
  const name = signal<string | undefined>('Workshop');
  // What tellFailures returns is called when the test ends, so that it doesn't go on answering
  // signals during the next one.
  onTestFinished(tellFailures(jobs, () => name.value));
  const see = ({ jobId = 'job', state = 'started', outcome, failure }: Progress) => {
    // Without an outcome, run is undefined and its spread adds nothing: the job then has no run at
    // all, as before its start.
    const run = outcome && { run: { runId: 'run', outcome } };
    const program = { name: 'lid.gcode.3mf' };
    const job = { jobId, machineId: 'printer', state, program, failure, ...run };
    // The job replaces its former self by id and goes to the front. The new array is what makes
    // the signal tell its followers.
    const others = jobs.value.filter((one) => one.jobId !== jobId);
    jobs.value = [job as unknown as MachineJob, ...others];
    return notice.value?.message;
  };
  // The notice after the last state, or undefined if none was given.
  return { see, name, told: seen.map(see).at(-1) };
}

beforeEach(() => {
  // Several notices may be waiting, so one close may not be enough.
  while (notice.value) closeNotice();
});

const running = { outcome: 'running' };
const failure = { code: 'MACHINE_UNAVAILABLE', message: 'Its card is full.' };

// The first state of a row is what the page finds on opening. A failure there is old news, as the
// last row shows, so the others begin with a state that hasn't failed.
test.for<readonly [string, readonly Progress[], string | undefined]>([
  ['fails', [running, { outcome: 'failed' }], 'Failed on the machine'],
  [
    'never got there',
    [{ state: 'transferring' }, { state: 'failed', failure }],
    'Failed: Its card is full.',
  ],
  ['is done', [running, { outcome: 'completed' }], undefined],
  ['was cancelled', [running, { outcome: 'cancelled' }], undefined],
  ['was withdrawn', [{ state: 'awaiting-approval' }, { state: 'withdrawn' }], undefined],
  ['had failed before the page was opened', [{ outcome: 'failed' }], undefined],
])('of a program that %s, people read what they have to know', ([, seen, words]) => {
  // Without words, the whole expectation is undefined, which means no notice.
  expect(pageSeeing(...seen).told).toBe(words && `lid.gcode.3mf on Workshop: ${words}`);
});

test('a failure is told once, and taken back when its machine is at work again', () => {
  const { see, told } = pageSeeing(running, { outcome: 'unknown' });
  expect(told).toBe('lid.gcode.3mf on Workshop: Ended, nobody knows how');
  expect(see(running)).toBeUndefined();
  expect(see({ outcome: 'failed' })).toMatch(/Failed/);
  const again = { jobId: 'again' };
  // A job that still awaits approval doesn't put the machine to work, so the old failure stays;
  // transferring the job, on the next line, takes it back.
  expect(see({ ...again, state: 'awaiting-approval' })).toMatch(/Failed/);
  expect(see({ ...again, state: 'transferring' })).toBeUndefined();
  expect(see({ ...again, outcome: 'failed' })).toMatch(/Failed/);
  closeNotice(); // the person closes it
  // The same outcome seen again must not reopen what was closed.
  expect(see({ ...again, outcome: 'failed' })).toBeUndefined();
});

test('a failure that is heard of before its machine waits for the machine’s name, and is told once', () => {
  const { see, name } = pageSeeing();
  // As if the machine weren't known yet: the failure can't be worded without its name.
  name.value = undefined;
  see(running);
  expect(see({ outcome: 'unknown' })).toBeUndefined();
  // The name alone changes here, with no new job state, so the notice has to follow the name as
  // well.
  name.value = 'Workshop';
  expect(notice.value?.message).toMatch(/ on Workshop: Ended/);
  closeNotice(); // the person closes it
  // A later change of name must not tell the failure a second time.
  name.value = 'Garage';
  expect(notice.value).toBeUndefined();
});
