import { messageOf } from '@zorlen/core';
import type { KernelRegistry, RuntimeServices } from '../parts.ts';
import type { WorkerState } from '../state.ts';
import type { EvaluationSlot } from './evaluation-slot.ts';

/**
 * Handles live in the kernels' own memory, which kernels never give back by themselves. Each belongs to one
 * slot, and is released when nothing can ask for the slot any more.
 */
export interface OwnedHandles {
  /** Gives the slot its handle; the one that it had before is released. */
  own(slot: EvaluationSlot, handle: unknown): Promise<void>;
  /** Whether the handle is the slot's own, and not released yet. */
  holds(slot: EvaluationSlot, handle: unknown): boolean;
  disposeUnreachableNativeHandles(): Promise<void>;
}

export function createOwnedHandles(
  state: WorkerState,
  {
    registry,
    services,
  }: {
    readonly registry: Pick<KernelRegistry, 'startedKernel'>;
    readonly services: Pick<RuntimeServices, 'logger' | 'createRuntime'>;
  },
): OwnedHandles {
  const handles = new Map<EvaluationSlot, unknown>();

  const release = async ({ owner }: EvaluationSlot, handle: unknown): Promise<void> => {
    const isObject = typeof handle === 'object' || typeof handle === 'function';
    if (isObject && [...handles.values()].includes(handle)) return; // its last owner releases it
    try {
      const runtime = services.createRuntime();
      const { operations, context } = await registry.startedKernel(owner, runtime);
      await operations.disposeHandle?.({ handle }, runtime, context);
    } catch (error) {
      const data = { error: messageOf(error) };
      services.logger.warn('Native-handle disposal failed', { data });
    }
  };

  return {
    async own(slot, handle) {
      const previous = handles.has(slot) ? { handle: handles.get(slot) } : undefined;
      handles.set(slot, handle);
      slot.live = { handle };
      if (previous && previous.handle !== handle) await release(slot, previous.handle);
    },
    holds: (slot, handle) => handles.has(slot) && handles.get(slot) === handle,
    async disposeUnreachableNativeHandles() {
      if (handles.size === 0) return;
      const reachable = reachableSlots(state);
      for (const [slot, handle] of handles) {
        if (reachable.has(slot)) continue;
        handles.delete(slot);
        slot.live = undefined;
        await release(slot, handle);
      }
    },
  };
}

function reachableSlots(state: WorkerState): ReadonlySet<EvaluationSlot | undefined> {
  const { retainedEvaluation: retained } = state;
  const documents = [...state.documents.values()];
  const evaluations = [
    ...documents.flatMap(({ current, committed }) => [current, committed]),
    ...state.pinnedEvaluations.keys(),
  ];
  return new Set([
    ...evaluations.flatMap((evaluation) => [
      evaluation?.artifact?.slot,
      evaluation?.artifact?.variant,
    ]),
    retained?.buildPublication && retained,
    ...[...state.pendingBuildPublications.values()].flat(),
  ]);
}
