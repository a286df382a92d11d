/*
 * Lets a host process die three times on the same store, each time with another seed and on top of
 * what the one before left, and then opens that store as usual. The machine must become current
 * again without alerts and accept a command.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { test } from 'vitest';
import { open, openWithMachine } from '../fixtures/opened-bench.ts';
import { watchMachines } from '../fixtures/bench.ts';

const program = join(import.meta.dirname, '../fixtures/dying-host.ts');

test('whatever is sent at once, and repeated, a crash leaves a log that can be read', async () => {
  const { storeRoot, opened, machineId } = await openWithMachine();
  // A store has one owner at a time, so this host must let go before the next one starts.
  await opened.close();
  for (let seed = 1; seed <= 3; seed += 1) {
    const host = spawn(process.execPath, [program, storeRoot, String(seed)]);
    // The error output is read while the process runs, so that a full pipe can't hold it up.
    const [[, signal], told] = await Promise.all([once(host, 'exit'), text(host.stderr)]);
    assert.equal(signal, 'SIGKILL', `Seed ${seed}: ${told}`);
  }
  const page = (await open(storeRoot)).connect();
  const shown = watchMachines(page);
  // Where the last host died while it moved the machine, that goes on for up to a minute.
  const { snapshot } = await shown.until(({ freshness }) => !freshness);
  shown.close();
  assert.deepEqual(snapshot.alerts, []);
  const lamp = { componentId: 'lamp', action: 'switch.set', parameters: { on: false } };
  const asked = { machineId, operationId: 'after all', version: 1, expectedRunId: null };
  assert.equal((await page.applyAction({ ...asked, ...lamp })).status, 'accepted');
});
