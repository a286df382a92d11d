/*
 * Checks that the kernels offered, prepared and composed agree with the packages that are
 * delivered. A helper writes manifests into a temporary folder, points the environment to it and
 * loads the modules afresh. That order matters, because the modules work out their lists once,
 * while they are loaded.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { nativeKernelsFrameType } from '@zorlen/types';
import { expect, onTestFinished, test, vi } from 'vitest';
import { modelExtensionsOf } from './kernel-ids.ts';

/**
 * Each id gets a folder of its own with a minimal manifest. Without ids the folder stays empty, as
 * in a copy that came with no such packages.
 */
async function composeWith(...delivered: readonly string[]) {
  const folder = mkdtempSync(join(tmpdir(), 'qiv-offered-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  for (const id of delivered) {
    const kernels = { [id]: { requires: [], extensions: modelExtensionsOf([id]) } };
    mkdirSync(join(folder, id));
    writeFileSync(join(folder, id, 'qiv-plugin.json'), JSON.stringify({ kernels }));
  }
  vi.stubEnv('QIV_NATIVE_PACKAGES', folder);
  onTestFinished(() => void vi.unstubAllEnvs());
  // The second call in a test would otherwise get the modules of the first, with their lists.
  vi.resetModules();
  const { nativeKernelIds } = await import('./offered-kernels.ts');
  const { desktopNativeDeployments } = await import('./native-deployments.ts');
  const { createDesktopRuntimeImplementation } = await import('./desktop-runtime.ts');
  const runtime = createDesktopRuntimeImplementation({
    // No kernel is reported as prepared, yet the test expects them among the composed ones, so
    // being composed doesn't depend on this list.
    nativeKernels: async () => ({ type: nativeKernelsFrameType, store: '', kernels: [] }),
  });
  if (!('createRuntime' in runtime)) throw new Error('It is composed when a host starts.');
  const { plugins = [] } = await runtime.createRuntime(undefined);
  const composed = plugins.flatMap(({ capabilities }) => capabilities.kernels ?? []);
  return {
    nativeKernelIds,
    prepared: desktopNativeDeployments.map((deployment) => deployment.package),
    composed: (composed as readonly { readonly id: string }[]).map(({ id }) => id),
  };
}

test('kernels with programs of their own are offered where these can be had', async () => {
  const none = await composeWith();
  expect(none).toMatchObject({
    nativeKernelIds: ['build123d'], // which makes its manifest itself
    prepared: ['@zorlen/build123d'],
  });
  const ids = ['build123d', 'kestrelpy', 'picogk'];
  const all = await composeWith(...ids);
  expect(all.nativeKernelIds).toEqual(ids);
  expect(all.prepared).toEqual(ids.map((id) => `@zorlen/${id}`));
  // The first run supplies the kernels that are there in any case, build123d among them, so just
  // two more are expected, at the end and in this order.
  expect(all.composed).toEqual([...none.composed, 'kestrelpy', 'picogk']);
});
