import { provideDiagnosticsLog } from '@zorlen/diagnostics-log';
import { wrapMessagePort } from '@zorlen/rpc';
import {
  defineRuntime,
  resolveRuntimePluginDefinition,
  type KernelOperations,
  type KernelRuntime,
} from '@zorlen/runtime';
import { createUtilityRuntimeClient } from '@zorlen/runtime/client';
import { createDocumentWorkerDispatcher } from '@zorlen/runtime/host';
import { adaptInlineFileSystem, MemoryFileSystem } from '@zorlen/runtime/memory-file-system';
import { expect, onTestFinished, test, vi } from 'vitest';
import { desktopPlovaniteKernel } from './plovanite-kernel.ts';

test('a kernel host builds OpenSCAD models, and anew when an included file has changed', async () => {
  const files = new MemoryFileSystem();
  await files.writeFile(
    'box.scad',
    'include <lib/size.scad>\nwidth = 10;\ncube([width, depth, 1]);',
  );
  await files.writeFile('lib/size.scad', 'depth = 20;');
  const { port1, port2 } = new MessageChannel();
  const host = createDocumentWorkerDispatcher({
    port: wrapMessagePort(port1),
    runtime: defineRuntime({ kernels: [desktopPlovaniteKernel()] }),
    openFileSystem: () => adaptInlineFileSystem(files),
  });
  const client = createUtilityRuntimeClient({
    origin: 'test',
    wrappedPort: wrapMessagePort(port2),
  });
  onTestFinished(async () => {
    await client.terminate();
    host.dispose('the test is over');
    port1.close();
  });

  const widthOfModel = async () => {
    const document = client.open({ source: { path: 'box.scad' }, parameters: { width: 30 } });
    const exported = await document.export('glb');
    const bytes = exported.success ? exported.files[0]!.bytes : new Uint8Array();
    const jsonEnd = 20 + new DataView(bytes.buffer, bytes.byteOffset).getUint32(12, true);
    const { accessors } = JSON.parse(new TextDecoder().decode(bytes.subarray(20, jsonEnd))) as {
      accessors: { max?: number[] }[];
    };
    const ends = accessors.flatMap(({ max }) => max?.[0] ?? []);
    return Number((Math.max(...ends) * 1000).toFixed(3));
  };
  expect(await widthOfModel()).toBe(30);
  await files.writeFile('lib/size.scad', 'depth = 20; translate([40, 0, 0]) cube(3);');
  expect(await widthOfModel()).toBe(43);
});

test('the log tells once in a process which engine runs', async () => {
  const log = vi.fn();
  provideDiagnosticsLog(() => ({ log, flush: async () => undefined, filePath: '' }));
  vi.stubEnv('QIV_DESKTOP_LOG_DIR', '/logs');
  onTestFinished(() => {
    provideDiagnosticsLog(undefined);
    vi.unstubAllEnvs();
  });
  const kernel = await resolveRuntimePluginDefinition<KernelOperations>(
    'kernel',
    desktopPlovaniteKernel(),
  );
  const runtime = { logger: { log: vi.fn() }, tracer: {} } as unknown as KernelRuntime;
  await kernel.initialize(undefined, runtime);
  await kernel.initialize(undefined, runtime);
  expect(log).toHaveBeenCalledExactlyOnceWith('info', 'kernel.engine', {
    kernelId: 'plovanite',
    version: '1',
    backend: 'manifold-3d',
    versions: process.versions,
  });
});
