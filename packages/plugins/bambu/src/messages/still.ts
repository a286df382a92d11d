/*
 * Turns the bytes of a camera picture into a still that expires 15 seconds after its capture, or
 * throws.
 */
import type { MachineStill } from '@zorlen/runtime/machines';
import { BambuProtocolError } from './error.ts';

/** The largest picture that the machine host takes. */
export const maximumStillBytes = 4 * 1024 * 1024;
const stillLifetime = 15_000; // milliseconds; a print moves on

export function parseBambuStill(bytes: Uint8Array, capturedAt: string): MachineStill {
  const time = Date.parse(capturedAt);
  // JPEG data begins with FF D8 and ends with FF D9, so a picture that lost its end fails. Four
  // bytes are the least that hold both pairs.
  const isPicture =
    bytes.length >= 4 &&
    bytes.length <= maximumStillBytes &&
    bytes[0] === 0xff &&
    bytes[1] === 0xd8 &&
    bytes.at(-2) === 0xff &&
    bytes.at(-1) === 0xd9;
  if (!Number.isFinite(time) || !isPicture) throw new BambuProtocolError('BAMBU_STILL_INVALID');
  return {
    bytes: bytes.slice(),
    mediaType: 'image/jpeg',
    capturedAt,
    expiresAt: new Date(time + stillLifetime).toISOString(),
  };
}
