import { assertSafeSource, readModule, requestModule } from '../module-download.ts';
import { intentOf } from './intents.ts';
import type { ImportAttributes, LoadedSource, RemoteSource } from './source-resolution.ts';

const remoteMaximumBytes = 16 * 1024 * 1024; // far above any module, and small enough to hold
const remoteTimeoutMilliseconds = 15_000;

export function resolveRemoteModule(url: URL, attributes?: ImportAttributes): RemoteSource {
  assertSafeSource(url.href);
  const intent = intentOf(url.pathname, attributes, 'script'); // "/three@0.180.0" has no extension
  return { kind: 'remote', id: url.href, url: url.href, intent };
}

export async function loadRemoteModule(
  { url, intent }: RemoteSource,
  signal: AbortSignal,
): Promise<LoadedSource> {
  const timeout = AbortSignal.timeout(remoteTimeoutMilliseconds);
  const response = await requestModule(url, AbortSignal.any([signal, timeout]));
  const module = await readModule(response, url, {
    maximumBytes: remoteMaximumBytes,
    excess: `Remote module '${url}' exceeds ${remoteMaximumBytes} bytes.`,
    failure: `Failed to fetch '${url}':`,
  });
  // A redirect moves the module's own imports along.
  return { contents: module.contents, intent, resolveDirectory: module.url };
}
