import type { Socket } from 'node:net';
import { FrameReader, MAX_HEAD_BYTES } from './frames.ts';
import type { Frame } from './frames.ts';
import type { Link, LinkReceiver } from './links.ts';
import { runHandler } from './run-handler.ts';

const LENGTH_BYTES = 4;
const JOINED_BYTES = 64 * 1024; // up to here one write of a joined buffer beats a write for each part

/** Frames on a stream socket: the head's length in 32 bits, the head, then the parts. */
export function linkSocket(socket: Socket, receiver: LinkReceiver): Link {
  const frames = new FrameReader((message) => {
    if (!ended) receiver.receive(message);
  });
  const heads = new HeadReader((text) => frames.readHead(text));
  let ended = false;

  const read = (chunk: Buffer) => {
    let used = 0;
    while (used < chunk.length) {
      const rest = chunk.subarray(used);
      used += frames.wantsBytes ? frames.readBytes(rest) : heads.readBytes(rest);
    }
  };
  socket.on('data', (chunk: Buffer) => {
    if (!runHandler(() => read(chunk))) socket.destroy(); // 'close' follows
  });
  socket.on('error', () => {}); // 'close' follows
  socket.on('close', () => {
    if (!ended) receiver.closed();
    ended = true;
  });

  return {
    send(frame) {
      writeFrame(socket, frame);
    },
    end() {
      ended = true;
      socket.end();
    },
  };
}

export function writeFrame(socket: Socket, { head, parts }: Frame): void {
  const headBytes = Buffer.allocUnsafe(LENGTH_BYTES + Buffer.byteLength(head));
  headBytes.writeUInt32LE(headBytes.length - LENGTH_BYTES);
  headBytes.write(head, LENGTH_BYTES);

  const total = parts.reduce((sum, part) => sum + part.length, headBytes.length);
  if (total <= JOINED_BYTES) {
    socket.write(parts.length === 0 ? headBytes : Buffer.concat([headBytes, ...parts], total));
    return;
  }
  socket.cork();
  for (const bytes of [headBytes, ...parts]) socket.write(bytes);
  socket.uncork();
}

/** Reads the head of a frame, which may come in any pieces. */
class HeadReader {
  readonly #deliver: (text: string) => void;
  readonly #length = Buffer.alloc(LENGTH_BYTES);
  #text: Buffer | undefined; // once its length is known
  #filled = 0;

  constructor(deliver: (text: string) => void) {
    this.#deliver = deliver;
  }

  /** Answers how many of the bytes belonged to the head. */
  readBytes(bytes: Buffer): number {
    const atStart = !this.#text && this.#filled === 0;
    if (atStart && bytes.length >= LENGTH_BYTES) {
      const end = LENGTH_BYTES + bytes.readUInt32LE();
      if (end <= bytes.length) {
        this.#deliver(bytes.toString('utf8', LENGTH_BYTES, end));
        return end;
      }
    }
    return this.#collect(bytes);
  }

  #collect(bytes: Buffer): number {
    const target = this.#text ?? this.#length;
    const used = bytes.copy(target, this.#filled);
    this.#filled += used;
    if (this.#filled < target.length) return used;

    this.#filled = 0;
    if (this.#text) {
      this.#text = undefined;
      this.#deliver(target.toString());
    } else {
      this.#text = Buffer.allocUnsafe(boundedLength(this.#length.readUInt32LE()));
    }
    return used;
  }
}

function boundedLength(length: number): number {
  if (length > MAX_HEAD_BYTES) throw new Error('A frame announces a head that is too long.');
  return length;
}
