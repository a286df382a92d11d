/*
 * Runs one shell command through a client, after checking the input and that the call belongs to a
 * run. What the client reports becomes the tool's result, and the client itself decides which
 * outputs are errors.
 */
import type { JsonObject } from '@zorlen/core';
import { z } from 'zod';
import type { Approve, ToolInvocation, ToolResult } from '../contract/index.ts';
import { invalidInput } from '../contract/input-errors.ts';

/** The service that runs the agent's commands. */
export interface ShellClient {
  readonly inputSchema: z.ZodType<JsonObject>;
  /** Fails only when the signal aborts, or for a fault of the service. */
  run(request: ShellRunRequest): Promise<ShellCallOutput>;
  isError(output: ShellCallOutput): boolean;
}

export interface ShellRunRequest {
  readonly toolCallId: string;
  readonly signal: AbortSignal;
  readonly approve?: Approve;
  readonly runId: string;
  /** The chat of the run. */
  readonly chatId?: string;
  readonly input: JsonObject;
}

export type ShellCallOutput = JsonObject & { readonly status: string };

const withoutRun: ShellCallOutput = {
  status: 'not-started',
  code: 'checkout-unavailable',
  message:
    'This call belongs to no Qiv run, so it has no admitted project folder and the command did not run.',
};

export async function invokeShell(
  client: ShellClient,
  invocation: ToolInvocation,
): Promise<ToolResult> {
  const { toolCallId, signal, approve, runId, chatId } = invocation;
  // Checked before the run id, so bad input is told as such even outside a run. From here on the
  // parsed input is used and not the raw one.
  const { data: input, error } = client.inputSchema.safeParse(invocation.input);
  if (error) return invalidInput(invocation, error, z.prettifyError(error));
  // The client judges this output too, so its isError must know the status "not-started".
  if (runId === undefined) return { content: withoutRun, isError: client.isError(withoutRun) };
  const request = {
    toolCallId,
    signal,
    runId,
    input,
    ...(chatId !== undefined && { chatId }),
    ...(approve && { approve }),
  };
  const output = await client.run(request).catch((failure: unknown) => {
    // After an abort, whatever the client threw gives way to the signal's reason, or to an
    // AbortError if that reason is no Error. Other failures pass unchanged.
    if (!signal.aborted) throw failure;
    throw signal.reason instanceof Error
      ? signal.reason
      : new DOMException('The operation was aborted.', 'AbortError');
  });
  // The copy keeps the result apart from the client's object, so a later change to one doesn't
  // show in the other.
  return { content: structuredClone(output), isError: client.isError(output) };
}
