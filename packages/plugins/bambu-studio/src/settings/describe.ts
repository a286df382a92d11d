import { getOwn, type JsonObject } from '@zorlen/core';
import {
  rawSettingOf,
  type BambuSettingDescriptor,
  type RawSetting,
  type SettingScope,
} from './descriptors.ts';
import { bambuOptionCatalog } from './option-catalog.ts';
import { decodeScalar, inferType, withChoice, type SettingValue } from './single-values.ts';

/** Resolved preset values. */
export type ScopedPresets = Readonly<Record<SettingScope, JsonObject>>;

export interface DescribedSetting {
  readonly descriptor: BambuSettingDescriptor;
  readonly raw: RawSetting;
  readonly value: SettingValue | readonly SettingValue[];
  readonly list: boolean;
}

const scopes = ['process', 'filament'] as const;

/** Every setting that a person or an agent may change, with its value in these presets. */
export function describeAll(presets: ScopedPresets): DescribedSetting[] {
  const counts = variantCounts(presets);
  const rawOf = (scope: SettingScope, key: string) => rawSettingOf(getOwn(presets[scope], key));
  const described = new Map<string, DescribedSetting>();
  for (const descriptor of bambuOptionCatalog) {
    const { key, scope, fallback } = descriptor;
    const other = scope === 'process' ? 'filament' : 'process';
    const raw =
      rawOf(scope, key) ?? rawOf(other, key) ?? derivedFallback(presets, descriptor) ?? fallback;
    if (raw !== undefined) described.set(key, describeKey(descriptor, raw, counts[scope]));
  }
  for (const scope of scopes) {
    for (const key of Object.keys(presets[scope])) {
      if (described.has(key)) continue;
      const owner =
        scope === 'process' && rawOf('filament', key) !== undefined ? 'filament' : scope;
      const raw = rawOf(owner, key);
      if (raw === undefined || !isEditable(key, raw)) continue;
      described.set(key, describeKey(inferDescriptor(key, owner, raw), raw, counts[owner]));
    }
  }
  return [...described.values()];
}

/**
 * Outside the catalog, only numbers and switches. Texts name programs that Bambu Studio runs after slicing, files,
 * addresses and commands that move the machine: whoever could set them could run anything on this computer.
 */
export function isEditable(key: string, raw: RawSetting): boolean {
  const isUnsafe =
    /gcode|post_process|path|file|dir$|url|host|address|script|command|token|key/.test(key);
  const isIdentity = /^(?:version|from|name|type|instantiation)$|_id$|^compatible_/.test(key);
  return !isUnsafe && !isIdentity && inferType(key, samplesOf(raw)).type !== 'string';
}

export function describeKey(
  descriptor: BambuSettingDescriptor,
  raw: RawSetting,
  variantCount: number,
): DescribedSetting {
  const [current] = samplesOf(raw);
  const known = current === undefined ? descriptor : withChoice(descriptor, current);
  const list = isList(raw, variantCount);
  const value = decode(known, raw, list);
  if (value !== undefined) return { descriptor: known, raw, value, list };
  const inferred = inferDescriptor(descriptor.key, descriptor.scope, raw);
  return { descriptor: inferred, raw, value: decode(inferred, raw, list) ?? null, list };
}

function samplesOf(raw: RawSetting): readonly string[] {
  return typeof raw === 'string' ? [raw] : raw;
}

/** Gives nothing where a text doesn't fit. */
function decode(
  descriptor: BambuSettingDescriptor,
  raw: RawSetting,
  list: boolean,
): DescribedSetting['value'] | undefined {
  const values = samplesOf(raw).map((text) => decodeScalar(descriptor, text));
  if (!list) return values[0];
  const whole = values.filter((value) => value !== undefined);
  return whole.length === values.length ? whole : undefined;
}

/** A list with one entry for each variant of the extruder. Lists of one are how presets write single values. */
function isList(raw: RawSetting, variantCount: number): boolean {
  return typeof raw !== 'string' && raw.length > 1 && variantCount > 1;
}

function variantCounts({ process, filament }: ScopedPresets): Record<SettingScope, number> {
  const count = (preset: JsonObject, key: string) =>
    samplesOf(rawSettingOf(preset[key]) ?? '').length;
  return {
    process: count(process, 'print_extruder_variant'),
    filament: count(filament, 'filament_extruder_variant'),
  };
}

/** Older presets have one value for all layers. */
const valuesForAllLayers: Readonly<Record<string, string>> = {
  initial_layer_print_height: 'layer_height',
  nozzle_temperature_initial_layer: 'nozzle_temperature',
};

function derivedFallback(
  presets: ScopedPresets,
  { key, scope }: BambuSettingDescriptor,
): RawSetting | undefined {
  const source = getOwn(valuesForAllLayers, key);
  return source === undefined ? undefined : rawSettingOf(presets[scope][source]);
}

function inferDescriptor(
  key: string,
  scope: SettingScope,
  raw: RawSetting,
): BambuSettingDescriptor {
  const words = key.replaceAll('_', ' ');
  const inferred = inferType(key, samplesOf(raw));
  const hottest = inferred.type === 'float' ? hottestOf(key) : undefined;
  return {
    key,
    scope,
    group: `other-${scope}`,
    title: words.charAt(0).toUpperCase() + words.slice(1),
    description: `Bambu Studio's setting "${key}".`,
    ...inferred,
    ...(hottest !== undefined && { minimum: 0, maximum: hottest, unit: '°C' }),
  };
}

/** Presets have a temperature for each plate and for the first layer, and no printer part bears more. */
function hottestOf(key: string): number | undefined {
  if (/_plate_temp(?:_|$)/.test(key)) return 120;
  return key.startsWith('nozzle_temperature') ? 350 : undefined;
}
