import { canonicalJson, isPlainRecord, recordDigestOf } from '@zorlen/core';
import { MachineError } from '../machine-error.ts';

export const maximumFrameBytes = 1024 * 1024;

export interface LogRecord<Event> {
  readonly sequence: number;
  readonly event: Event;
}

/** One line of a log, with its end. */
export function encodeFrame(sequence: number, event: unknown): Buffer {
  const line = Buffer.from(`${frameText(sequence, event)}\n`);
  if (line.length - 1 > maximumFrameBytes) throw new MachineError('MACHINE_EVENT_LOG_FRAME_LIMIT');
  return line;
}

/** The only text that a frame may have: whatever differs was changed by somebody else. */
function frameText(sequence: number, event: unknown): string {
  return canonicalJson({ sequence, event, checksum: recordDigestOf(event) });
}

export function decodeFrame<Event>(
  line: Uint8Array,
  sequence: number,
  parse: (event: unknown) => Event,
): Event {
  try {
    if (line.length < 1 || line.length > maximumFrameBytes) throw new Error('Its length is wrong.');
    const text = new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(line);
    const frame: unknown = JSON.parse(text);
    if (!isPlainRecord(frame) || !Object.hasOwn(frame, 'event'))
      throw new Error('It isn’t a frame.');
    const event = parse(frame['event']);
    if (text !== frameText(sequence, event)) throw new Error('It isn’t as it was written.');
    return event;
  } catch (error) {
    throw new MachineError('MACHINE_EVENT_LOG_CORRUPT_RECORD', error);
  }
}

/** The committed lines, without their ends. What follows the last line end was never finished. */
export function* linesOf(bytes: Uint8Array): Generator<Uint8Array> {
  for (let start = 0; ;) {
    const end = bytes.indexOf(10, start);
    if (end < 0) return;
    yield bytes.subarray(start, end);
    start = end + 1;
  }
}
