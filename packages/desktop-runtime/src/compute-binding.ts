import { createComputeStoreChannelClient } from '@zorlen/compute-store';
import { wrapMessagePort } from '@zorlen/rpc';
import type { ComputeBinding, ComputeEngine } from '@zorlen/runtime/compute';
import type { RuntimeMemoryHandle } from '@zorlen/runtime/host';
import type { ComputeMode } from '@zorlen/types';

/** What the owner of a kernel host decides about its results. */
export interface ComputeOffer {
  readonly mode: ComputeMode;
  readonly store?: ComputeEngine | undefined;
}

/** Where a host keeps the results that it computes. Whatever its owner leaves open, the client may decide. */
export function chooseComputeBinding(
  { mode, store }: ComputeOffer,
  { computeStorePort, computeMemoryConstrained }: RuntimeMemoryHandle,
): ComputeBinding {
  const memory = computeMemoryConstrained === true ? ({ memoryConstrained: true } as const) : {};
  const engine = store ?? (computeStorePort && storeAt(computeStorePort));
  if (engine) return { mode: 'durable', store: engine, ...memory };
  return mode === 'off' ? { mode } : { mode: 'memory', ...memory }; // also when a durable store is missing
}

function storeAt(port: MessagePort): ComputeEngine {
  return createComputeStoreChannelClient(wrapMessagePort(port)).store;
}
