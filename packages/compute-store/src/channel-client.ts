/*
 * Turns calls on a compute store into messages over a port. A put first sends its contents in
 * pieces and then its entries without their bytes, both under one number, by which the other end
 * joins them. The sessions of a client share the channel and the count of puts; what each has of
 * its own is the flag that it is closed.
 */
import { createChannelClient, type ChannelPort } from '@zorlen/rpc';
import type {
  ComputeEngine,
  ComputePutAnswer,
  ComputePutRequest,
  ComputeStoreControl,
} from '@zorlen/runtime/compute';
import { computeStoreProtocol } from './channel-protocol.ts';
import { piecesOf } from './content-pieces.ts';

export interface ComputeStoreClient {
  /** Always opens the workspace for which the port was made. */
  readonly store: ComputeEngine;
  readonly control: ComputeStoreControl;
  dispose(): void;
}

/** Reaches a compute store in another process. */
export function createComputeStoreChannelClient(port: ChannelPort): ComputeStoreClient {
  const channel = createChannelClient({ port, protocolSchemas: computeStoreProtocol });
  let puts = 0;

  const put = async ({
    entries,
    signal,
    ...request
  }: ComputePutRequest): Promise<ComputePutAnswer> => {
    const id = (puts += 1);
    try {
      for (const pieces of piecesOf(entries)) {
        const transfer = pieces.map(({ bytes }) => bytes.buffer);
        // Waits for each answer before the next pieces are cut, so other calls get their turn in
        // between.
        await channel.call('send', { put: id, pieces }, { signal, transfer });
      }
      const listed = entries.map(({ bytes: _bytes, ...entry }) => entry);
      return await channel.call('put', { ...request, put: id, entries: listed }, { signal });
    } catch (error) {
      // After a failure or an abort the pieces that have arrived would stay at the other end, as
      // no later put has this number.
      channel.notify('drop', { put: id });
      throw error;
    }
  };

  const open: ComputeEngine['open'] = async ({ signal }) => {
    const { generation, durable } = await channel.call('open', undefined, { signal });
    let isClosed = false;
    const whileOpen = <Request, Answer>(ask: (request: Request) => Promise<Answer>) => {
      return async (request: Request): Promise<Answer> => {
        if (isClosed) throw new Error('This compute store session is closed.');
        return ask(request);
      };
    };
    return {
      generation,
      durable,
      get: whileOpen(({ signal, ...request }) => channel.call('get', request, { signal })),
      put: whileOpen(put),
      pin: whileOpen(({ signal, ...request }) => channel.call('pin', request, { signal })),
      // Not wrapped in whileOpen, so that a retention can be released after the session was
      // closed.
      release: ({ signal, ...request }) => channel.call('release', request, { signal }),
      close() {
        // Nothing is sent; the session at the other end closes with the channel.
        isClosed = true;
      },
    };
  };

  return {
    store: { open },
    control: {
      inspect: ({ signal } = {}) => channel.call('inspect', undefined, { signal }),
      clear: ({ signal } = {}) => channel.call('clear', undefined, { signal }),
      collect: ({ signal } = {}) => channel.call('collect', undefined, { signal }),
    },
    dispose: () => channel.close(),
  };
}
