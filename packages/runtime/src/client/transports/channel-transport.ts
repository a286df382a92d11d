/*
 * Wraps a channel client in a RuntimeTransport and works out why it closed. Greeting failures,
 * port closure, host exit and timeout termination compete to settle one `closed` promise, and the
 * first record stands. The handshake starts at creation, so `open` just hands out its result.
 */
import { after } from '@zorlen/core';
import { ChannelClosedError, createChannelClient, type ChannelPort } from '@zorlen/rpc';
import type { HostExitRecord } from '@zorlen/types';
import {
  runtimeDocumentProtocolSchemas,
  validateProtocolHeader,
} from '../../contracts/document-protocol/protocol.ts';
import type { RuntimeMemoryHandle } from '../../contracts/memory-handle.ts';
import type {
  ExchangeAbortWord,
  HostExitDetail,
  RuntimeChannel,
  RuntimeCloseRecord,
  RuntimeTransport,
} from './runtime-transport.ts';

export interface ChannelTransportOptions {
  readonly port: ChannelPort;
  readonly label: string;
  readonly memoryHandle?: RuntimeMemoryHandle;
  readonly exchangeAbortWord?: ExchangeAbortWord | undefined;
  /** Lets go of the host, which ends it. */
  readonly release?: ((reason: string) => void) | undefined;
  /** Tells once how the host ended. */
  readonly subscribeHostExit?: ((listener: (exit: HostExitRecord) => void) => void) | undefined;
}

/** The main process tells of an exit when it has the host's last words, a little after the port closed. */
const exitNoticeWait = 2000;

/** The transport over the port that a kernel host serves. */
export function createChannelTransport(options: ChannelTransportOptions): RuntimeTransport {
  const { port, label, memoryHandle, exchangeAbortWord, release, subscribeHostExit } = options;
  // Without a liveness bound: native work may keep a healthy host silent for minutes.
  const channel = createChannelClient({ port, protocolSchemas: runtimeDocumentProtocolSchemas });
  const closed = Promise.withResolvers<RuntimeCloseRecord>();
  // Read when the exit is heard, so an exit before the greeting succeeds is told as a failed
  // start.
  let phase: HostExitDetail['phase'] = 'startup';
  let farewell: string | undefined;

  // Settles before it closes the channel, so that the closing can't put a vaguer record in place
  // of this one.
  const end = (record: RuntimeCloseRecord): void => {
    closed.resolve(record);
    channel.close();
  };
  const greet = async (): Promise<RuntimeChannel> => {
    try {
      validateProtocolHeader(await channel.ready);
      phase = 'session';
      return channel;
    } catch (error) {
      // A channel that closed during the greeting is left to onClose, which gives the exit notice
      // time to arrive. Ending here would settle `closed` as a wire failure at once.
      if (!(error instanceof ChannelClosedError)) end({ cause: 'wire-failure', error });
      throw error;
    }
  };
  const greeted = greet();
  // Keeps an early failure from counting as an unhandled rejection before `open` is called.
  greeted.catch(() => undefined); // whoever opens the transport hears of it

  channel.onClose((info) => {
    // Kept for the exit notice, which carries no reason of its own.
    if (info.code === 'PEER_CLOSED') farewell = info.reason;
    const record = { cause: 'wire-failure', error: new ChannelClosedError(info) } as const;
    // With a subscription, an exit heard within 2000 ms beats this record; without one there is
    // nothing to wait for.
    after(subscribeHostExit ? exitNoticeWait : 0, () => closed.resolve(record));
  });
  subscribeHostExit?.((exit) => end(hostExitOf(exit, { phase, reason: farewell })));

  return {
    label,
    ...(memoryHandle && { memoryHandle }),
    ...(exchangeAbortWord && { exchangeAbortWord }),
    open: () => greeted,
    async takeBytes({ key, bytes }) {
      channel.notify('binaryMaterialised', { key });
      return bytes;
    },
    closed: closed.promise,
    operationTimeoutRecovery: release
      ? {
          kind: 'terminable',
          // The later exit of the released host no longer changes the record, as `closed` is
          // already settled here.
          terminate() {
            release('operation-timeout');
            end({ cause: 'operation-timeout' });
          },
        }
      : { kind: 'unsupported' },
    async close() {
      channel.close();
      release?.('client-terminated');
    },
  };
}

function hostExitOf(
  { exitCode, released, stderrTail, exceeded }: HostExitRecord,
  {
    phase,
    reason,
  }: { readonly phase: HostExitDetail['phase']; readonly reason?: string | undefined },
): RuntimeCloseRecord {
  // An exit code of 0 is kept; null is left out and reads as `unknown` in the message.
  return {
    cause: 'host-exit',
    phase,
    ...(exitCode !== null && { exitCode }),
    ...(reason !== undefined && { reason }),
    released,
    ...(stderrTail !== undefined && { stderrTail }),
    ...(exceeded && { exceeded }),
  };
}
