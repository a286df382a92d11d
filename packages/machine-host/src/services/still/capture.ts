/*
 * Takes a still by letting ffmpeg read the stream through a local proxy, which is given the
 * connection to the camera and the authenticator. captureRtspsStill checks the request and repeats
 * attempts until one succeeds, the time runs out or an error isn't worth another try. Each attempt
 * has its own proxy and its own ffmpeg process, and both are gone before it returns. The
 * authenticator outlives the attempts, so a challenge once adopted stays known.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import type { Socket } from 'node:net';
import { setTimeout as wait } from 'node:timers/promises';
import { after, codeOf, onAbort } from '@zorlen/core';
import type { MachineStill, NetworkStillRequest } from '@zorlen/runtime/machines';
import { MachineError } from '../../machine-error.ts';
import { createRtspAuthenticator, type RtspAuthenticator } from './challenge.ts';
import { listenRtspProxy } from './proxy.ts';

export interface StillTools {
  /** The path of ffmpeg. */
  readonly ffmpeg: string | undefined;
  readonly password: () => Promise<string>;
  readonly openUpstream: () => Promise<Socket>;
  /** Milliseconds since the epoch. */
  readonly now?: () => number;
}

const STILL_LIFETIME = 15_000; // milliseconds; the host takes none that lives for more than 30 s
/**
 * The pauses between attempts double: 500, 1000, 2000, 4000 and then 8000 ms each time.
 */
const FIRST_PAUSE = 500;
const LONGEST_PAUSE = 8000;
const SHORTEST_ATTEMPT = 2000; // a camera doesn't give its first picture sooner

/** What a camera may get over: it wakes up, or serves somebody else for a moment. */
const transient: ReadonlySet<string | undefined> = new Set([
  'MACHINE_CONNECT_FAILED',
  'MACHINE_CONNECT_TIMEOUT',
  'MACHINE_STILL_CAPTURE_FAILED',
  'MACHINE_STILL_STREAM_FAILED',
]);

/** Takes one picture of a camera that shows itself over RTSP and TLS. */
export async function captureRtspsStill(
  request: NetworkStillRequest,
  { ffmpeg, password, openUpstream, now = Date.now }: StillTools,
): Promise<MachineStill> {
  const { username, connectTimeout, signal } = request;
  if (!isSound(request)) throw new MachineError('MACHINE_STILL_REQUEST_INVALID');
  signal.throwIfAborted();
  if (ffmpeg === undefined) throw new MachineError('MACHINE_STILL_FFMPEG_MISSING');
  const authenticator = createRtspAuthenticator({ username, password: await password() });
  // One deadline covers all attempts and pauses together; an attempt gets what is left of it.
  const deadline = now() + connectTimeout;
  for (let failures = 0; ; failures += 1) {
    try {
      const left = deadline - now();
      const bytes = await attempt(request, { ffmpeg, authenticator, openUpstream, left });
      const capturedAt = now();
      return Object.freeze({
        bytes,
        mediaType: 'image/jpeg',
        capturedAt: new Date(capturedAt).toISOString(),
        expiresAt: new Date(capturedAt + STILL_LIFETIME).toISOString(),
      });
    } catch (error) {
      const pause = Math.min(FIRST_PAUSE * 2 ** failures, LONGEST_PAUSE);
      // Another attempt must still have 2000 ms after the pause. With 3000 ms left and a pause of
      // 1000 there is one more; with 2999 ms left the error is thrown at once.
      const hasTime = deadline - now() - pause >= SHORTEST_ATTEMPT;
      // A refused password or a missing program isn't in the transient set, so it reaches the
      // caller after the first attempt.
      if (signal.aborted || !transient.has(codeOf(error)) || !hasTime) throw error;
      await wait(pause, undefined, { signal });
    }
  }
}

/**
 * The path goes into a URL for ffmpeg, so it starts with a slash and has neither spaces nor
 * control characters. A colon in the username would blur where the password begins in Basic
 * authentication. Four bytes are the two markers of a JPEG alone.
 */
