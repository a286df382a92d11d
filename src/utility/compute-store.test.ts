/*
 * Shows one model through several hosts and counts how often its kernel has run. `show` starts a
 * host on the given store, reads the model and returns the count so far, which adds up over the
 * whole test because the hosts share one mock.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { openShell } from '@zorlen/desktop-shell';
import { afterAll, expect, test, vi } from 'vitest';
import {
  byteKernel,
  startComputeStore,
  startModelHost,
  type ComputeStore,
} from './fixtures/compute-hosts.ts';

const folder = mkdtempSync(join(tmpdir(), 'qiv-compute-'));
const shell = openShell({ dataFolder: folder, headless: true });
afterAll(async () => {
  await shell.close();
  rmSync(folder, { recursive: true, maxRetries: 5 });
});

test('a model that was built yesterday is shown without running its kernel', async () => {
  const build = vi.fn(() => new Uint8Array([1, 2, 3]));
  const show = async ({ connection }: ComputeStore) => {
    const files = { 'lid.bytes': '' };
    const runtime = { kernels: [byteKernel(build)] };
    const { client, stored, end } = await startModelHost(files, runtime, connection);
    const view = client.open({ source: { path: 'lid.bytes' } }).view();
    const content = new Uint8Array([1, 2, 3]);
    expect(await view.read()).toMatchObject({ rendering: { artifact: { content } } });
    // The next host can find only what has been stored, so the host is not ended before that.
    await stored();
    await end();
    return build.mock.calls.length;
  };

  const yesterday = startComputeStore(shell, folder);
  expect(await show(yesterday)).toBe(1);
  // This is a new host, so the count stays at 1 only if the result came from the store.
  expect(await show(yesterday)).toBe(1);
  await yesterday.end();

  // A new thread opens the same folder, so what it finds was kept on disk.
  const today = startComputeStore(shell, folder);
  expect(await show(today)).toBe(1);
  await today.connection.control.clear();
  // The step from 1 to 2 shows that the store had spared the kernel until now.
  expect(await show(today)).toBe(2);
  await today.thread.terminate();
});
