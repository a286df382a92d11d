/*
 * Serves the tools of a project over HTTP and MCP to agents outside of it. A session gets its
 * token from mint, activate binds that session to one running turn, and handle checks the token of
 * a request before the MCP sessions see it. A tool call then comes back through one shared
 * dispatch function, which finds the dispatcher of its own request in an AsyncLocalStorage. The
 * map of bindings by session key links activate, handle and close: without a live binding, a tool
 * call is refused.
 */
import { AsyncLocalStorage } from 'node:async_hooks';
import type { IncomingMessage, ServerResponse } from 'node:http';
import type {
  Dispatch,
  HostToolCall,
  McpHttpSessions,
  ToolAnswer,
  ToolRefusal,
} from '@zorlen/cad-tool-server';
import type {
  AgentToolRpc,
  ToolInvocation,
  ToolProgress,
  ToolRegistry,
} from '@zorlen/chat/contract';
import {
  concatBytes,
  isJsonObject,
  messageOf,
  onAbort,
  randomUuid,
  type JsonObject,
} from '@zorlen/core';
import type { ToolEndpoint, ToolEndpoints } from '../tool-endpoints.ts';
import {
  HostMcpCapabilities,
  HostMcpCapabilityError,
  type HostMcpClaims,
} from './mcp-capability.ts';
import type { PresentNeeds } from './present-needs.ts';

export interface HostMcpEndpointOptions {
  readonly endpoints: Pick<ToolEndpoints, 'listen' | 'origin' | 'register'>;
  /** The tools of the project's own agent. */
  readonly tools: () => Promise<ToolRegistry>;
  readonly present: PresentNeeds;
  /** Stores the images of a result for the chat, and has it name all files so that an agent finds them. */
  readonly fileResult: (chatId: string, content: JsonObject) => Promise<JsonObject>;
  readonly now?: () => number;
}

/** The turn that a session of an outside agent works for. */
interface Binding {
  readonly runId: string;
  /** For how many milliseconds the agent waits for a tool. */
  readonly patience?: number | undefined;
  /**
   * Calls still at work. The release that activate returns waits for these before it frees the
   * session.
   */
  readonly pending: Set<Promise<unknown>>;
  /**
   * Aborts with the turn, on release, or when the endpoint closes.
   */
  readonly signal: AbortSignal;
  readonly abort: () => void;
}

interface Turn {
  readonly token: string;
  readonly runId: string;
  readonly chatId: string;
  readonly signal: AbortSignal;
  readonly patience?: number | undefined;
}

/**
 * 8,388,608 bytes. A body of exactly this length still passes, since readJson compares with a
 * plain "greater than".
 */
const MAX_BODY_BYTES = 8 * 1024 * 1024; // no tool takes so much

/** Where the outside agents of a project reach its tools: each with a token for one chat, and only during a turn. */
export class HostMcpEndpoint implements ToolEndpoint {
  readonly #options: HostMcpEndpointOptions;
  readonly #capabilities: HostMcpCapabilities;
  /**
   * Random for each instance, so that several endpoints can share one listener without a clash of
   * paths.
   */
  readonly #path = `/mcp/${randomUuid()}`;
  readonly #unregister: () => void;
  /** The bindings by the key of their session. */
  readonly #bindings = new Map<string, Binding>();
  /** Who does the work of a request, while it is answered. */
  readonly #dispatch = new AsyncLocalStorage<Dispatch>();
  #served: Promise<Served> | undefined;

  constructor(options: HostMcpEndpointOptions) {
    this.#options = options;
    this.#capabilities = new HostMcpCapabilities(options.now);
    this.#unregister = options.endpoints.register(this.#path, this);
    options.endpoints.listen();
  }

  /** The address, absent until the listener stands. */
  get url(): string | undefined {
    const { origin } = this.#options.endpoints;
    return origin === '' ? undefined : origin + this.#path;
  }

  /** A token for a session of an outside agent. */
  async mint(run: { readonly runId: string; readonly chatId: string }) {
    // The names of the tools go into the token, so they have to be loaded before the first one can
    // be minted.
    const { granted } = await this.#serve();
    return this.#capabilities.mint(run, granted);
  }

