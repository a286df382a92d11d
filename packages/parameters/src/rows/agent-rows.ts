import {
  escapeSegment,
  getOwn,
  isPlainRecord,
  layOver,
  type JsonObject,
  type JsonValue,
} from '@zorlen/core';
import type { ParameterGroup, ParameterManifest, ParameterRecord } from '@zorlen/types';
import { resolveParameterBinding } from '../binding-lookup.ts';
import { misfitsIn } from '../parameter-values.ts';
import { toldUnitOf, unitWordsOf, type UnitWords } from '../told-units/unit-of-field.ts';
import { projectParameterField } from '../values/field-projection.ts';
import { schemaTypesAtPointer } from '../values/native-values.ts';
import { valueAtPointer } from '../values/pointers.ts';
import { schemaNodeAt } from '../values/schema-node.ts';

/** What an agent reads of one parameter. */
export interface ParameterRow {
  /** The value in force. */
  readonly value?: JsonValue;
  readonly default?: JsonValue;
  /** The UCUM code of the unit that the value is in. */
  readonly unit?: string;
  /** Nobody declared the unit: it was guessed from the model's words. */
  readonly unitInferred?: true;
  readonly constraints?: JsonObject;
  readonly enum?: readonly JsonValue[];
  readonly description?: string;
}

/** A model's parameters as a flat table by JSON pointer, with the values of the record's active group. */
export function projectParameterValues(
  manifest: ParameterManifest,
  { activeGroup, groups }: ParameterRecord,
): Record<string, ParameterRow> {
  const group = getOwn(groups, activeGroup) ?? { values: {} };
  // Templates of list items have no row; the items themselves have.
  const bound = Object.keys(manifest.bindings).filter((key) => /^\/(?!.*\*)/.test(key));
  const fields = new Set([...leafPointers(layOver(manifest.defaults, group.values)), ...bound]);
  const wordsOn = unitWordsOf(manifest, layOver(manifest.defaults, group.values));
  const rows = Array.from(fields)
    .toSorted()
    .map((pointer) => [pointer, rowOf(manifest, pointer, group, wordsOn(pointer))] as const);
  return Object.fromEntries(rows);
}

/** Values in force that have no parameter any more, as after it got another name or group, by JSON pointer. */
export function unusedParameterValues(
  manifest: ParameterManifest,
  { activeGroup, groups }: ParameterRecord,
): Record<string, JsonValue> {
  const { values } = getOwn(groups, activeGroup) ?? { values: {} };
  // The check is quick also for thousands of values, where looking up the place of each is not.
  const unused = misfitsIn(manifest, values)
    .map(({ instancePointer }) => instancePointer)
    .filter((pointer) => schemaTypesAtPointer(manifest, pointer).length === 0)
    .flatMap((pointer) => settingsIn(valueAtPointer(values, pointer) ?? null, pointer));
  return Object.fromEntries(unused);
}

/** The values in a group and the groups within it. A list is one value, and null stands for a default. */
function settingsIn(value: JsonValue, pointer: string): [pointer: string, value: JsonValue][] {
  if (value === null) return [];
  if (!isPlainRecord(value)) return [[pointer, value]];
  return Object.entries(value as JsonObject).flatMap(([key, member]) =>
    settingsIn(member, `${pointer}/${escapeSegment(key)}`),
  );
}

/** The pointers of all single values, and of lists and objects that hold nothing. */
function leafPointers(value: JsonValue, pointer = ''): string[] {
  if (typeof value !== 'object' || value === null) return [pointer];
  const members = Object.entries(value);
  if (members.length === 0) return pointer === '' ? [] : [pointer];
  return members.flatMap(([key, member]) =>
    leafPointers(member, `${pointer}/${escapeSegment(key)}`),
  );
}

function rowOf(
  manifest: ParameterManifest,
  pointer: string,
  group: ParameterGroup,
  words: UnitWords | undefined,
): ParameterRow {
  const projection = projectParameterField(manifest, pointer, group);
  const { nativeUnit, constraints, inferredFields } = projection;
  const { default: fallback, ...others } = constraints;
  const value = valueAtPointer(group.values, pointer) ?? fallback;
  const binding = resolveParameterBinding(manifest, pointer);
  const toldUnit = toldUnitOf(binding, projection, words);
  const unit = toldUnit ? toldUnit.code : nativeUnit === '1' ? undefined : nativeUnit;
  const isOwnUnit = toldUnit !== undefined || unit === undefined || unit === binding?.unit;
  const isInferred = unit !== undefined && (toldUnit ?? inferredFields.includes('unit'));
  const node = schemaNodeAt(manifest.schema, pointer);
  const choices = node && choicesIn(node as JsonObject);
  return {
    ...(value !== undefined && { value }),
    ...(fallback !== undefined && isOwnUnit && { default: fallback }),
    ...(unit !== undefined && { unit }),
    ...(isInferred && { unitInferred: true }),
    ...(Object.keys(others).length > 0 && { constraints: others }),
    ...(choices && { enum: choices }),
    ...(typeof node?.description === 'string' && { description: node.description }),
  };
}

/** The values that can be chosen. Those with titles stand in alternatives of their own. */
function choicesIn({ enum: values, oneOf }: JsonObject): JsonValue[] | undefined {
  if (Array.isArray(values)) return values;
  if (!Array.isArray(oneOf)) return undefined;
  const isChoice = oneOf.every((choice) => isPlainRecord(choice) && 'const' in choice);
  return isChoice ? oneOf.map((choice) => (choice as JsonObject)['const']!) : undefined;
}
