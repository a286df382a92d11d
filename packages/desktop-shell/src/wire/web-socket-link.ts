import { fetchPart } from './fetch-part.ts';
import { FrameReader } from './frames.ts';
import type { Link, LinkReceiver } from './links.ts';
import { runHandler } from './run-handler.ts';

// A page's thread gets other events between two pieces.
const PIECE_BYTES = 1024 * 1024;

// From here on, a page is quicker to fetch a part than to take it in pieces: 100 MB take half the time.
const MIN_LENT_BYTES = 4 * 1024 * 1024;

export const WITHOUT_A_WORD = 1006; // how a WebSocket ends whose other end didn't close it

// A page can set no header, so its tickets travel as subprotocols behind this one.
export const PROTOCOL = 'qiv';

/** What the browser's WebSocket and that of `ws` have in common. */
export interface WebSocketLike {
  binaryType: string;
  send(data: string | Uint8Array<ArrayBuffer>): void;
  close(): void;
  addEventListener(type: 'message', listener: (event: { data: unknown }) => void): void;
  addEventListener(type: 'close', listener: (event: { code: number }) => void): void;
  addEventListener(type: 'error', listener: () => void): void;
}

/** Keeps a part until the page has fetched it by its name. */
export type LendPart = (part: Uint8Array) => LentPart;

export interface LentPart {
  readonly name: string;
  /** Settles when the page has the part or doesn't want it any more. */
  readonly returned: Promise<void>;
  takeBack(): void;
}

type FetchPart = (
  name: string,
  part: Uint8Array<ArrayBuffer>,
  signal: AbortSignal,
) => Promise<Uint8Array<ArrayBuffer>>;

export function dialWebSocket(
  address: string,
  tickets: readonly string[],
  receiver: LinkReceiver,
): Promise<Link> {
  return new Promise((resolve, reject) => {
    const socket = new WebSocket(address, [PROTOCOL, ...tickets]);
    const link = linkWebSocket(socket, receiver, {
      fetch: (name, part, signal) => fetchPart(address, name, part, signal),
    });
    socket.addEventListener('open', () => resolve(link));
    socket.addEventListener('close', reject);
  });
}

/**
 * Frames on a WebSocket: a text message with the head, then binary ones with the bytes. Where a part is lent, a text
 * message with its name comes in their place.
 */
export function linkWebSocket(
  socket: WebSocketLike,
  receiver: LinkReceiver,
  ways: { readonly lend?: LendPart; readonly fetch?: FetchPart } = {},
): Link {
  const frames = new FrameReader((message) => receiver.receive(message));
  const ending = new AbortController();
  const lent = new Set<LentPart>();
  const arrived = new Set<() => void>(); // a queue: sets keep their order
  let isFetching = false;

  socket.binaryType = 'arraybuffer';
  socket.addEventListener('message', ({ data }) => takeInOrder(() => read(data)));
  socket.addEventListener('error', () => {}); // 'close' follows
  socket.addEventListener('close', ({ code }) => {
    for (const part of lent) part.takeBack();
    takeInOrder(() => close(code === WITHOUT_A_WORD));
  });

  return {
    send({ head, parts }) {
      socket.send(head);
      for (const part of parts) {
        if (ways.lend && part.length >= MIN_LENT_BYTES) lend(ways.lend(part));
        else for (const piece of piecesOf(part)) socket.send(piece);
      }
    },
    end() {
      ending.abort();
      if (lent.size === 0) socket.close();
      else
        void Promise.all(Array.from(lent, ({ returned }) => returned)).then(() => socket.close());
    },
  };

  function lend(part: LentPart): void {
    lent.add(part);
    void part.returned.then(() => lent.delete(part));
    socket.send(part.name);
  }

  /** What comes while a part is fetched waits for it. */
  function takeInOrder(step: () => void): void {
    arrived.add(step);
    readOn();
  }

  function readOn(): void {
    for (const step of arrived) {
      if (isFetching) return;
      arrived.delete(step);
      step();
    }
  }

  function read(data: unknown): void {
    if (ending.signal.aborted) return;
    const isRead = runHandler(() => {
      if (typeof data !== 'string') frames.readBytes(new Uint8Array(data as ArrayBuffer));
      else if (frames.wantsBytes && ways.fetch) void readLentPart(data, ways.fetch);
      else frames.readHead(data);
    });
    if (!isRead) close();
  }

  async function readLentPart(name: string, fetch: FetchPart): Promise<void> {
    isFetching = true;
    try {
      await frames.readPart((part) => fetch(name, part, ending.signal));
    } catch (error) {
      if (!ending.signal.aborted) console.error(error);
      close();
    }
    isFetching = false;
    readOn();
  }

  function close(isLost = false): void {
    if (ending.signal.aborted) return;
    ending.abort();
    socket.close();
    receiver.closed(isLost);
  }
}

function* piecesOf(part: Uint8Array): Generator<Uint8Array<ArrayBuffer>> {
  for (let start = 0; start < part.length; start += PIECE_BYTES) {
    yield part.subarray(start, start + PIECE_BYTES) as Uint8Array<ArrayBuffer>;
  }
}
