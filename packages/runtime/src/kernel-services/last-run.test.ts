/*
 * Asks three times for one program at the same fineness, the first time under an aborted signal.
 */
import { expect, test } from 'vitest';
import { clearAbortContext, isRenderAbortedError, setAbortContext } from './abort-check.ts';
import { createLastRuns } from './last-run.ts';

test('what a model gave although it should stop is not kept', async () => {
  const runUnlessLast = createLastRuns<string>();
  // Runs are kept by the identity of this object, so the calls have to share it.
  const program = {};
  setAbortContext({ signal: AbortSignal.abort() });
  const stopped = runUnlessLast(program, 'fine', async () => 'a plate without its holes');
  await expect(stopped).rejects.toSatisfy(isRenderAbortedError);
  clearAbortContext();
  expect(await runUnlessLast(program, 'fine', async () => 'a plate')).toBe('a plate');
  expect(await runUnlessLast(program, 'fine', async () => 'another one')).toBe('a plate');
});
