/*
 * Makes a callable plug-in out of a package's definition. Each call passes through
 * `parsePluginInvocation`, which checks the options against the definition, then `expandPreset`,
 * which calls the factory behind each path of the chosen preset, and ends in
 * `createPluginInstance`. The definition is the only state that calls share, and it is read anew
 * each time. Names from callers and presets are looked up among own fields only, so 'toString' is
 * never found by inheritance.
 */
import { getOwn, isPlainRecord, type PlainRecord } from '@zorlen/core';
import { hide, pluginAbi, pluginFactorySymbol } from './hidden-markers.ts';
import {
  runtimePluginFactoryAcceptsOptions,
  runtimePluginKinds,
  type CapabilityFactory,
  type RuntimePluginKind,
} from './plugin-capabilities.ts';
import {
  createPluginInstance,
  type ExpandedCapabilityEntry,
  type PluginInstance,
  type PluginMeta,
} from './plugin-instance.ts';

/** One package's capabilities, and which of them belong together. */
export type PluginDefinition = {
  readonly meta: PluginMeta;
  /** Paths such as "kernels.default", by preset name. Without a name, callers get the preset "default". */
  readonly presets: Readonly<Record<string, readonly string[]>>;
} & { readonly [Kind in RuntimePluginKind]?: Readonly<Record<string, CapabilityFactory>> };

/** Calling it selects a preset and hands each capability its options. */
export interface PluginFactory<Definition extends PluginDefinition = PluginDefinition> {
  (options?: PluginInvocation<Definition>): PluginInstance;
  readonly meta: PluginMeta;
}

/**
 * Derived from the definition, so a call can name only declared presets and capabilities, and each
 * capability's options have the type its factory takes.
 */
export type PluginInvocation<Definition extends PluginDefinition> = {
  readonly preset?: keyof Definition['presets'] & string;
} & {
  readonly [Kind in RuntimePluginKind & keyof Definition]?: {
    readonly [Name in keyof Definition[Kind]]?: Definition[Kind][Name] extends CapabilityFactory<
      infer Options
    >
      ? Options
      : never;
  };
};

/**
 * Any other key in a call is refused, so a misspelt kind is told instead of being ignored.
 */
const pluginInvocationOptionKeys: readonly string[] = ['preset', ...runtimePluginKinds];

/** Checks nothing yet: faults of the definition and of the call are told when the factory is called. */
export function definePlugin<const Definition extends PluginDefinition>(
  definition: Definition,
): PluginFactory<Definition> {
  // The options are unknown here because callers without the compiler can pass anything; the cast
  // below gives typed callers their precise signature.
  const factory = (options?: unknown): PluginInstance => {
    const { preset, capabilityOptions } = parsePluginInvocation(definition, options);
    const entries = expandPreset(definition, preset, capabilityOptions);
    return createPluginInstance(definition.meta, preset, entries);
  };
  // `meta` is listed like an ordinary field but can't be reassigned.
  Object.defineProperty(factory, 'meta', { value: definition.meta, enumerable: true });
  return hide(factory, pluginFactorySymbol, pluginAbi) as unknown as PluginFactory<Definition>;
}

type CapabilityOptions = Partial<Record<RuntimePluginKind, PlainRecord>>;

/**
 * Checks from the outside in: the shape, the keys, the preset, then the options of each
 * capability. The preset has to be settled first, since the later checks depend on its paths and
 * their messages name it.
 */
