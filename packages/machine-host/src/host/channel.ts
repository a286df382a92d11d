/*
 * Serves the host's answers and feeds over one channel port. Each request is first admitted by its
 * operation name, and the handler of that name then gets the input together with the admission and
 * the signal. Feeds also pass through relay, which ends them when the caller or the admission
 * does.
 */
import { createChannelServer, type ChannelPort, type ChannelServer } from '@zorlen/rpc';
import {
  machinesHello,
  machinesProtocolSchemas,
  type MachineCalls,
  type MachineStreams,
} from '@zorlen/runtime/machines';
import type { Admitted, HostAdmission } from '../admission/authority.ts';
import { relay } from '../directory/directory.ts';

/** How the host answers: one entry for each question of the protocol. */
export type MachineAnswers = {
  readonly [Name in keyof MachineCalls]: (
    input: MachineCalls[Name]['input'],
    caller: Admitted,
  ) => MachineCalls[Name]['result'] | Promise<MachineCalls[Name]['result']>;
};
export type MachineFeeds = {
  readonly [Name in keyof MachineStreams]: (
    input: MachineStreams[Name]['input'],
    caller: Admitted,
  ) => AsyncIterable<MachineStreams[Name]['event']>;
};

export interface MachinesChannelOptions {
  readonly port: ChannelPort;
  /** Throws for an operation that the session may not ask for. */
  readonly admit: (operation: string) => HostAdmission;
  readonly answers: MachineAnswers;
  readonly feeds: MachineFeeds;
}

/**
 * The name is known only at run time, so the casts below fall back on these loose shapes.
 */
type AnyAnswer = (input: unknown, caller: Admitted) => unknown;
type AnyFeed = (input: unknown, caller: Admitted) => AsyncIterable<unknown>;

export function serveMachinesChannel(options: MachinesChannelOptions): ChannelServer {
  const { port, admit, answers, feeds } = options;
  return createChannelServer({
    port,
    sessionKey: 'machines',
    hello: machinesHello,
    protocolSchemas: machinesProtocolSchemas,
    impl: {
      call(_context, name, args, signal) {
        const admission = admit(name); // a name that nobody has is in no grant
        return (answers[name as keyof MachineAnswers] as AnyAnswer)(args, { admission, signal });
      },
      listen(_context, name, args, signal) {
        const caller = { admission: admit(name), signal };
        // An answer is admitted once, but a feed can outlast its admission, so relay checks again
        // for each item.
        return relay((feeds[name as keyof MachineFeeds] as AnyFeed)(args, caller), caller);
      },
    },
  });
}
