import { codeOf } from '@zorlen/core';
import { createChannelClient, type ChannelPort } from '@zorlen/rpc';
import type { RegisteredModule, WorkerFileSystem } from '@zorlen/runtime';
import { remoteBundlerProtocol, type SentBundle } from './protocol.ts';

/** Has models bundled by whoever serves the port, as long as somebody does. */
export function createRemoteBundler(
  port: ChannelPort,
): NonNullable<WorkerFileSystem['bundleSources']> {
  // Without a liveness bound: on a busy computer the other process may be silent for minutes, and bundles again after it.
  // It ends a bundler that hangs.
  const channel = createChannelClient({ port, protocolSchemas: remoteBundlerProtocol });
  const sent = new Map<string, RegisteredModule>();

  return async ({ modules, ...request }, signal) => {
    try {
      for (const [name, module] of modules) {
        if (sent.get(name) === module) continue;
        channel.notify('module', { name, module });
        sent.set(name, module);
      }
      return textsOf(await channel.call('bundle', request, { signal }));
    } catch (error) {
      if (codeOf(error) === 'CHANNEL_CLOSED') return undefined;
      throw error;
    }
  };
}

function textsOf(bundle: SentBundle) {
  if (!bundle.success) return bundle;
  const decoder = new TextDecoder();
  const { code, sourceMap } = bundle;
  return { ...bundle, code: decoder.decode(code), sourceMap: decoder.decode(sourceMap) };
}