function parsePluginInvocation(
  definition: PluginDefinition,
  options: unknown = {},
): { preset: string; capabilityOptions: CapabilityOptions } {
  const { name } = definition.meta;
  if (!isPlainRecord(options)) throw new TypeError(`${name} plugin options must be an object.`);

  const unknownKey = Object.keys(options).find((key) => !pluginInvocationOptionKeys.includes(key));
  if (unknownKey !== undefined) {
    throw new Error(`${name} received unknown plugin option "${unknownKey}".`);
  }
  // The default replaces undefined only; null goes on to the type check and is refused.
  const { preset = 'default' } = options;
  if (typeof preset !== 'string') throw new TypeError(`${name} plugin preset must be a string.`);
  const selected = getOwn(definition.presets, preset);
  if (selected === undefined) {
    throw new Error(`${name} does not declare plugin preset "${preset}".`);
  }

  const capabilityOptions: CapabilityOptions = {};
  for (const kind of runtimePluginKinds) {
    const byName = options[kind];
    if (byName === undefined) continue;
    if (!isPlainRecord(byName)) {
      throw new TypeError(`${name} preset "${preset}" options for "${kind}" must be an object.`);
    }
    for (const capability of Object.keys(byName)) {
      const refusal = refuseOptions(definition, selected, kind, capability);
      if (refusal !== undefined) throw new Error(`${name} preset "${preset}" ${refusal}`);
    }
    capabilityOptions[kind] = byName;
  }
  return { preset, capabilityOptions };
}

/**
 * Gives the end of a message, to which the caller adds package and preset, or undefined when the
 * options may pass. A missing capability is told before an unselected one.
 */
function refuseOptions(
  definition: PluginDefinition,
  selected: readonly string[],
  kind: RuntimePluginKind,
  name: string,
): string | undefined {
  const path = `${kind}.${name}`;
  const factory = factoryOf(definition, kind, name);
  if (factory === undefined) return `received options for missing capability "${path}".`;
  if (!selected.includes(path)) return `received options for unselected capability "${path}".`;
  // Compared with false itself: a factory that doesn't say whether it takes options is let
  // through.
  if (runtimePluginFactoryAcceptsOptions(factory) === false) {
    return `capability "${path}" does not accept options.`;
  }
  return undefined;
}

function expandPreset(
  definition: PluginDefinition,
  preset: string,
  capabilityOptions: CapabilityOptions,
): ExpandedCapabilityEntry[] {
  const packageName = definition.meta.name;
  // The preset was found during parsing, so the fallback only satisfies the type. Entries keep the
  // order of the paths, and a path listed twice runs its factory twice.
  return (getOwn(definition.presets, preset) ?? []).map((path) => {
    const { kind, name, factory } = parseCapabilityPath(definition, preset, path);
    const options = capabilityOptions[kind] ?? {};
    // The own-field test keeps a capability called 'toString' from being handed the method that
    // every plain object inherits.
    return {
      capability: Object.hasOwn(options, name) ? factory(options[name] as never) : factory(),
      kind,
      path: `${packageName}/${path}`,
      packageName,
    };
  });
}

function parseCapabilityPath(
  definition: PluginDefinition,
  preset: string,
  path: string,
): { kind: RuntimePluginKind; name: string; factory: CapabilityFactory } {
  const packageName = definition.meta.name;
  // Splits at the first dot, so 'kernels.a.b' names 'a.b' of the kind 'kernels'. Without a dot the
  // index is -1; raising it to 0 leaves the kind empty, where a slice to -1 would drop the last
  // letter and read 'kernelsx' as 'kernels'.
  const dot = path.indexOf('.');
  const kind = runtimePluginKinds.find((known) => known === path.slice(0, Math.max(0, dot)));
  if (kind === undefined) {
    throw new Error(
      `${packageName} preset "${preset}" contains unknown capability kind in "${path}".`,
    );
  }
  // A path that ends in its dot gives an empty name, which is then told as a missing capability.
  const name = path.slice(dot + 1);
  const factory = factoryOf(definition, kind, name);
  if (factory === undefined) {
    throw new Error(`${packageName} preset "${preset}" references missing capability "${path}".`);
  }
  return { kind, name, factory };
}

/**
 * An absent kind, an absent name and a value that is no function all count as missing.
 */
function factoryOf(
  definition: PluginDefinition,
  kind: RuntimePluginKind,
  name: string,
): CapabilityFactory | undefined {
  const factory = getOwn(definition[kind] ?? {}, name);
  return typeof factory === 'function' ? factory : undefined;
}
