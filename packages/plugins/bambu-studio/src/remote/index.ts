// Slicing for processes that may start no programs, by one that may.

import {
  createChannelClient,
  createChannelServer,
  type ChannelPort,
  type ProtocolSchemas,
} from '@zorlen/rpc';
import { slicerOptionsSchema } from '@zorlen/runtime';
import { z } from 'zod';
import type { SlicePart } from '../slicing/slice.ts';

const bytes = z.custom<Uint8Array>((value) => value instanceof Uint8Array);

/** Who asks runs model code, so what comes is checked. */
const protocol = {
  hello: z.unknown(),
  calls: {
    slice: {
      args: z.object({
        choices: slicerOptionsSchema.pick({ bambuStudio: true, plate: true, preset: true }),
        parts: z.array(z.object({ stl: bytes, color: z.string().optional() })),
      }),
      result: bytes,
    },
  },
  listens: {},
  notifies: {},
} as const satisfies ProtocolSchemas;

type SliceCall = z.infer<typeof protocol.calls.slice.args>;

/** Slices with the Bambu Studio of this computer. Fails with a `BambuStudioError`'s code and message. */
export type BambuStudioSlicer = (
  choices: SliceCall['choices'],
  parts: readonly SlicePart[],
  signal: AbortSignal,
) => Promise<Uint8Array>;

export function createRemoteSlicer(port: ChannelPort): BambuStudioSlicer {
  // Without a liveness bound: on a busy computer the other process may be silent for minutes, and slices again after it.
  const channel = createChannelClient({ port, protocolSchemas: protocol });
  return (choices, parts, signal) =>
    channel.call('slice', { choices, parts: [...parts] }, { signal });
}

/** Starts nothing until it is asked, and until programs can be found. */
export function serveBambuStudio(port: ChannelPort, programsReady: Promise<void>): void {
  createChannelServer({
    port,
    sessionKey: 'bambu-studio',
    hello: {},
    protocolSchemas: protocol,
    impl: {
      async call(_context, _name, args, signal) {
        await programsReady;
        const { sliceFor } = await import('../slicing/slice-for.ts');
        const { choices, parts } = args as SliceCall;
        return sliceFor(choices, parts, signal);
      },
    },
  });
}
