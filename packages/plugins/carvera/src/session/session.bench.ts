// Prints what sending a long program costs, and whether a mill that is watched for an hour costs memory.

import { machineManifestOf } from '@zorlen/runtime/machines';
import { createDriverHarness } from '@zorlen/runtime/machines/testing';
import { connectStream } from '../../../../machine-host/src/services/streams.ts';
import { realtime } from '../device-values.ts';
import { startMillServer } from '../fixtures/mill-server.ts';
import { carveraRealtime } from '../link/frames.ts';
import { carveraManifest, carveraSubmissionConfiguration } from '../manifest.ts';
import { summarizeCarveraProgram } from '../program/summary.ts';
import { carveraReport } from '../report.ts';
import { createCarveraSimulator } from '../simulator/simulator.ts';
import { MillFacts } from './facts.ts';
import { CarveraMill } from './mill.ts';
import { transferJob } from './transfer.ts';

const MEGABYTES = 20;
const AN_HOUR = 36_000; // statuses, at ten a second

const aMill = { typeId: 'bench.mill', vendor: 'Bench', model: 'bench', displayName: 'Bench' };
const harness = createDriverHarness();
const simulator = createCarveraSimulator();
/**
 * The server wraps the same simulator that is moved by hand further down, so the mill reads those
 * positions over a real socket.
 */
const server = await startMillServer(simulator, 9);
const lifetime = new AbortController();
const { signal } = lifetime;
const mill = new CarveraMill({
  id: 'bench',
  name: 'Bench',
  // The signal comes from the mill with each opening, so that the mill can end the link it asked
  // for.
  open: (ending) =>
    connectStream({
      endpoint: { address: '127.0.0.1', port: server.port },
      transport: 'tcp',
      trust: { type: 'system' },
      connectTimeout: 5000,
      idleTimeout: 60_000,
      maximumReadBytes: Number.MAX_SAFE_INTEGER,
      maximumWriteBytes: Number.MAX_SAFE_INTEGER,
      signal: ending,
    }),
  runtime: harness.connectionServices,
  manifest: machineManifestOf(
    { ...carveraManifest(undefined), identity: aMill, qualifications: [] },
    carveraSubmissionConfiguration.manifest,
  ),
  facts: new MillFacts(),
  signal,
});
await mill.start();

const line = 'G1 X-123.456 Y-78.901 Z-2.345 F1200\n';
/**
 * The line has 36 characters and repeat drops the fraction: 20,971,520 / 36 gives 582,542 whole
 * lines, 8 bytes short of 20 MB.
 */
const program = line.repeat((MEGABYTES * 1024 * 1024) / line.length);
const artifact = harness.addArtifact('long.nc', program);
const sending = performance.now();
/**
 * The status is printed beside the time, so that a transfer that was refused is not taken for a
 * fast one.
 */
const { status } = await transferJob(mill, {
  operationId: 'one',
  artifact,
  remoteName: '/sd/gcodes/long.nc',
  signal,
});
console.log(
  `${MEGABYTES} MB sent over loopback        ${(performance.now() - sending).toFixed(0)} ms (${status})`,
);

const reading = performance.now();
await summarizeCarveraProgram(program);
console.log(
  `${MEGABYTES} MB read and checked          ${(performance.now() - reading).toFixed(0)} ms`,
);

/** Megabytes, once so many statuses have come and been told. */
const memoryAfter = async (statuses: number): Promise<number> => {
  for (let count = 0; count < statuses; count += 1) {
    // X moves by a thousandth of a millimetre for each status, so no two in a row are the same.
    simulator.controller.position = { x: -count / 1000, y: 0, z: 0 };
    await mill.write(carveraRealtime(realtime.ask));
    carveraReport(mill);
  }
  // Node has this function only when it is started with --expose-gc. Without it, garbage counts as
  // growth and the figure is rougher.
  globalThis.gc?.();
  return process.memoryUsage().heapUsed / 1024 / 1024;
};
/**
 * A first round of 3,600 statuses fills what is allocated only once, so that the difference shows
 * what keeps growing.
 */
const before = await memoryAfter(AN_HOUR / 10);
const watching = performance.now();
const grown = (await memoryAfter(AN_HOUR)) - before;
/**
 * The collection at the end of the round is in this time as well, spread over 36,000 statuses.
 */
const each = (performance.now() - watching) / AN_HOUR;
console.log(`A status, with its report         ${each.toFixed(3)} ms`);
console.log(`An hour of them, ten a second     ${grown.toFixed(1)} MB more`);
// The mill goes before the server, so that it doesn't see the end of the server as a lost link.
lifetime.abort(new Error('The benchmark has ended.'));
await mill.close();
await server.close();
