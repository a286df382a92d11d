/*
 * Opens one HTTP server on the loopback address for two kinds of request from pages: upgrades,
 * which become the connection of a waiting port, and plain requests, which fetch parts too large
 * for a message. Both must pass the same check of origin and host, and the two paths share the
 * lent parts.
 */
import { createServer } from 'node:http';
import type { IncomingMessage } from 'node:http';
import type { AddressInfo } from 'node:net';
import { LentParts } from '../wire/lent-parts.ts';
import { linkWebSocket } from '../wire/web-socket-link.ts';
import { acceptWebSocket, refuse, ticketsOf } from '../wire/web-socket-server.ts';
import { farEndOf } from './end-names.ts';
import type { LocalPorts } from './local-ports.ts';

export interface PageListener {
  /** Where pages dial. */
  readonly address: string;
  /** Lets the pages of this origin in. Until then, nobody is let in. */
  admit(origin: string): void;
}

/** Listens for pages that connect to the ports of this process. */
export async function listenForPages(ports: LocalPorts): Promise<PageListener> {
  const admitted = new Set<string>();
  const lentParts = new LentParts();
  const server = createServer((request, response) => {
    if (isOurs(request)) lentParts.answer(request, response, request.headers.origin!);
    else response.writeHead(403).end();
  });
  await new Promise<void>((resolve, reject) => {
    // Port 0 lets the system choose a free one, so the address can be read only after listening
    // has begun.
    server.once('error', reject).listen(0, '127.0.0.1', resolve);
  });
  // An open listener alone doesn't keep the process running.
  server.unref();
  const host = `127.0.0.1:${(server.address() as AddressInfo).port}`;

  server.on('upgrade', (request, socket, head) => {
    // The page names its own end; the port to connect here is the opposite one.
    const [farEnd = ''] = ticketsOf(request);
    const end = farEndOf(farEnd);
    if (!isOurs(request) || !ports.expects(end)) {
      refuse(socket);
      return;
    }
    acceptWebSocket({ request, socket, head }, (webSocket) => {
      ports.accept(end, (receiver) => linkWebSocket(webSocket, receiver, lentParts));
    });
  });

  function isOurs({ headers }: IncomingMessage): boolean {
    return admitted.has(headers.origin ?? '') && headers.host === host;
  }
  return {
    address: `ws://${host}/`,
    admit: (origin) => void admitted.add(origin),
  };
}
