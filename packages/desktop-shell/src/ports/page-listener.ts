import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { linkWebSocket } from '../wire/web-socket-link.ts';
import { acceptWebSocket, refuse, ticketsOf } from '../wire/web-socket-server.ts';
import { farEndOf } from './end-names.ts';
import type { LocalPorts } from './local-ports.ts';

/** Lets the pages of one origin connect to the ports of this process; gives the address to dial. */
export async function listenForPages(origin: string, ports: LocalPorts): Promise<string> {
  const server = createServer((_request, response) => response.writeHead(403).end());
  await new Promise<void>((resolve, reject) => {
    server.once('error', reject).listen(0, '127.0.0.1', resolve);
  });
  server.unref();
  const host = `127.0.0.1:${(server.address() as AddressInfo).port}`;

  server.on('upgrade', (request, socket, head) => {
    const [farEnd = ''] = ticketsOf(request);
    const end = farEndOf(farEnd);
    const { headers } = request;
    if (headers.host !== host || headers.origin !== origin || !ports.expects(end)) {
      refuse(socket);
      return;
    }
    acceptWebSocket({ request, socket, head }, (webSocket) => {
      ports.accept(end, (receiver) => linkWebSocket(webSocket, receiver));
    });
  });
  return `ws://${host}/`;
}
