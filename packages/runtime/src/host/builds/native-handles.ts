/*
 * Runs the kernel to fill slots, and gets a slot's handle back when an export needs it. A search
 * goes from the cheapest source to the dearest: the live handle, the snapshot, then a reheat,
 * which replays the stored input if the sources still match. The slot is the state that these
 * steps share: each one clears what proved useless, so the next call doesn't try it again. Handles
 * enter a slot through the owner, and the other answers of a build are bound to it separately, by
 * whoever called for that build.
 */
import { messageOf } from '@zorlen/core';
import type { KernelRuntime } from '../../contracts/kernel-runtime.ts';
import type { KernelEvaluateRequest, NativeHandleSnapshot } from '../../contracts/kernel.ts';
import type { BuiltGeometry, GeometryResult } from '../../contracts/middleware.ts';
import type { KernelFailure } from '../../contracts/results.ts';
import type { OperationLane } from '../lane/lane.ts';
import type { KernelRegistry, RuntimeServices } from '../parts.ts';
import type { OperationOwner } from '../plugins/kernel-binding.ts';
import { runtimeFailure, withModelFaults } from '../runtime-issues.ts';
import { entryPathOf } from '../sources/geometry-file.ts';
import type { SourceRevisions } from '../sources/source-revisions.ts';
import { withinSpan } from '../spans.ts';
import { isParameterFile, sourceRevisionOf } from './build-identity.ts';
import type { EvaluationSlot, HandleSnapshot } from './evaluation-slot.ts';
import type { OwnedHandles } from './owned-handles.ts';

/** Builds models into slots, and finds a slot's handle again. */
export interface NativeHandles {
  /** Runs the kernel. The handle belongs to the slot at once. */
  build(
    slot: EvaluationSlot,
    input: KernelEvaluateRequest,
    runtime: KernelRuntime,
  ): Promise<GeometryResult>;
  /**
   * The live handle, else one restored from the snapshot, else one that is built from the slot's input. That is
   * refused when the sources aren't the same any more.
   */
  materialize(
    slot: EvaluationSlot,
    runtime: KernelRuntime,
  ): Promise<MaterializedHandle | KernelFailure>;
}

export interface MaterializedHandle {
  readonly success: true;
  readonly handle: unknown;
}

export function createEvaluationSlot(
  owner: OperationOwner,
  build: Pick<EvaluationSlot, 'nativeHandleKey' | 'sources' | 'buildInput'>,
): EvaluationSlot {
  // A new slot only describes a build. It has no handle until a build or a restore gives it one.
  return {
    owner,
    ...build,
    wasBuilt: false,
    live: undefined,
    snapshot: undefined,
    buildPublication: undefined,
    pendingPublications: 0,
  };
}

