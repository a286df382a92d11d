import { CodedError, isJsonObject, untilAborted } from '@zorlen/core';
import { z } from 'zod';
import {
  agentTools,
  toolNames,
  type AgentToolRpc,
  type ToolInvocation,
  type ToolName,
  type ToolResult,
} from '../contract/index.ts';
import { invalidInput, unknownTool } from '../contract/input-errors.ts';
import { mutatingRpcNames, type RpcDispatcher, type RpcName } from '../rpc/dispatcher.ts';
import { arrangeValidationMessage } from './arrange-validation-message.ts';

const rpcNames: { readonly [Name in ToolName]?: RpcName } = {
  read_file: 'readFile',
  create_file: 'createFile',
  edit_file: 'editFile',
  delete_file: 'deleteFile',
  list_directory: 'listDirectory',
  glob_search: 'globSearch',
  grep: 'grep',
  evaluate_model: 'evaluateModel',
  screenshot: 'captureImages',
  export_model: 'exportModel',
  get_parameters: 'getParameters',
  apply_parameter_operation: 'applyParameterOperation',
  arrange_workbench: 'arrangeWorkbench',
  ask_questions: 'askQuestions',
  update_todos: 'updateTodos',
  history: 'readRevisions',
  use_skill: 'useSkill',
  install_packages: 'installPackages',
  test_model: 'runMetrovaTests',
};

/** Procedures that name what they store after the call. */
const rpcsOfCalls: ReadonlySet<string> = new Set(['exportModel', 'askQuestions']);

/** Does the work of every tool but the shell, the web and the machines. */
export async function invokeRpcTool(
  dispatcher: RpcDispatcher,
  invocation: ToolInvocation,
): Promise<ToolResult> {
  const { toolName, toolCallId, input } = invocation;
  const tool = agentTools.find(({ name }) => name === toolName);
  const rpcName = tool && rpcNames[tool.name];
  if (!tool || !rpcName) return unknownTool(toolName);

  const { data, error } = tool.input.safeParse(input);
  if (error) {
    const isArrangement = toolName === toolNames.arrangeWorkbench;
    const message = isArrangement ? arrangeValidationMessage(error, input) : z.prettifyError(error);
    return invalidInput(invocation, error, message);
  }
  if (!isJsonObject(data)) {
    throw new CodedError('CONTRACT_BROKEN', 'Tool input schema returned a non-object value');
  }
  const args = rpcsOfCalls.has(rpcName) ? { ...data, toolCallId } : data;
  const answer = await dispatchOnce(dispatcher, { rpcName, args }, invocation);
  return { content: answer as ToolResult['content'], isError: !answer.success };
}

function dispatchOnce(
  dispatcher: RpcDispatcher,
  rpc: AgentToolRpc,
  { signal, chatId, onUpdate }: ToolInvocation,
) {
  const answer = dispatcher.dispatch(rpc, {
    signal,
    ...(chatId !== undefined && { chatId }),
    ...(onUpdate && {
      onProgress: (progress) => onUpdate({ content: { ...progress }, isError: false }),
    }),
  });
  // A change that has landed must not look as if it hadn't.
  return mutatingRpcNames.has(rpc.rpcName) ? answer : untilAborted(answer, signal);
}
