import { readGlbChunks } from '@zorlen/gltf/topology';
import { wrapMessagePort } from '@zorlen/rpc';
import { defineRuntime } from '@zorlen/runtime';
import { createDocumentWorkerDispatcher } from '@zorlen/runtime/host';
import { adaptInlineFileSystem, MemoryFileSystem } from '@zorlen/runtime/memory-file-system';
import { expect, onTestFinished, test, vi } from 'vitest';
import { desktopPlovaniteKernel } from '../../../packages/desktop-runtime/src/plovanite-kernel.ts';
import { Look } from './look.ts';
import type { ModelState } from './model-builder.ts';
import { ModelHost } from './model-host.ts';

/** Builds an OpenSCAD model, and gives its state and the number of its shapes after each edit. */
function openModel() {
  vi.stubGlobal('matchMedia', () => new EventTarget());
  const { port1, port2 } = new MessageChannel();
  const files = new MemoryFileSystem();
  const kernelHost = createDocumentWorkerDispatcher({
    port: wrapMessagePort(port1),
    runtime: defineRuntime({ kernels: [desktopPlovaniteKernel()] }),
    openFileSystem: () => adaptInlineFileSystem(files),
  });
  const look = new Look();
  let tell: (state: ModelState) => void = () => undefined;
  const ignore = () => undefined;
  const host = new ModelHost(
    port2,
    {
      onState: (state) => state.name !== 'building' && tell(state),
      onDescribed: ignore,
      onOffers: ignore,
      onFirstPicture: ignore,
      onLog: ignore,
      onRestart: ignore,
    },
    ignore,
  );
  onTestFinished(() => {
    host.close();
    kernelHost.dispose('the test is over');
    port1.close();
  });
  return async (text: string) => {
    await files.writeFile('box.scad', text);
    const built = new Promise<ModelState>((resolve) => (tell = resolve));
    if (look.shown.value) host.buildAnew();
    else host.open({ source: { path: 'box.scad' } }, [look]);
    const { name } = await built;
    const { content } = look.shown.value ?? {};
    const meshes = content && readGlbChunks(content as Uint8Array)?.json['meshes'];
    return [name, (meshes as readonly unknown[] | undefined)?.length ?? 0];
  };
}

test('an error that leaves nothing of a model leaves its last good shape', async () => {
  const after = openModel();
  expect(await after('cube(1);')).toEqual(['current', 1]);
  for (const broken of ['cube(1);\nfoo = ', 'assert(false);\ncube(1);']) {
    expect(await after(broken)).toEqual(['faulty', 1]);
  }
  expect(await after('cube(1);\nassert(false);\nsphere(1);')).toEqual(['current', 1]);
  expect(await after('module lid() cube(1);')).toEqual(['current', 0]);
});
