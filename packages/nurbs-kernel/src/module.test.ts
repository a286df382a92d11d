/*
 * Checks that an aborted signal stops the making of bodies but not their deletion.
 */
import assert from 'node:assert/strict';
import { clearAbortContext, setAbortContext } from '@zorlen/runtime/kernel-services';
import { afterEach, test } from 'vitest';
import type { KernelCalls } from './contract.ts';
import { createKernelModule } from './module.ts';

afterEach(clearAbortContext);

test('a stopped model makes nothing more, and still frees what it made', async () => {
  const k = (await createKernelModule()) as unknown as KernelCalls;
  const box = k.create_box([0, 0, 0], 1, 1, 1);
  setAbortContext({ signal: AbortSignal.abort() });
  assert.throws(() => k.create_box([0, 0, 0], 1, 1, 1), { code: 'RENDER_ABORTED' });
  k.delete_brep(box);
  // The signal has to go first, or the count would fail with RENDER_ABORTED and not show that the
  // box was freed.
  clearAbortContext();
  assert.throws(() => k.brep_face_count(box), { message: /^SM_ERR_INVALID_INPUT/ });
});
