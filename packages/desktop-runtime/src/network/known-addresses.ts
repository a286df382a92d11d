import { isOnlinePartUrl } from '@zorlen/tscircuit-plugin/part-addresses';
import { remoteEngineUrl } from '@zorlen/zoo-plugin/engine-url';
import type { ZooProxyCredentialFrame } from '@zorlen/types';

export interface NetworkSettings {
  /** The environment of kernel hosts. */
  readonly environment: Readonly<Record<string, string | undefined>>;
  /** How the remote engine is reached now. */
  readonly engine: ZooProxyCredentialFrame | undefined;
}

/** Whether a kernel needs the address, the way that things are set now. */
export function isKnownAddress(url: URL, { environment, engine }: NetworkSettings): boolean {
  const { QIV_CIRCUIT_PARTS: parts, QIV_MORPHEX_ENGINES: engines } = environment;
  if (engine?.token !== undefined) {
    const { origin, pathname } = new URL(remoteEngineUrl(engine.url));
    if (url.origin === origin && url.pathname === pathname) return true;
  }
  if (engines && URL.canParse(engines) && url.href.startsWith(new URL(engines).href)) return true;
  return parts === 'online' && isOnlinePartUrl(url.href);
}
