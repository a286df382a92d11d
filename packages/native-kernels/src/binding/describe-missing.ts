// Loaded only when a kernel's programs are missing.

import { readManagedPreparation } from '../acquisition/settings.ts';
import type { LocalDeployment } from '../contract.ts';
import { preparationPluginOf } from '../preparation/plugin.ts';
import { downloadBytes, resolveDependency } from '../preparation/resolve.ts';
import { detectHostIndicators, type HostIndicators } from '../variants/host-indicators.ts';
import type { ClosureRequest, UnavailableClosure } from './closure-resolver.ts';

/** Tells how much a preparation would download here, or why there can be none. */
export async function describeMissing({
  deployment,
  dependencies,
}: Pick<ClosureRequest, 'deployment' | 'dependencies'>): Promise<UnavailableClosure> {
  const { selection } = readManagedPreparation(process.env);
  const host = await detectHostIndicators();
  if (deployment.local) return describeLocal(deployment.local, host);
  const plugin = preparationPluginOf(deployment);
  let byteLength = 0;
  for (const dependency of dependencies) {
    const resolution = resolveDependency(plugin, dependency, host, selection);
    if (resolution.status === 'blocked') {
      const { message: detail } = resolution;
      return { status: 'unavailable', reason: 'unsupported-target', byteLength: 0, detail };
    }
    byteLength += downloadBytes(resolution.variant);
  }
  return { status: 'unavailable', reason: 'not-prepared', byteLength };
}

/** Manifests are made with what Linux has. What else is missing is told when somebody asks for the preparation. */
function describeLocal(
  { byteLength }: LocalDeployment,
  host: HostIndicators | undefined,
): UnavailableClosure {
  if (host?.os === 'linux' && host.libc !== 'musl') {
    return { status: 'unavailable', reason: 'not-prepared', byteLength };
  }
  const library = host?.os === 'linux' ? ' with the GNU C library' : '';
  const detail = `Such models need Linux${library}.`;
  return { status: 'unavailable', reason: 'unsupported-target', byteLength: 0, detail };
}
