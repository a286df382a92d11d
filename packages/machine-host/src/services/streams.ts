import type { Duplex } from 'node:stream';
import { onAbort } from '@zorlen/core';
import type { ByteStream, ConnectStreamRequest } from '@zorlen/runtime/machines';
import { MachineError } from '../machine-error.ts';
import { openSocket } from './sockets.ts';

export async function connectStream(request: ConnectStreamRequest): Promise<ByteStream> {
  const socket = await openSocket(request);
  socket.setNoDelay(true); // commands are short, and a stop must not wait for more of them
  socket.setTimeout(request.idleTimeout, () => {
    socket.destroy(new MachineError('MACHINE_STREAM_IDLE_TIMEOUT'));
  });
  return boundStream(socket, request);
}

interface StreamBounds {
  readonly maximumReadBytes: number;
  readonly maximumWriteBytes: number;
  readonly signal: AbortSignal;
}

/** A transport as drivers have it: bounded, and ended by the signal. Failures are told to the reader. */
export function boundStream(
  transport: Duplex,
  { maximumReadBytes, maximumWriteBytes, signal }: StreamBounds,
): ByteStream {
  let written = 0;
  let isClosedHere = false;
  transport.on('error', () => undefined); // the reader hears of it
  const forgetSignal = onAbort(signal, (reason) => {
    transport.destroy(new MachineError('MACHINE_STREAM_ABORTED', reason));
  });
  transport.once('close', forgetSignal);

  return {
    readable: (async function* () {
      let read = 0;
      try {
        for await (const chunk of transport) {
          read += (chunk as Buffer).length;
          if (read > maximumReadBytes) throw new MachineError('MACHINE_STREAM_READ_LIMIT');
          yield Uint8Array.from(chunk as Buffer);
        }
      } catch (error) {
        if (error instanceof MachineError) throw error;
        // Node.js calls it a failure when a stream is closed before its end, and hides why.
        if (!isClosedHere) throw transport.errored ?? error;
      }
    })(),
    async write(bytes) {
      written += bytes.length;
      if (written > maximumWriteBytes) throw new MachineError('MACHINE_STREAM_WRITE_LIMIT');
      const { promise, resolve, reject } = Promise.withResolvers<void>();
      transport.write(bytes, (error) => {
        if (error) reject(new MachineError('MACHINE_STREAM_WRITE_FAILED', error));
        else resolve();
      });
      await promise;
    },
    async close() {
      isClosedHere = true;
      forgetSignal();
      if (transport.closed) return;
      const closed = new Promise((resolve) => transport.once('close', resolve));
      transport.destroy();
      await closed;
    },
  };
}
