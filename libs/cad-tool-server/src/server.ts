/*
 * Builds an MCP server whose tools pass their work to a single dispatch function. Tools for models
 * go through an adapter that checks input, calls dispatch by RPC name and shapes the answer; host
 * tools call dispatch directly by their own name and may ask the person for confirmation. Both
 * kinds take the abort signal, metadata and progress callback from the request, and both turn a
 * refusal into a failure result instead of throwing. The adapter keeps no state and needs no
 * server, so it can also be used alone.
 */
import { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js';
import type { CallToolResult, ToolAnnotations } from '@modelcontextprotocol/sdk/types.js';
import type { RpcSuccess } from '@zorlen/chat/contract';
import { randomUuid, type JsonObject } from '@zorlen/core';
import { z } from 'zod';
import {
  inlineScreenshots,
  rpcFailure,
  screenshotSuccess,
  success,
  testSummary,
} from './answers.ts';
import { cadToolNames, cadToolOf, screenshotOutput, type CadToolName } from './cad-tools.ts';
import { identityInstruction, serverName, serverVersion, type LaunchFacts } from './identity.ts';
import { alwaysLoad } from './metadata.ts';
import { confirmFor, progressFor, type RequestContext } from './request-context.ts';
import type { Dispatch, DispatchOptions } from './tool-call.ts';
import { registerQivMcpViewer } from './viewer/register-viewer.ts';
import type { ViewerSupport } from './viewer/viewer.ts';

export interface CadToolServerOptions {
  readonly dispatch: Dispatch;
  /** The tools for models that are offered: all of them unless told. */
  readonly cadTools?: readonly CadToolName[] | undefined;
  /** Screenshots are answered as links to local files, unless they shall be in the answer itself. */
  readonly screenshotImages?: 'inline' | undefined;
  /** The viewer, for clients that show its page, or a link to it. */
  readonly viewer?: ViewerSupport | undefined;
  /** How the program was found and started that runs the server. */
  readonly runtime?: LaunchFacts | undefined;
}

/** A tool that the host adds to those for models. */
export interface HostTool {
  readonly tool: {
    readonly name: string;
    readonly description: string;
    readonly annotations?: ToolAnnotations | undefined;
  };
  /** JSON Schema. */
  readonly inputSchema: JsonObject;
}

/** Offers the tools of a project to an outside agent. */
export function createServer(
  options: CadToolServerOptions,
  hostTools: readonly HostTool[] = [],
): McpServer {
  const { cadTools = cadToolNames, viewer, runtime } = options;
  // The lines on test_model and on the viewer are added only where those tools are offered, so
  // that the agent isn't sent to tools it doesn't have.
  const instructions = [
    'Qiv designs physical things in code: models are source files of the project, which kernels turn into geometry.',
    'Edit them with your own file tools, then build them with evaluate_model and look at them with screenshot.',
    ...(cadTools.includes('test_model')
      ? ['Where the project has geometric tests, run test_model before you call a change done.']
      : []),
    ...(viewer
      ? ['Show models to the person with show_model, and ask view_state what they look at.']
      : []),
    ...(runtime ? [identityInstruction(runtime)] : []),
  ].join(' ');
  const server = new McpServer(
    { name: serverName, version: serverVersion() },
    { instructions, capabilities: { tools: {} } },
  );
  registerTools(server, options, hostTools);
  return server;
}

export function registerTools(
  server: McpServer,
  options: CadToolServerOptions,
  hostTools: readonly HostTool[] = [],
): void {
  const { dispatch, viewer, cadTools = cadToolNames } = options;
  if (viewer) registerQivMcpViewer(server, viewer);
  const adapter = createQivMcpAdapter(options);
  // Filtering the full list, not walking cadTools, fixes the order and registers a name once even
  // if the option repeats it. A second registration under the same name would throw.
  for (const name of cadToolNames.filter((one) => cadTools.includes(one))) {
    const { description, input: inputSchema, annotations } = cadToolOf(name);
    const config = { description, inputSchema, annotations, _meta: alwaysLoad };
    server.registerTool(name, config, (args, context) =>
      adapter.call({
        name,
        arguments: args,
        toolCallId: randomUuid(),
        ...callOf(context),
      }),
    );
  }
  for (const { tool, inputSchema } of hostTools) {
    const { name, description, annotations } = tool;
    const config = {
      description,
      inputSchema: z.fromJSONSchema(inputSchema as Parameters<typeof z.fromJSONSchema>[0]),
      ...(annotations && { annotations }),
      _meta: alwaysLoad,
    };
    server.registerTool(name, config, async (args, context): Promise<CallToolResult> => {
      // A call that was cancelled before it got here must not start any work.
      context.signal.throwIfAborted();
      // The toolName tells dispatch that this is a host tool; calls from the adapter carry an
      // rpcName instead. Only host tools get confirm, which is itself undefined if the client can
      // show no form.
      const answer = await dispatch(
        { toolName: name, args: hostToolArguments.parse(args) as JsonObject },
        {
          toolCallId: randomUuid(),
          ...callOf(context),
          confirm: confirmFor(server, context),
        },
      );
      return answer.success ? success(fieldsOf(answer)) : rpcFailure(answer);
    });
  }
}

/**
 * The parts of the options that both kinds of tools share. The progress callback is undefined when
 * the request carries no progress token.
 */
function callOf(context: RequestContext) {
  const { signal, _meta: meta } = context;
  return { signal, meta, progress: progressFor(context) };
}

/**
 * The registered schema has already checked the fields; this only makes sure that the arguments
 * are an object with string keys.
 */
const hostToolArguments = z.record(z.string(), z.unknown());

/**
 * Callers without a server supply the call id and signal themselves. There is no confirm, since
 * these tools don't ask the person.
 */
export interface CadToolCall extends Omit<DispatchOptions, 'confirm'> {
  readonly name: CadToolName;
  readonly arguments: unknown;
}

/** Calls the tools for models and shapes their answers, also without a server. */
export function createQivMcpAdapter({
  dispatch,
  screenshotImages,
}: Pick<CadToolServerOptions, 'dispatch' | 'screenshotImages'>): {
  call(call: CadToolCall): Promise<CallToolResult>;
} {
  return {
    async call({ name, arguments: given, ...options }) {
      options.signal.throwIfAborted();
      const { rpcName, input, output, takesCallId } = cadToolOf(name);
      // The input is parsed here as well because the adapter may be called without a server that
      // checks it. Wrong input throws before dispatch is reached.
      const checked = input.parse(given) as JsonObject;
      const { toolCallId } = options;
      // Only tools marked takesCallId get the id among their arguments: export_model sends
      // targetFile, to and toolCallId, while evaluate_model sends targetFile alone. The options
      // carry the id in both cases.
      const args = takesCallId ? { ...checked, toolCallId } : checked;
      const answer = await dispatch({ rpcName, args }, options);
      if (!answer.success) return rpcFailure(answer);
      // The answer has to match the tool's output schema too; one that doesn't makes the call
      // throw rather than return a result.
      const fields = output.parse(fieldsOf(answer));
      if (name === 'test_model') return testSummary(fields);
      if (name !== 'screenshot') return success(fields);
      // Parsed again with the schema of screenshots, which gives both functions below a typed
      // capture.
      const capture = screenshotOutput.parse(fields);
      return screenshotImages === 'inline'
        ? inlineScreenshots(capture)
        : screenshotSuccess(capture);
    },
  };
}

/**
 * The flag is dropped because callers have already branched on it and the rest becomes the tool's
 * result.
 */
function fieldsOf(answer: RpcSuccess) {
  const { success: _, ...fields } = answer;
  return fields;
}
