/*
 * Completes a page's WebSocket handshake or turns it down with a 403. Nothing here judges the
 * tickets: `ticketsOf` just reads them, and the caller chooses between `acceptWebSocket` and
 * `refuse`.
 */
import type { IncomingMessage } from 'node:http';
import type { Duplex } from 'node:stream';
import { WebSocketServer } from 'ws';
import { MAX_HEAD_BYTES } from './frames.ts';
import { PROTOCOL } from './web-socket-link.ts';
import type { WebSocketLike } from './web-socket-link.ts';

/** A page's request to turn a connection into a WebSocket. */
export interface Upgrade {
  request: IncomingMessage;
  socket: Duplex;
  head: Buffer;
}

const server = new WebSocketServer({
  noServer: true,
  perMessageDeflate: false,
  maxPayload: MAX_HEAD_BYTES,
  // The answer names this protocol alone, so the tickets are not sent back.
  handleProtocols: () => PROTOCOL,
});

export function ticketsOf(request: IncomingMessage): string[] {
  // 'qiv, a, b' gives the tickets a and b. Without the header, or with another name in front,
  // there are none.
  const [protocol, ...tickets] = (request.headers['sec-websocket-protocol'] ?? '').split(/, */);
  return protocol === PROTOCOL ? tickets : [];
}

export function acceptWebSocket(
  { request, socket, head }: Upgrade,
  onOpen: (webSocket: WebSocketLike) => void,
): void {
  server.handleUpgrade(request, socket, head, (webSocket) => onOpen(webSocket as WebSocketLike));
}

export function refuse(socket: Duplex): void {
  // A stream's 'error' event without a listener is thrown, so a peer that hangs up early could end
  // the process.
  socket.on('error', () => {});
  socket.end('HTTP/1.1 403 Forbidden\r\nconnection: close\r\ncontent-length: 0\r\n\r\n');
}
