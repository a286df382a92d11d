/*
 * Takes a single picture from a printer's camera, by one of two routes that the model's facts
 * choose. For `rtsps` models the runtime's own network capture does the work. For the others,
 * `captureJpegStill` opens a TLS stream, writes a login of fixed size and reads one frame that has
 * its length in front. Both routes need a pinned certificate for the camera and keep to the same
 * maximum size of a picture.
 */
import { after, onAbort } from '@zorlen/core';
import type {
  ByteStream,
  MachineConnectInput,
  MachineConnectionServices,
  MachineStill,
  MachineStillFacet,
} from '@zorlen/runtime/machines';
import { BambuProtocolError } from '../messages/error.ts';
import { maximumStillBytes, parseBambuStill } from '../messages/still.ts';
import { bambuUser, cameraPorts, rtspsPath, type BambuModel } from '../models/device-values.ts';
import { manifestFacts } from '../models/facts.ts';
import { resolveAccessCode } from './access-code.ts';
import { bambuCandidateAddress } from './endpoint.ts';

const CAPTURE_MILLISECONDS = 60_000;
const loginBytes = 80;
const headBytes = 16;
const credentialBytes = 32;

export function bambuStillCapture(
  input: MachineConnectInput,
  runtime: MachineConnectionServices,
  model: BambuModel,
): MachineStillFacet {
  const trust = input.connection.serviceTrust['camera'];
  const port = cameraPorts[model];
  const isRtsps = manifestFacts[model].camera === 'rtsps';
  // Without the runtime's optional service there is no way to read such a camera, so the facet
  // says so before anybody asks for a picture.
  if (isRtsps && !runtime.captureNetworkStill) return { type: 'unsupported' };
  // A missing pin still counts as supported: the capture then rejects with a message that tells
  // the person what to do, which `unsupported` could not carry.
  if (trust?.type !== 'pinned') {
    return { type: 'supported', capture: () => Promise.reject(unknownCamera()) };
  }
  return {
    type: 'supported',
    async capture({ signal }) {
      if (!isRtsps) return captureJpegStill(input, runtime, { port, signal });
      if (!runtime.captureNetworkStill) throw new BambuProtocolError('BAMBU_CAMERA_UNSUPPORTED');
      return runtime.captureNetworkStill({
        endpoint: { address: bambuCandidateAddress(input.candidate), port },
        trust,
        secretRef: input.connection.secretRef,
        username: bambuUser,
        path: rtspsPath,
        connectTimeout: CAPTURE_MILLISECONDS,
        maximumBytes: maximumStillBytes,
        signal,
      });
    },
  };
}

/** The camera was off when the printer was added. Only that keeps certificates, since the access code follows them. */
const unknownCamera = () =>
  new BambuProtocolError(
    'MACHINE_STILL_UNKNOWN_CAMERA',
    'The camera was off when the printer was added. Switch on its LAN live view on the printer’s screen, then find the printer and add it once more.',
  );

/** Takes one picture of a camera that sends them one after the other. */
export async function captureJpegStill(
  input: MachineConnectInput,
  runtime: Pick<MachineConnectionServices, 'resolveSecret' | 'connectStream' | 'clock'>,
  { port, signal: asked }: { readonly port: number; readonly signal: AbortSignal },
): Promise<MachineStill> {
  // The login is built before anything is opened, so an access code that doesn't fit fails without
  // a connection.
  const login = loginPacket(await resolveAccessCode(input, runtime));
  const trust = input.connection.serviceTrust['camera'];
  if (trust?.type !== 'pinned') throw unknownCamera();
  const capture = new AbortController();
  // Either caller's signal or the time limit aborts the one `capture` controller, whose signal the
  // connection and the reading share.
  const stops = [
    ...[asked, input.signal].map((signal) => onAbort(signal, (reason) => capture.abort(reason))),
    after(CAPTURE_MILLISECONDS, () => capture.abort(new Error('MACHINE_CONNECT_TIMEOUT'))),
  ];
  const { signal } = capture;
  let stream: ByteStream | undefined;
  try {
    stream = await runtime.connectStream({
      endpoint: { address: bambuCandidateAddress(input.candidate), port },
      transport: 'tls',
      trust,
      connectTimeout: 10_000,
      idleTimeout: 60_000,
      maximumReadBytes: maximumStillBytes + headBytes,
      maximumWriteBytes: loginBytes,
      signal,
    });
    await stream.write(login);
    // The frame is awaited inside the `try`, so the stream stays open until the picture is
    // complete.
    return parseBambuStill(await readFrame(stream.readable, signal), runtime.clock.now());
  } finally {
    // Removes the listeners and the timer on success and failure alike. The stream is undefined if
    // connecting failed.
    for (const stop of stops) stop();
    await stream?.close();
  }
}

function loginPacket(accessCode: string): Uint8Array {
  const encoder = new TextEncoder();
  const code = encoder.encode(accessCode);
  // The limit counts UTF-8 bytes, not characters, since the code has to fit into its field of 32.
  if (code.length > credentialBytes) {
    throw new BambuProtocolError('BAMBU_CAMERA_ACCESS_CODE_INVALID');
  }
  const packet = new Uint8Array(loginBytes);
  const view = new DataView(packet.buffer);
  // The length leaves out the head itself: 80 - 16 = 64, little-endian.
  view.setUint32(0, loginBytes - headBytes, true);
  view.setUint32(4, 0x3000, true);
  // The user starts at byte 16 and the code at 16 + 32 = 48. Bytes that neither fills stay zero.
  packet.set(encoder.encode(bambuUser), headBytes);
  packet.set(code, headBytes + credentialBytes);
  return packet;
}

/** Reads no more than the first picture. */
async function readFrame(
  chunks: AsyncIterable<Uint8Array>,
  signal: AbortSignal,
): Promise<Uint8Array> {
  const head = new Uint8Array(headBytes);
  let filled = 0;
  let frame: Uint8Array | undefined;
  for await (const chunk of chunks) {
    signal.throwIfAborted();
    let rest = chunk;
    if (!frame) {
      // Chunks may split the head anywhere. With 5 bytes and then 13, the first chunk leaves
      // `filled` at 5; the second gives 11 to the head and its last 2 to the frame.
      const taken = rest.subarray(0, headBytes - filled);
      head.set(taken, filled);
      filled += taken.length;
      rest = rest.subarray(taken.length);
      if (filled < headBytes) continue;
      frame = new Uint8Array(frameLength(head));
      // From here `filled` counts the bytes of the frame instead of the head.
      filled = 0;
    }
    const taken = rest.subarray(0, frame.length - filled);
    frame.set(taken, filled);
    filled += taken.length;
    if (filled === frame.length) return frame;
  }
  // An abort may also just end the stream, and its reason then goes before the complaint about an
  // incomplete frame.
  signal.throwIfAborted();
  throw new BambuProtocolError('BAMBU_CAMERA_FRAME_INCOMPLETE');
}

function frameLength(head: Uint8Array): number {
  const length = new DataView(head.buffer).getUint32(0, true);
  // Checked before `readFrame` allocates, so the length that the camera claims can't ask for more
  // memory than the largest still.
  if (length < 4 || length > maximumStillBytes) {
    throw new BambuProtocolError('BAMBU_CAMERA_FRAME_INVALID');
  }
  return length;
}
