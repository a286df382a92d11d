/*
 * Runs the threaded runtime on real worker threads and compares its meshes with those of the plain
 * runtime, byte for byte. The first two tests share one runtime with three threads, so what one
 * leaves behind is there for the next. The last makes its own, because it breaks the start of the
 * threads and disposes of them.
 */
import { once } from 'node:events';
import { Worker } from 'node:worker_threads';
import { afterAll, expect, test } from 'vitest';
import {
  type Body,
  box,
  fromMesh,
  gyroid,
  intersect,
  type MeshChunk,
  type MeshingOptions,
  rotate,
  smoothUnion,
  sphere,
  type StartMeshThread,
  ThreadedVoxelRuntime,
  union,
  VoxelRuntime,
  type WriteMesh,
} from '../index.ts';

const startThread: StartMeshThread = (entry) => {
  const worker = new Worker(entry);
  // Asked for by name, `error` fulfils `once` instead of rejecting it. The same event rejects the
  // wait for `exit` below, but this one is registered first and wins the race, so `ended` gives
  // the error as a value.
  const failed = once(worker, 'error').then(([error]) => error as Error);
  return {
    postMessage: (message) => worker.postMessage(message, []),
    onMessage: (handler) => void worker.on('message', handler),
    ended: Promise.race([failed, once(worker, 'exit').then(() => undefined)]),
    terminate: async () => void (await worker.terminate()),
  };
};

/**
 * Three threads cut a body into at most twelve parts.
 */
const threaded = new ThreadedVoxelRuntime(startThread, 3);
afterAll(() => threaded.dispose());

/**
 * Fits both runtimes: `await` takes figures given at once as well as a promise of them.
 */
type Mesh = (body: Body, options: MeshingOptions, write: WriteMesh) => unknown;

async function meshWith(mesh: Mesh, body: Body, options: MeshingOptions) {
  const chunks: MeshChunk[] = [];
  await mesh(body, options, ({ vertices, triangles }) => {
    chunks.push({ vertices: vertices.slice(), triangles: triangles.slice() });
  });
  // Laid end to end, so that it makes no difference where a mesh is cut into chunks.
  const all = (part: 'vertices' | 'triangles') =>
    Buffer.concat(chunks.map((chunk) => new Uint8Array(chunk[part].buffer)));
  const count = chunks.reduce((sum, { triangles }) => sum + triangles.length / 3, 0);
  return { vertices: all('vertices'), triangles: all('triangles'), count };
}

const pyramid = fromMesh({
  vertices: [-9, -9, -9, 9, -9, -9, 0, 9, -9, 0, 0, 9],
  triangles: [0, 2, 1, 0, 1, 3, 1, 2, 3, 2, 0, 3],
});
const filled = intersect(pyramid, gyroid({ period: 5, wall: 0.7 }));
/**
 * The lattice is dense and the ball at z 37 to 43 small, so parts differ in weight and a higher
 * one can be ready first.
 */
const body = union(
  smoothUnion(1, rotate(filled, 20, { axis: [1, 0, 0] }), sphere([0, 0, 40], 3)),
  rotate(box([12, 0, -9], [20, 6, 30]), 20, { axis: [1, 2, 3] }),
);

test.each([0, 0.2])('threads give the mesh that one thread gives (%d)', async (adaptivity) => {
  const options = { voxelSize: 0.3, adaptivity };
  const plain = new VoxelRuntime();
  const expected = await meshWith(plain.mesh.bind(plain), body, options);
  // Two empty meshes would be equal too.
  expect(expected.count).toBeGreaterThan(10_000);
  const found = await meshWith(threaded.mesh.bind(threaded), body, options);
  // Vitest compares long lists slowly.
  expect(found.vertices.equals(expected.vertices)).toBe(true);
  expect(found.triangles.equals(expected.triangles)).toBe(true);
  expect(threaded.memory.farBytes).toBeGreaterThan(0);
});

test('a mesh that is refused, stopped or not wanted leaves the threads to the next one', async () => {
  const nothing = () => {};
  const huge = box([0, 0, 0], [1000, 1000, 1000]);
  await expect(threaded.mesh(huge, { voxelSize: 0.01 }, nothing)).rejects.toMatchObject({
    code: 'GRANU_MESH_TOO_LARGE',
  });
  const controller = new AbortController();
  // The call runs up to its first `await` before it returns, so the abort meets a job whose parts
  // are already handed out. Their answers arrive later and must not disturb the next mesh.
  const stopped = threaded.mesh(body, { voxelSize: 0.1 }, nothing, controller.signal);
  controller.abort(new Error('no longer wanted'));
  await expect(stopped).rejects.toThrow('no longer wanted');
  // Thrown inside `take`, which makes it the rejection of the job.
  const refuse = () => {
    throw new Error('no more room');
  };
  await expect(threaded.mesh(body, { voxelSize: 0.3 }, refuse)).rejects.toThrow('no more room');
  const small = await meshWith(threaded.mesh.bind(threaded), body, { voxelSize: 1 });
  expect(small.count).toBeGreaterThan(0);
});

test('a thread that fails to start or ends is told of, and replaced', async () => {
  let broken = true;
  const runtime = new ThreadedVoxelRuntime(
    (entry) => startThread(broken ? new URL('./missing-thread.ts', entry) : entry),
    2,
  );
  const mesh = () => runtime.mesh(body, { voxelSize: 1 }, () => {});
  await expect(mesh()).rejects.toMatchObject({ code: 'GRANU_WASM_INIT_FAILED' });
  broken = false;
  await expect(mesh()).resolves.toMatchObject({ activeVoxels: expect.any(Number) });
  await runtime.dispose();
  await expect(mesh()).rejects.toMatchObject({ code: 'GRANU_DISPOSED' });
});
