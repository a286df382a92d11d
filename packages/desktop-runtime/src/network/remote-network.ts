/*
 * Offers `fetch` and WebSockets that open no connection here but pass over one channel to the
 * other end of a port. A fetch becomes one `get` call for each address on its way, and redirects
 * are followed on this side. A socket becomes a subscription whose events are dispatched again
 * here, while its texts go out as notifications. An id made on this side joins the two directions.
 */
import { randomUuid } from '@zorlen/core';
import { createChannelClient, type ChannelClient, type ChannelPort } from '@zorlen/rpc';
import type { LentNetwork } from '@zorlen/runtime/kernel-services';
import { networkProtocol, type SocketEvent } from './protocol.ts';

type NetworkChannel = ChannelClient<typeof networkProtocol>;

const MAX_MESSAGE_BYTES = 2 ** 30; // the remote engine sends an exported file as one message
const MAX_REDIRECTS = 20; // as many as `fetch` follows

/** Reaches known addresses through whoever serves the port. */
export function createRemoteNetwork(port: ChannelPort): LentNetwork {
  // Both limits are the same, so that a single message may use up the whole allowance.
  const channel = createChannelClient({
    port,
    protocolSchemas: networkProtocol,
    streamFlowControl: { maxFrameBytes: MAX_MESSAGE_BYTES, maxOwnedBytes: MAX_MESSAGE_BYTES },
  });
  return {
    fetch: (input, options) => get(channel, new Request(input, options)),
    openWebSocket: (url) => new RemoteWebSocket(channel, url) as unknown as WebSocket,
  };
}

/**
 * The other end returns redirects unfollowed, and following them here sends each new address
 * through its check. Only the address travels, without the headers of the request.
 */
async function get(channel: NetworkChannel, request: Request): Promise<Response> {
  const { method, redirect, signal } = request;
  if (method !== 'GET') throw new TypeError(`Kernels only read, so no ${method} request is sent.`);
  let { url } = request;
  // The first request isn't a redirect, so 20 redirects make up to 21 calls before the error.
  for (let redirects = 0; redirects <= MAX_REDIRECTS; redirects += 1) {
    const { body, ...answer } = await channel.call('get', { url }, { signal });
    // A `Response` with a status such as 204 or 304 throws if it is given a body, even an empty
    // one, so no bytes become null.
    const response = new Response(body.length > 0 ? body : null, answer);
    const location = response.headers.get('location');
    const isRedirect = answer.status >= 300 && answer.status < 400 && location !== null;
    if (!isRedirect || redirect === 'manual') return response;
    url = new URL(location, url).href;
  }
  throw new TypeError(`${request.url} redirects without end.`);
}

/** As much of a WebSocket as kernels use. */
class RemoteWebSocket extends EventTarget {
  readyState: number = WebSocket.CONNECTING;
  readonly #id = randomUuid();
  readonly #channel: NetworkChannel;
  readonly #closing = new AbortController();

  constructor(channel: NetworkChannel, url: URL) {
    super();
    this.#channel = channel;
    // Nobody awaits this, so `#follow` turns its failures into events instead of rejecting.
    void this.#follow(url);
  }

  /**
   * Callers wait for `open` first, since the other end drops texts for a socket that isn't open.
   */
  send(data: string): void {
    this.#channel.notify('send', { id: this.#id, data });
  }

  /**
   * The state changes at once, without waiting for an answer. Aborting ends the subscription, on
   * which the other end closes the real socket.
   */
  close(): void {
    this.readyState = WebSocket.CLOSED;
    this.#closing.abort();
  }

  /**
   * A refused address or a lost channel ends up in the catch, and listeners see the pair of events
   * that a failed WebSocket gives, `error` before `close`.
   */
  async #follow({ href: url }: URL): Promise<void> {
    const { signal } = this.#closing;
    try {
      const events = this.#channel.listen('socket', { id: this.#id, url }, { signal });
      for await (const event of events) this.#tell(event);
    } catch {
      this.#tell({ type: 'error' });
      this.#tell({ type: 'close', code: 1006, reason: '' }); // as after any connection that was cut
    }
  }

  /**
   * The state is set before the event is dispatched, so that a listener that reads `readyState`
   * finds the new one.
   */
  #tell(event: SocketEvent): void {
    switch (event.type) {
      case 'open':
        this.readyState = WebSocket.OPEN;
        return void this.dispatchEvent(new Event('open'));
      case 'message': {
        const data = typeof event.data === 'string' ? event.data : event.data.buffer;
        return void this.dispatchEvent(new MessageEvent('message', { data }));
      }
      case 'error':
        return void this.dispatchEvent(new Event('error'));
      case 'close':
        this.readyState = WebSocket.CLOSED;
        return void this.dispatchEvent(new CloseEvent('close', event));
    }
  }
}
