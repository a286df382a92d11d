/*
 * Turns described settings into a JSON Schema and a tree of current values with the same layout of
 * scope, group and key. The settings are read once and sorted into the groups of the option
 * catalog, whose order the result keeps; groups without settings are left out of the schema, the
 * values and the group list alike. The objects are closed at each level, so a key that isn't
 * listed doesn't validate.
 */
import type { JsonObject } from '@zorlen/core';
import { describeAll, type DescribedSetting, type ScopedPresets } from './describe.ts';
import type { BambuSettingDescriptor } from './descriptors.ts';
import { bambuOptionGroups, type BambuOptionGroup } from './option-catalog.ts';
import { percentPattern } from './single-values.ts';

export interface BambuSettingsDescription {
  /** JSON Schema, draft 7. */
  readonly schema: JsonObject;
  /** The settings' values by scope, group and key. */
  readonly values: Readonly<Record<string, Readonly<Record<string, JsonObject>>>>;
  /** The groups that have a setting here. */
  readonly groups: readonly BambuOptionGroup[];
}

/**
 * The keys must match the scopes of the groups. Both appear in the schema, even when one has no
 * groups.
 */
const scopeTitles = { process: 'Process', filament: 'Filament' } as const;

/** Tells which settings these presets have, what they may be and what they are. */
export function buildBambuSettingsSchema(presets: ScopedPresets): BambuSettingsDescription {
  const settings = describeAll(presets);
  const settingsOf = (group: BambuOptionGroup) =>
    settings.filter(({ descriptor }) => descriptor.group === group.id);
  const groups = bambuOptionGroups.filter((group) => settingsOf(group).length > 0);
  const values: Record<string, Record<string, JsonObject>> = {};
  const scopes = Object.entries(scopeTitles).map(([scope, title]) => {
    const ofScope = groups.filter((group) => group.scope === scope);
    // Filled as a side effect of mapping the scopes, so the values are complete only once this map
    // has run.
    values[scope] = Object.fromEntries(
      ofScope.map((group) => [
        group.id,
        byKey(settingsOf(group), ({ value }) => value as JsonObject[string]),
      ]),
    );
    const properties = ofScope.map((group) => [
      group.id,
      closedObject(group.label, byKey(settingsOf(group), leafSchema)),
    ]);
    return [scope, closedObject(title, Object.fromEntries(properties) as JsonObject)];
  });
  const schema = {
    $schema: 'http://json-schema.org/draft-07/schema#',
    type: 'object',
    additionalProperties: false,
    properties: Object.fromEntries(scopes) as JsonObject,
  };
  return { schema, values, groups };
}

function byKey(
  settings: readonly DescribedSetting[],
  valueOf: (setting: DescribedSetting) => JsonObject[string],
): JsonObject {
  return Object.fromEntries(settings.map((setting) => [setting.descriptor.key, valueOf(setting)]));
}

function closedObject(title: string, properties: JsonObject): JsonObject {
  return { type: 'object', title, additionalProperties: false, properties };
}

export function leafSchema({ descriptor, value, list }: DescribedSetting): JsonObject {
  const scalar = scalarSchema(descriptor);
  const { title, description, unit } = descriptor;
  // For a list the limits apply to each entry, while title, description, default and unit belong
  // to the whole array.
  return {
    ...(list ? { type: 'array', items: scalar } : scalar),
    title,
    description,
    default: value as JsonObject[string],
    ...(unit !== undefined && { 'x-qiv-unit': unit }),
  };
}

export function scalarSchema(descriptor: BambuSettingDescriptor): JsonObject {
  const { type, minimum, maximum, nullable, choices = [] } = descriptor;
  const range = {
    ...(minimum !== undefined && { minimum }),
    ...(maximum !== undefined && { maximum }),
  };
  const typed = (...names: string[]) => {
    const all = nullable ? [...names, 'null'] : names;
    // A nullable float gets ['number', 'null'], and one that can't be unset gets the bare text
    // 'number'.
    return { type: all.length === 1 ? all[0]! : all };
  };
  switch (type) {
    case 'float':
    case 'percent':
      return { ...typed('number'), ...range };
    case 'int':
      return { ...typed('integer'), ...range };
    case 'float-or-percent':
      // In JSON Schema a pattern tests only texts and a range only numbers, so both can stand side
      // by side: the range doesn't bind a text such as '15%'.
      return { ...typed('number', 'string'), pattern: percentPattern.source, ...range };
    case 'bool':
      return typed('boolean');
    case 'string':
      return typed('string');
    case 'enum':
      // Here null needs a choice of its own, because oneOf would refuse it even where the type
      // allows it.
      return {
        ...typed('string'),
        oneOf: [
          ...choices.map(({ value, title }) => ({ const: value, title })),
          ...(nullable ? [{ const: null, title: 'Printer value' }] : []),
        ],
      };
  }
}
