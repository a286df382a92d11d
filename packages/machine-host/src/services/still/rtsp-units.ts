import { MachineError } from '../../machine-error.ts';

/** What passes over an RTSP connection: messages, and between them frames of the picture. */
export type RtspUnit =
  | { readonly type: 'frame'; readonly bytes: Buffer }
  | {
      readonly type: 'message';
      /** The request or status line. */
      readonly start: string;
      readonly headers: readonly string[];
      readonly body: Buffer;
      readonly raw: Buffer;
    };

const MAX_HEAD_BYTES = 16 * 1024;
const MAX_BODY_BYTES = 256 * 1024; // a description of the stream takes a few hundred
const FRAME_MARK = 36; // "$"
const LINE_ENDS: readonly (number | undefined)[] = [10, 13];

/** Takes chunks as they come, and gives the units that each completes (RFC 2326). */
export function createRtspSplitter(): (chunk: Uint8Array) => RtspUnit[] {
  let pending: Buffer = Buffer.alloc(0);
  return (chunk) => {
    pending = Buffer.concat([pending, chunk]);
    const units: RtspUnit[] = [];
    for (;;) {
      const start = pending.findIndex((byte) => !LINE_ENDS.includes(byte));
      pending = start < 0 ? Buffer.alloc(0) : pending.subarray(start);
      const unit = firstUnit(pending);
      if (!unit) return units;
      units.push(unit);
      pending = pending.subarray(unit.type === 'frame' ? unit.bytes.length : unit.raw.length);
    }
  };
}

function firstUnit(pending: Buffer): RtspUnit | undefined {
  if (pending[0] === FRAME_MARK) {
    const length = pending.length < 4 ? Infinity : 4 + pending.readUInt16BE(2);
    if (pending.length < length) return undefined;
    return { type: 'frame', bytes: pending.subarray(0, length) };
  }
  const headLength = pending.indexOf('\r\n\r\n');
  if (headLength > MAX_HEAD_BYTES || (headLength < 0 && pending.length > MAX_HEAD_BYTES)) {
    throw new MachineError('MACHINE_STILL_STREAM_FAILED');
  }
  if (headLength < 0) return undefined;
  const [start = '', ...headers] = pending
    .toString('latin1', 0, headLength)
    .split('\n')
    .map((line) => line.replace(/\r$/, ''));
  const bodyStart = headLength + 4;
  const end = bodyStart + bodyLengthOf(headers);
  if (pending.length < end) return undefined;
  const body = pending.subarray(bodyStart, end);
  return { type: 'message', start, headers, body, raw: pending.subarray(0, end) };
}

function bodyLengthOf(headers: readonly string[]): number {
  const [text = '0'] = headerValues(headers, 'content-length');
  const length = /^\d{1,6}$/.test(text) ? Number(text) : Infinity;
  if (length > MAX_BODY_BYTES) throw new MachineError('MACHINE_STILL_STREAM_FAILED');
  return length;
}

/** The values of a header that may stand several times. */
export function headerValues(headers: readonly string[], name: string): string[] {
  return headers.flatMap((line) => {
    const colon = line.indexOf(':');
    const isIt = colon > 0 && line.slice(0, colon).trim().toLowerCase() === name;
    return isIt ? [line.slice(colon + 1).trim()] : [];
  });
}

/** Sets one header anew, at its place or at the end. */
export function withHeader(headers: readonly string[], name: string, value: string): string[] {
  const isOther = (line: string) =>
    line.slice(0, line.indexOf(':')).trim().toLowerCase() !== name.toLowerCase();
  return [...headers.filter(isOther), `${name}: ${value}`];
}
