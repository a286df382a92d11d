/*
 * Turns UDP messages on a port into a stream that ends after a set time, a set number of messages
 * or an abort, and fails if the socket does.
 */
import { createSocket } from 'node:dgram';
import { after, onAbort } from '@zorlen/core';
import { createPushQueue } from '@zorlen/rpc';
import type { Datagram, DatagramRequest } from '@zorlen/runtime/machines';
import { MachineError } from '../machine-error.ts';

/** Hears what machines call out on the local network. */
export async function* listenDatagrams(request: DatagramRequest): AsyncGenerator<Datagram> {
  const { port, durationMs, maximumDatagramBytes, maximumDatagrams, signal } = request;
  // A maximum of 0 would never be met below, since the count is first compared at 1.
  if (signal.aborted || maximumDatagrams <= 0) return;
  const heard = createPushQueue<Datagram>();
  const socket = createSocket({ type: 'udp4', reuseAddr: true });
  let count = 0;
  socket.on('message', (message, { address, port: from }) => {
    // Empty and oversized messages are dropped without counting towards the maximum.
    if (message.length === 0 || message.length > maximumDatagramBytes) return;
    const peer = Object.freeze({ address, interface: 'udp4', port: from } as const);
    heard.push(Object.freeze({ bytes: Uint8Array.from(message), peer }));
    count += 1;
    if (count === maximumDatagrams) heard.close();
  });
  socket.on('error', (error) => {
    heard.close({ error: new MachineError('MACHINE_DISCOVERY_LISTENER_FAILED', error) });
  });
  const callOff = [after(durationMs, () => heard.close()), onAbort(signal, () => heard.close())];
  try {
    socket.bind(port);
    yield* heard.iterable;
  } finally {
    // Runs as well when the reader stops early, so neither timer nor socket is left behind.
    for (const stop of callOff) stop();
    socket.close();
  }
}
