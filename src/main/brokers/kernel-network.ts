import type { ShellPort } from '@zorlen/desktop-shell';
import { wrapMessagePortMain } from '@zorlen/rpc';
import type { ZooProxyCredentialFrame } from '@zorlen/types';

/** Reaches known addresses for a kernel host at the other end of the port. */
export type ServeKernelNetwork = (
  port: ShellPort,
  engine: () => ZooProxyCredentialFrame | undefined,
) => void;

/** Kernel hosts have no network, since models run there. Where settings name none, kernels need no address either. */
export function createKernelNetwork(
  engineProxy: string | undefined,
  environment: Readonly<Record<string, string>>,
): ServeKernelNetwork | undefined {
  const { QIV_MORPHEX_ENGINES: engines, QIV_CIRCUIT_PARTS: parts } = environment;
  if (!engineProxy && !engines && !parts) return undefined;
  return async (port, engine) => {
    const { isKnownAddress, serveNetwork } = await import('@zorlen/desktop-runtime/kernel-network');
    serveNetwork(wrapMessagePortMain(port), (url) =>
      isKnownAddress(url, { environment, engine: engine() }),
    );
  };
}
