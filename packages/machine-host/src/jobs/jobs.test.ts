/*
 * Takes jobs through a real host, from the request over a person's approval to the end of the run,
 * against a bench machine that lists the commands it got and can be given faults. Most tests open
 * a host with one program, request a job, accept it and wait for the state that must follow. The
 * jobs that calls return are snapshots, so later states are read from the list again. Comparing
 * the bench's commands at the end shows what was sent and also that nothing else was.
 */
import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import type { JsonObject } from '@zorlen/core';
import { eventually } from '@zorlen/core/testing';
import type { MachineJob } from '@zorlen/runtime/machines';
import { expect, test } from 'vitest';
import { open, openWithMachine, type BenchProvider } from '../fixtures/opened-bench.ts';
import { accept, programOf } from '../fixtures/programs.ts';

async function openWithProgram(providerId?: BenchProvider, lines = 3) {
  const opened = await openWithMachine(providerId);
  const { bytes, artifact } = programOf(lines);
  // The host finds a program by its digest, so the bytes must be here before a job is requested.
  opened.opened.files.set(artifact.digest, bytes);
  const { page, machineId } = opened;
  // The id is made once for each opened bench: sending this request again means the same job, and
  // a second job needs an id of its own.
  const request = { jobId: randomUUID(), machineId, artifact, configuration: {} };
  const stateOf = async (job: MachineJob) =>
    (await page.listJobs({ machineId })).find(({ jobId }) => jobId === job.jobId)!;
  /** The job, as soon as it is so far. */
  const until = (job: MachineJob, check: (job: MachineJob) => boolean) =>
    eventually(async () => {
      const now = await stateOf(job);
      if (check(now)) return now;
      // Makes eventually try again; the text shows the last state if it gives up.
      throw new Error(`It is ${JSON.stringify(now)}`);
    });
  return { ...opened, request, stateOf, until };
}

const endedAs = (outcome: string) => (job: MachineJob) => job.run?.outcome === outcome;

// One machine stores the whole program and is then told to run it. The other is told to run and
// then fed the three lines one by one.
for (const [providerId, commands] of [
  ['test.bench', ['store', 'run']],
  ['test.feeder', ['run', 'line', 'line', 'line']],
] as const) {
  test(`a program is prepared, accepted, run and followed to its end on ${providerId}`, async () => {
    const { bench, opened, page, request } = await openWithProgram(providerId);
    const told: MachineJob['state'][] = [];
    // Runs beside the test, so what it collects may lag behind the calls and has to be polled for.
    const watching = (async () => {
      for await (const { state } of page.watchJobs({})) told.push(state);
    })();
    watching.catch(() => undefined); // it ends with its window
    const agent = opened.connect('agent');
    const job = await agent.requestJob(request);
    expect(job).toMatchObject({
      state: 'awaiting-approval',
      requestedBy: { kind: 'agent' },
      program: { name: 'part.gcode', facts: { lines: 3 } },
      checks: [{ state: 'passed' }, { id: 'homed', state: 'attention' }],
    });
    // An equal request with the same id gives back the job that exists, so asking twice is
    // harmless.
    assert.deepEqual(await agent.requestJob(request), job);
    // An agent may ask for a job, but only a person may accept it.
    await assert.rejects(accept(agent, job), { code: 'MACHINE_ACTION_PERSON_REQUIRED' });
    await expect.poll(() => told).toContain('awaiting-approval');
    await accept(page, job);
    opened.disconnect(); // it goes on when the window is closed
    const later = opened.connect();
    await eventually(async () => {
      const [now] = await later.listJobs({});
      assert.equal(now?.run?.outcome, 'completed');
    });
    assert.deepEqual(bench.commands, commands);
    assert.deepEqual(opened.errors, []);
  });
}

test('a job bears the name that it was asked for with, not that of its file', async () => {
  const { page, request, shown } = await openWithProgram('test.bench', 100);
  const program = { name: 'hook.gcode', facts: { process: 'fff' } };
  // The given name wins over the file's, while the number of lines still comes from the program
  // itself.
  const job = await page.requestJob({ ...request, program });
  expect(job.program).toMatchObject({ name: 'hook.gcode', facts: { lines: 100 } });
  await accept(page, job);
  // The refusal below names the running job, so the second one must be accepted while the first
  // still runs.
  await shown.until(({ snapshot }) => snapshot.run?.state === 'running');
  const next = await page.requestJob({ ...request, jobId: randomUUID() });
  await assert.rejects(accept(page, next), /is running “hook\.gcode”/);
});

