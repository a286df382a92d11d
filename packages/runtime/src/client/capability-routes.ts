import { isPlainRecord } from '@zorlen/core';
import type { CapabilitiesManifest, CapabilityRoute } from '../contracts/capabilities.ts';
import type { RuntimeContentRequest } from '../contracts/content/content-request.ts';

export interface RouteRequest {
  readonly kernelId?: string;
  /** The route must be able to carry each of these keys. */
  readonly content?: RuntimeContentRequest;
}

/** Exact surfaces first, then the shorter way, then the order of the manifest. */
export function bestRouteFor(
  { routes }: CapabilitiesManifest,
  format: string,
  { kernelId, content = {} }: RouteRequest = {},
): CapabilityRoute | undefined {
  return routes
    .filter(
      (route) =>
        route.targetFormat === format &&
        (kernelId === undefined || route.kernelId === kernelId) &&
        Object.keys(content).every((key) => carries(route, key)),
    )
    .toSorted((first, second) => rankOf(first) - rankOf(second))[0];
}

function carries({ content }: CapabilityRoute, key: string): boolean {
  const properties = content?.schema['properties'];
  return isPlainRecord(properties) && Object.hasOwn(properties, key);
}

function rankOf({ fidelity, transcoderId }: CapabilityRoute): number {
  return (fidelity === 'brep' ? 0 : 2) + (transcoderId === undefined ? 0 : 1);
}
