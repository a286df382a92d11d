/*
 * Starts both built-in builds and compares their meshes, then checks the thread count and what
 * callers are told when a build can't start or a module doesn't fit.
 */
import { expect, test, vi } from 'vitest';
import { builtInOcctBuild, detectMultiThreadSupport, resolveOcctModuleFactory } from './builds.ts';
import { startOcct } from './fixtures/start-occt.ts';
import { activateOccParallelism, initOcct } from './init-occt.ts';
import { createInstance } from './multi/init.ts';

test('the multi-threaded build meshes like the other', async () => {
  const [single, multi] = await Promise.all([startOcct(), startOcct('multi')]);
  activateOccParallelism(multi);
  const [one, several] = [single, multi].map((oc) => {
    const ball = new oc.BRepPrimAPI_MakeSphere(5).Shape();
    return oc.ReplicadPrototypeMeshExtractor.ExtractFaces(ball, 0.01, 0.2).vertices;
  });
  // Two empty meshes would be equal too, so the comparison counts only once there are many
  // vertices.
  expect(one!.length).toBeGreaterThan(1000);
  expect(several).toEqual(one);
});

test('an init entry has as many threads as it is asked for, and no other build', async () => {
  const oc = await createInstance({ threadCount: 3 });
  expect(oc.OSD_ThreadPool.DefaultPool(-1).NbThreads()).toBe(3);
  // The cast gets the option past the type check, so that the refusal at run time is reached.
  await expect(createInstance({ variant: 'single' } as object)).rejects.toThrow(
    'The "multi" variant is fixed by the "./multi/init" import; remove the variant option.',
  );
});

test('a host without shared memory is told so', async () => {
  vi.stubGlobal('SharedArrayBuffer', undefined);
  try {
    expect(detectMultiThreadSupport()).toMatchObject({ supported: false });
    await expect(createInstance()).rejects.toThrow(
      /^The "multi" variant requires shared memory, which this host does not provide\. \S/,
    );
  } finally {
    // Left in place, the stub would take shared memory from the test that follows.
    vi.unstubAllGlobals();
  }
});

test('a build that fails to start tells why', async () => {
  const { bindingsFactory } = builtInOcctBuild('single');
  const header = new Uint8Array([0, 97, 115, 109, 1, 0, 0, 0]);
  const start = initOcct({
    bindingsFactory,
    wasmUrl: `data:application/wasm;base64,${Buffer.from(header).toString('base64')}`,
    onOutput() {},
    onError() {},
  });
  await expect(start).rejects.toThrow();
  // An empty module has no default export, so this throws at once instead of giving a rejected
  // promise.
  expect(() => resolveOcctModuleFactory({})).toThrow('must export by default the function');
});
