/*
 * Keeps the last body it was told of, meshes the layers asked for, and answers with copies of the
 * chunks or with the error's text and code. The `body` message has to come before the `layers` of
 * the same job, since layers of another job get no answer. One mesh buffer serves all requests.
 */
import { getHeapStatistics } from 'node:v8';
import { parentPort } from 'node:worker_threads';
import { GranulithError, type GranulithErrorCode } from '../error.ts';
import { MeshBuffer, type MeshChunk } from '../mesh-buffer.ts';
import type { Layers, Layout } from '../surface-blocks.ts';
import { type MeshedLayers, meshLayers } from '../surface-nets.ts';

// Meshes some layers of a body after the other, as `ThreadedVoxelRuntime` asks.

export type ThreadRequest =
  | {
      readonly type: 'body';
      readonly job: number;
      readonly layout: Layout;
      readonly adaptivity: number;
    }
  | { readonly type: 'layers'; readonly job: number; readonly layers: Layers };

export type ThreadAnswer =
  | {
      readonly type: 'meshed';
      readonly job: number;
      readonly layers: Layers;
      readonly chunks: readonly MeshChunk[];
      readonly meshed: MeshedLayers;
      readonly heapBytes: number;
    }
  | {
      readonly type: 'failed';
      readonly job: number;
      readonly code?: GranulithErrorCode;
      readonly message: string;
    };

const mesh = new MeshBuffer();
let body: (ThreadRequest & { type: 'body' }) | undefined;

parentPort!.on('message', (request: ThreadRequest) => {
  if (request.type === 'body') {
    body = request;
    return;
  }
  const { job, layers } = request;
  if (body?.job !== job) return; // another one has been asked for since
  const chunks: MeshChunk[] = [];
  try {
    mesh.begin(({ vertices, triangles }) => {
      // A copy has a buffer of its own with nothing else in it, so the whole buffer can be handed
      // over below.
      chunks.push({ vertices: vertices.slice(), triangles: triangles.slice() });
    });
    const meshed = meshLayers(body.layout, layers, mesh, body.adaptivity);
    // These figures are for the whole thread, not for what this part alone has needed.
    const { total_heap_size, external_memory } = getHeapStatistics();
    const heapBytes = total_heap_size + external_memory;
    const buffers = chunks.flatMap(({ vertices, triangles }) => [
      vertices.buffer as ArrayBuffer,
      triangles.buffer as ArrayBuffer,
    ]);
    answer({ type: 'meshed', job, layers, chunks, meshed, heapBytes }, buffers);
  } catch (error) {
    // An error loses its class and code when it is copied between threads. They travel as plain
    // fields, from which `errorOf` builds it again.
    const { message } = error as Error;
    answer({
      type: 'failed',
      job,
      message,
      ...(error instanceof GranulithError && { code: error.code }),
    });
  }
});

function answer(message: ThreadAnswer, buffers: ArrayBuffer[] = []): void {
  // Listed buffers are moved, not copied, and can't be used here afterwards.
  parentPort!.postMessage(message, buffers);
}
