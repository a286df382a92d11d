/*
 * Turns the page's calls about kernel hosts into messages on the bridge. Ports take another way:
 * they are relayed under two tags, which the page gets as `relayTag`.
 */
import { bridge } from '@zorlen/desktop-shell/page';
import { relayBridgePorts } from '@zorlen/rpc';
import type { RuntimeBridge } from '@zorlen/runtime/client';
import {
  runtimeAbortChannel,
  runtimeConnectChannel,
  runtimeHostExitTag,
  runtimePortTag,
  runtimeReleaseChannel,
} from '@zorlen/types';

/** Lets the page's scripts ask for kernel hosts, as the global `zorlen`. */
export function exposeRuntimeBridge(): void {
  const relayTag = Object.freeze({ runtime: runtimePortTag, hostExit: runtimeHostExitTag });
  // The relays are there before the page gets `requestRuntimePort`, so no port can be asked for
  // that nobody would pass on.
  for (const tag of Object.values(relayTag)) relayBridgePorts(tag, bridge);
  bridge.expose('zorlen', {
    relayTag,
    requestRuntimePort: (requestId, context) =>
      bridge.send(runtimeConnectChannel, { requestId, context }),
    releaseRuntimeHost: (hostId, reason) => bridge.send(runtimeReleaseChannel, { hostId, reason }),
    exchangeAbortWord: (hostId, current, next) =>
      bridge.send(runtimeAbortChannel, { hostId, current, next }),
  } satisfies RuntimeBridge);
  bridge.expose('__QIV_SHELL_DEBUG', bridge.debug);
}
