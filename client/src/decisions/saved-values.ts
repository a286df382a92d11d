/*
 * Puts into words what differs between two saved records of values. Both texts are parsed first,
 * and if either fails there is no answer at all. Each group is then searched twice, for values
 * that differ and for equal numbers whose source units differ. Both searches give the path of
 * names and a pair in the order of the texts, which is joined with the units of each side.
 */
import {
  formatPointer,
  getOwn,
  isAtOrBelow,
  isEqual,
  isPlainRecord,
  memberAt,
  parsePointer,
  resolvePointer,
  type JsonValue,
} from '@zorlen/core';
import { requireParameterRecord } from '@zorlen/parameters';
import type { ParameterGroup, ParameterRecord } from '@zorlen/types';
import type { FormEntry } from '../parameters/form.ts';
import { showNumber, showUnit } from '../parameters/typed-number.ts';

/**
 * What two records of a model's values have apart, such as "height 90 or 75 mm". With keys, only what is at these pointers:
 * all else is settled. Nothing where a record can't be read.
 */
export function valuesInWords(
  texts: readonly [string, string],
  form: readonly FormEntry[],
  keys: readonly string[] = [''],
): string | undefined {
  // Matches in both directions. With a key for the count of a foot, the foot as a whole is still
  // asked for, which matters when one side has no foot and the difference is found there and not
  // at the count.
  const isAsked = (...names: readonly string[]) => {
    const pointer = formatPointer(names);
    return keys.some((key) => isAtOrBelow(pointer, key) || isAtOrBelow(key, pointer));
  };
  const [one, other] = texts.map(recordIn);
  if (!one || !other) return undefined;
  const groups = new Set([...Object.keys(one.groups), ...Object.keys(other.groups)]);
  const words = [...groups].flatMap((group) => {
    const sides = [one, other].map((record) => getOwn(record.groups, group));
    // A group that one side lacks counts as empty, so each value of the other side is set against
    // "as in the model".
    const [values, others] = sides.map((side) => side?.values ?? {});
    const differences = [...differencesIn(values, others), ...otherUnitsIn(sides)];
    return differences.flatMap(({ names, pair }) => {
      if (!isAsked('groups', group, 'values', ...names)) return [];
      const pointer = formatPointer(names);
      // The unit that a record names goes before that of the form, separately for each side.
      const units = sides.map((side) => side?.sourceUnits?.[pointer] ?? unitIn(form, pointer));
      const place = groups.size > 1 ? ` in ${group}` : '';
      return `${names.join(' ')}${place} ${pairInWords(pair, units)}`;
    });
  });
  if (one.activeGroup !== other.activeGroup && isAsked('activeGroup')) {
    words.push(`the values of ${one.activeGroup} or ${other.activeGroup}`);
  }
  return words.join(', ');
}

function recordIn(text: string): ParameterRecord | undefined {
  try {
    return requireParameterRecord(new TextEncoder().encode(text));
  } catch {
    return undefined;
  }
}

type Pair = readonly [JsonValue | undefined, JsonValue | undefined];

interface Difference {
  readonly names: readonly string[];
  readonly pair: Pair;
}

function differencesIn(
  one: JsonValue | undefined,
  other: JsonValue | undefined,
  names: readonly string[] = [],
): Difference[] {
  if (isEqual(one, other)) return [];
  // Goes down only while both sides are records, so a difference is named as deep as possible:
  // foot counts of 3 and 4 give the names foot and count. Anything else is told as one value.
  if (!isPlainRecord(one) || !isPlainRecord(other)) return [{ names, pair: [one, other] }];
  const members = new Set([...Object.keys(one), ...Object.keys(other)]);
  return [...members].flatMap((name) => {
    const [value, otherValue] = [one, other].map((side) => memberAt(side, name) as JsonValue);
    return differencesIn(value, otherValue, [...names, name]);
  });
}

/** The same numbers in other units, such as 12 mm and 12 in. */
function otherUnitsIn([one, other]: readonly (ParameterGroup | undefined)[]): Difference[] {
  const pointers = Object.keys({ ...one?.sourceUnits, ...other?.sourceUnits });
  return pointers.flatMap((pointer) => {
    const [value, otherValue] = [one, other].map((side) => resolvePointer(side?.values, pointer));
    const isSame = typeof value === 'number' && value === otherValue;
    // Numbers that differ are left to differencesIn, or they would be named twice.
    if (!isSame || one?.sourceUnits?.[pointer] === other?.sourceUnits?.[pointer]) return [];
    return { names: parsePointer(pointer) ?? [], pair: [value, value] };
  });
}

/** A unit that both have is written once. */
function pairInWords(pair: Pair, [unit, otherUnit]: readonly (string | undefined)[]): string {
  const [value, other] = pair;
  // For 90 and 75 in mm the first unit is dropped: "90 or 75 mm". If the second value is no number
  // it shows no unit, so the first keeps its own: "90 mm or as in the model".
  const isShared = unit === otherUnit && typeof other === 'number';
  return `${valueInWords(value, isShared ? undefined : unit)} or ${valueInWords(other, otherUnit)}`;
}

function valueInWords(value: JsonValue | undefined, unit: string | undefined): string {
  if (value === undefined) return 'as in the model';
  if (typeof value === 'boolean') return value ? 'on' : 'off';
  if (typeof value !== 'number') return typeof value === 'string' ? value : JSON.stringify(value);
  const hasUnit = unit !== undefined && unit !== '1';
  return hasUnit ? `${showNumber(value)} ${showUnit(unit)}` : showNumber(value);
}

/**
 * Searches nested entries too, and the first unit found wins. Undefined means that no unit is
 * shown.
 */
function unitIn(form: readonly FormEntry[], pointer: string): string | undefined {
  for (const entry of form) {
    const unit = 'entries' in entry ? unitIn(entry.entries, pointer) : undefined;
    if (unit !== undefined) return unit;
    if (!('input' in entry) || entry.pointer !== pointer) continue;
    return entry.input.kind === 'number' ? entry.input.unit : undefined;
  }
  return undefined;
}
