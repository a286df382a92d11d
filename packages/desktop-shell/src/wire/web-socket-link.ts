import { FrameReader } from './frames.ts';
import type { Link, LinkReceiver } from './links.ts';
import { runHandler } from './run-handler.ts';

// A page's thread gets other events between two pieces.
const PIECE_BYTES = 1024 * 1024;

// A page can set no header, so its tickets travel as subprotocols behind this one.
export const PROTOCOL = 'qiv';

/** What the browser's WebSocket and that of `ws` have in common. */
export interface WebSocketLike {
  binaryType: string;
  send(data: string | Uint8Array<ArrayBuffer>): void;
  close(): void;
  addEventListener(type: 'message', listener: (event: { data: unknown }) => void): void;
  addEventListener(type: 'close' | 'error', listener: () => void): void;
}

export function dialWebSocket(
  address: string,
  tickets: readonly string[],
  receiver: LinkReceiver,
): Promise<Link> {
  return new Promise((resolve, reject) => {
    const socket = new WebSocket(address, [PROTOCOL, ...tickets]);
    const link = linkWebSocket(socket, receiver);
    socket.addEventListener('open', () => resolve(link));
    socket.addEventListener('close', reject);
  });
}

/** Frames on a WebSocket: a text message with the head, then binary ones with the bytes. */
export function linkWebSocket(socket: WebSocketLike, receiver: LinkReceiver): Link {
  const frames = new FrameReader((message) => receiver.receive(message));
  let ended = false;

  socket.binaryType = 'arraybuffer';
  socket.addEventListener('message', ({ data }) => {
    if (ended) return;
    const isRead = runHandler(() => {
      if (typeof data === 'string') frames.readHead(data);
      else frames.readBytes(new Uint8Array(data as ArrayBuffer));
    });
    if (!isRead) close();
  });
  socket.addEventListener('error', () => {}); // 'close' follows
  socket.addEventListener('close', close);

  return {
    send({ head, parts }) {
      socket.send(head);
      for (const part of parts) for (const piece of piecesOf(part)) socket.send(piece);
    },
    end() {
      ended = true;
      socket.close();
    },
  };

  function close(): void {
    if (ended) return;
    ended = true;
    socket.close();
    receiver.closed();
  }
}

function* piecesOf(part: Uint8Array): Generator<Uint8Array<ArrayBuffer>> {
  for (let start = 0; start < part.length; start += PIECE_BYTES) {
    yield part.subarray(start, start + PIECE_BYTES) as Uint8Array<ArrayBuffer>;
  }
}