export function createNativeHandles({
  lane,
  registry,
  services,
  handles,
  revisions,
}: {
  /**
   * Read at each build, since the running operation changes while these handles live on.
   */
  readonly lane: Pick<OperationLane, 'running'>;
  readonly registry: Pick<KernelRegistry, 'startedKernel'>;
  readonly services: Pick<RuntimeServices, 'logger' | 'tracer' | 'createRuntime'>;
  readonly handles: Pick<OwnedHandles, 'own' | 'holds'>;
  readonly revisions: Pick<SourceRevisions, 'pinnedSourceStillMatches'>;
}): NativeHandles {
  const { logger } = services;

  // Faults of the model become failed results here, which is how a reheat can read the files that
  // were wanted. Other errors may still be thrown.
  const build: NativeHandles['build'] = (slot, input, runtime) =>
    withModelFaults(async (): Promise<BuiltGeometry> => {
      const { operations, context } = await registry.startedKernel(slot.owner, runtime);
      lane.running?.printed.beginRun();
      const { handle, issues = [], ...built } = await operations.evaluate(input, runtime, context);
      // What the kernel reports as printed wins, even an empty list; the runtime's lines stand in
      // only when it reports none.
      const { printed = runtime.printed() } = built;
      // Owned before anything else can fail, so the handle has an owner even if the caller never
      // binds the result.
      await handles.own(slot, handle);
      // Somebody may want it after the kernel has let go of the handle.
      const serializeHandleSnapshot = async () =>
        handles.holds(slot, handle)
          ? operations.serializeHandle?.({ handle }, services.createRuntime(), context)
          : undefined;
      // The kernel's answers are spread first, so they can't replace the fields set here. The
      // input travels along for the binding to store.
      return {
        ...built,
        success: true,
        issues,
        ...(printed.length > 0 && { printed }),
        nativeBuildInput: input,
        ...(operations.serializeHandle && { serializeHandleSnapshot }),
      };
    });

  const findLive = async (slot: EvaluationSlot, runtime: KernelRuntime) => {
    if (!slot.live) return undefined;
    try {
      const { operations, context } = await registry.startedKernel(slot.owner, runtime);
      // Kernels needn't offer this check. Without it the answer is undefined, and only a plain
      // false makes the handle stale.
      const isValid = await operations.isHandleValid?.(slot.live, runtime, context);
      if (isValid !== false) return slot.live;
      logger.debug('Native handle is stale; export will reheat');
    } catch (error) {
      const data = { error: messageOf(error) };
      logger.warn('Native-handle validity check failed; export will reheat', { data });
    }
    // Reached by a stale handle and by a failed check alike: a handle that can't be vouched for is
    // forgotten, and the search goes on.
    slot.live = undefined;
    return undefined;
  };

  const restore = async (slot: EvaluationSlot, runtime: KernelRuntime) => {
    try {
      // The first read may be what takes the snapshot, so it can fail like the kernel calls below
      // and belongs inside the try.
      const serialized = await slot.snapshot?.read();
      if (serialized !== undefined && serialized !== null) {
        const { operations, context } = await registry.startedKernel(slot.owner, runtime);
        const handle = await operations.deserializeHandle?.({ serialized }, runtime, context);
        if (handle !== undefined && handle !== null) {
          logger.debug('Restoring nativeHandle via owner-bound deserializeNativeHandle');
          await handles.own(slot, handle);
          // Taking ownership has put the handle into the slot, so this is the restored one.
          return slot.live;
        }
      }
    } catch (error) {
      const data = { error: messageOf(error) };
      logger.warn('Native-handle snapshot restore failed; export will reheat', { data });
    }
    // No snapshot, an unreadable one and one that the kernel turned down all end here.
    slot.snapshot = undefined;
    return undefined;
  };

  // Undefined stands for a build that couldn't be tried or that threw; a failed result is the
  // model's own answer.
  const reheat = async (
    slot: EvaluationSlot,
    runtime: KernelRuntime,
  ): Promise<GeometryResult | undefined> => {
    const { buildInput } = slot;
    if (!buildInput) return undefined;
    const { entryPath, parameters } = buildInput;
    logger.debug('Export reheat: re-running createGeometry to populate nativeHandle', {
      data: { entryPath, parameterCount: Object.keys(parameters).length },
    });
    try {
      const result = await withinSpan(services.tracer, 'kernel.export-reheat', {}, async () => {
        const built = await build(slot, buildInput, runtime);
        // A model may look for another name each time it runs, such as one with the date.
        const isWanting = !built.success && built.wantedFiles;
        // Repeated once at most. If the second run wants files again, its failure is the result.
        return isWanting ? build(slot, buildInput, runtime) : built;
      });
      // Only the final result is bound, so a first run that wanted files leaves nothing behind
      // from its answer.
      bindNativeHandleSlots(slot, result);
      const issues = result.issues.map(({ message }) => message);
      logger.debug('Export reheat completed', { data: { success: result.success, issues } });
      return result;
    } catch (error) {
      logger.error('Export reheat threw', { data: { error: messageOf(error) } });
      return undefined;
    }
  };

  return {
    build,
    async materialize(slot, runtime) {
      // The snapshot is tried only if there is no live handle. Neither way compares the sources,
      // because both handles come from the build that was evaluated.
      const retained = (await findLive(slot, runtime)) ?? (await restore(slot, runtime));
      if (retained) return { success: true, handle: retained.handle };
      const sources = slot.sources.filter((source) => !isParameterFile(source)); // its input has the values
      const pinned = sourceRevisionOf(entryPathOf(slot.owner.file), sources);
      // Building now would read the files as they are, so an edited model would be exported under
      // the old evaluation.
      if (!(await revisions.pinnedSourceStillMatches(pinned))) {
        return runtimeFailure(
          'SOURCE_CHANGED',
          'The model has changed since it was evaluated. Evaluate it again first.',
        );
      }
      // Read before the reheat, because a successful one sets it.
      const { wasBuilt } = slot;
      const result = await reheat(slot, runtime);
      // The slot decides, not the result: an export needs a handle.
      if (slot.live) return { success: true, handle: slot.live.handle };
      // A slot that was never built may simply hold a faulty model, and its issues are worth
      // showing. After an earlier success the same failure is reported as a missing handle.
      if (!wasBuilt && result?.success === false) return result; // the model's own fault
      return runtimeFailure(
        'HANDLE_MISSING',
        'Export could not materialize the kernel-native geometry handle for the requested render identity.',
      );
    },
  };
}

/** Keeps what a build answered besides its handle. */
export function bindNativeHandleSlots(slot: EvaluationSlot, result: GeometryResult): void {
  // The snapshot and the input stay, so a later call can still try them.
  if (!result.success) {
    slot.live = undefined;
    return;
  }
  slot.wasBuilt = true;
  slot.buildInput = result.nativeBuildInput;
  // A build that offers no snapshot keeps the earlier one.
  slot.snapshot = snapshotOf(result) ?? slot.snapshot;
}

function snapshotOf({
  serializedHandle,
  serializeHandleSnapshot,
}: BuiltGeometry): HandleSnapshot | undefined {
  // A kernel's ready snapshot needs no live handle, so it is preferred to one that is still to be
  // taken.
  if (serializedHandle !== undefined && serializedHandle !== null) {
    return { read: async () => serializedHandle };
  }
  if (!serializeHandleSnapshot) return undefined;
  let taken: Promise<NativeHandleSnapshot | undefined> | undefined;
  // Keeps the promise, not its value, so that reads at the same time share one call. An undefined
  // answer is kept as well: a handle that was gone at the first read isn't asked for again.
  return { read: () => (taken ??= serializeHandleSnapshot()) };
}
