import { isPlainRecord } from '@zorlen/core';
import { resolveRuntimePluginDefinition } from '@zorlen/runtime';
import {
  providerWireValue,
  type MachineDefinition,
  type MachineProvider,
  type MachineProviderDescriptor,
} from '@zorlen/runtime/machines';
import { MachineError } from '../machine-error.ts';

/** The drivers that this host has. They are loaded before the first machine is looked for or entered. */
export class Providers {
  readonly #load: () => Promise<readonly MachineProvider[]>;
  #loading: Promise<void> | undefined;
  #list: readonly MachineProvider[] = [];
  readonly #definitions = new Map<string, Promise<MachineDefinition>>();

  constructor(load: () => Promise<readonly MachineProvider[]>) {
    this.#load = load;
  }

  /** Loads the drivers, once for all who ask. After a failure, the next one tries again. */
  load(): Promise<void> {
    this.#loading ??= this.#enter();
    return this.#loading;
  }

  async #enter(): Promise<void> {
    try {
      this.#list = await this.#load();
    } catch (error) {
      this.#loading = undefined;
      throw error;
    }
  }

  /** What others are told of the drivers. */
  async describe(): Promise<readonly MachineProviderDescriptor[]> {
    await this.load();
    return this.#list.map(providerWireValue);
  }

  find(providerId: string): MachineProvider | undefined {
    return this.#list.find(({ id }) => id === providerId);
  }

  require(providerId: string): MachineProvider {
    const provider = this.find(providerId);
    if (!provider) throw new MachineError('MACHINE_PROVIDER_UNAVAILABLE');
    return provider;
  }

  /** Loads the code of a driver when it is needed first. */
  definitionOf(providerId: string): Promise<MachineDefinition> {
    return this.#definitions.getOrInsertComputed(providerId, async () => {
      try {
        return await resolveDefinition(this.require(providerId));
      } catch (error) {
        this.#definitions.delete(providerId);
        throw error;
      }
    });
  }
}

async function resolveDefinition(provider: MachineProvider): Promise<MachineDefinition> {
  const definition = await resolveRuntimePluginDefinition<MachineDefinition>('machine', provider);
  const { bindingConfiguration, submissionConfiguration, settingsConfiguration } = definition;
  const isSound =
    hasSchema(bindingConfiguration) &&
    hasSchema(submissionConfiguration) &&
    (settingsConfiguration === undefined || hasSchema(settingsConfiguration)) &&
    isPlainRecord(definition.manifest) &&
    Array.isArray(definition.manifest.actions) &&
    Array.isArray(definition.manifest.holds) &&
    typeof definition.discover === 'function' &&
    typeof definition.connect === 'function';
  if (!isSound) throw new MachineError('MACHINE_PROVIDER_DEFINITION_INVALID');
  return definition;
}

const hasSchema = (configuration: { readonly schema?: unknown } | undefined) =>
  typeof configuration?.schema === 'object' && configuration.schema !== null;

export interface BindingNeeds {
  /** A person has to enter the machine's access code. */
  readonly code: boolean;
  /** The machine's services whose certificates are pinned. It works without that of its camera. */
  readonly services: readonly (Service & { readonly isCamera: boolean })[];
}

type Service = NonNullable<MachineProvider['manifest']['connection']['services']>[number];

/** What binding a machine takes. A simulated one needs nothing. */
export function bindingNeeds(providers: Providers, providerId: string): BindingNeeds {
  const { manifest } = providers.require(providerId);
  const { credential, transport, services = [] } = manifest.connection;
  const isReal = manifest.simulated !== true;
  const cameras = manifest.components.filter(({ kind }) => kind === 'camera').map(({ id }) => id);
  return {
    code: isReal && credential === 'secret',
    services:
      isReal && transport === 'network'
        ? services.map((service) => ({ ...service, isCamera: cameras.includes(service.id) }))
        : [],
  };
}