test('a person changes the values of a job that waits for them, and the machine looks at it anew', async () => {
  const { bench, opened, page, request, stateOf, until } = await openWithProgram();
  const job = await opened.connect('agent').requestJob(request);
  const { jobId } = job;
  const change = (configuration: JsonObject) =>
    page.resolveJob({ jobId, resolution: { decision: 'change', configuration } });
  await assert.rejects(change({ passes: 'many' }), { code: 'MACHINE_PREPARATION_FAILED' });
  // A refused change leaves the job whole, with its old values and digest.
  assert.deepEqual(await stateOf(job), job);
  // The person's new values don't make the job theirs: it still counts as requested by the agent.
  const changed = await change({ passes: 2 });
  expect(changed).toMatchObject({
    state: 'awaiting-approval',
    configuration: { passes: 2 },
    requestedBy: { kind: 'agent' },
  });
  // This is the job as it was before the change. Its digest no longer fits, so the values that
  // nobody sees any more can't be accepted.
  await assert.rejects(accept(page, job), { code: 'MACHINE_JOB_CHANGED' });
  await accept(page, changed);
  await until(job, endedAs('completed'));
  assert.deepEqual(bench.commands, ['store', 'run']);
});

test('what a person accepts is what they saw, on the machine as it was', async () => {
  const { bench, opened, machineId, page, shown, request, stateOf } = await openWithProgram();
  const job = await page.requestJob(request);
  // The same id with other values is a conflict, not a repeat.
  await assert.rejects(page.requestJob({ ...request, configuration: { passes: 2 } }), {
    code: 'MACHINE_OPERATION_ID_CONFLICT',
  });
  const { preparedDigest } = job.prepared!;
  // The digest is right, so only the missing confirmation can be the reason for the refusal.
  const nothingConfirmed = { decision: 'accept', preparedDigest, attestations: [] } as const;
  await assert.rejects(
    page.resolveJob({ jobId: job.jobId, resolution: nothingConfirmed }),
    /The work area is clear/,
  );
  // A fault reaches the host only with the machine's next report. Without this wait, the
  // acceptance would be judged by an older snapshot.
  const lidIs = (state: string) =>
    shown.until(({ snapshot }) =>
      snapshot.components.some(({ value }) => value.kind === 'interlock' && value.state === state),
    );
  bench.faults = { lidOpen: true };
  await lidIs('unsafe');
  await assert.rejects(accept(page, job), { code: 'MACHINE_ACTION_INTERLOCK' });
  bench.faults = {};
  await lidIs('safe');
  // Homing turns the check that needed attention into a passed one, so the job is no longer what
  // the person saw.
  await page.applyAction({
    machineId,
    operationId: randomUUID(),
    componentId: 'motion',
    action: 'motion.home',
    version: 1,
    expectedRunId: null,
    parameters: {},
    attended: true,
  });
  await shown.until(({ snapshot }) =>
    snapshot.components.some(({ value }) => 'trust' in value && value.trust === 'homed'),
  );
  await assert.rejects(accept(page, job), { code: 'MACHINE_JOB_CHANGED' });
  await assert.rejects(accept(page, job), { code: 'MACHINE_JOB_CHANGED' }); // the old one still
  const again = await stateOf(job);
  assert(again.checks.every(({ state }) => state === 'passed'));

  opened.files.clear(); // the program is made anew
  await assert.rejects(accept(page, again), /The program has changed/);
  // The refusals before this one left the job waiting; a program that has changed ends it.
  assert.equal((await stateOf(job)).state, 'failed');
  assert.deepEqual(bench.commands, ['home']);
});

