// What the host and its sandbox helper send each other: a type byte, the payload's length, the payload.

export interface WindowsHelperFrame {
  readonly type: number;
  readonly payload: Uint8Array;
}

/** The helper broke the protocol. Nothing that it says afterwards is believed. */
export class WindowsSandboxProtocolError extends Error {
  override readonly name = 'WindowsSandboxProtocolError';
}

export const headerBytes = 5;
/** Either side keeps a whole frame in memory. */
export const maximumPayloadBytes = 16 * 1024 * 1024;

export const windowsHostFrameType = {
  spec: 0x01,
  start: 0x02,
  input: 0x03,
  resize: 0x04,
  terminate: 0x05,
  'close-input': 0x06,
} as const;

export const windowsHelperFrameType = {
  ready: 0x81,
  stdout: 0x82,
  stderr: 0x83,
  output: 0x84,
  exit: 0x85,
  refused: 0x86,
  started: 0x87,
  'cleanup-failed': 0x88,
} as const;

export function encodeWindowsFrame(type: number, payload: Uint8Array = new Uint8Array()) {
  if (!Number.isInteger(type) || type < 0 || type > 255) {
    throw new WindowsSandboxProtocolError(`Frame type ${type} is not one byte.`);
  }
  const { length } = payload;
  if (length > maximumPayloadBytes) {
    throw new WindowsSandboxProtocolError(`A ${length}-byte payload exceeds the frame limit.`);
  }
  const frame = Buffer.allocUnsafe(headerBytes + length);
  frame.writeUInt8(type, 0);
  frame.writeUInt32LE(length, 1);
  frame.set(payload, headerBytes);
  return frame;
}

export interface WindowsFrameDecoder {
  /** Gives what is whole now. Frames before a fault still come, however the pipe has cut them. */
  push(bytes: Uint8Array): Iterable<WindowsHelperFrame>;
  /** The bytes of a frame that isn't whole yet. */
  pending(): number;
}

export function createWindowsFrameDecoder(): WindowsFrameDecoder {
  let chunks: Uint8Array[] = [];
  let buffered = 0;
  /** Before so many bytes are there, nothing is put together: a large frame comes in hundreds of chunks. */
  let needed = headerBytes;
  let hasFailed = false;
  return {
    pending: () => buffered,
    *push(bytes) {
      if (hasFailed) throw new WindowsSandboxProtocolError('The frame stream already failed.');
      chunks.push(bytes);
      buffered += bytes.length;
      while (buffered >= needed) {
        const whole = joined(chunks);
        chunks = [whole];
        const length = whole.readUInt32LE(1);
        if (length > maximumPayloadBytes) {
          hasFailed = true;
          throw new WindowsSandboxProtocolError(`A ${length}-byte frame exceeds the frame limit.`);
        }
        needed = headerBytes + length;
        if (buffered < needed) return;
        const payload = new Uint8Array(whole.subarray(headerBytes, needed));
        const rest = whole.subarray(needed);
        chunks = [rest];
        buffered = rest.length;
        needed = headerBytes;
        yield { type: whole.readUInt8(0), payload };
      }
    },
  };
}

function joined(chunks: readonly Uint8Array[]): Buffer {
  const [first] = chunks;
  if (!first || chunks.length > 1) return Buffer.concat(chunks);
  return Buffer.from(first.buffer, first.byteOffset, first.length); // many small frames share a chunk
}
