import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { offeredKernelIds } from '@zorlen/desktop-runtime/offered-kernels';
import { loadMachineProviders } from '@zorlen/desktop-runtime/machine-drivers';
import { eventually } from '@zorlen/core/testing';
import { runtimeVocabulary } from '@zorlen/usage-reports';
import { startMakerServer } from '@zorlen/usage-reports/testing';
import { expect, onTestFinished, test, vi } from 'vitest';
import { createConnection } from './fixtures/connection.ts';
import { openHost } from './fixtures/open-host.ts';
import { playKernelHost } from './fixtures/played-kernel-host.ts';
import type { HostServices } from './parts.ts';

test('tells the maker’s server what was done before the application ends', async () => {
  const server = await startMakerServer();
  onTestFinished(server.close);
  vi.stubEnv('QIV_CONFIG_DIR', join(tmpdir(), 'qiv-nobody-has-chosen'));
  vi.stubEnv('DO_NOT_TRACK', undefined);
  onTestFinished(() => void vi.unstubAllEnvs());
  let services!: HostServices;
  const { host, project, frames } = await openHost({
    apiOrigin: server.url,
    parts(given) {
      services = given;
      return {};
    },
  });
  const cloud = { origin: server.url, token: 'secret' };
  host.receive({ type: 'agent-host-configuration', gateway: '', cloud }, []);

  const connecting = services.runtimeClientFor(project);
  const asked = frames.find((frame) => frame.type === 'runtime-port')!;
  const { hostEnd, farEnd } = createConnection();
  playKernelHost(farEnd);
  host.receive({ type: 'runtime-port-answer', requestId: asked.requestId }, [hostEnd]);
  const client = await connecting;
  await client.describe({ source: { path: 'box.ts' } });

  const preparing = services.prepareNativeKernel({ kernel: 'build123d' });
  const { requestId } = frames.find((frame) => frame.type === 'native-kernel-prepare')!;
  const ready = { status: 'ready', kernel: 'build123d' } as const;
  host.receive({ type: 'native-kernel-prepared', requestId, ...ready }, []);
  await preparing;

  host.receive({ type: 'quiesce' }, []);
  await eventually(() => expect(frames.at(-1)).toMatchObject({ type: 'quiesced' }));
  const [{ entries }] = server.posted('/v1/telemetry/ingest');
  const operation = { caller: 'agent', outcome: 'succeeded', route: 'desktop' };
  expect(entries).toMatchObject([
    { detail: { operation: 'describe', ...operation } },
    { detail: { operation: 'prepare', ...operation } },
    { name: 'telemetry.delivery' },
  ]);
});

test('reports know the names of all kernels and machines', async () => {
  const machines = (await loadMachineProviders()).map(({ id }) => id);
  const unknown = new Set([...offeredKernelIds, ...machines]).difference(runtimeVocabulary.plugin);
  expect([...unknown]).toEqual([]);
});
