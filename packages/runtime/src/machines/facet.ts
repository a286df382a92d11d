/*
 * Turns a route to the machines' host into one function per operation, so callers never handle the
 * channel themselves. Each function awaits `open()`, then hands the client its name, the arguments
 * without the signal, and the signal apart. `opening` holds the shared promise until the channel
 * closes or fails to open. Once `close()` has set `isClosed`, `open()` only rejects.
 */
import { createChannelClient, type ChannelClient, type ChannelPort } from '@zorlen/rpc';
import {
  machineOperationNames,
  machinesProtocolSchemas,
  type MachineCalls,
  type MachinesProtocol,
  type MachineStreams,
} from './protocol.ts';

interface Signalled {
  readonly signal?: AbortSignal | undefined;
}

/** The machines' host as its callers see it. */
export type MachineOperations = {
  readonly [Name in keyof MachineCalls]: (
    input: MachineCalls[Name]['input'] & Signalled,
  ) => Promise<MachineCalls[Name]['result']>;
} & {
  readonly [Name in keyof MachineStreams]: (
    input: MachineStreams[Name]['input'] & Signalled,
  ) => AsyncIterable<MachineStreams[Name]['event']>;
};

export type MachinesFacet =
  | ({ readonly available: true } & MachineOperations)
  | { readonly available: false; readonly reason: string };

/** Whether a transport leads to the machines' host. */
export type MachinesRoute =
  | { readonly available: true; readonly connect: () => ChannelPort | Promise<ChannelPort> }
  | { readonly available: false; readonly reason: string };

export interface LazyMachinesFacet {
  readonly facet: MachinesFacet;
  /** Closes the channel if there is one. Nothing can be asked afterwards. */
  close(): void;
}

/** Opens the channel with the first question; all share it, and a lost one is opened again. */
export function createLazyMachineFacet(
  route: MachinesRoute | undefined,
  transport: string,
): LazyMachinesFacet {
  if (!route?.available) {
    const reason = route?.reason ?? 'unsupported';
    return { facet: Object.freeze({ available: false, reason }), close: () => undefined };
  }
  let isClosed = false;
  let opening: Promise<ChannelClient<MachinesProtocol>> | undefined;

  const open = (): Promise<ChannelClient<MachinesProtocol>> => {
    if (isClosed) return Promise.reject(new Error(`${transport}: machines route is unavailable`));
    if (opening) return opening;
    const own = (async () => {
      const port = await route.connect();
      const client = createChannelClient({ port, protocolSchemas: machinesProtocolSchemas });
      client.onClose(() => {
        // A late close of an earlier channel must not drop the newer one that has taken its place.
        if (opening === own) opening = undefined;
      });
      // `close()` may have run while `connect` was pending; whoever waits then gets a client that
      // is already closed.
      if (isClosed) client.close();
      return client;
    })();
    opening = own;
    // A failed attempt is forgotten, so the next call connects again, while those who share this
    // one still get its error.
    own.catch(() => {
      if (opening === own) opening = undefined;
    });
    return own;
  };

  const operations = machineOperationNames.map((name) => {
    const isStream = Object.hasOwn(machinesProtocolSchemas.listens, name);
    const ask = async ({ signal, ...args }: Signalled) => {
      // A question aborted beforehand opens no channel.
      signal?.throwIfAborted();
      const client = (await open()) as ChannelClient;
      return client.call(name, args, { signal });
    };
    // As a generator it does nothing until somebody iterates, so the channel isn't opened by the
    // call alone.
    const listen = async function* ({ signal, ...args }: Signalled) {
      const client = (await open()) as ChannelClient;
      yield* client.listen(name, args, { signal });
    };
    return [name, isStream ? listen : ask] as const;
  });

  return {
    facet: Object.freeze({
      available: true,
      ...(Object.fromEntries(operations) as unknown as MachineOperations),
    }),
    close() {
      isClosed = true;
      // Also reaches a channel that is still opening; its failure is told to those who asked, not
      // here.
      opening?.then((client) => client.close()).catch(() => undefined);
      opening = undefined;
    },
  };
}
