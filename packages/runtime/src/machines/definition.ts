/*
 * Turns a driver's definition into a factory for the provider that the host lists. defineMachine
 * checks the definition, builds a plain manifest without the control schemas and keeps a bounded
 * copy; each call of the factory then hands out a frozen clone with the full definition attached.
 * The functions and schemas thus stay with the definition, while the provider itself holds only
 * data. providerWireValue checks such a provider's outer shape again and copies it for use across
 * a port.
 */
import { cloneBoundedJson, deepFreeze, isPlainRecord, type JsonValue } from '@zorlen/core';
import type {
  ConfigurationDefinition,
  ConfigurationManifest,
} from '../configuration/define-configuration.ts';
import {
  attachRuntimePluginDefinition,
  attachRuntimePluginFactoryOptions,
  type CapabilityFactory,
} from '../plugins/plugin-capabilities.ts';
import type { DeclaredControl } from './actions.ts';
import type { MachineDiscoveryEvent, MachineEndpoint } from './discovery.ts';
import {
  parseMachineManifest,
  providerLimits,
  type DeclaredMachineManifest,
  type MachineAction,
  type MachineHold,
  type MachineManifest,
} from './manifest.ts';
import type { MachineConnectionServices, MachineDiscoveryServices } from './services.ts';
import type { MachineConnectInput, MachineSession } from './session.ts';

export interface DiscoveryInput {
  /** The checked values of the binding configuration. */
  readonly configuration: JsonValue;
  /** The address that a person entered. */
  readonly endpoint?: MachineEndpoint;
  readonly signal: AbortSignal;
}

/** What a driver's manifest says, with the schemas that its controls check their parameters with. */
export type MachineDriverManifest = Omit<DeclaredMachineManifest, 'actions' | 'holds'> & {
  /**
   * The schema beside each control is for checking parameters in the driver. machineManifestOf
   * takes it out, as the listed manifest is plain data.
   */
  readonly actions: readonly (MachineAction & DeclaredControl)[];
  readonly holds: readonly (MachineHold & DeclaredControl)[];
};

/** One type of machine with its driver. */
export interface MachineDefinition {
  readonly id: string;
  readonly name: string;
  readonly version: string;
  readonly vendor: string;
  readonly manifest: MachineDriverManifest;
  /** What starting a job takes. */
  readonly submissionConfiguration: ConfigurationDefinition;
  /** What finding and binding takes. */
  readonly bindingConfiguration: ConfigurationDefinition;
  /** What a person may save for this type of machine. */
  readonly settingsConfiguration?: ConfigurationDefinition;
  /** Runs until it has listened long enough or the signal aborts. */
  discover(
    input: DiscoveryInput,
    services: MachineDiscoveryServices,
  ): AsyncIterable<MachineDiscoveryEvent>;
  connect(input: MachineConnectInput, services: MachineConnectionServices): Promise<MachineSession>;
}

/** A provider as the host lists it. */
export interface MachineProviderDescriptor {
  readonly id: string;
  readonly name: string;
  readonly version: string;
  readonly protocolVersion: 2;
  readonly vendor: string;
  readonly manifest: MachineManifest;
  readonly bindingConfiguration: ConfigurationManifest;
  readonly settingsConfiguration?: ConfigurationManifest;
}

export type MachineProvider = MachineProviderDescriptor;

/** Declares a driver. Faults are thrown at once, so that a wrong one never loads. */
export function defineMachine(
  definition: MachineDefinition,
): CapabilityFactory<never, MachineProvider> {
  // Has to run before the members are read: a missing configuration would otherwise fail below
  // with a bare property error instead of a clear message.
  assertDefinition(definition);
  const { manifest, submissionConfiguration, bindingConfiguration, settingsConfiguration } =
    definition;
  if (manifest.jobs.type === 'supported') assertAccepted(manifest.jobs.accepts);
  const { id, name, version, vendor } = definition;
  // Built once and cloned, so the factory works from this copy and not from the driver's own
  // objects. Without a settings configuration the key is absent.
  const owned = cloneBoundedJson<MachineProvider>(
    {
      id,
      name,
      version,
      protocolVersion: 2,
      vendor,
      manifest: machineManifestOf(manifest, submissionConfiguration.manifest),
      bindingConfiguration: bindingConfiguration.manifest,
      ...(settingsConfiguration && { settingsConfiguration: settingsConfiguration.manifest }),
    },
    providerLimits,
  );
  // Each call clones the copy again, so providers share no objects and freezing one leaves the
  // kept copy alone. The definition is reached through a callback instead of being a member of the
  // data.
  return attachRuntimePluginFactoryOptions((options) => {
    if (options !== undefined) {
      throw new TypeError(`Machine "${id}" does not accept options.`);
    }
    const provider = attachRuntimePluginDefinition(structuredClone(owned), () => definition);
    return deepFreeze(provider);
  }, false);
}

/** The manifest that the host lists and sessions are opened with: the driver's, and its form for jobs. */
export function machineManifestOf(
  { actions, holds, jobs, ...manifest }: MachineDriverManifest,
  submission: ConfigurationManifest,
): MachineManifest {
  // The submission form is added only for a machine that takes jobs. Parsing comes last, so it
  // also checks the parts put together here.
  return parseMachineManifest({
    ...manifest,
    actions: actions.map(({ schema: _schema, ...action }) => action),
    holds: holds.map(({ schema: _schema, ...hold }) => hold),
    jobs: jobs.type === 'supported' ? { ...jobs, submission } : jobs,
  });
}

