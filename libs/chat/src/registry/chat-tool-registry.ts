/*
 * Sends each tool call to the service that its tool needs and passes the result through the
 * offload step. Shell, web and machines are optional, and a tool whose service is absent is
 * answered as unknown instead of failing. The offload step wraps the routing, so it sees the
 * results of all services alike.
 */
import type { ToolFileSystem } from '@zorlen/filesystem';
import {
  agentToolNamed,
  type ToolInvocation,
  type ToolRegistry,
  type ToolResult,
} from '../contract/index.ts';
import { unknownTool } from '../contract/input-errors.ts';
import type { RpcDispatcher } from '../rpc/dispatcher.ts';
import type { WebResearchClient } from '../web/gateway-web-research-client.ts';
import { invokeWebTool } from '../web/invoke-web-tool.ts';
import { invokeRpcTool } from './invoke-rpc-tool.ts';
import { invokeShell, type ShellClient } from './invoke-shell.ts';
import { withResultOffload } from './offload.ts';

export interface ChatToolRegistryOptions {
  /** Reads and changes the project. */
  readonly dispatcher: RpcDispatcher;
  /** Where results are stored that are too long for the model. */
  readonly recordFilesFor: (signal: AbortSignal) => Pick<ToolFileSystem, 'writeBinaryFile'>;
  /** Runs commands. It is asked for at each call. */
  readonly shell?: () => ShellClient | undefined;
  readonly web?: WebResearchClient;
  readonly machines?: ToolRegistry;
}

/** All tools of an agent that works in one folder. */
export function createChatToolRegistry(
  options: ChatToolRegistryOptions,
): ToolRegistry & { readonly dispatch: ToolRegistry['invoke'] } {
  const dispatch = (invocation: ToolInvocation) => route(options, invocation);
  // A call through dispatch gets its result whole, and the result budget is neither asked nor
  // charged.
  return { dispatch, invoke: withResultOffload(dispatch, options.recordFilesFor) };
}

async function route(
  { dispatcher, shell, web, machines }: ChatToolRegistryOptions,
  invocation: ToolInvocation,
): Promise<ToolResult> {
  const { toolName, signal } = invocation;
  // Checked before the routing, so an aborted call reaches no service.
  signal.throwIfAborted();
  switch (agentToolNamed(toolName)?.needs) {
    case 'shell': {
      // Fetched anew for each call, so a shell that comes or goes later is noticed.
      const client = shell?.();
      return client ? invokeShell(client, invocation) : unknownTool(toolName);
    }
    case 'web':
      return web ? invokeWebTool(web, invocation) : unknownTool(toolName);
    case 'machines':
      return machines ? machines.invoke(invocation) : unknownTool(toolName);
    // Names that belong to no tool end up here too, and are answered as unknown there.
    default:
      return invokeRpcTool(dispatcher, invocation);
  }
}
