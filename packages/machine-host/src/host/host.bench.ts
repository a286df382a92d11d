// Prints what many machines cost their host, how late pages see them, and how soon a stop leaves.

import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { Worker } from 'node:worker_threads';
import { wrapMessagePort } from '@zorlen/rpc';
import { machineOperationNames } from '@zorlen/runtime/machines';
import { openHost } from '../fixtures/bench.ts';
import { busyMachines, stops } from '../fixtures/busy-machines.ts';
import { machinesRoute } from './host.ts';

/**
 * These also stand in the heading printed below, while its 10 reports a second are plain text and
 * don't follow a change elsewhere.
 */
const MACHINES = 50;
const PAGES = 3;
const SECONDS = 10;

const root = mkdtempSync(join(tmpdir(), 'machines-bench-'));
const { host, connect, close } = await openHost(root, [busyMachines(MACHINES)()]);
const owner = connect();
for await (const event of owner.discover({ providerId: 'test.busy', configuration: {} })) {
  if (event.type !== 'found') continue;
  const begun = await owner.beginBinding({
    candidate: event.candidate,
    name: event.candidate.name,
  });
  // No person is there to finish the binding, so it is completed on the host directly.
  if (begun.status === 'operator-action-required') await host.completeBinding(begun);
}

const ages: number[] = [];
const delays: number[] = [];
/**
 * Each page runs in a worker with a channel of its own, so its work isn't counted in the event
 * loop of the host's thread.
 */
const pages = Array.from({ length: PAGES }, () => {
  const { port1, port2 } = new MessageChannel();
  const grants = [{ route: machinesRoute, operations: machineOperationNames }];
  const session = host.issueSession({ actor: { kind: 'user', id: 'bench' }, grants });
  host.serve({ port: wrapMessagePort(port1 as never), session });
  const entry = new URL('../fixtures/watching-page.ts', import.meta.url);
  const page = new Worker(entry, { workerData: port2, transferList: [port2 as never] });
  page.on('message', (told: { readonly ages?: number[]; readonly askedAt?: number }) => {
    if (told.ages) ages.push(...told.ages);
    // Pairs the message with the latest stop on record, which works because stops are asked for a
    // second apart.
    if (told.askedAt !== undefined) delays.push(stops.at(-1)! - told.askedAt);
  });
  return page;
});
await wait(2000); // until all have caught up
// Emptied in place, since the message handlers go on pushing into this same array.
ages.length = 0;

const before = performance.eventLoopUtilization();
for (let second = 0; second < SECONDS; second += 1) {
  pages[0]!.postMessage('busy-7', []);
  await wait(1000);
}
/**
 * Given the earlier reading, this covers only the time since then, without binding and catching
 * up.
 */
const { utilization } = performance.eventLoopUtilization(before);

/**
 * Takes the value at a share of the sorted list: of 200 values, 0.99 gives index 198. The share
 * must stay below 1, or the index is past the end.
 */
const at = (values: readonly number[], part: number) =>
  values.toSorted((a, b) => a - b)[Math.floor(values.length * part)];
console.log(`${MACHINES} machines, 10 reports a second each, ${PAGES} pages that watch:`);
console.log(`  share of a processor        ${(utilization * 100).toFixed(0)} %`);
console.log(`  a value is in a page after  ${at(ages, 0.5)} ms (99 %: ${at(ages, 0.99)} ms)`);
console.log(
  `  a stop is on its way after  ${at(delays, 0.5)} ms (longest ${Math.max(...delays)} ms)`,
);

// The pages end first, then the host, and its directory is deleted only when nothing uses it any
// more.
await Promise.all(pages.map((page) => page.terminate()));
await close();
rmSync(root, { recursive: true });
