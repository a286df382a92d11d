/*
 * Checks that no job goes on claiming to run, and that the machine can be removed, after the
 * machine loses power or vanishes or the host is killed. Each test brings a job to a chosen point,
 * lets the failure happen there and polls the page until the job has settled. To lose the host, a
 * child process works on the same store and is killed.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { eventually } from '@zorlen/core/testing';
import type { MachineDirectoryEntry, MachineOperations } from '@zorlen/runtime/machines';
import { onTestFinished, test, vi } from 'vitest';
import { isReady, open, openWithMachine } from '../fixtures/opened-bench.ts';
import { accept, programOf } from '../fixtures/programs.ts';

const program = join(import.meta.dirname, '../fixtures/dying-job.ts');

/** Makes the minutes pass in which machines and jobs are looked at again. */
function playClock() {
  // setTimeout stays real, so only dates and intervals wait for the test to move them. The clock
  // starts at the present, in step with times already stored.
  vi.useFakeTimers({ toFake: ['Date', 'setInterval', 'clearInterval'], now: Date.now() });
  onTestFinished(() => void vi.useRealTimers());
}

/** Waits until the machine is so, and then, while minutes pass, until no job claims to run. Removes the machine. */
async function expectToBeFree(
  page: MachineOperations,
  machineId: string,
  isSo: (entry: MachineDirectoryEntry) => boolean = isReady,
) {
  const isBack = async () => {
    const { entries } = await page.list({});
    assert(entries.every(isSo), JSON.stringify(entries[0]!.snapshot.state));
  };
  await eventually(isBack);
  await eventually(async () => {
    // Each attempt moves the clock by one second, so sixty attempts make one minute.
    vi.advanceTimersByTime(1000);
    await isBack();
    const [job] = await page.listJobs({});
    assert.notEqual(job!.run?.outcome, 'running');
    assert(!['transferring', 'starting', 'confirming'].includes(job!.state), job!.state);
  });
  // The last proof that the job is over: the host refuses to remove a machine that is busy.
  assert.equal((await page.removeBinding({ machineId })).status, 'removed');
}

async function startJob({ opened, machineId, page }: Awaited<ReturnType<typeof openWithMachine>>) {
  const { bytes, artifact } = programOf(1000);
  opened.files.set(artifact.digest, bytes);
  const asked = { jobId: 'job', machineId, artifact, configuration: {} };
  await accept(page, await page.requestJob(asked));
}

for (const [providerId, command] of [
  ['test.bench', 'store'],
  ['test.bench', 'run'],
  ['test.feeder', 'run'],
  ['test.feeder', 'line'],
] as const) {
  test(`a job of ${providerId} ends where its machine loses its power at “${command}”`, async () => {
    playClock();
    const opened = await openWithMachine(providerId);
    // Set once the machine is connected, so that the job's own command meets the fault.
    opened.bench.faults = { losesPowerOn: command };
    await startJob(opened);
    // Without this wait, the check below could pass before the power is lost.
    await eventually(() => assert(opened.bench.commands.includes(command)));
    await expectToBeFree(opened.page, opened.machineId);
  });
}

test.for(['store', 'run'])('a machine that vanished at “%s” can be removed', async (command) => {
  playClock();
  const opened = await openWithMachine();
  opened.bench.faults = { diesOn: command };
  await startJob(opened);
  const isAway = ({ freshness }: MachineDirectoryEntry) => freshness === 'stale';
  await expectToBeFree(opened.page, opened.machineId, isAway);
});

for (const [providerId, state] of [
  ['test.bench', 'transferring'],
  ['test.bench', 'starting'],
  ['test.bench', 'started'],
  ['test.feeder', 'starting'],
  ['test.feeder', 'started'],
] as const) {
  test(`a job of ${providerId} ends where Qiv and the power fail while it is ${state}`, async () => {
    // Runs before the clock is faked, because the child process takes real time.
    const { machineId, reopen } = await loseHostAndPower(providerId, state);
    playClock();
    const page = await reopen();
    await expectToBeFree(page, machineId);
  });
}

for (const [providerId, outcome] of [
  ['test.bench', 'unknown'],
  ['test.feeder', 'interrupted'],
] as const) {
  test(`a job that ${providerId} has shown ends as soon as the machine is back without it`, async () => {
    const { reopen } = await loseHostAndPower(providerId, 'shown');
    playClock(); // it stands still
    const page = await reopen();
    // No minutes pass here, so the outcome has to come from the reconnection and not from a
    // periodic look.
    await eventually(async () => {
      const [job] = await page.listJobs({});
      assert.equal(job!.run?.outcome, outcome);
    });
  });
}

/** Ends the host while a job is so far, and then switches the machine off and on. */
async function loseHostAndPower(providerId: 'test.bench' | 'test.feeder', state: string) {
  const { bench, storeRoot, opened, machineId } = await openWithMachine(providerId);
  // Gives back the claim on the store, which the child process needs.
  await opened.close();
  const host = spawn(process.execPath, [program, storeRoot, state]);
  const [[, signal], told] = await Promise.all([once(host, 'exit'), text(host.stderr)]);
  // An ordinary exit means that the child failed before it was killed; its error output is then
  // shown.
  assert.equal(signal, 'SIGKILL', told);
  await bench.losePower();
  return { machineId, reopen: async () => (await open(storeRoot)).connect() };
}
