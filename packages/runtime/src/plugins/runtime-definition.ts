/*
 * Turns what a host declares into four flat lists of registrations: kernels, middleware, bundlers
 * and transcoders. A configured definition first has its configuration parsed and then builds a
 * plain one; from there both forms take the same path. Plug-ins are checked, expanded to entries
 * that know their origin, and merged with the host's own registrations. Configuration that doesn't
 * fit ends in a RuntimeConfigError, while wrong wiring ends in a TypeError or a plain Error that
 * names the culprit where it can.
 */
import { CodedError, messageOf } from '@zorlen/core';
import type { z } from 'zod';
import type {
  BundlerRegistration,
  CapabilityRegistration,
  KernelRegistration,
  TranscoderRegistration,
} from '../contracts/registrations.ts';
import {
  ownValue,
  pluginAbi,
  pluginFactorySymbol,
  pluginInstanceSymbol,
} from './hidden-markers.ts';
import {
  expandedCapabilitiesOf,
  isPluginInstance,
  type ExpandedCapabilityEntry,
  type PluginInstance,
} from './plugin-instance.ts';

/** What a kernel host runs: plainly, or as it follows from a configuration. */
export type RuntimeDefinition<Config extends z.ZodType = z.ZodType> =
  | PlainRuntimeDefinition
  | ConfiguredRuntimeDefinition<Config>;

export interface PlainRuntimeDefinition extends Partial<RuntimeCapabilities> {
  readonly plugins?: readonly PluginInstance[];
}

export interface ConfiguredRuntimeDefinition<Config extends z.ZodType = z.ZodType> {
  readonly configSchema: Config;
  /**
   * Receives the schema's output, so defaults and transforms have been applied by then. What it
   * returns goes through the same checks as a plain definition.
   */
  createRuntime(config: z.output<Config>): PlainRuntimeDefinition | Promise<PlainRuntimeDefinition>;
}

/** The capabilities of a runtime, in the order in which a host considers them. */
export interface RuntimeCapabilities {
  readonly kernels: readonly KernelRegistration[];
  readonly middleware: readonly CapabilityRegistration[];
  readonly bundlers: readonly BundlerRegistration[];
  readonly transcoders: readonly TranscoderRegistration[];
}

/** The runtime's configuration doesn't fit its schema, or there is none for it. */
export class RuntimeConfigError extends CodedError {
  constructor(message: string, options?: ErrorOptions) {
    super('RUNTIME_CONFIG_INVALID', message, options);
  }
}

/** Lets the compiler check a definition where it is written. */
export function defineRuntime<Config extends z.ZodType>(
  definition: RuntimeDefinition<Config>,
): RuntimeDefinition<Config> {
  // Nothing is checked at run time here; plug-ins and ids are examined when the definition is
  // normalized.
  return definition;
}

export async function resolveRuntimeDefinition(
  definition: RuntimeDefinition,
  rawConfig?: unknown,
): Promise<RuntimeCapabilities> {
  // The presence of createRuntime alone tells the two forms apart.
  if ('createRuntime' in definition) {
    const config = await parseConfig(definition.configSchema, rawConfig);
    // Stands outside parseConfig, so an error thrown by createRuntime reaches the caller as it is
    // and not as a RuntimeConfigError.
    return normalizeRuntimeDefinition(await definition.createRuntime(config));
  }
  // Only undefined counts as no configuration: null or an empty object is refused too, rather than
  // being ignored.
  if (rawConfig !== undefined) {
    throw new RuntimeConfigError(
      'Runtime config was supplied, but this runtime does not define configSchema.',
    );
  }
  return normalizeRuntimeDefinition(definition);
}

async function parseConfig(schema: z.ZodType, rawConfig: unknown): Promise<unknown> {
  try {
    // The await has to stay inside the try. If the promise were returned directly, its rejection
    // would bypass the catch and reach the caller unwrapped.
    return await schema.parseAsync(rawConfig);
  } catch (error) {
    throw new RuntimeConfigError(formatConfigError(error), { cause: error });
  }
}

function formatConfigError(error: unknown): string {
  if (!(error instanceof Error)) return 'Invalid runtime config';
  const { issues } = error as Partial<z.ZodError>;
  // Recognizes a validation error by its list of issues, not by its class. A path of ["depth",
  // "cells"] becomes "depth.cells: …"; errors without issues, such as one thrown inside a
  // transform, give their own message.
  const detail = Array.isArray(issues)
    ? issues.map(({ path, message }) => `${path.join('.') || '<root>'}: ${message}`).join('; ')
    : messageOf(error);
  return detail === '' ? 'Invalid runtime config' : `Invalid runtime config: ${detail}`;
}

