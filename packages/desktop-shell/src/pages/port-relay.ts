import { randomBytes } from 'node:crypto';
import { request as ask } from 'node:http';
import type { ClientRequest, IncomingHttpHeaders, ServerResponse } from 'node:http';
import { pipeline } from 'node:stream';
import { refuse } from '../wire/web-socket-server.ts';
import type { Upgrade } from '../wire/web-socket-server.ts';

export const RELAY_PATH = '/~shell/port/';
const UNUSED_MILLISECONDS = 60_000; // later, another program may have the port

interface Way {
  readonly host: string;
  readonly port: number;
  readonly expiry: NodeJS.Timeout;
  /** Of the page that has connected. */
  origin?: string;
}

/**
 * Brings pages to the ports of other processes over the one port that a tunnel from another computer has. A page knows no
 * port, only a secret for one connection: otherwise whoever reads it could reach all that listens on this computer. The
 * processes run other people's code, so nothing but bytes comes from them under the page's own origin.
 */
export class PortRelay {
  readonly #ways = new Map<string, Way>(); // by secret

  /** The path under which the address can be dialled once. */
  pathTo(address: string): string {
    const { host, port } = new URL(address);
    const secret = randomBytes(24).toString('hex');
    const expiry = setTimeout(() => this.#ways.delete(secret), UNUSED_MILLISECONDS).unref();
    this.#ways.set(secret, { host, port: Number(port), expiry });
    return `${RELAY_PATH}${secret}/`;
  }

  connect({ request: { url, headers }, socket, head }: Upgrade): void {
    const secret = url!.slice(RELAY_PATH.length, -1);
    const way = this.#ways.get(secret);
    if (!way || way.origin !== undefined) return refuse(socket);
    way.origin = headers.origin!;
    clearTimeout(way.expiry);
    const dialled = askAt(way, '/', {
      connection: 'upgrade',
      upgrade: 'websocket',
      ...pick(headers, ['sec-websocket-version', 'sec-websocket-key', 'sec-websocket-protocol']),
    });
    socket.once('close', () => {
      this.#ways.delete(secret);
      dialled.destroy();
    });
    dialled.on('upgrade', (answer, far, farHead) => {
      const told = pick(answer.headers, ['sec-websocket-accept', 'sec-websocket-protocol']);
      const lines = [
        'HTTP/1.1 101 Switching Protocols',
        'connection: upgrade',
        'upgrade: websocket',
      ];
      for (const [name, value] of Object.entries(told)) lines.push(`${name}: ${value}`);
      socket.write(`${lines.join('\r\n')}\r\n\r\n`);
      socket.write(farHead);
      far.write(head);
      pipeline(far, socket, far, () => {});
    });
    dialled
      .on('response', () => refuse(socket))
      .on('error', () => refuse(socket))
      .end();
  }

  /** Answers a page that fetches a large part beside its connection. */
  answer(path: string, response: ServerResponse): void {
    const [secret = '', name = ''] = path.slice(RELAY_PATH.length).split('/');
    const way = this.#ways.get(secret);
    const fail = () => {
      if (response.headersSent) response.destroy();
      else response.writeHead(404).end();
    };
    if (way?.origin === undefined || !/^[0-9a-f]{32}$/.test(name)) return fail();
    const asked = askAt(way, `/${name}`, {}).on('error', fail);
    response.once('close', () => asked.destroy());
    asked.on('response', (part) => {
      if (part.statusCode !== 200) return fail();
      response.writeHead(200, {
        'content-type': 'application/octet-stream',
        'cache-control': 'no-store',
      });
      pipeline(part, response, () => {});
    });
    asked.end();
  }
}

function askAt(
  { host, port, origin }: Way,
  path: string,
  headers: IncomingHttpHeaders,
): ClientRequest {
  return ask({
    host: '127.0.0.1',
    port,
    path,
    agent: false,
    headers: { ...headers, host, origin },
  });
}

function pick(headers: IncomingHttpHeaders, names: readonly string[]): Record<string, string> {
  return Object.fromEntries(
    names.flatMap((name) => (typeof headers[name] === 'string' ? [[name, headers[name]]] : [])),
  );
}
