/*
 * Computed results stay in process memory, in one numbered generation for each workspace name. A
 * session looks up the current generation on each get and put, so a clear through the control,
 * which swaps in a fresh one, also reaches sessions that are already open. A request that carries
 * another number is answered as stale before any entry is looked at. On a put, the byte limit is
 * applied first to the request alone and then to the whole workspace, which evicts to get below
 * it.
 */
import { MemoryWorkspace } from './memory-workspace.ts';
import type {
  ComputeEngine,
  ComputePutAnswer,
  ComputePutRequest,
  ComputeStoreControl,
  ComputeStoreSession,
  StaleGeneration,
} from './store-contract.ts';
import { admitComputePut, validateComputeGetInput } from './store-requests.ts';

/** The room of each workspace, which has what one kernel host computed. */
export const defaultMaxBytes = 256 * 1024 * 1024;

export interface ComputeEngineOwner {
  readonly engine: ComputeEngine;
  control(input: { readonly workspace: string }): ComputeStoreControl;
}

/** Keeps computed results for as long as this process lives. */
export function createMemoryComputeEngine({
  maxBytes = defaultMaxBytes,
}: { readonly maxBytes?: number } = {}): ComputeEngineOwner {
  const workspaces = new Map<string, Generation>();
  const current = (workspace: string): Generation => {
    // Asking for an unknown workspace creates it at generation 1, even when the caller only
    // inspects it.
    const known = workspaces.get(workspace) ?? { number: 1, workspace: new MemoryWorkspace() };
    workspaces.set(workspace, known);
    return known;
  };
  return {
    engine: {
      async open({ workspace, signal }) {
        signal?.throwIfAborted();
        // The session gets a function and not a generation, or it would go on using the workspace
        // that a clear has replaced.
        return createSession(() => current(workspace), maxBytes);
      },
    },
    control({ workspace: name }) {
      return {
        async inspect({ signal } = {}) {
          signal?.throwIfAborted();
          const { number, workspace } = current(name);
          return {
            entries: workspace.entries.size,
            logicalBytes: workspace.bytes,
            pinnedBytes: 0,
            pendingBytes: 0,
            generation: number,
            physicalBytes: { status: 'unsupported' },
          };
        },
        async clear({ signal } = {}) {
          signal?.throwIfAborted();
          // Clearing generation 1 leaves an empty generation 2, and a request that still carries 1
          // is told so.
          const generation = current(name).number + 1;
          workspaces.set(name, { number: generation, workspace: new MemoryWorkspace() });
          return { status: 'cleared', generation, retained: 0 };
        },
        async collect({ signal } = {}) {
          signal?.throwIfAborted();
          return { status: 'complete', reclaimed: 0 };
        },
      };
    },
  };
}

/** What a workspace holds between two times that it is cleared. */
interface Generation {
  readonly number: number;
  readonly workspace: MemoryWorkspace;
}

function createSession(current: () => Generation, maxBytes: number): ComputeStoreSession {
  let isClosed = false;
  const refuseIfClosed = (): void => {
    if (isClosed) throw new Error('This compute store session is closed.');
  };
  // The number is read once, at opening, and doesn't follow a later clear.
  return {
    generation: current().number,
    durable: false,
    async get(request) {
      refuseIfClosed();
      request.signal?.throwIfAborted();
      validateComputeGetInput(request);
      const generation = current();
      return refuseIfStale(generation, request) ?? generation.workspace.get(request);
    },
    async put(request) {
      refuseIfClosed();
      request.signal?.throwIfAborted();
      const generation = current();
      return refuseIfStale(generation, request) ?? publish(generation, request, maxBytes);
    },
    async pin({ signal }) {
      refuseIfClosed();
      signal?.throwIfAborted();
      return { status: 'no-durable-storage' };
    },
    // This also answers after close, as pin never keeps anything that would have to be let go.
    async release({ signal }) {
      signal?.throwIfAborted();
      return { status: 'released' };
    },
    close() {
      isClosed = true;
    },
  };
}

function refuseIfStale(
  { number }: Generation,
  { generation }: { readonly generation: number },
): StaleGeneration | undefined {
  return generation === number ? undefined : { status: 'stale-generation', generation: number };
}

function publish(
  { workspace }: Generation,
  request: ComputePutRequest,
  maxBytes: number,
): ComputePutAnswer {
  const admitted = admitComputePut(request);
  // What the workspace already holds counts here too. The check must come first because eviction
  // spares what was just published, so too large a put could never be brought under the limit.
  const total = admitted.entries.reduce((sum, { bytes }) => sum + bytes.length, 0);
  if (total > maxBytes) return { status: 'quota' };
  return workspace.publish(admitted, request.discovery, maxBytes);
}
