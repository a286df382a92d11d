import type { CapabilityRegistration } from '../contracts/registrations.ts';
import {
  hide,
  ownValue,
  runtimePluginDefinitionSymbol,
  runtimePluginFactoryAcceptsOptionsSymbol,
} from './hidden-markers.ts';

/** What plug-ins bring, in the order in which their parts are listed. */
export const runtimePluginKinds = [
  'kernels',
  'middleware',
  'bundlers',
  'transcoders',
  'jobs',
  'machines',
] as const;

export type RuntimePluginKind = (typeof runtimePluginKinds)[number];

/** Makes a registration from a capability's options. */
export type CapabilityFactory<
  Options = never,
  Registration extends CapabilityRegistration = CapabilityRegistration,
> = (options?: Options) => Registration;

/** Marks whether a factory takes options. Without the mark they are passed on without question. */
export function attachRuntimePluginFactoryOptions<Factory extends CapabilityFactory>(
  factory: Factory,
  acceptsOptions: boolean,
): Factory {
  return hide(factory, runtimePluginFactoryAcceptsOptionsSymbol, acceptsOptions);
}

export function runtimePluginFactoryAcceptsOptions(factory: object): boolean | undefined {
  const mark = ownValue(factory, runtimePluginFactoryAcceptsOptionsSymbol);
  return typeof mark === 'boolean' ? mark : undefined;
}

/** Gives a registration what it runs, to be loaded by the process that runs it. */
export function attachRuntimePluginDefinition<Registration extends CapabilityRegistration>(
  registration: Registration,
  loader: () => unknown,
): Registration {
  return hide(registration, runtimePluginDefinitionSymbol, loader);
}

/** Loads what a registration runs. The caller names the capability's role and knows its form. */
export async function resolveRuntimePluginDefinition<Implementation>(
  kind: 'kernel' | 'middleware' | 'bundler' | 'transcoder' | 'machine',
  registration: CapabilityRegistration,
): Promise<Implementation> {
  const loader = ownValue(registration, runtimePluginDefinitionSymbol);
  if (typeof loader !== 'function') {
    throw new Error(
      `Runtime plugin '${registration.id}' cannot be used in defineRuntime(): missing worker-owned ${kind} implementation.`,
    );
  }
  return (await loader()) as Implementation;
}
