import { codeOf } from '@zorlen/core';
import { createChannelClient, type ChannelPort } from '@zorlen/rpc';
import type { RegisteredModule, WorkerFileSystem } from '@zorlen/runtime';
import { remoteBundlerProtocol, type SentBundle } from './protocol.ts';

/**
 * Milliseconds of silence after which a bundler hangs. The host then bundles by itself, and hangs visibly. That takes
 * longer and without a network, so a bundler that a busy machine keeps waiting must not count as hanging.
 */
const livenessTimeout = 60_000;

/** Has models bundled by whoever serves the port, as long as somebody does. */
export function createRemoteBundler(
  port: ChannelPort,
): NonNullable<WorkerFileSystem['bundleSources']> {
  const channel = createChannelClient({
    port,
    protocolSchemas: remoteBundlerProtocol,
    livenessTimeout,
    keepaliveGap: 0, // a model that computes for a little longer than that holds up the answers
  });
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
