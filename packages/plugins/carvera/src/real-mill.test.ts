/*
 * Takes the Carvera provider through a whole working session against a simulated mill on a UDP
 * discovery port, with a machine host in between. A helper builds that network and hands back the
 * simulator, the host, a connected page and a function that binds the mill. The one test then goes
 * from a refused binding to a bound, homed mill, a job that outlasts a dropped link, and a refused
 * approval. Each stage uses the state that the one before it left, so their order can't be
 * changed.
 */
import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { contentDigestOf } from '@zorlen/core';
import { eventually } from '@zorlen/core/testing';
import type { MachineDirectoryEntry, MachineJob } from '@zorlen/runtime/machines';
import { onTestFinished, test } from 'vitest';
import { freeUdpPort, openHost, watchMachines } from '../../../machine-host/src/fixtures/bench.ts';
import { createCarveraMachine } from './carvera.ts';
import { startMillServer } from './fixtures/mill-server.ts';
import { createCarveraSimulator } from './simulator/simulator.ts';

/**
 * An entry with any freshness mark fails here, whatever its snapshot says.
 */
const isReady = ({ freshness, snapshot }: MachineDirectoryEntry) =>
  !freshness && snapshot.connection === 'connected' && snapshot.state.status === 'ready';

/** A mill on the network, and a host that looks for it. */
async function openNetwork() {
  // Server and provider must share this port, or the provider would not find the mill.
  const discoveryPort = await freeUdpPort();
  const simulator = createCarveraSimulator({ stepPerAsk: 250 });
  const server = await startMillServer(simulator, discoveryPort);
  const storeRoot = mkdtempSync(join(tmpdir(), 'carvera-'));
  const provider = createCarveraMachine({ discoveryPort, askEvery: 20 })();
  const opened = await openHost(storeRoot, [provider]);
  // The host closes first, while the server that it talks to is still there.
  onTestFinished(async () => {
    await opened.close();
    await server.close();
  });
  const page = opened.connect();
  const bind = async () => {
    // Other events may come before the find. Returning from inside the loop also ends the
    // discovery.
    for await (const event of page.discover({ providerId: 'makera.carvera', configuration: {} })) {
      if (event.type !== 'found') continue;
      const begun = await page.beginBinding({ candidate: event.candidate, name: 'Mill' });
      assert(begun.status === 'operator-action-required');
      return opened.host.completeBinding({ ceremonyId: begun.ceremonyId });
    }
    throw new Error('No mill was found.');
  };
  return { simulator, opened, page, bind };
}

test('a mill that calls out is bound, unless another app holds it, and runs a program through a lost link', async () => {
  const { simulator, opened, page, bind } = await openNetwork();
  const other = simulator.open();
  // The simulator's own open connection plays the other app. It has to be closed before the second
  // attempt can succeed.
  await assert.rejects(bind(), /Another app is connected to this Carvera/);
  await other.close();

  const { machineId } = await bind();
  const shown = watchMachines(page);
  onTestFinished(shown.close);
  await shown.until(isReady);
  await page.setTesting({ machineId, enabled: true });
  const homing = await page.applyAction({
    machineId,
    operationId: randomUUID(),
    componentId: 'motion',
    action: 'motion.home',
    version: 1,
    expectedRunId: null,
    parameters: {},
    attended: true,
  });
  assert.equal(homing.status, 'accepted');
  // The accepted receipt only says that the command was sent. The passed check shows that homing
  // took effect.
  await shown.until((entry) => isReady(entry) && entry.snapshot.checks[0]?.state === 'passed');

  // Relative moves in millimetres: 15 times out and back by 1 mm, so X ends where it began. At 60
  // mm a minute, the 30 moves are 30 seconds of cutting.
  const bytes = Buffer.from('G21 G91\n' + 'G1 X-1 F60\nG1 X1\n'.repeat(15));
  const artifact = {
    projectId: 'p1',
    path: 'out/part.nc',
    digest: contentDigestOf(bytes),
    length: bytes.length,
    mediaType: 'text/x-gcode',
    contract: { id: 'gcode', version: 1 },
    selectedMember: 'out/part.nc',
  };
  opened.files.set(artifact.digest, bytes);
  const request = { jobId: randomUUID(), machineId, artifact, configuration: {} };
  const job = await page.requestJob(request);
  assert.equal(job.state, 'awaiting-approval', JSON.stringify(job));
  const accept = ({ jobId, prepared }: MachineJob) =>
    page.resolveJob({
      jobId,
      resolution: {
        decision: 'accept',
        preparedDigest: prepared!.preparedDigest,
        attestations: ['work-area-clear'],
        attended: true,
      },
    });
  await accept(job);
  // Past a fifth of the program, the drop surely falls within the run. A snapshot without a run
  // counts as 0.
  await shown.until(({ snapshot }) => (snapshot.run?.progress.fraction ?? 0) > 0.2);
  simulator.drop();
  await eventually(async () => {
    const [now] = await page.listJobs({ machineId });
    assert.equal(now?.run?.outcome, 'completed', JSON.stringify(now));
  });

  const next = await page.requestJob({ ...request, jobId: randomUUID() });
  opened.files.clear(); // the program is made anew
  // The second job was prepared while the bytes were still stored, so only its approval can notice
  // the change.
  await assert.rejects(accept(next), /The program has changed/);
  assert.deepEqual(opened.errors, []);
});