  /** Lets a session work for a turn, until the answer is called. That settles once its last call has. */
  activate({ token, runId, chatId, signal: turn, patience }: Turn): () => Promise<void> {
    const { sessionKey, ...claims } = this.#capabilities.verify(token);
    // A token holds for its own chat, and a turn that has already been aborted can't be entered
    // any more.
    if (claims.chatId !== chatId || turn.aborted) {
      const message = 'Qiv Host MCP capability does not match an active turn.';
      throw new HostMcpCapabilityError(message);
    }
    // A session works for one turn at a time. The earlier binding stays until its calls have
    // settled, so calls of two turns don't mix.
    if (this.#bindings.has(sessionKey)) {
      throw new HostMcpCapabilityError('The prior Qiv MCP turn has not settled.');
    }
    // A controller of its own lets release and close end the binding without a hold on the turn's
    // signal. An abort of the turn is passed on with its reason.
    const controller = new AbortController();
    const forgetTurn = onAbort(turn, (reason) => controller.abort(reason));
    const binding: Binding = {
      runId,
      patience,
      pending: new Set(),
      signal: controller.signal,
      abort: () => controller.abort(),
    };
    this.#bindings.set(sessionKey, binding);
    // The order matters: calls are aborted so that they can end, then awaited, and the key is
    // freed last. Freed earlier, it would let the next turn start beside calls of this one. A call
    // that fails doesn't fail the release, as allSettled takes both outcomes.
    return async () => {
      forgetTurn();
      binding.abort();
      await Promise.allSettled(binding.pending);
      // If release is called again later, the key may belong to a newer turn, whose binding has to
      // stay.
      if (this.#bindings.get(sessionKey) === binding) this.#bindings.delete(sessionKey);
    };
  }

  async handle(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const claims = this.#claimsOf(request);
    if (!claims) {
      response.setHeader('www-authenticate', 'Bearer');
      return answer(response, 401, 'A Qiv Host MCP capability is required.');
    }
    const closed = new AbortController();
    response.once('close', () => closed.abort());
    // Looked up before the body is awaited, so the request belongs to the turn that was active
    // when it came, not to one that starts while the body arrives.
    const binding = this.#bindings.get(claims.sessionKey);
    const body = request.method === 'POST' ? await readJson(request) : { value: undefined };
    if (body === 'too large') {
      // The rest of the body is left unread, so this connection isn't offered for another request.
      response.setHeader('connection', 'close');
      return answer(response, 413, 'MCP request body was too large.');
    }
    if (body === 'not JSON') return answer(response, 400, 'MCP request body was not JSON.');
    const { sessions } = await this.#serve();
    // The store holds for whatever is awaited inside, so overlapping requests each find their own
    // claims and binding.
    await this.#dispatch.run(this.#dispatchFor(claims, binding, closed.signal), () =>
      sessions.handle(request, response, { authority: claims.sessionKey, body: body.value }),
    );
  }

