/*
 * Passes a test request to the runner, if one is connected, and returns its answer unchanged. The
 * abort signal is checked on both sides of the run.
 */
import type { z } from 'zod';
import type { RpcAnswer } from '../../contract/index.ts';
import { refusal } from '../../contract/refusals.ts';
import type { testModelInputSchema } from '../../contract/schemas/test-model.ts';
import type { RpcContext } from '../model-clients.ts';

export type TestModelInput = z.infer<typeof testModelInputSchema>;

/** Runs the project's geometric tests. */
export interface TestsClient {
  runTests(input: TestModelInput, context: RpcContext): Promise<RpcAnswer>;
}

export async function handleRunMetrovaTests(
  input: TestModelInput,
  runner: TestsClient | undefined,
  context: RpcContext,
): Promise<RpcAnswer> {
  const { signal } = context;
  // Comes before the check for a runner, so a call that was already stopped throws instead of
  // getting a refusal.
  signal.throwIfAborted();
  if (!runner) return refusal('unknown', 'Metrova tests require a browser-connected Qiv runner.');
  const answer = await runner.runTests(input, context);
  // A runner may finish although the call was stopped meanwhile. Its late answer is then
  // discarded.
  signal.throwIfAborted();
  return answer;
}
