import type { MachineStill } from '@zorlen/runtime/machines';
import type { Admitted } from '../admission/authority.ts';
import { MachineError } from '../machine-error.ts';
import type { BoundMachine } from '../operations/bound-machine.ts';
import { assertCurrent } from '../operations/run.ts';

const STILL_PAUSE = 5000; // milliseconds between pictures of a machine; cameras of printers are slow
const MAX_STILL_BYTES = 4 * 1024 * 1024;
const LONGEST_LIFE = 30_000;
const CLOCK_TOLERANCE = 5000;

/** Takes a picture with a machine's own camera, and trusts nothing of what comes back. */
export async function captureStill(
  machine: BoundMachine | undefined,
  caller: Admitted,
  now: () => string,
): Promise<MachineStill> {
  const facet = machine?.connected?.session.stillCapture;
  if (!machine || facet?.type !== 'supported') throw new MachineError('MACHINE_STILL_UNAVAILABLE');
  const requestedAt = Date.parse(now());
  if (Number.isNaN(requestedAt)) throw new TypeError('MACHINE_CLOCK_INVALID');
  const pause = requestedAt - (machine.lastStillAt ?? -Infinity);
  // A negative pause means that somebody has set the clock back.
  if (pause >= 0 && pause < STILL_PAUSE) throw new MachineError('MACHINE_STILL_RATE_LIMITED');
  assertCurrent(caller);
  machine.lastStillAt = requestedAt;
  const still = await facet.capture({ signal: caller.signal });
  assertCurrent(caller);
  if (!isSound(still, Date.parse(now()))) throw new MachineError('MACHINE_STILL_INVALID');
  const { bytes, mediaType, capturedAt, expiresAt } = still;
  return { bytes: Uint8Array.from(bytes), mediaType, capturedAt, expiresAt };
}

function isSound(still: MachineStill, now: number): boolean {
  const { bytes, mediaType } = still;
  const capturedAt = Date.parse(still.capturedAt);
  const expiresAt = Date.parse(still.expiresAt);
  return (
    bytes instanceof Uint8Array &&
    bytes.length >= 4 &&
    bytes.length <= MAX_STILL_BYTES &&
    bytes[0] === 0xff &&
    bytes[1] === 0xd8 &&
    bytes.at(-2) === 0xff &&
    bytes.at(-1) === 0xd9 &&
    mediaType === 'image/jpeg' &&
    // With a time that doesn't read, each of these is false.
    capturedAt <= now + CLOCK_TOLERANCE &&
    expiresAt > capturedAt &&
    expiresAt > now &&
    expiresAt <= capturedAt + LONGEST_LIFE
  );
}
