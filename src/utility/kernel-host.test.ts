/*
 * Runs kernel hosts as real processes and tells from the width of a box whether it was computed or
 * taken from the store. `startHosts` sets up a broker on a store and returns `openPage`, which
 * connects a client that can show or export the box. The model takes its width from the clock, so
 * the same width again means a stored result. Pages have to leave before their store is ended.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { contentDigestOf } from '@zorlen/core';
import { probeImage } from '@zorlen/core/images';
import { openShell } from '@zorlen/desktop-shell';
import { readGlbJson } from '@zorlen/gltf';
import { wrapMessagePortMain } from '@zorlen/rpc';
import { createUtilityRuntimeClient } from '@zorlen/runtime/client';
import { afterAll, expect, onTestFinished, test } from 'vitest';
import { hostEnvironment } from '../main/brokers/host-environment.ts';
import { registerRuntimeMain } from '../main/brokers/runtime.ts';
import { startComputeStore, type ComputeStore } from './fixtures/compute-hosts.ts';

const folder = mkdtempSync(join(tmpdir(), 'qiv-kernel-host-'));
const shell = openShell({ dataFolder: folder, headless: true });
// The shell is closed first, since its processes may still use the folder. Removal is tried again
// if a file is busy.
afterAll(async () => {
  await shell.close();
  rmSync(folder, { recursive: true, maxRetries: 5 });
});

/** The model is another box each time that it runs. */
const stage = {
  'box.js': `
    const { cuboid } = require('@jscad/modeling').primitives;
    module.exports = { main: () => cuboid({ size: [1 + (Date.now() % 10_000) / 10, 1, 1] }) };`,
};

/** Starts processes as the application does, which share the store. */
function startHosts({ connection }: ComputeStore) {
  const broker = registerRuntimeMain({
    shell,
    pages: shell,
    utilityEntry: fileURLToPath(new URL('kernel-host.ts', import.meta.url)),
    env: hostEnvironment({}),
    resolveFork: () => ({ env: {}, compute: { mode: 'durable', store: connection.store() } }),
    reportError: (error) => console.error(error),
  });
  onTestFinished(() => broker.dispose());
  broker.post({ type: 'native-kernels', store: '', kernels: [] });
  // The digest is the same for each store, as if the application had not been changed between the
  // two days.
  broker.post({ type: 'program', digest: contentDigestOf(Buffer.from('the same program')) });

  return function openPage() {
    const { port, closed, dispose } = broker.connect({
      purpose: 'main-process-client',
      context: {},
    });
    const client = createUtilityRuntimeClient({
      origin: 'test',
      wrappedPort: wrapMessagePortMain(port),
      release: dispose,
    });
    // Each call opens another document, so nothing is answered from one that is already open.
    const open = () => client.open({ source: { path: 'box.js' }, stage });
    return {
      async showBox(): Promise<number> {
        const shown = await open().view().read();
        if (shown.superseded || !shown.rendering.success) throw new Error('No box.');
        return widthOf(shown.rendering.artifact.content as Uint8Array);
      },
      async exportBox(): Promise<number> {
        const exported = await open().export('glb', { options: { tessellation: 'medium' } });
        if (!exported.success) throw new Error('No box.');
        return widthOf(exported.files[0]!.bytes);
      },
      async exportPicture() {
        const exported = await open().export('webp', { options: { width: 64, height: 64 } });
        // A failure returns its issues instead of throwing, so that the failed comparison shows
        // them.
        return exported.success ? probeImage(exported.files[0]!.bytes) : exported.issues;
      },
      async leave() {
        await client.terminate();
        // Waiting for the connection to close keeps a test from ending the store too early.
        await closed;
      },
    };
  };
}

/** Returns the width of a model in metres. */
function widthOf(glb: Uint8Array): number {
  // A file without accessors, or whose first one has no `max`, makes this throw.
  return readGlbJson(glb).accessors![0]!.max![0]!;
}

test('a model that was built yesterday is there without running it, until the store is cleared', async () => {
  const yesterday = startComputeStore(shell, folder);
  const page = startHosts(yesterday)();
  // This is a matcher and not a number: with 6 digits it accepts differences below 0.0000005,
  // which leaves room for rounding.
  const built = expect.closeTo(await page.showBox(), 6);
  await page.leave(); // before there was time to store anything
  // The store outlives the page, so that it can still take what the host hands over while leaving.
  await yesterday.end();

  const today = startComputeStore(shell, folder);
  const openPage = startHosts(today);
  const [one, other] = [openPage(), openPage()];
  expect(await one.showBox()).toEqual(built);
  // An export through another connection gives the same box, so the result is not bound to the
  // page or to the way it was first asked for.
  expect(await other.exportBox()).toEqual(built);

  await today.connection.control.clear();
  // The width in the model grows by 0.1 each millisecond and repeats after ten seconds: at 2500 it
  // is 251, at 2507 it is 251.7. A new run therefore almost surely gives another box.
  expect(await one.showBox()).not.toEqual(built);
  await Promise.all([one.leave(), other.leave()]);
  await today.end();
});

test('pictures are encoded, although that takes threads, which models may not start', async () => {
  const store = startComputeStore(shell, folder);
  const page = startHosts(store)();
  expect(await page.exportPicture()).toMatchObject({ format: 'webp', width: 64 });
  await page.leave();
  await store.end();
});
