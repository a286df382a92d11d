/*
 * Checks which failures are tried again, using changes that fail a set number of times and then
 * succeed. The pauses are real: three refusals take 10 + 20 + 50 ms.
 */
import { expect, test, vi } from 'vitest';
import { retryWhileHeldOpen, retryWhileHeldOpenSync } from './held-open.ts';

test('tries again what Windows refuses for moments, and nothing else', async () => {
  const failing = (...codes: readonly string[]) => {
    const change = vi.fn(async () => undefined);
    // Each code is used up by one call; calls after the last one succeed.
    for (const code of codes)
      change.mockRejectedValueOnce(Object.assign(new Error(code), { code }));
    return change;
  };
  const held = failing('EPERM', 'EBUSY', 'EACCES');
  await retryWhileHeldOpen('win32', held);
  expect(held).toHaveBeenCalledTimes(4);
  // One failure is enough: a second try would succeed, and nothing would be rejected.
  await expect(retryWhileHeldOpen('win32', failing('ENOENT'))).rejects.toThrow('ENOENT');
  await expect(retryWhileHeldOpen('linux', failing('EPERM'))).rejects.toThrow('EPERM');

  const inOrder = vi
    .fn(() => undefined)
    .mockImplementationOnce(() => {
      throw Object.assign(new Error('EPERM'), { code: 'EPERM' });
    });
  retryWhileHeldOpenSync('win32', inOrder);
  expect(inOrder).toHaveBeenCalledTimes(2);
});
