import type { Dependency } from '../../contracts/dependencies.ts';
import type { KernelEvaluateRequest, NativeHandleSnapshot } from '../../contracts/kernel.ts';
import type { OperationOwner } from '../plugins/kernel-binding.ts';

/** One build of a model. It outlives the kernel's handle, and may get another one. */
export interface EvaluationSlot {
  readonly owner: OperationOwner;
  /** The name of the geometry: builds that give the same one share it, whatever is rendered. */
  readonly nativeHandleKey: string;
  /** What the build depends on besides the kernel's input. Other sources may give the same build. */
  sources: readonly Dependency[];
  /** Replaying this input builds the geometry again; absent when the kernel's input isn't known exactly. */
  buildInput: KernelEvaluateRequest | undefined;
  /** The build succeeded once. */
  wasBuilt: boolean;
  /** The build in the kernel's memory, from a build or a restore until it is released or found invalid. */
  live: { readonly handle: unknown } | undefined;
  /** The snapshot survives the handle. */
  snapshot: HandleSnapshot | undefined;
  /** Whether the result store has the build. While it is still to come, the handle stays. */
  buildPublication: 'pending' | 'stored' | undefined;
  pendingPublications: number;
}

export interface HandleSnapshot {
  /** Takes the snapshot at the first call; nothing when the handle was released before that. */
  read(): Promise<NativeHandleSnapshot | undefined>;
}
