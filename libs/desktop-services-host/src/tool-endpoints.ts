import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import { messageOf } from '@zorlen/core';
import type { HostLog } from './log.ts';

/** Serves the tools of one project to programs on this computer. */
export interface ToolEndpoint {
  handle(request: IncomingMessage, response: ServerResponse): Promise<void>;
}

const loopback = 'http://127.0.0.1';

/** The one HTTP listener behind the tool endpoints of all projects. */
export class ToolEndpoints {
  readonly #log: HostLog;
  readonly #endpoints = new Map<string, ToolEndpoint>();
  #server: Server | undefined;
  #origin = '';

  constructor(log: HostLog) {
    this.#log = log;
  }

  /** "" until the listener stands. */
  get origin(): string {
    return this.#origin;
  }

  /** Serves an endpoint at a path until the answer is called. */
  register(path: string, endpoint: ToolEndpoint): () => void {
    this.#endpoints.set(path, endpoint);
    return () => {
      if (this.#endpoints.get(path) === endpoint) this.#endpoints.delete(path);
    };
  }

  /** Starts the listener, once. */
  listen(): void {
    if (this.#server) return;
    const server = createServer((request, response) => void this.#answer(request, response));
    this.#server = server;
    server.on('error', (error) => this.#log('mcp.failed', { message: error.message }, 'error'));
    server.listen(0, '127.0.0.1', () => {
      const address = server.address();
      if (this.#server !== server) return; // closed meanwhile
      this.#origin = address && typeof address === 'object' ? `${loopback}:${address.port}` : '';
      this.#log('mcp-listening', { origin: this.#origin });
    });
  }

  close(): void {
    this.#endpoints.clear();
    this.#server?.close();
    this.#server?.closeAllConnections();
    this.#server = undefined;
    this.#origin = '';
  }

  async #answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    if (!isForUs(request)) {
      response.writeHead(403).end();
      return;
    }
    const path = pathOf(request.url);
    const endpoint = path === undefined ? undefined : this.#endpoints.get(path);
    if (!endpoint) {
      response.writeHead(404).end();
      return;
    }
    try {
      await endpoint.handle(request, response);
    } catch (error) {
      this.#log('mcp.failed', { message: messageOf(error) });
      if (!response.headersSent) response.writeHead(500, { 'content-type': 'application/json' });
      response.end();
    }
  }
}

/**
 * A page that gives its own name the address of this computer could reach the tools, as could any other page. Programs
 * send no origin.
 */
function isForUs({ headers: { host, origin }, socket: { localPort } }: IncomingMessage): boolean {
  const hosts = ['127.0.0.1', 'localhost'].map((name) => `${name}:${localPort}`);
  const isOurs = origin === undefined || hosts.some((one) => origin === `http://${one}`);
  return isOurs && hosts.includes(host?.toLowerCase() ?? '');
}

/** Returns nothing for a target that is no address, which any program may send. */
function pathOf(target = '/'): string | undefined {
  return URL.parse(target, loopback)?.pathname;
}