/** Plug-ins come before what the host supplies directly; ids are unique within each list. */
export function normalizeRuntimeDefinition(
  definition: PlainRuntimeDefinition,
): RuntimeCapabilities {
  const expanded = (definition.plugins ?? []).flatMap((plugin) => {
    // Must come before the expansion, which reads the hidden entries and casts them without a
    // check.
    assertInvokedPlugin(plugin);
    return expandedCapabilitiesOf(plugin);
  });
  // The four lists below pick entries by kind, so jobs and machines would vanish without a word if
  // they weren't refused here.
  refuseHostOwned(expanded);
  const { kernels, middleware, bundlers, transcoders } = definition;
  return {
    kernels: normalizeCapabilityBucket('kernels', expanded, kernels),
    middleware: normalizeCapabilityBucket('middleware', expanded, middleware),
    bundlers: normalizeCapabilityBucket('bundlers', expanded, bundlers),
    transcoders: normalizeCapabilityBucket('transcoders', expanded, transcoders),
  };
}

/**
 * Runs from the most specific mistake to the most general. isPluginInstance also turns down
 * another ABI, but can't say why, so that case is reported before it. A value with no mark at all
 * falls through to the last message.
 */
function assertInvokedPlugin(plugin: unknown): void {
  if (ownValue(plugin, pluginFactorySymbol) !== undefined) {
    const name = String(ownValue(ownValue(plugin, 'meta'), 'name'));
    throw new TypeError(
      `Qiv plugin factory "${name}" was passed to defineRuntime({ plugins }); invoke it as plugin().`,
    );
  }
  const abi = ownValue(plugin, pluginInstanceSymbol);
  if (abi !== undefined && abi !== pluginAbi) {
    throw new TypeError(
      `Qiv plugin ABI mismatch: received ${String(abi)}, but this runtime requires ${pluginAbi}. Align @zorlen/runtime versions.`,
    );
  }
  if (!isPluginInstance(plugin)) {
    throw new TypeError(
      'defineRuntime({ plugins }) accepts invoked Qiv plugin factories such as plugin(), not individual capabilities; put invoked capability factories in kernels, middleware, bundlers, or transcoders.',
    );
  }
}

function refuseHostOwned(expanded: readonly ExpandedCapabilityEntry[]): void {
  // Gathers the origins before throwing, so that one error names all the jobs and machines at
  // once.
  const origins = expanded
    .filter(({ kind }) => kind === 'jobs' || kind === 'machines')
    .map((entry) => {
      const role = entry.kind === 'jobs' ? 'job' : 'machine';
      return `${role} "${entry.capability.id}" from ${describeCapabilityOrigin(entry)}`;
    });
  if (origins.length > 0) {
    throw new TypeError(
      `CAD runtime cannot consume host-owned plugin capabilities: ${origins.join('; ')}. Project the toolkit at the outer host before constructing the four-role CAD runtime.`,
    );
  }
}

interface CapabilityOrigin {
  readonly packageName: string;
  readonly path: string;
}

/**
 * Merges one kind. Since plug-in entries go first, a clash between a plug-in and the host names
 * the plug-in as the first supplier.
 */
function normalizeCapabilityBucket<Registration extends CapabilityRegistration>(
  kind: keyof RuntimeCapabilities,
  expanded: readonly ExpandedCapabilityEntry[],
  direct: readonly Registration[] = [],
): Registration[] {
  const host = { packageName: '<host>', path: `direct.${kind}` };
  const entries = [
    ...expanded.filter((entry) => entry.kind === kind),
    ...direct.map((capability) => ({ capability, ...host })),
  ];
  // Made anew for each kind: a kernel and a middleware may share an id, but two kernels may not,
  // even if they are the same registration listed twice.
  const origins = new Map<string, CapabilityOrigin>();
  for (const { capability, ...origin } of entries) {
    const first = origins.get(capability.id);
    if (first !== undefined) {
      throw new Error(
        `Duplicate runtime ${kind} id "${capability.id}": first supplied by ${describeCapabilityOrigin(first)}; second supplied by ${describeCapabilityOrigin(origin)}.`,
      );
    }
    origins.set(capability.id, origin);
  }
  // The kind tells the form of a registration: its factory stood under that kind.
  return entries.map(({ capability }) => capability as Registration);
}

function describeCapabilityOrigin({ packageName, path }: CapabilityOrigin): string {
  return `${packageName} (${path})`;
}
