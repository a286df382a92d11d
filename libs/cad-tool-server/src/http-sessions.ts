/*
 * Routes each HTTP request to the transport of its session, begins a session for an initialize
 * request without an id, and answers others with a JSON-RPC error. Each session has a server and a
 * transport of its own. The map of sessions is filled and emptied by the callbacks of the
 * transport, and also by eviction and `close`.
 */
import type { IncomingMessage, ServerResponse } from 'node:http';
import type { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js';
import { StreamableHTTPServerTransport } from '@modelcontextprotocol/sdk/server/streamableHttp.js';
import { isInitializeRequest } from '@modelcontextprotocol/sdk/types.js';
import { randomUuid } from '@zorlen/core';

interface Session {
  readonly authority: string;
  readonly transport: StreamableHTTPServerTransport;
}

const MOST_SESSIONS = 8; // of one authority: clients that broke off never end theirs

/** Serves the protocol over HTTP. A session belongs to the authority that began it, and is unknown to all others. */
export class McpHttpSessions {
  readonly #createServer: () => McpServer;
  /** The sessions by their ids, the oldest first. */
  readonly #sessions = new Map<string, Session>();

  constructor(createServer: () => McpServer) {
    this.#createServer = createServer;
  }

  /** `body` is the parsed JSON of the request, if it has some. */
  async handle(
    request: IncomingMessage,
    response: ServerResponse,
    { authority, body }: { readonly authority: string; readonly body: unknown },
  ): Promise<void> {
    const id = request.headers['mcp-session-id'];
    const session = typeof id === 'string' ? this.#sessions.get(id) : undefined;
    // An id that belongs to another authority falls through to the same 404 as an unknown one, so
    // the answer does not reveal that the session exists.
    if (session?.authority === authority) {
      return session.transport.handleRequest(request, response, body);
    }
    // An initialize request with a stale id gets the 404 too; the client must drop the id to begin
    // anew.
    if (id === undefined && isInitializeRequest(body)) {
      const transport = await this.#begin(authority);
      return transport.handleRequest(request, response, body);
    }
    const [status, message] =
      id === undefined ? [400, 'No session has begun.'] : [404, 'Session not found'];
    const error = { code: -32_001, message };
    response.writeHead(status as number, { 'content-type': 'application/json' });
    response.end(JSON.stringify({ jsonrpc: '2.0', error, id: null }));
  }

  async close(): Promise<void> {
    // Copied before the map is cleared, so that no request finds a session that is closing.
    const sessions = [...this.#sessions.values()];
    this.#sessions.clear();
    await Promise.all(sessions.map(({ transport }) => transport.close()));
  }

  async #begin(authority: string): Promise<StreamableHTTPServerTransport> {
    const own = [...this.#sessions].filter(([, session]) => session.authority === authority);
    // Makes room for the new session: with 8 of its own, 8 - 8 + 1 = 1 oldest is closed; with 7,
    // none. Sessions of other authorities are not counted.
    for (const [id, { transport }] of own.slice(0, Math.max(0, own.length - MOST_SESSIONS + 1))) {
      this.#sessions.delete(id);
      await transport.close();
    }
    const transport = new StreamableHTTPServerTransport({
      sessionIdGenerator: randomUuid,
      // The id exists only once the transport handles the initialize request, so the session is
      // stored then and not in `#begin`.
      onsessioninitialized: (id) => void this.#sessions.set(id, { authority, transport }),
      onsessionclosed: (id) => void this.#sessions.delete(id),
    });
    // The server must be connected before the transport gets its first request, or nothing would
    // answer it.
    await this.#createServer().connect(transport as never);
    return transport;
  }
}
