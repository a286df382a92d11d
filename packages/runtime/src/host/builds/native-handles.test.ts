/*
 * Runs the native handles and their owner together against a kernel made of a few functions. Each
 * test replaces the operations that it needs and then looks at what was disposed of, what was
 * logged or which answer came back. Between them they cover how often a handle is released, when a
 * snapshot can still be taken, and the steps by which a lost handle is sought: snapshot, check of
 * the sources, new build.
 */
import { expect, test } from 'vitest';
import type { KernelRuntime } from '../../contracts/kernel-runtime.ts';
import type { KernelOperations } from '../../contracts/kernel.ts';
import type { GeometryResult } from '../../contracts/middleware.ts';
import { FilesWantedError } from '../../kernel-services/kernel-issues.ts';
import { recordServices } from '../fixtures/recorded-services.ts';
import type { OperationOwner } from '../plugins/kernel-binding.ts';
import { createWorkerState } from '../state.ts';
import {
  bindNativeHandleSlots,
  createEvaluationSlot,
  createNativeHandles,
} from './native-handles.ts';
import { createOwnedHandles } from './owned-handles.ts';

const owner: OperationOwner = {
  kind: 'document',
  file: { path: '', filename: 'a.box' },
  binding: undefined,
};
const printed: KernelRuntime['printed'] = () => [];
/**
 * The cast leaves out the rest of the runtime, since the code under test asks it only for what was
 * printed.
 */
const runtime = { printed } as KernelRuntime;
const buildInput = { entryPath: 'a.box', parameters: {} };
/**
 * Passing buildInput as undefined, not leaving it out, makes a slot that can't be built again.
 */
const newSlot = (build: { buildInput: typeof buildInput | undefined } = { buildInput }) =>
  createEvaluationSlot(owner, { nativeHandleKey: 'k', sources: [], ...build });

function handlesOf(operations: Partial<KernelOperations>) {
  const state = createWorkerState();
  const disposed: unknown[] = [];
  const started = {
    context: undefined,
    operations: {
      // Stands before the spread, so a test may bring its own. The list keeps the order of the
      // releases.
      disposeHandle: ({ handle }) => void disposed.push(handle),
      ...operations,
    } as KernelOperations,
  };
  const registry = { startedKernel: async () => started };
  const services = { ...recordServices(), createRuntime: () => runtime };
  const owned = createOwnedHandles(state, { registry, services });
  let sourcesMatch = true;
  // Reads the variable at each call, so changeSources also works on handles that were created
  // before it.
  const revisions = { pinnedSourceStillMatches: async () => sourcesMatch };
  const handles = createNativeHandles({
    lane: { running: undefined },
    registry,
    services,
    handles: owned,
    revisions,
  });
  return {
    disposed,
    owned,
    handles,
    logs: services.logs,
    changeSources: () => void (sourcesMatch = false),
  };
}

// Two slots own the handle in either case. The object is the same one twice and is released once;
// 7 may have been handed out twice, so it is released twice.
test.each([
  ['an object that several builds share', {}, 1],
  ['a number, which only names something', 7, 2],
])('%s is disposed of as often as the kernel made it', async (_, handle, times) => {
  const { owned, disposed } = handlesOf({});
  await owned.own(newSlot(), handle);
  await owned.own(newSlot(), handle);
  // The test enters neither slot in the state, so nothing there reaches them.
  await owned.disposeUnreachableNativeHandles();
  expect(disposed).toEqual(Array.from({ length: times }, () => handle));
});

test('a build that is replaced gives its handle back at once', async () => {
  const { owned, disposed } = handlesOf({});
  const slot = newSlot();
  const [first, second] = [{ n: 1 }, { n: 2 }];
  await owned.own(slot, first);
  await owned.own(slot, second);
  // Owning the handle that the slot already has must not release it, or the slot would be left
  // with a dead one.
  await owned.own(slot, second); // the kernel may find the same one again
  expect(disposed).toEqual([first]);
});

const snapshotOf = async (built: GeometryResult) =>
  built.success && built.serializeHandleSnapshot?.();

test('a snapshot is taken once, and never of a handle that was released', async () => {
  let taken = 0;
  const { owned, handles } = handlesOf({
    evaluate: () => ({ handle: {} }),
    // The counter is the snapshot, so its number tells how many were taken by then.
    serializeHandle: () => (taken += 1),
  });
  const buildInto = async () => {
    const slot = newSlot();
    bindNativeHandleSlots(slot, await handles.build(slot, buildInput, runtime));
    return slot;
  };
  const read = await buildInto();
  // Two times 1 means that the second read reused the first answer.
  expect([await read.snapshot?.read(), await read.snapshot?.read()]).toEqual([1, 1]);
  const late = await buildInto();
  await owned.disposeUnreachableNativeHandles();
  // This snapshot was first asked for after the release, so the kernel isn't called and the
  // counter stays at 1.
  expect(await late.snapshot?.read()).toBeUndefined();
  expect(await read.snapshot?.read()).toBe(1);

  // A store may ask for the first build after a second one has taken its place.
  const slot = newSlot();
  const first = await handles.build(slot, buildInput, runtime);
  const second = await handles.build(slot, buildInput, runtime);
  // The slot holds the second handle by now. The first result therefore gives nothing, and the
  // second takes snapshot number 2.
  expect([await snapshotOf(first), await snapshotOf(second)]).toEqual([undefined, 2]);
});

test('a model that asks for another file each time is built once more for an export', async () => {
  let asked = 0;
  const { handles } = handlesOf({
    evaluate() {
      asked += 1;
      // Only the first run wants a file; the second succeeds, which is the one repeat that a
      // reheat allows.
      if (asked === 1) throw new FilesWantedError(['lid-10:42.stl']);
      return { handle: 'lid' };
    },
  });
  expect(await handles.materialize(newSlot(), runtime)).toMatchObject({ handle: 'lid' });
});

test('a handle that can not be had again is missed by name', async () => {
  const { handles, changeSources, logs } = handlesOf({
    evaluate() {
      throw new Error('out of memory');
    },
    // Null means that the kernel couldn't restore the handle, and sends the search on to a new
    // build.
    deserializeHandle: () => null,
  });
  const missing = { success: false, issues: [{ code: 'HANDLE_MISSING' }] };
  const unknownInput = newSlot({ buildInput: undefined });
  expect(await handles.materialize(unknownInput, runtime)).toMatchObject(missing);
  // Without an input the reheat stops before its first message.
  expect(logs).toEqual([]);
  const slot = newSlot();
  slot.snapshot = { read: async () => 'lost' };
  expect(await handles.materialize(slot, runtime)).toMatchObject(missing);
  // The snapshot that couldn't be restored is dropped, so that it isn't tried again.
  expect(slot.snapshot).toBeUndefined();
  expect(logs).toContain('error: Export reheat threw');
  // The same slot now fails earlier, at the check of the sources, and so gets another code.
  changeSources();
  expect(await handles.materialize(slot, runtime)).toMatchObject({
    issues: [{ code: 'SOURCE_CHANGED' }],
  });
});