test('a stop also ends what is on its way, and the next program runs', async () => {
  const { bench, machineId, page, request, until } = await openWithProgram('test.bench', 100);
  bench.faults = { losesReplies: true }; // the transfer isn't answered yet
  const first = await accept(page, await page.requestJob(request));
  // The program has reached the machine, but the host has no answer, so the first job is still
  // under way and blocks both calls below.
  await expect.poll(() => bench.commands).toEqual(['store']);
  const second = await page.requestJob({ ...request, jobId: randomUUID() });
  await assert.rejects(accept(page, second), { code: 'MACHINE_ACTION_BUSY' });
  await assert.rejects(page.removeBinding({ machineId }), { code: 'MACHINE_BINDING_BUSY' });
  // Replies must come through again before the stop, which is expected to be answered.
  bench.faults = {};
  assert.equal((await page.stop({ machineId })).status, 'accepted');
  const stopped = await until(first, ({ state }) => state === 'failed');
  assert.match(stopped.failure!.message, /was stopped before the program started/);

  // Its refusal as busy left the second job waiting for approval, so it can be accepted now.
  await accept(page, second);
  await until(second, endedAs('running'));
  await page.stop({ machineId });
  await until(second, endedAs('cancelled'));
  // There is no run between the first store and the stop: the first program never started.
  assert.deepEqual(bench.commands, ['store', 'stop', 'store', 'run', 'stop']);
});

test('a stop also ends what is being accepted', async () => {
  const { bench, opened, machineId, page, request } = await openWithProgram();
  const job = await page.requestJob(request);
  // Read before get is replaced, since afterwards it gives only the pending promise.
  const program = opened.files.get(request.artifact.digest)!;
  const { promise: stopped, resolve } = Promise.withResolvers<Uint8Array>();
  // The program is read again when it is accepted, which takes until the machine has stopped.
  opened.files.get = () => {
    void page.stop({ machineId }).then(() => resolve(program));
    return stopped as never;
  };
  await assert.rejects(accept(page, job), /was stopped before the program started/);
  // Each read of the program sends a stop, so their number isn't fixed; what counts is that
  // nothing else was sent.
  assert.deepEqual(new Set(bench.commands), new Set(['stop']));
});

test('a program that can’t start is checked again, and starts only once a person has seen that it can', async () => {
  const { bench, page, shown, request, stateOf, until } = await openWithProgram();
  const lidIs = (state: string) =>
    shown.until(({ snapshot }) =>
      snapshot.components.some(({ value }) => value.kind === 'interlock' && value.state === state),
    );
  bench.faults = { lidOpen: true };
  await lidIs('unsafe');
  const job = await page.requestJob(request);
  expect(job.checks[0]).toMatchObject({ id: 'lid', state: 'blocked' });
  bench.faults = {};
  await lidIs('safe');
  const { preparedDigest } = job.prepared!;
  const nothingConfirmed = { decision: 'accept', preparedDigest, attestations: [] } as const;
  // Nothing is confirmed here either, yet the answer is that the job has changed: a blocked job is
  // checked anew before its confirmations matter.
  await assert.rejects(page.resolveJob({ jobId: job.jobId, resolution: nothingConfirmed }), {
    code: 'MACHINE_JOB_CHANGED',
  });
  const again = await stateOf(job);
  expect(again).toMatchObject({ state: 'awaiting-approval', checks: [{ state: 'passed' }, {}] });
  // The refused acceptance has renewed the checks without sending anything.
  assert.deepEqual(bench.commands, []);
  await accept(page, again);
  await until(job, endedAs('completed'));
});

test('nothing is started late, and a fed program ends with its connection', async () => {
  const { bench, storeRoot, opened, page, request, until } = await openWithProgram(
    'test.feeder',
    1000,
  );
  // Never accepted, so it must still be waiting after the restart.
  const waiting = await page.requestJob({ ...request, jobId: 'waiting' });
  const job = await accept(page, await page.requestJob(request));
  await until(job, endedAs('running'));
  assert.equal(opened.host.streamingMachines().length, 1);
  // Cuts the connection while lines are still being fed, which ends the run for good.
  await bench.stop();
  await until(job, endedAs('interrupted'));
  // The first host must be closed before another opens the same folder.
  await opened.close();

  const again = await open(storeRoot);
  const jobs = await again.connect().listJobs({ projectId: 'p1' });
  // The first job stays started although its run was interrupted: the state tells how far the job
  // came, the run's outcome how it ended.
  assert.deepEqual(
    jobs.map(({ state }) => state),
    ['started', 'awaiting-approval'],
  );
  await again.connect().withdrawJob({ jobId: waiting.jobId });
  // A job can be withdrawn only while it waits, so the second time fails.
  await assert.rejects(again.connect().withdrawJob({ jobId: waiting.jobId }), {
    code: 'MACHINE_JOB_NOT_AWAITING',
  });
});
