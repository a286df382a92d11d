// Prints how soon a large program is on its way once a person has accepted it, and what many old jobs cost.

import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { contentDigestOf, mapInLanes } from '@zorlen/core';
import { eventually } from '@zorlen/core/testing';
import type { MachineArtifactReference } from '@zorlen/runtime/machines';
import { Bench, freeUdpPort, openHost } from '../fixtures/bench.ts';

/**
 * Large enough that reading or hashing the whole program shows up in the measured time.
 */
const MEGABYTES = 300;
const OLD_JOBS = 1000;

const port = await freeUdpPort();
// Must be set before the driver's module is evaluated. A static import would be evaluated ahead of
// this line, hence the dynamic one below.
process.env['QIV_BENCH_PORT'] = String(port);
const { benchMachine, transfers } = await import('../fixtures/bench-driver.ts');

const root = mkdtempSync(join(tmpdir(), 'machines-bench-'));
const bench = new Bench();
await bench.start(port);
const { host, files, connect, close } = await openHost(root, [benchMachine()]);
const page = connect();
// Takes the first machine that is found, and leaves the search whether it is bound at once or
// needs the access code first.
for await (const event of page.discover({ providerId: 'test.bench', configuration: {} })) {
  if (event.type !== 'found') continue;
  const begun = await page.beginBinding({ candidate: event.candidate, name: 'Bench' });
  if (begun.status === 'bound') break;
  await host.completeBinding({ ceremonyId: begun.ceremonyId, accessCode: '12345678' });
  break;
}
/**
 * An entry that still has a freshness counts as not connected, so this tries again until it is
 * gone.
 */
const [machineId] = await eventually(async () => {
  const { entries } = await page.list({});
  if (entries[0]?.freshness || !entries[0]) throw new Error('It isn’t connected yet.');
  return entries.map((entry) => entry.machineId);
});

function add(bytes: Buffer, path: string): MachineArtifactReference {
  const digest = contentDigestOf(bytes);
  files.set(digest, bytes);
  return {
    projectId: 'p1',
    path,
    digest,
    length: bytes.length,
    mediaType: 'text/x-gcode',
    contract: { id: 'gcode', version: 1 },
    selectedMember: path,
  };
}

const small = add(Buffer.from('G1 X1\n'), 'small.nc');
const ids = Array.from({ length: OLD_JOBS }, (_, index) => `old-${index}`);
// Each job is withdrawn without having been accepted, so none of them is sent to the machine, yet
// all stay in the list.
await mapInLanes(ids, 32, async (jobId) => {
  await page.requestJob({ jobId, machineId: machineId!, artifact: small, configuration: {} });
  await page.withdrawJob({ jobId });
});
await page.listJobs({}); // the first one also compiles the code
const listing = performance.now();
const { length } = await page.listJobs({});
console.log(`${length} old jobs are listed in ${(performance.now() - listing).toFixed(0)} ms`);

/**
 * The repeated line has 1006 bytes, so 300 MB hold about 312,700 lines, the last one cut short.
 */
const large = add(Buffer.alloc(MEGABYTES * 1024 * 1024, `G1 X1${' '.repeat(1000)}\n`), 'large.nc');
const job = await page.requestJob({
  jobId: 'large',
  machineId: machineId!,
  artifact: large,
  configuration: {},
});
/**
 * Taken before the acceptance is sent, so all the work that it causes is counted.
 */
const accepted = performance.now();
await page.resolveJob({
  jobId: 'large',
  resolution: {
    decision: 'accept',
    preparedDigest: job.prepared!.preparedDigest,
    attestations: ['work-area-clear'],
  },
});
/**
 * The transfer's own time is used, so it doesn't matter how late this loop notices it.
 */
const begun = await eventually(() => {
  if (transfers.length === 0) throw new Error('Nothing is on its way.');
  return transfers[0]!;
});
console.log(
  `a program of ${MEGABYTES} MB is on its way ${(begun - accepted).toFixed(0)} ms after its approval`,
);

await bench.stop();
await close();
// Comes last, once the host that was opened on this folder is closed.
rmSync(root, { recursive: true });
