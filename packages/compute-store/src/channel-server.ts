/*
 * Answers the calls of a channel with one workspace of a store. Contents that come by send gather
 * under the number of their put, until that put joins them to its entries and passes them on, or a
 * drop discards them. Reads, puts, pins and releases go to the session opened last, so an open has
 * to come first; inspect, clear and collect go to the control and need none.
 */
import { createChannelServer, type ChannelPort, type ChannelServer } from '@zorlen/rpc';
import type {
  ComputeEngine,
  ComputeStoreControl,
  ComputeStoreSession,
} from '@zorlen/runtime/compute';
import { computeStoreProtocol, type ArgumentsFor } from './channel-protocol.ts';
import { ArrivingContents } from './content-pieces.ts';

export interface ServedComputeStore {
  readonly port: ChannelPort;
  readonly engine: ComputeEngine;
  /** Whatever the other end asks for, it gets this workspace. */
  readonly workspace: string;
  readonly control: ComputeStoreControl;
  /** Asked before each result is stored. Without it, all are. */
  readonly mayStore?: (() => Promise<boolean>) | undefined;
}

type Handlers = {
  readonly [Name in keyof typeof computeStoreProtocol.calls]: (
    args: ArgumentsFor<Name>,
    signal: AbortSignal,
  ) => unknown;
};

/** Lets the process at the other end of the port work with one workspace of a store. */
export function exposeComputeStoreChannel({
  port,
  engine,
  workspace,
  control,
  mayStore,
}: ServedComputeStore): Pick<ChannelServer, 'onClose' | 'dispose'> {
  const arriving = new Map<number, ArrivingContents>();
  let opened: ComputeStoreSession | undefined;
  const session = (): ComputeStoreSession => {
    if (!opened) throw new Error('This compute store session was not opened.');
    return opened;
  };

  const handlers: Handlers = {
    async open(_, signal) {
      // Later calls use this session, even those from sessions that the client opened earlier on
      // this port.
      const { generation, durable } = (opened = await engine.open({ workspace, signal }));
      return { generation, durable };
    },
    async get(args, signal) {
      const value = await session().get({ ...args, signal });
      const entries = value.status === 'ok' ? value.entries : [];
      // Moves the contents to the other end instead of copying them. Answers other than ok have
      // none.
      return { value, transferables: entries.map(({ bytes }) => bytes.buffer) };
    },
    send({ put, pieces }) {
      const contents = arriving.get(put) ?? new ArrivingContents();
      arriving.set(put, contents);
      contents.take(pieces);
    },
    async put({ put, ...request }, signal) {
      // A put without entries sends no pieces, so nothing has arrived for it; with entries, joinTo
      // throws for a content that is missing.
      const contents = arriving.get(put) ?? new ArrivingContents();
      // Taken out before anything waits or fails, so a refused put leaves no contents behind.
      arriving.delete(put);
      if (mayStore && !(await mayStore())) return { status: 'quota' };
      const entries = contents.joinTo(request.entries);
      return session().put({ ...request, entries, signal });
    },
    pin: (args, signal) => session().pin({ ...args, signal }),
    release: (args, signal) => session().release({ ...args, signal }),
    inspect: (_, signal) => control.inspect({ signal }),
    clear: (_, signal) => control.clear({ signal }),
    collect: (_, signal) => control.collect({ signal }),
  };

  const server = createChannelServer({
    port,
    sessionKey: 'compute-store',
    hello: {},
    protocolSchemas: computeStoreProtocol,
    impl: {
      call(_, name, args, signal) {
        // Inherited names such as "toString" would otherwise pass as handlers.
        if (!Object.hasOwn(handlers, name))
          throw new TypeError(`A compute store has no "${name}".`);
        return handlers[name as keyof Handlers](args as never, signal);
      },
      notify(_, name, args) {
        if (name === 'drop') arriving.delete((args as { readonly put: number }).put);
      },
    },
  });
  // The other end may leave without having opened a session.
  server.onClose(() => void opened?.close());
  return server;
}
