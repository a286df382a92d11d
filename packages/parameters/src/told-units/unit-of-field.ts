import {
  isArrayIndex,
  isPlainRecord,
  memberAt,
  parsePointer,
  type JsonObject,
  type PlainRecord,
} from '@zorlen/core';
import type { ParameterBinding, ParameterManifest } from '@zorlen/types';
import { toldUnit, unitInName, type ToldUnit } from '@zorlen/units';
import { resolveLocalSchema } from '../json-schema/references.ts';
import type { ParameterFieldProjection } from '../values/field-projection.ts';

/** What a model's own words say of the unit that a number is in. */
export interface UnitWords {
  /** "some" where it is only clear that they name one, as "wall_in" does. */
  readonly unit: ToldUnit | 'some';
  /** They are about the field itself, about the group or list around it, or about all that the model has. */
  readonly place: 'field' | 'group' | 'model';
}

/**
 * Reads the words by the fields' pointers: names, titles and descriptions. The innermost ones count. For the whole
 * model, these are a parameter such as `unit = "cm"`, with the value that is in force, and the description of the whole.
 */
export function unitWordsOf(
  { legacyProjection: root, defaults }: Pick<ParameterManifest, 'legacyProjection' | 'defaults'>,
  values: JsonObject = defaults,
): (pointer: string) => UnitWords | undefined {
  // A list may have thousands of items, which share a schema.
  const known = new Map<PlainRecord, ToldUnit | undefined>();
  const unitInTexts = (schema: PlainRecord): ToldUnit | undefined => {
    if (!known.has(schema)) known.set(schema, readTexts(schema));
    return known.get(schema);
  };
  const ofModel = chosenUnit(values) ?? unitInTexts(root);

  return (pointer) => {
    let schema: PlainRecord = root;
    let innermost: UnitWords | undefined;
    const path = parsePointer(pointer) ?? [];
    for (const [depth, name] of path.entries()) {
      const isItem = isPlainRecord(schema.items) && (name === '*' || isArrayIndex(name));
      const member = isItem ? schema.items : memberAt(schema.properties, name);
      if (!isPlainRecord(member)) break;
      schema = resolveLocalSchema(root, member);
      const unit = unitInTexts(member) ?? unitInTexts(schema) ?? unitInName(name);
      if (unit) innermost = { unit, place: depth === path.length - 1 ? 'field' : 'group' };
    }
    return innermost ?? (ofModel && { unit: ofModel, place: 'model' });
  };
}

/**
 * Whether the words rule out a unit that was guessed for their field. Those for a group tell something of its lengths or of
 * its angles, and those for a field tell all of its number.
 */
export function ruleOutUnit({ unit, place }: UnitWords, guessed: string): boolean {
  if (unit === 'some' || unit.code === guessed) return false;
  return place === 'field' || unit.kind === (guessed === 'mm' ? 'length' : 'angle');
}

/** The unit that the words tell of a number whose model declares none. Those for several numbers are about lengths and angles. */
export function toldUnitOf(
  binding: ParameterBinding | undefined,
  { nativeUnit, inferredFields }: ParameterFieldProjection,
  words: UnitWords | undefined,
): ToldUnit | undefined {
  if (!words || words.unit === 'some' || binding?.representation === undefined) return undefined;
  const isGuessed = inferredFields.includes('unit');
  if (nativeUnit !== undefined && !(isGuessed && ruleOutUnit(words, nativeUnit))) return undefined;
  return words.place === 'field' || binding.quantityKind !== undefined ? words.unit : undefined;
}

function readTexts({ title, description, properties }: PlainRecord): ToldUnit | undefined {
  // A number that is called "INCH" is mostly 25.4. A group may well be.
  const isMereName = properties === undefined && /^\w+$/.test(String(title));
  for (const text of [isMereName ? undefined : title, description]) {
    const unit = typeof text === 'string' ? toldUnit(text) : undefined;
    if (unit) return unit;
  }
  return undefined;
}

function chosenUnit(values: JsonObject): ToldUnit | undefined {
  const groups = Object.values(values).filter(isPlainRecord) as JsonObject[];
  for (const group of [values, ...groups]) {
    const [, unit] =
      Object.entries(group).find(([name]) => /^(?:length_?)?units?$/i.test(name)) ?? [];
    if (typeof unit === 'string') return toldUnit(unit, { isRemark: true });
  }
  return undefined;
}