function isSound({ path, username, connectTimeout, maximumBytes }: NetworkStillRequest): boolean {
  return (
    /^\/[^\s\p{Cc}]{0,1023}$/u.test(path) &&
    username !== '' &&
    !/[:\p{Cc}]/u.test(username) &&
    Number.isFinite(connectTimeout) &&
    connectTimeout > 0 &&
    Number.isSafeInteger(maximumBytes) &&
    maximumBytes >= 4
  );
}

interface AttemptTools extends Pick<StillTools, 'openUpstream'> {
  readonly ffmpeg: string;
  readonly authenticator: RtspAuthenticator;
  /** Milliseconds. */
  readonly left: number;
}

async function attempt(
  { endpoint, path, maximumBytes, signal }: NetworkStillRequest,
  { ffmpeg, authenticator, openUpstream, left }: AttemptTools,
): Promise<Uint8Array> {
  const { promise: picture, resolve, reject } = Promise.withResolvers<Uint8Array>();
  picture.catch(() => undefined); // it may fail before anybody waits
  const proxy = await listenRtspProxy({
    openUpstream,
    remote: endpoint,
    authenticator,
    onFailure: reject,
  });
  // The -timeout option counts in microseconds: 2000 ms left become '2000000'.
  const microseconds = String(Math.floor(left * 1000));
  // The address names the local proxy and carries no credentials, so neither the password nor the
  // camera's address shows in the process list.
  const program = spawn(
    ffmpeg,
    [
      ['-hide_banner', '-loglevel', 'error', '-nostdin'],
      ['-rtsp_transport', 'tcp', '-rtsp_flags', 'prefer_tcp', '-timeout', microseconds],
      ['-i', `rtsp://127.0.0.1:${proxy.port}${path}`],
      ['-frames:v', '1', '-f', 'image2pipe', '-vcodec', 'mjpeg', '-q:v', '2', 'pipe:1'],
    ].flat(),
    { stdio: ['ignore', 'pipe', 'ignore'] },
  );
  // once() rejects if 'error' comes first, as when the program can't be started. Caught here, or
  // the wait in the finally block would replace the real error.
  const ended = once(program, 'close').catch(() => undefined);
  program.once('error', (error) => reject(new MachineError('MACHINE_STILL_FFMPEG_FAILED', error)));
  // 'close' comes after the output has been read to its end, so a picture in the last chunk wins
  // over this failure.
  program.once('close', () => reject(new MachineError('MACHINE_STILL_CAPTURE_FAILED')));
  let output: Buffer = Buffer.alloc(0);
  program.stdout.on('data', (chunk: Buffer) => {
    output = Buffer.concat([output, chunk]);
    try {
      // Searches all the output so far, because a marker may be split between two chunks.
      const jpeg = firstJpeg(output, maximumBytes);
      if (jpeg) resolve(jpeg);
    } catch (error) {
      reject(error);
    }
  });
  const callOff = [
    after(left, () => reject(new MachineError('MACHINE_STILL_TIMEOUT'))),
    onAbort(signal, reject),
  ];
  try {
    return await picture;
  } finally {
    for (const stop of callOff) stop();
    // The order matters: ffmpeg is killed and its end awaited before the proxy it reads from is
    // closed. It may still be running even when the picture is complete.
    program.kill('SIGKILL');
    await ended;
    await proxy.close();
  }
}

const START = Buffer.from([0xff, 0xd8]);
const END = Buffer.from([0xff, 0xd9]);

/** The first whole JPEG in the bytes; nothing while it is still incomplete. */
export function firstJpeg(buffered: Uint8Array, maximumBytes: number): Uint8Array | undefined {
  const bytes = Buffer.from(buffered.buffer, buffered.byteOffset, buffered.byteLength);
  const start = bytes.indexOf(START);
  const endMark = start < 0 ? -1 : bytes.indexOf(END, start + 2);
  const end = endMark < 0 ? bytes.length : endMark + 2;
  // Before the end marker is found, everything from the start marker on counts, so endless output
  // is stopped. With 3 stray bytes, a start at 3 and an end marker at 10, end is 12 and the size
  // 9: a maximum of 9 passes and 8 throws.
  if (end - Math.max(0, start) > maximumBytes) throw new MachineError('MACHINE_STILL_TOO_LARGE');
  // Copied, so the picture doesn't keep the whole output buffer alive.
  return endMark < 0 ? undefined : Uint8Array.from(bytes.subarray(start, end));
}
