/*
 * Relays one RTSP connection between a local program and a camera, and puts the login into the
 * requests on the way. The first connection to the loopback port opens the upstream socket, and
 * `join` then sets up a `pump` for each direction. Requests get new numbers and wait in a map
 * under them, so that an answer finds its request again and a 401 can be met by sending it once
 * more. The two sockets share one fate: when one closes, both are destroyed.
 */
import { once } from 'node:events';
import { createServer, type AddressInfo, type Socket } from 'node:net';
import { codeOf } from '@zorlen/core';
import type { NetworkEndpoint } from '@zorlen/runtime/machines';
import { MachineError } from '../../machine-error.ts';
import type { RtspAuthenticator } from './challenge.ts';
import { createRtspSplitter, headerValues, withHeader, type RtspUnit } from './rtsp-units.ts';

export interface RtspProxyOptions {
  readonly openUpstream: () => Promise<Socket>;
  /** The camera. */
  readonly remote: NetworkEndpoint;
  readonly authenticator: RtspAuthenticator;
  readonly onFailure: (error: MachineError) => void;
}

export interface RtspProxy {
  /** The port on the loopback address that the program connects to. */
  readonly port: number;
  close(): Promise<void>;
}

type Message = Extract<RtspUnit, { type: 'message' }>;

interface Asked {
  /** The number that the program gave its request; the camera sees ours. */
  readonly sequence: string;
  readonly request: Message;
  readonly wasAuthorized: boolean;
}

/**
 * Lets a program watch a camera that it can't log in to. It serves one connection and then listens no more: any other
 * program on this computer could use the camera as well.
 */
export async function listenRtspProxy(options: RtspProxyOptions): Promise<RtspProxy> {
  const { openUpstream, onFailure } = options;
  const sockets = new Set<Socket>();
  const fail = (error: unknown): void => {
    const isCoded = error instanceof MachineError;
    onFailure(isCoded ? error : new MachineError('MACHINE_STILL_STREAM_FAILED', error));
  };
  const keep = (socket: Socket): void => {
    sockets.add(socket);
    socket.on('error', (error) => {
      // These two codes only say that the other end hung up. The close that follows an error still
      // takes down the pair.
      if (codeOf(error) !== 'EPIPE' && codeOf(error) !== 'ECONNRESET') fail(error);
    });
    socket.once('close', () => {
      for (const other of sockets) other.destroy(); // one end is of no use without the other
    });
  };

  // The program may send its first request while the camera is still being reached. Its socket
  // stays paused until `pump` resumes it, so those bytes wait for a listener.
  const server = createServer({ pauseOnConnect: true });
  server.once('connection', async (program) => {
    server.close();
    keep(program);
    try {
      const camera = await openUpstream();
      // If the program left during the wait, its close handler ran before the camera was in the
      // set, so the camera has to be destroyed here.
      if (program.destroyed) return void camera.destroy();
      keep(camera);
      join(program, camera, { ...options, onFailure: fail });
    } catch (error) {
      fail(error);
      program.destroy();
    }
  });
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;
  return {
    port,
    async close() {
      server.close();
      // The listeners must be in place before the sockets are destroyed below. A socket that has
      // already closed yields false, as its event won't come again.
      const closing = [...sockets].map((socket) => !socket.closed && once(socket, 'close'));
      for (const socket of sockets) socket.destroy();
      await Promise.all(closing);
    },
  };
}

function join(
  program: Socket,
  camera: Socket,
  { remote, authenticator, onFailure }: Omit<RtspProxyOptions, 'openUpstream'>,
): void {
  const asked = new Map<string, Asked>();
  const origin = `rtsp://${remote.address.includes(':') ? `[${remote.address}]` : remote.address}:${remote.port}`;
  let sequence = 0;

  const ask = (request: Message, ownSequence: string): void => {
    const [method = '', uri = '', version = 'RTSP/1.0'] = request.start.split(' ');
    const remoteUri = uri.replace(/^rtsps?:\/\/[^/?#]*/i, origin);
    const authorization = authenticator.authorization(method, remoteUri);
    // A repeated request takes a number of its own, so the two counts drift apart: if request 1 is
    // sent again as 2, the program's request 2 goes out as 3.
    sequence += 1;
    asked.set(String(sequence), {
      sequence: ownSequence,
      request,
      wasAuthorized: authorization !== undefined,
    });
    const numbered = withHeader(request.headers, 'CSeq', String(sequence));
    const headers = authorization ? withHeader(numbered, 'Authorization', authorization) : numbered;
    camera.write(bytesOf(`${method} ${remoteUri} ${version}`, headers, request.body));
  };

  const answer = (response: Message): void => {
    const [number = ''] = headerValues(response.headers, 'cseq');
    const question = asked.get(number);
    // The entry goes before any retry, since `ask` files the request anew under the next number.
    asked.delete(number);
    if (!question) return void program.write(response.raw); // the camera may ask something itself
    if (/^RTSP\/\S+ 401\b/.test(response.start)) {
      const challenge = authenticator.challenge(headerValues(response.headers, 'www-authenticate'));
      // A new nonce is worth another try; a refused password isn't, and cameras lock out who insists.
      if (challenge === 'stale' || (challenge && !question.wasAuthorized)) {
        return ask(question.request, question.sequence);
      }
      return onFailure(new MachineError('MACHINE_STILL_REFUSED'));
    }
    const headers = withHeader(response.headers, 'CSeq', question.sequence);
    program.write(bytesOf(response.start, headers, response.body));
  };

  pump(program, camera, onFailure, (request) => {
    const [ownSequence = ''] = headerValues(request.headers, 'cseq');
    // A status line from the program answers something the camera asked, so it keeps the camera's
    // number.
    if (request.start.startsWith('RTSP/')) camera.write(request.raw);
    else ask(request, ownSequence);
  });
  pump(camera, program, onFailure, answer);
}

/** Frames pass as they are, and no faster than they are taken. */
function pump(
  from: Socket,
  to: Socket,
  onFailure: RtspProxyOptions['onFailure'],
  onMessage: (message: Message) => void,
): void {
  const split = createRtspSplitter();
  from.on('data', (chunk: Buffer) => {
    try {
      for (const unit of split(chunk)) {
        if (unit.type === 'message') onMessage(unit);
        else to.write(unit.bytes);
      }
      if (to.writableNeedDrain) {
        from.pause();
        to.once('drain', () => from.resume());
      }
    } catch (error) {
      onFailure(error as MachineError);
      from.destroy();
    }
  });
  // A listener alone doesn't start a socket that was paused explicitly, as the program's was.
  from.resume();
}

function bytesOf(start: string, headers: readonly string[], body: Buffer): Buffer {
  return Buffer.concat([
    Buffer.from(`${[start, ...headers].join('\r\n')}\r\n\r\n`, 'latin1'),
    body,
  ]);
}
