/*
 * A binding becomes a live session, an adapter over that session and a reuse service built on the
 * adapter. A durable binding brings its own engine, while a memory binding gets a new one on each
 * call, so its results aren't shared between two opened stores.
 */
import { openLiveSession, type LiveSession } from './live-session.ts';
import { createMemoryComputeEngine, defaultMaxBytes } from './memory-engine.ts';
import { MAX_CLOSURE_BYTES } from './owned-encoding.ts';
import {
  createComputeReuseService,
  type ComputeReuseOptions,
  type ComputeReuseService,
} from './reuse-service.ts';
import { adaptSession, type StoreAdapter, type StoreAdapterOptions } from './store-adapter.ts';
import type { ComputeBinding, ComputeEngine } from './store-contract.ts';

export type StoreBinding = Exclude<ComputeBinding, { readonly mode: 'off' }>;

/** What a host keeps of a durable store's contents: a large model and its meshes. */
const READ_CACHE_BYTES = 2 * MAX_CLOSURE_BYTES;

export interface OpenStore {
  readonly session: LiveSession;
  readonly service: ComputeReuseService;
  readonly adapter: StoreAdapter;
}

export async function openStore(
  binding: StoreBinding,
  workspace: string,
  options: Pick<StoreAdapterOptions, 'publications'> &
    Pick<ComputeReuseOptions, 'schedulePublication'>,
): Promise<OpenStore> {
  const { engine, readCacheBytes } = storeOf(binding);
  const session = await openLiveSession(engine, workspace);
  const { liveGeneration } = session;
  const adapter = adaptSession({ ...options, session, liveGeneration, readCacheBytes });
  const service = createComputeReuseService({
    ...options,
    ...adapter,
    // The generation is asked for at the time of the call, not when the store was opened. Any
    // status but pinned is reported as no-durable-storage.
    async promote({ actionDigest, retention, signal }) {
      const digests = [actionDigest];
      const generation = liveGeneration();
      const { status } = await session.pin({ digests, retention, generation, signal });
      return { status: status === 'pinned' ? 'promoted' : 'no-durable-storage' };
    },
  });
  return { session, service, adapter };
}

function storeOf(binding: StoreBinding): {
  readonly engine: ComputeEngine;
  readonly readCacheBytes: number;
} {
  const { memoryConstrained = false } = binding;
  if (binding.mode === 'durable') {
    return { engine: binding.store, readCacheBytes: memoryConstrained ? 0 : READ_CACHE_BYTES };
  }
  // Under memory constraint the limit falls from 256 MiB to 64 MiB, which still fits the largest
  // root and leaves that one encoding may have. A read cache would only hold these results in
  // memory twice.
  const maxBytes = memoryConstrained ? MAX_CLOSURE_BYTES : defaultMaxBytes;
  return { engine: createMemoryComputeEngine({ maxBytes }).engine, readCacheBytes: 0 };
}
