/*
 * Makes the requests and opens the WebSockets that the other end of a port asks for. Each address
 * passes `admit` before anything is sent to it. A `get` is answered once with the whole body,
 * whereas a socket gives a stream of events until it closes. The map of sockets is shared by
 * `listen`, which fills it, and `notify`, which finds the socket for a text by the id that the
 * asker chose.
 */
import { CodedError } from '@zorlen/core';
import { createChannelServer, createPushQueue, type ChannelPort } from '@zorlen/rpc';
import type { z } from 'zod';
import { networkProtocol, type SocketEvent } from './protocol.ts';

const { calls, listens, notifies } = networkProtocol;

/** Reaches the known addresses, and no others, for a kernel host at the other end of the port. */
export function serveNetwork(port: ChannelPort, isKnown: (url: URL) => boolean): void {
  const sockets = new Map<string, WebSocket>();

  // Asks `isKnown` anew for each request, so a change of what is known takes effect at the next
  // one. Sockets that are already open stay so.
  const admit = (address: string): URL => {
    const url = new URL(address);
    if (isKnown(url)) return url;
    throw new CodedError('EACCES', `Kernels don't reach ${url.host}.`);
  };

  createChannelServer({
    port,
    sessionKey: 'kernel-network',
    hello: {},
    protocolSchemas: networkProtocol,
    impl: {
      // The protocol has one call, one subscription and one notification, so the names are
      // ignored. A second of a kind would need a choice by name.
      async call(_context, _name, args, signal): Promise<z.infer<typeof calls.get.result>> {
        const { url } = args as z.infer<typeof calls.get.args>;
        // If `fetch` followed redirects itself, a known address could lead to one that `admit`
        // hasn't seen. A 302 goes back as it is, and the asker has to call again with the new
        // address.
        const response = await fetch(admit(url), { redirect: 'manual', signal });
        const { status, statusText, headers } = response;
        const body = new Uint8Array(await response.arrayBuffer());
        return { status, statusText, headers: [...headers], body };
      },
      listen(_context, _name, args, signal) {
        const { id, url } = args as z.infer<typeof listens.socket.args>;
        // A refused address throws here, before there is a socket or an entry in the map.
        const socket = new WebSocket(admit(url));
        sockets.set(id, socket);
        // The entry isn't removed here: closing leads to the `close` event, which does that.
        signal.addEventListener('abort', () => socket.close());
        return eventsOf(socket, () => sockets.delete(id));
      },
      notify(_context, _name, args) {
        const { id, data } = args as z.infer<typeof notifies.send>;
        const socket = sockets.get(id);
        // Texts for an id that is unknown, still connecting or already closed are dropped.
        if (socket?.readyState === WebSocket.OPEN) socket.send(data);
      },
    },
  });
}

/**
 * Runs in the same turn in which the socket was made, so the listeners are there before its first
 * event. Without 'arraybuffer', binary messages could come as blobs, whose bytes can't be wrapped
 * at once.
 */
function eventsOf(socket: WebSocket, forget: () => void): AsyncIterable<SocketEvent> {
  const events = createPushQueue<SocketEvent>();
  socket.binaryType = 'arraybuffer';
  socket.addEventListener('open', () => events.push({ type: 'open' }));
  socket.addEventListener('message', ({ data }) =>
    events.push({
      type: 'message',
      data: typeof data === 'string' ? data : new Uint8Array(data as ArrayBuffer),
    }),
  );
  // The queue stays open, as a WebSocket follows `error` with `close`.
  socket.addEventListener('error', () => events.push({ type: 'error' }));
  socket.addEventListener('close', ({ code, reason }) => {
    forget();
    // Pushed before the queue is closed, so that the reader still gets the code and the reason.
    events.push({ type: 'close', code, reason });
    events.close();
  });
  return events.iterable;
}
