import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, test } from 'vitest';
import { Bench, freeUdpPort, openHost, watchMachines, type OpenedHost } from '../fixtures/bench.ts';

const port = await freeUdpPort();
process.env['QIV_BENCH_PORT'] = String(port);
const { benchMachine } = await import('../fixtures/bench-driver.ts');

const cleanups: (() => Promise<void> | void)[] = [];
afterEach(async () => {
  for (const clean of cleanups.splice(0).toReversed()) await clean();
});

async function startBench(): Promise<Bench> {
  const bench = new Bench();
  cleanups.push(() => bench.stop());
  await bench.start(port);
  return bench;
}

async function open(storeRoot = mkdtempSync(join(tmpdir(), 'machines-'))): Promise<OpenedHost> {
  const opened = await openHost(storeRoot, [benchMachine()]);
  cleanups.push(() => opened.close());
  return opened;
}

async function bind({ host, connect }: OpenedHost): Promise<string> {
  const machines = connect();
  for await (const event of machines.discover({ providerId: 'test.bench', configuration: {} })) {
    if (event.type !== 'found') continue;
    const begun = await machines.beginBinding({ candidate: event.candidate, name: 'My bench' });
    assert(begun.status === 'operator-action-required');
    const { ceremonyId } = begun;
    await assert.rejects(host.completeBinding({ ceremonyId, accessCode: 'wrong' }));
    const { machineId } = await host.completeBinding({ ceremonyId, accessCode: '12345678' });
    return machineId;
  }
  throw new Error('No machine was found.');
}

const home = (machineId: string) => ({
  machineId,
  operationId: randomUUID(),
  componentId: 'motion',
  action: 'motion.home',
  version: 1,
  expectedRunId: null,
  parameters: {},
  attended: true,
});

test('a machine is found, bound with its code, watched and driven', async () => {
  const bench = await startBench();
  const opened = await open();
  const machineId = await bind(opened);
  assert.equal(machineId, 'my-bench');
  const page = opened.connect();
  const shown = watchMachines(page);
  await shown.until(({ freshness, snapshot }) => !freshness && snapshot.state.status === 'ready');

  const receipt = await page.applyAction(home(machineId));
  assert.equal(receipt.status, 'accepted');
  const homed = await shown.until(({ snapshot }) => snapshot.operations?.[0]?.state === 'accepted');
  assert.equal(homed.snapshot.operations?.[0]?.action?.label, 'Home');

  const hold = await page.beginHold({
    machineId,
    operationId: randomUUID(),
    componentId: 'motion',
    hold: 'motion.jog',
    version: 1,
    parameters: { axis: 'x', direction: 1, feed: 600 },
    attended: true,
  });
  assert(hold.status === 'held');
  await shown.until(({ snapshot }) => snapshot.state.status === 'active');
  await page.renewHold({ holdId: hold.holdId });
  assert.equal((await page.endHold({ holdId: hold.holdId }))?.status, 'accepted');
  await shown.until(({ snapshot }) => snapshot.state.status === 'ready');
  assert.equal((await page.stop({ machineId })).status, 'accepted');
  assert.deepEqual(bench.commands, ['home', 'jog', 'jog', 'release', 'stop']);
  assert.deepEqual(opened.errors, []);
  shown.close();
});
