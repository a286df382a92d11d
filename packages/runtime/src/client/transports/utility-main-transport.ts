import { wrapMessagePortMain, type MainMessagePort } from '@zorlen/rpc';
import { createChannelTransport, type ChannelTransportOptions } from './channel-transport.ts';
import type { ExchangeAbortWord, RuntimeTransport } from './runtime-transport.ts';

/** For a utility process that the main process has handed the port of a kernel host. */
export function utilityMainTransport({
  port,
  exchangeAbortWord,
  release,
  subscribeHostExit,
}: Pick<ChannelTransportOptions, 'subscribeHostExit'> & {
  readonly port: MainMessagePort;
  readonly exchangeAbortWord?: ExchangeAbortWord;
  /** Tells the main process that the host isn't needed any more. */
  readonly release: () => void;
}): RuntimeTransport {
  return createChannelTransport({
    port: wrapMessagePortMain(port, { label: 'runtime-utility' }),
    label: 'utility:client',
    exchangeAbortWord,
    release,
    subscribeHostExit,
  });
}
