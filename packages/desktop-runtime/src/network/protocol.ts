import type { ProtocolSchemas } from '@zorlen/rpc';
import { z } from 'zod';

const bytes = z.custom<Uint8Array<ArrayBuffer>>((value) => value instanceof Uint8Array);

const socketEvent = z.discriminatedUnion('type', [
  z.object({ type: z.literal('open') }),
  z.object({ type: z.literal('message'), data: z.union([z.string(), bytes]) }),
  z.object({ type: z.literal('error') }),
  z.object({ type: z.literal('close'), code: z.number(), reason: z.string() }),
]);

export type SocketEvent = z.infer<typeof socketEvent>;

/** The kernel host that asks runs model code, so what it sends is checked. */
export const networkProtocol = {
  hello: z.unknown(),
  calls: {
    /** Redirects are answers like others. */
    get: {
      args: z.object({ url: z.url() }),
      result: z.object({
        status: z.number(),
        statusText: z.string(),
        headers: z.array(z.tuple([z.string(), z.string()])),
        body: bytes,
      }),
    },
  },
  listens: {
    /** Opens a WebSocket, which closes when nobody listens any more. */
    socket: { args: z.object({ id: z.string(), url: z.url() }), event: socketEvent },
  },
  notifies: {
    send: z.object({ id: z.string(), data: z.string() }),
  },
} as const satisfies ProtocolSchemas;