  async close(): Promise<void> {
    this.#unregister();
    // Calls are aborted but not awaited here. If no agent ever came, there are no sessions to
    // close.
    for (const { abort } of this.#bindings.values()) abort();
    await (await this.#served)?.sessions.close();
  }

  #claimsOf({ headers }: IncomingMessage): HostMcpClaims | undefined {
    // Takes "Bearer abc" or "bearer abc". A missing header, another scheme or a blank within the
    // token gives no match.
    const [, token] = /^Bearer +(\S+)$/i.exec(headers.authorization ?? '') ?? [];
    if (token === undefined) return undefined;
    try {
      return this.#capabilities.verifyLeased(token, (sessionKey) => this.#bindings.has(sessionKey));
    } catch {
      // A token that fails to verify counts like an absent one, and handle answers 401 to both.
      return undefined;
    }
  }

  /** The protocol's library is loaded for the first agent that comes. */
  #serve(): Promise<Served> {
    // The promise is stored, not its result, so requests that arrive during the load share it.
    this.#served ??= (async () => {
      const [{ createServer, McpHttpSessions }, { grantedTools, hostTools, toolsOfRpcs }] =
        await Promise.all([import('@zorlen/cad-tool-server'), import('./mcp-grants.ts')]);
      const offered = hostTools(this.#options.present);
      // The store is read at the time of the call, as the dispatcher differs from request to
      // request. It is set because handle enters the sessions inside of run.
      const dispatch: Dispatch = (call, options) => this.#dispatch.getStore()!(call, options);
      return {
        granted: grantedTools(offered),
        toolsOfRpcs,
        sessions: new McpHttpSessions(() => createServer({ dispatch }, offered)),
      };
    })();
    return this.#served;
  }

  #dispatchFor(
    { chatId, allowedTools }: HostMcpClaims,
    binding: Binding | undefined,
    closed: AbortSignal,
  ): Dispatch {
    return async (call, { toolCallId, signal, progress }) => {
      const { granted, toolsOfRpcs } = await this.#serve();
      const { toolName = '', input } = routeCall(call, toolsOfRpcs);
      // The name has to be among the tools that exist here and among those that the token carries.
      // A procedure that maps to no tool fails this check as well.
      if (!granted.includes(toolName) || !allowedTools.includes(toolName)) {
        return refusal('TOOL_NOT_ALLOWED', `${toolName} is not in this capability's grant.`);
      }
      // The binding was found when the request arrived, and its turn may have ended since, hence
      // the look at the signal.
      if (!binding || binding.signal.aborted) {
        return refusal('MCP_RUN_INACTIVE', 'This ACP session has no active Qiv turn.');
      }
      // The work stops at the first of three events: the turn's binding ends, the call's own
      // signal aborts, or the HTTP response closes.
      const working = this.#invoke({
        toolCallId,
        toolName,
        runId: binding.runId,
        chatId,
        input,
        ...(binding.patience !== undefined && { patience: binding.patience }),
        signal: AbortSignal.any([binding.signal, signal, closed]),
        ...(progress && {
          onUpdate: ({ content }) => progress(content as unknown as ToolProgress),
        }),
      });
      // No await lies between the start of the call and this line, so a release can't overlook a
      // call that has begun.
      binding.pending.add(working);
      try {
        return await working;
      } finally {
        binding.pending.delete(working);
      }
    };
  }

  async #invoke(invocation: ToolInvocation & { readonly chatId: string }): Promise<ToolAnswer> {
    const { tools, fileResult } = this.#options;
    const { content, isError } = await (await tools()).invoke(invocation);
    // A tool may finish although its call was aborted. Its result is then dropped before anything
    // is stored for the chat.
    invocation.signal.throwIfAborted();
    // The answer has to be an object, so a bare 5 becomes { result: 5 }.
    const fields = isJsonObject(content) ? content : { result: content };
    if (isError) {
      const { errorCode = 'TOOL_FAILED', message = 'The tool failed.' } = fields;
      return { ...refusal(String(errorCode), String(message)), ...detailsOf(fields) };
    }
    try {
      const stored = await fileResult(invocation.chatId, fields);
      // Set after the spread, so that a stored field of the same name can't replace it.
      return { ...stored, success: true };
    } catch (error) {
      return refusal('ioError', `The result could not be stored: ${messageOf(error)}`);
    }
  }
}

interface Served {
  /** The names of all tools that there are for outside agents. */
  readonly granted: readonly string[];
  readonly toolsOfRpcs: ReadonlyMap<string, string>;
  readonly sessions: McpHttpSessions;
}

/**
 * A call names either its tool or a procedure, and the map leads from the procedure back to the
 * tool.
 */
function routeCall(
  call: AgentToolRpc | HostToolCall,
  toolsOfRpcs: ReadonlyMap<string, string>,
): { readonly toolName?: string | undefined; readonly input: JsonObject } {
  if ('toolName' in call) return { toolName: call.toolName, input: call.args };
  const { toolCallId: _, ...input } = call.args; // the tool adds its own
  return { toolName: toolsOfRpcs.get(call.rpcName), input };
}

function refusal(errorCode: string, message: string): ToolRefusal {
  return { success: false, errorCode, message };
}

/** Why the input was refused, or what the tool printed. */
function detailsOf({ validationErrors, rawOutput, issues }: JsonObject): Partial<ToolRefusal> {
  // Both rawOutput and issues end up under rawOutput. If both are present, issues win, since they
  // are spread last.
  return {
    ...(Array.isArray(validationErrors) && { validationErrors: validationErrors as never }),
    ...(typeof rawOutput === 'string' && { rawOutput }),
    ...(issues !== undefined && { rawOutput: JSON.stringify(issues) }),
  };
}

/**
 * The value is wrapped so that a body can't pass for a failure: the JSON text "too large" gives {
 * value: 'too large' }. An empty body is not JSON.
 */
async function readJson(
  request: IncomingMessage,
): Promise<{ readonly value: unknown } | 'too large' | 'not JSON'> {
  const chunks: Uint8Array[] = [];
  let length = 0;
  for await (const chunk of request as AsyncIterable<Uint8Array>) {
    length += chunk.length;
    // Checked while the chunks come in, so memory stays bounded even if no length was announced.
    if (length > MAX_BODY_BYTES) return 'too large';
    chunks.push(chunk);
  }
  try {
    return { value: JSON.parse(new TextDecoder().decode(concatBytes(chunks))) as unknown };
  } catch {
    return 'not JSON';
  }
}

function answer(response: ServerResponse, status: number, message: string): void {
  response.writeHead(status, { 'content-type': 'text/plain; charset=utf-8' }).end(message);
}
