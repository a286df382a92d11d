/*
 * Builds a runtime client over a message port. The page's variant first collects the hooks that
 * were registered for the port when it was relayed, then both variants go through
 * createChannelTransport.
 */
import { wrapMessagePort, type ChannelPort } from '@zorlen/rpc';
import { createRuntimeClient } from '../create-runtime-client.ts';
import type { RuntimeClient } from '../runtime-client.ts';
import { createChannelTransport, type ChannelTransportOptions } from './channel-transport.ts';
import {
  takeRuntimeHostAbort,
  takeRuntimeHostExit,
  takeRuntimeHostRelease,
} from './relayed-port.ts';

/** The client of a page, over a port that the main process relayed to it. */
export function utilityRuntimeClient({
  port,
  config,
}: {
  readonly port: MessagePort;
  readonly config?: unknown;
}): RuntimeClient {
  // Taking the hooks uses them up. A second client on the same port, or one on a port that wasn't
  // relayed, gets undefined for them and can't terminate its host after a timeout.
  return createUtilityRuntimeClient({
    origin: 'renderer:client',
    wrappedPort: wrapMessagePort(port, { label: 'runtime-page', copyOnly: true }),
    config,
    exchangeAbortWord: takeRuntimeHostAbort(port),
    release: takeRuntimeHostRelease(port),
    subscribeHostExit: takeRuntimeHostExit(port),
  });
}

export function createUtilityRuntimeClient({
  origin,
  wrappedPort,
  config,
  ...host
}: Pick<ChannelTransportOptions, 'exchangeAbortWord' | 'release' | 'subscribeHostExit'> & {
  readonly origin: string;
  readonly wrappedPort: ChannelPort;
  readonly config?: unknown;
}): RuntimeClient {
  // The hooks are spread first, so that `port` and `label` are set last.
  const transport = createChannelTransport({ ...host, port: wrappedPort, label: origin });
  return createRuntimeClient({ transport, config });
}
