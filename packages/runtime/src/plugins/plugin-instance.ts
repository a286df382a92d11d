import type { CapabilityRegistration } from '../contracts/registrations.ts';
import {
  expandedPluginCapabilitiesSymbol,
  hide,
  ownValue,
  pluginAbi,
  pluginInstanceSymbol,
} from './hidden-markers.ts';
import { runtimePluginKinds, type RuntimePluginKind } from './plugin-capabilities.ts';

/** An invoked plug-in: the capabilities that one of its presets selects. */
export interface PluginInstance {
  readonly meta: PluginMeta;
  readonly preset: string;
  readonly capabilities: CapabilityBuckets;
}

export interface PluginMeta {
  /** The package's name. */
  readonly name: string;
}

export type CapabilityBuckets = Readonly<
  Record<RuntimePluginKind, readonly CapabilityRegistration[]>
>;

/** One selected capability and where it came from. */
export interface ExpandedCapabilityEntry {
  readonly capability: CapabilityRegistration;
  readonly kind: RuntimePluginKind;
  /** "<package>/<kind>.<name>" */
  readonly path: string;
  readonly packageName: string;
}

/** The entries stand in preset order, and so do the lists of the instance. */
export function createPluginInstance(
  meta: PluginMeta,
  preset: string,
  entries: readonly ExpandedCapabilityEntry[],
): PluginInstance {
  const capabilities = Object.fromEntries(
    runtimePluginKinds.map((kind) => [kind, capabilitiesOfKind(entries, kind)]),
  ) as CapabilityBuckets;
  const instance = { meta, preset, capabilities };
  hide(instance, pluginInstanceSymbol, pluginAbi);
  return hide(instance, expandedPluginCapabilitiesSymbol, entries);
}

export function expandedCapabilitiesOf(
  instance: PluginInstance,
): readonly ExpandedCapabilityEntry[] {
  return ownValue(instance, expandedPluginCapabilitiesSymbol) as readonly ExpandedCapabilityEntry[];
}

/** Whether the value is a sound instance of this ABI. Never throws, whatever it is given. */
export function isPluginInstance(value: unknown): value is PluginInstance {
  try {
    const entries = ownValue(value, expandedPluginCapabilitiesSymbol);
    const buckets = ownValue(value, 'capabilities');
    return (
      ownValue(value, pluginInstanceSymbol) === pluginAbi &&
      typeof ownValue(ownValue(value, 'meta'), 'name') === 'string' &&
      typeof ownValue(value, 'preset') === 'string' &&
      isListOf(entries, isExpandedCapabilityEntry) &&
      runtimePluginKinds.every((kind) => {
        const bucket = ownValue(buckets, kind);
        return (
          isListOf(bucket, isRegistration) && isSameList(bucket, capabilitiesOfKind(entries, kind))
        );
      })
    );
  } catch {
    return false; // a proxy may throw while it is inspected
  }
}

function isExpandedCapabilityEntry(value: unknown): value is ExpandedCapabilityEntry {
  const kinds: readonly unknown[] = runtimePluginKinds;
  return (
    kinds.includes(ownValue(value, 'kind')) &&
    isRegistration(ownValue(value, 'capability')) &&
    typeof ownValue(value, 'path') === 'string' &&
    typeof ownValue(value, 'packageName') === 'string'
  );
}

function isRegistration(value: unknown): value is CapabilityRegistration {
  return typeof ownValue(value, 'id') === 'string';
}

/** A hole in the list counts as an element that is nothing. */
function isListOf<Item>(
  value: unknown,
  isItem: (item: unknown) => item is Item,
): value is readonly Item[] {
  return (
    Array.isArray(value) &&
    Array.from({ length: value.length }, (_, index) => ownValue(value, index)).every(isItem)
  );
}

function capabilitiesOfKind(
  entries: readonly ExpandedCapabilityEntry[],
  kind: RuntimePluginKind,
): readonly CapabilityRegistration[] {
  return entries.filter((entry) => entry.kind === kind).map((entry) => entry.capability);
}

function isSameList(first: readonly unknown[], second: readonly unknown[]): boolean {
  return first.length === second.length && first.every((item, index) => item === second[index]);
}
