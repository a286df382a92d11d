import { concatBytes } from '@zorlen/core';
import {
  carveraFrameType,
  frameFooter,
  frameHeader,
  maximumFrameLength,
} from '../device-values.ts';
import { crc16 } from './crc16.ts';

export interface CarveraFrame {
  readonly type: number;
  readonly payload: Uint8Array;
}

// header (2), length (2), type (1), payload, checksum (2), footer (2); the length counts from the type to
// the checksum, which is that of everything from the length to the payload
const AROUND_LENGTH = 6;
const LENGTH_WITHOUT_PAYLOAD = 3;

const nothing = new Uint8Array();
const decoder = new TextDecoder();
const encoder = new TextEncoder();

export function encodeCarveraFrame(type: number, payload: Uint8Array = nothing): Uint8Array {
  const length = payload.length + LENGTH_WITHOUT_PAYLOAD;
  const frame = new Uint8Array(length + AROUND_LENGTH);
  const view = new DataView(frame.buffer);
  frame.set(frameHeader);
  view.setUint16(2, length);
  frame[4] = type;
  frame.set(payload, 5);
  view.setUint16(length + 2, crc16(frame.subarray(2, length + 2)));
  frame.set(frameFooter, length + 4);
  return frame;
}

/** The frame of a single character that the mill acts on at once. */
export const carveraRealtime = (character: string) =>
  encodeCarveraFrame(carveraFrameType.realtime, encoder.encode(character));

export const carveraCommand = (lines: readonly string[]) =>
  encodeCarveraFrame(carveraFrameType.command, encoder.encode(lines.join('\n')));

export const carveraText = (payload: Uint8Array) => decoder.decode(payload);

/** Finds frames in what is received, however it is cut, and finds the next good one after damage. */
export function createCarveraFrameDecoder(): { push(chunk: Uint8Array): CarveraFrame[] } {
  let kept: Uint8Array = nothing;
  return {
    push(chunk) {
      const bytes = kept.length === 0 ? chunk : concatBytes([kept, chunk]);
      const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
      const frames: CarveraFrame[] = [];
      let start = findHeader(bytes, 0);
      while (start + 4 <= bytes.length) {
        const length = view.getUint16(start + 2);
        const isPossible = length >= LENGTH_WITHOUT_PAYLOAD && length <= maximumFrameLength;
        const end = start + length + AROUND_LENGTH;
        if (isPossible && end > bytes.length) break;
        if (isPossible && isWhole(bytes.subarray(start, end), view.getUint16(end - 4))) {
          frames.push({ type: bytes[start + 4]!, payload: bytes.slice(start + 5, end - 4) });
          start = findHeader(bytes, end);
        } else {
          start = findHeader(bytes, start + 2); // a true frame may begin within the false one
        }
      }
      kept = bytes.slice(start);
      return frames;
    },
  };
}

/** Where the next header begins, or the last byte, which may be the first of one. */
function findHeader(bytes: Uint8Array, from: number): number {
  let at = bytes.indexOf(frameHeader[0], from);
  while (at >= 0 && at + 1 < bytes.length && bytes[at + 1] !== frameHeader[1]) {
    at = bytes.indexOf(frameHeader[0], at + 1);
  }
  return at < 0 ? bytes.length : at;
}

function isWhole(frame: Uint8Array, checksum: number): boolean {
  return (
    frame.at(-2) === frameFooter[0] &&
    frame.at(-1) === frameFooter[1] &&
    crc16(frame.subarray(2, -4)) === checksum
  );
}