/**
 * The types don't bind a driver written in plain JavaScript, so the members are checked again when
 * it runs.
 */
function assertDefinition(definition: MachineDefinition): void {
  if (!isPlainRecord(definition)) throw new TypeError('defineMachine: expected a definition.');
  for (const key of ['id', 'name', 'version', 'vendor'] as const) {
    assertIdentity(definition[key], key);
  }
  for (const key of ['discover', 'connect'] as const) {
    if (typeof definition[key] !== 'function') {
      throw new TypeError(`defineMachine: ${key} must be a function.`);
    }
  }
  for (const key of ['submissionConfiguration', 'bindingConfiguration'] as const) {
    // The optional chaining lets a missing configuration end in this message too.
    if (!isPlainRecord(definition[key]?.manifest)) {
      throw new TypeError(`defineMachine: ${key} must be made by defineConfiguration.`);
    }
  }
}

function assertAccepted(
  accepts: (DeclaredMachineManifest['jobs'] & { type: 'supported' })['accepts'],
): void {
  // From 1 to 32 containers pass; an empty list and one of 33 both stop here.
  if (accepts.length < 1 || accepts.length > 32) {
    throw new TypeError('defineMachine: a job-capable machine accepts at least one container.');
  }
  const contracts = new Set<string>();
  for (const { contract, mediaType, requiredMembers } of accepts) {
    assertIdentity(contract.id, 'accepts.contract.id');
    assertIdentity(mediaType, 'accepts.mediaType');
    // Version 1.5 fails as it is no integer, and 0 as it is below 1. An empty list of required
    // members is fine, but a name listed twice makes the set smaller than the list and is refused.
    if (
      !Number.isSafeInteger(contract.version) ||
      contract.version < 1 ||
      !requiredMembers.every(isCanonicalArchiveMember) ||
      new Set(requiredMembers).size !== requiredMembers.length
    ) {
      throw new TypeError('defineMachine: accepted container is invalid.');
    }
    // The media type isn't part of the key: gcode@1 can't be accepted twice under different media
    // types, while gcode@1 and gcode@2 can stand side by side.
    const key = `${contract.id}@${contract.version}`;
    if (contracts.has(key)) {
      throw new TypeError(`defineMachine: duplicate accepted contract ${key}.`);
    }
    contracts.add(key);
  }
}

/** Whether an archive can hold a member under this name, and only one of this name. */
export function isCanonicalArchiveMember(name: string): boolean {
  // A name such as a/b.txt passes. The names /a, a//b and a/ each contain an empty segment and
  // fail, as do ../a and the empty name. Backslashes are refused, so the slash is the only
  // separator, and a lone surrogate is refused because it can't be written as UTF-8.
  return (
    name.length <= 512 &&
    name.isWellFormed() &&
    !/[\\\u0000-\u001f\u007f]/.test(name) &&
    name.split('/').every((segment) => !['', '.', '..'].includes(segment))
  );
}

function assertIdentity(value: unknown, name: string): void {
  // Either one character that isn't white space, or two such characters with up to 254 between
  // them, which makes 256 at most. The dot matches no line break, so the text stays on one line.
  if (typeof value !== 'string' || !/^\S(?:.{0,254}\S)?$/.test(value) || !value.isWellFormed()) {
    throw new TypeError(`defineMachine: ${name} must be a text of 1 to 256 characters.`);
  }
}

/**
 * Both the list of allowed keys and the order in which providerWireValue puts them.
 */
const providerKeys = [
  'id',
  'name',
  'version',
  'protocolVersion',
  'vendor',
  'manifest',
  'bindingConfiguration',
  'settingsConfiguration',
] as const;

/** The plain value of a provider, for those on the other side of a port. */
export function providerWireValue(value: unknown): MachineProviderDescriptor {
  // Typed as never, so that it can stand where a value is expected. The message is a fixed code
  // that tells nothing about the value.
  const refuse = (): never => {
    throw new TypeError('INVALID_MACHINE_PROVIDER_DESCRIPTOR');
  };
  if (!isPlainRecord(value)) return refuse();
  const keys: readonly string[] = providerKeys;
  if (Object.getOwnPropertyNames(value).some((key) => !keys.includes(key))) refuse();
  const plain = providerKeys.flatMap((key) => {
    // Reads the property's descriptor instead of the property, so a getter is never run.
    const member = Object.getOwnPropertyDescriptor(value, key);
    // Only the settings may be missing or undefined, and then the key is left out. A getter there
    // isn't taken for a missing value: it goes on to the next check and is refused.
    if (key === 'settingsConfiguration' && member?.value === undefined && !member?.get) return [];
    if (!member?.enumerable || !('value' in member)) return refuse();
    return [[key, member.value as unknown]] as const;
  });
  // Only the outer object is new; the members are the same objects as in the value given.
  return Object.fromEntries(plain) as unknown as MachineProviderDescriptor;
}
