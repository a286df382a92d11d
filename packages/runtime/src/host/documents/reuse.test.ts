/*
 * Checks when a host answers from results that are there already and when it has to run the
 * kernel. The tests read the `calls` and `boxes` of a test kernel, and some hand one compute store
 * to several hosts in turn to see what outlives a host. Builds get into that store through a
 * middleware defined here, whose codec keeps a serialized handle in place of the function that
 * makes it.
 */
import { setTimeout as wait } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { createComputeCapabilityHost } from '../../compute/capability-host.ts';
import type { ComputeCodec } from '../../contracts/compute.ts';
import type { BuiltGeometry } from '../../contracts/middleware.ts';
import { KernelBuildError } from '../../kernel-services/kernel-issues.ts';
import { defineMiddlewareV2 } from '../../plugins/capability-factories.ts';
import { BoxKernel } from '../fixtures/box-kernel.ts';
import { MemoryCompute } from '../fixtures/memory-compute.ts';
import { startHost } from '../fixtures/start-host.ts';
import type { StartCompute } from '../parts.ts';

const source = { path: 'a.box' };
const files = { 'a.box': '3' };

test('a view that was shown is there at once, also as a copy that the client may keep', async () => {
  const { client, kernel } = await startHost({ files });
  const document = client.open({ source });
  const model = { view: 'model' };
  const first = await document.view(model).read();
  const second = await document.view(model).read();
  expect(first).toMatchObject({ rendering: { artifact: { content: new Uint8Array([3]) } } });
  expect(second).toMatchObject({ rendering: { artifact: { content: new Uint8Array([3]) } } });
  // Two reads leave a single render entry, so the second one was answered without the kernel.
  expect(kernel.calls.filter((call) => call.startsWith('render'))).toHaveLength(1);
});

/** Stores builds by their snapshots, as the host's own middleware does. */
const buildCodec: ComputeCodec<BuiltGeometry> = {
  id: 'build',
  version: '1',
  mediaType: 'application/json',
  // JSON can't hold a function, so it is taken out and its result stored as `serializedHandle`.
  // Where a build has no such function the field is undefined, and `JSON.stringify` leaves it out.
  async encode({ value: { serializeHandleSnapshot, ...built } }) {
    const stored = { ...built, serializedHandle: await serializeHandleSnapshot?.() };
    return new TextEncoder().encode(JSON.stringify(stored));
  },
  decode: ({ bytes }) => JSON.parse(new TextDecoder().decode(bytes)) as BuiltGeometry,
};
const storeBuilds = defineMiddlewareV2({
  id: 'store-builds',
  name: 'Store builds',
  async wrapEvaluate(input, handler, { compute, dependencyHash }) {
    // Without compute there is nothing to store in, so the build is passed through.
    if (compute.status === 'off') return handler(input);
    // Everything in this action except `dependencyHash` is constant, so that hash alone tells one
    // build from another.
    const { value } = await compute.evaluate({
      action: {
        schemaVersion: 1,
        namespace: 'test',
        producer: { id: 'store-builds', version: '1', implementationAssets: [] },
        operation: 'build',
        inputs: [],
        arguments: null,
        environment: dependencyHash,
        codec: { id: buildCodec.id, version: buildCodec.version },
      },
      codec: buildCodec,
      policy: 'best-effort',
      async compute() {
        const built = await handler(input);
        // Throwing keeps a failed build from being returned as a value to store. Its issues travel
        // in the error.
        if (!built.success) throw new KernelBuildError(built.issues);
        return built;
      },
    });
    return value;
  },
});

test('what was stored is shown by the next host without running the kernel', async () => {
  const compute = new MemoryCompute();
  const runtime = { middleware: [storeBuilds()] };
  const kernel = new BoxKernel({ snapshots: true });
  const first = await startHost({ files, compute, runtime, kernel });
  const document = first.client.open({ source });
  expect(await document.view().read()).toMatchObject({ rendering: { success: true } });

  // The build's handle stays until its snapshot has been taken.
  document.close();
  await first.client.describe({ source });
  expect(kernel.boxes.size).toBe(1);
  await compute.storeAll();
  expect(first.told('telemetry').at(-1)).toMatchObject({
    spans: [{ name: 'kernel.compute.publication', attributes: { status: 'stored' } }],
  });
  const again = first.client.open({ source });
  expect(await again.export('txt')).toMatchObject({ success: true });
  expect(kernel.boxes.size).toBe(1);
  // Still one evaluation after the document was closed, opened again and exported: the export
  // didn't build the model anew.
  expect(kernel.calls.filter((call) => call.startsWith('evaluate'))).toHaveLength(1);

  const second = await startHost({ files, compute, runtime });
  const reopened = second.client.open({ source });
  expect(await reopened.view().read()).toMatchObject({
    rendering: { artifact: { content: '<svg width="3" fill="black"/>' } },
  });
  // Just `resolve`: the width of 3 above comes from the stored build of the file's content "3",
  // with no evaluation and no render entry.
  expect(second.kernel.calls).toEqual(['resolve']);

  // A kernel that is configured otherwise, or runs another program, may build otherwise.
  for (const other of [{ material: 'metal' }, { implementationAssets: [`sha256:1`] as const }]) {
    const changed = new BoxKernel(other);
    const third = await startHost({ files, compute, runtime, kernel: changed });
    await third.client.open({ source }).evaluation();
    // The file and the store are the same as before, so an evaluation here shows that the stored
    // build wasn't taken for this kernel.
    expect(changed.calls).toContain('evaluate 3');
  }
});

test('a kernel whose result nobody wants any more is left to stop before it is called again', async () => {
  const start: StartCompute = (worker) =>
    createComputeCapabilityHost({ binding: { mode: 'memory' }, workspace: 'test', ...worker });
  const runtime = { middleware: [storeBuilds()] };
  const { client, kernel, delivered } = await startHost({ files, runtime, compute: { start } });
  const held = kernel.hold('evaluate');
  const document = client.open({ source });
  // From here on the first evaluation is under way and can't finish until it is released.
  await held.reached;
  // This has to be a copy: the kernel's own list could grow and would then be compared with
  // itself.
  const before = [...kernel.calls];
  // Not awaited yet, because the update can't succeed before the held evaluation is released.
  const updated = document.update({ parameters: { scale: 2 } });
  await delivered();
  // That a call doesn't happen can't be awaited, so a premature one gets 50 ms to show up.
  await wait(50);
  expect(kernel.calls).toEqual(before);
  held.release();
  expect(await updated).toMatchObject({ evaluation: { success: true } });
});

test('what was built last is stored before its host ends', async () => {
  const compute = new MemoryCompute();
  const runtime = { middleware: [storeBuilds()] };
  const kernel = new BoxKernel({ snapshots: true });
  const first = await startHost({ files, compute, runtime, kernel });
  await first.client.open({ source }).evaluation();
  await first.client.terminate();
  // Polled, so that it doesn't matter whether the last box goes before or after `terminate`
  // resolves.
  await expect.poll(() => kernel.boxes.size).toBe(0);

  const second = await startHost({ files, compute, runtime });
  await second.client.open({ source }).evaluation();
  // `storeAll` isn't called in this test, so a second host that merely resolves shows that ending
  // the first one stored the build.
  expect(second.kernel.calls).toEqual(['resolve']);
});
