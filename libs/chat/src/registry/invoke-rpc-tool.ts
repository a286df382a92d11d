/*
 * Checks a call's input against the schema of its tool, sends it to the dispatcher as a procedure
 * call and wraps the answer as a tool result. Bad input and unknown tools become results that the
 * model can read, while a broken schema throws. Whether an abort ends the wait depends on whether
 * the procedure changes anything.
 */
import { CodedError, isJsonObject, untilAborted } from '@zorlen/core';
import { z } from 'zod';
import {
  agentToolNamed,
  toolNames,
  type AgentToolRpc,
  type ToolInvocation,
  type ToolResult,
} from '../contract/index.ts';
import { invalidInput, unknownTool } from '../contract/input-errors.ts';
import { mutatingRpcNames, type RpcDispatcher } from '../rpc/dispatcher.ts';
import { arrangeValidationMessage } from './arrange-validation-message.ts';

/** Does the work of every tool but the shell, the web and the machines. */
export async function invokeRpcTool(
  dispatcher: RpcDispatcher,
  invocation: ToolInvocation,
): Promise<ToolResult> {
  const { toolName, toolCallId, input } = invocation;
  const tool = agentToolNamed(toolName);
  if (!tool?.procedure) return unknownTool(toolName);
  const { procedure: rpcName, takesCallId } = tool;

  const { data, error } = tool.input.safeParse(input);
  if (error) {
    const isArrangement = toolName === toolNames.arrangeWorkbench;
    const message = isArrangement ? arrangeValidationMessage(error, input) : z.prettifyError(error);
    return invalidInput(invocation, error, message);
  }
  if (!isJsonObject(data)) {
    throw new CodedError('CONTRACT_BROKEN', 'Tool input schema returned a non-object value');
  }
  // The call id is spread in last, so it wins over a field of the same name in the input.
  const args = takesCallId ? { ...data, toolCallId } : data;
  const answer = await dispatchOnce(dispatcher, { rpcName, args }, invocation);
  // A refusal by the dispatcher is a result marked as an error and not an exception.
  return { content: answer as ToolResult['content'], isError: !answer.success };
}

function dispatchOnce(
  dispatcher: RpcDispatcher,
  rpc: AgentToolRpc,
  { signal, chatId, approve, patience, knownDigest, onUpdate }: ToolInvocation,
) {
  // Options that were not given are left out altogether, so the dispatcher sees no keys that hold
  // undefined.
  const answer = dispatcher.dispatch(rpc, {
    signal,
    ...(chatId !== undefined && { chatId }),
    ...(approve && { approve }),
    ...(patience !== undefined && { patience }),
    ...(knownDigest !== undefined && { knownDigest }),
    ...(onUpdate && {
      // Progress is never marked as an error; only the final answer decides that.
      onProgress: (progress) => onUpdate({ content: { ...progress }, isError: false }),
    }),
  });
  // A change that has landed must not look as if it hadn't.
  return mutatingRpcNames.has(rpc.rpcName) ? answer : untilAborted(answer, signal);
}
